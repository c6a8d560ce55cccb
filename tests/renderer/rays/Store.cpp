/*
 * Exercises the store that holds ray objects and lights for a frame: its handles, the answers it
 * gives the host, the changes it records in interactive mode, and the hashes and visibility rules
 * that go with it. A FilledFrame copies the host's scene into a store the way a final render does,
 * while interactive tests add records one by one. Host records may point at the store's data in
 * between, so tests clear the store before they check that the host's state and memory are as they
 * were.
 */
#include <map>
#include <set>

#include "Frame.h"
#include "cinema/Memory.h"
#include "cinema/NodeTypes.h"
#include "cinema/ObjectData.h"
#include "cinema/Registration.h"
#include "nubrix/utils/VDPool.h"
#include "renderer/RayObjectHasher.h"
#include "renderer/utils/ObjectVisibility.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

class FrameStore : public RunningHost {};

namespace {

// Fills the store as a final render does.
struct FilledFrame : Frame {
  using Frame::Frame;
  // The scene's objects go in first and in order, so in an empty store their handles equal their
  // indices in the scene. Later tests count on this.
  void fill() {
    store.videoPostStruct = &call;
    store.registration = VolumeDataInterfaceHook::registerFrameData(&store);
    for (RayObject* object : scene->objects) store.addRayObject(ManualRayObject(object));
    for (RayLight* light : scene->lights) store.addRayLight(ManualRayLight(light));
  }
  // As a member of the derived class it is destroyed before the Frame part, so the store is gone
  // before the scene and the document it refers to.
  RenderFrameData store;
};

// The hashes of every object of a new frame, by the name of the object.
std::map<std::string, std::multiset<Hash>> hashObjects(BaseDocument* document) {
  FilledFrame frame(document);
  frame.fill();
  // Hashing runs once the store is complete, not while objects are being added.
  RayObjectHasher().assignHashes(frame.store, *frame.document);
  std::map<std::string, std::multiset<Hash>> hashes;
  for (auto const& [handle, object] : frame.store.getObjects())
    hashes[object.getRayObject()->link->GetName().ToUtf8()].insert(object.getHash());
  return hashes;
}

constexpr Int32 LIGHT_OBJECT = 1032104, SUN_OBJECT = 1032153;

}

TEST_F(FrameStore, HandlesAreReused) {
  FilledFrame frame(mesh("mesh"));
  frame.fill();
  RenderFrameData& store = frame.store;
  auto add = [&] { return store.addRayObject(frame.build("mesh")).index; };
  // The scene's only mesh already occupies handle 0.
  EXPECT_EQ(add(), 1);
  EXPECT_EQ(add(), 2);
  store.removeRayObject({1}, true);
  store.removeRayObject({0}, true);
  EXPECT_FALSE(store.hasRayObject({1}));
  EXPECT_EQ(store.tryGetRawRayObject({1}), nullptr);
  EXPECT_THROW(store.getRayObject({1}), std::out_of_range);
  // Separate declarators run from left to right, while the order of calls inside the arguments of
  // std::tuple would be open. The freed handles 0 and 1 are used up before the store grows to 3,
  // as 2 is still taken.
  int const first = add(), second = add(), third = add();
  EXPECT_EQ(std::tuple(first, second, third), std::tuple(0, 1, 3));
  store.clear();
  EXPECT_EQ(store.addRayLight({}).index, 0);
  EXPECT_EQ(store.getLights().size(), 1);
  // The size counts the slot, but iteration skips a light that has no host record. Code must not
  // take the size for the number of lights it will visit.
  EXPECT_TRUE(store.getLights().begin() == store.getLights().end()) << "without a host light it is left out";
}

// Host code that asks through the plug-in's volume data gets the store's objects while the core renders, else the
// host's.
TEST_F(FrameStore, AnswersTheHostWhileRendering) {
  FilledFrame frame(mesh("a") + "," + mesh("b"));
  frame.fill();
  RenderFrameData& store = frame.store;
  int const added = store.addRayObject(frame.build("a")).index;
  RayObject* own = store.tryGetRawRayObject({added});
  VolumeDataContext context{nullptr, nullptr, &store};
  VolumeData* asking = VolumeData::Alloc();
  // The copy answers like the host's volume data until the marker and the context identify it as
  // the plug-in's. The context lives on the stack, so the copy must not be used after this test
  // returns.
  asking->InitFrom(frame.volumeData);
  asking->customId = VolumeDataContext::MARKER;
  asking->customData = &context;

  EXPECT_EQ(VolumeData::GetObjectCount(asking), 2);
  // Until rendering is switched on the host answers, and it does not know the store's additional
  // object.
  EXPECT_EQ(VolumeData::GetObjectNumber(asking, own), -1);
  store.rendering = true;
  EXPECT_EQ(VolumeData::GetObjectCount(asking), 3);
  EXPECT_EQ(VolumeData::GetObjectCount(frame.volumeData), 2) << "not the plug-in's";
  EXPECT_EQ(VolumeData::GetObject(asking, added), own);
  // The store's own object is found even without volume data to ask through.
  EXPECT_EQ(VolumeData::GetObjectNumber(nullptr, own), added);
  // Objects of the host's scene are found as well, under the index they had when the store was
  // filled.
  EXPECT_EQ(VolumeData::GetObjectNumber(asking, frame.scene->objects[1]), 1);
  EXPECT_EQ(VolumeData::GetObjectOfHit(asking, RayHitID(added, 5, true)), own);
  EXPECT_EQ(VolumeData::GetObjectOfHit(asking, RayHitID()), nullptr);
  EXPECT_EQ(VolumeDataInterfaceHook::getRayObjectUserData(*own, nullptr).frameData, &store);
  store.removeRayObject({1}, false);
  // Removal leaves a hole instead of moving the later objects up. The count stays 3 and slot 1
  // answers null, so loops over the count must expect null.
  EXPECT_EQ(VolumeData::GetObjectCount(asking), 3);
  EXPECT_EQ(VolumeData::GetObject(asking, 1), nullptr);
  // The lookup depends on userValue. With a number that makes no sense the answer is 0, not the -1
  // of an unknown object.
  own->userValue = -7;
  EXPECT_EQ(VolumeData::GetObjectNumber(asking, own), 0);
  store.clear();
  VolumeData::Free(asking);
}

TEST_F(FrameStore, TheTableOfStoresHasAnEnd) {
  std::vector<std::unique_ptr<RenderFrameData>> stores;
  // The table has 32 places, so the store at index 31 still gets one and the 33rd does not.
  for (int i = 0; i < 33; ++i) {
    stores.push_back(std::make_unique<RenderFrameData>());
    stores.back()->registration = VolumeDataInterfaceHook::registerFrameData(stores.back().get());
  }
  EXPECT_TRUE(stores[31]->registration);
  EXPECT_FALSE(stores[32]->registration);
  // Destroying a store gives its place back, which the store that was refused can then take.
  stores[5].reset();
  EXPECT_TRUE(VolumeDataInterfaceHook::registerFrameData(stores[32].get()));
  // The result of the registration above was not kept in the store, so the place is given back
  // here, before the store is destroyed.
  VolumeDataInterfaceHook::unregisterFrameData(stores[32].get());
}

TEST_F(FrameStore, InteractiveChangesAreRecordedAndShownToTheHost) {
  FilledFrame frame(
      mesh("a", R"(, "tags": [{ "type": 5616, "material": "red" }, { "type": 5616, "material": "red" }])") + "," +
          mesh("b") + R"(, { "type": 5126, "name": "instance" })",
      R"(, "materials": [{ "id": "red", "type": 5703 }])");
  // The store is set up without fill, so it starts empty and every record in it comes from the
  // calls below.
  frame.store.videoPostStruct = &frame.call;
  frame.store.registration = VolumeDataInterfaceHook::registerFrameData(&frame.store);
  RenderFrameData& store = frame.store;
  store.interactive = true;
  RayObject& hostRecord = *frame.scene->objects[0];
  // A copy taken before the store touches the host's record, for the comparison after clearing.
  RayObject const untouched = hostRecord;

  RayObjectHandle const source = store.addRayObject(frame.build("a"));
  // In interactive mode the host's record of the same object is made to point at the store's data,
  // so host code sees the current geometry.
  EXPECT_EQ(hostRecord.points, store.tryGetRawRayObject(source)->points);
  EXPECT_TRUE(store.changes.addedRayObjects.contains(source));
  C4DInstanceData const data{MatrixMove({1, 0, 0})};
  RayObjectHandle const instance = store.addRayObject(ManualRayObject::createInstanced(
      *frame.volumeData, frame.document, store.getRayObject(source), source.index, data, data.matrix,
      {nullptr, frame.find("instance"), frame.find("a")}, nullptr, nullptr, 1));
  // An instance is listed as new but not as added; only the source before it was entered in both
  // the store and the added objects.
  EXPECT_FALSE(store.changes.addedRayObjects.contains(instance));
  EXPECT_TRUE(store.changes.newRayObjects.contains(instance));
  // Marks the source as long as instances of it exist, and drops back to 0 with the last one.
  EXPECT_EQ(store.tryGetRawRayObject(source)->instanceMarker, 1);
  store.removeRayObject(instance, true);
  EXPECT_EQ(store.tryGetRawRayObject(source)->instanceMarker, 0) << "the last instance is gone";

  // Materials know their objects, also after the records were flushed.
  BaseMaterial* red = frame.document->GetFirstMaterial();
  C4DNodeUuid const a(frame.find("a"));
  // Flushing empties the recorded changes but must keep the links from materials to objects, or
  // the next call would find nothing to rebuild.
  store.flushChanges();
  store.materialChanged(red);
  EXPECT_TRUE(store.changes.rebuiltRayObjects.contains(a));
  // The new content has no texture tags. Both uses of the material in the old object have to be
  // dropped, so deleting the material afterwards affects no object.
  store.setRayObject(source, frame.build("b"));
  EXPECT_TRUE(store.changes.replacedRayObjects.contains(C4DNodeUuid(frame.find("b"))));
  store.materialDeleted(red);
  EXPECT_TRUE(store.changes.deletedMaterialRayObjects.empty());
  // Copied by value, because the transform below changes the record in place.
  Vector const centre = store.tryGetRawRayObject(source)->boundsCenter;
  store.setRayObjectTransform(source, MatrixMove({0, 5, 0}));
  EXPECT_EQ(store.changes.movedRayObjects.size(), 1);
  EXPECT_EQ(store.tryGetRawRayObject(source)->boundsCenter, centre + Vector(0, 5, 0));
  EXPECT_EQ(hostRecord.points, store.tryGetRawRayObject(source)->points);
  store.removeRayObject(source, true);
  // Without a stored object the host's record is blanked rather than left with pointers to
  // released data.
  EXPECT_EQ(std::tuple(hostRecord.points, hostRecord.pointCount, hostRecord.link), std::tuple(nullptr, 0, nullptr));

  store.clear();
  // Clearing puts back the pointers the host had at first, before the scene that holds this record
  // ends.
  EXPECT_EQ(std::tuple(hostRecord.points, hostRecord.polygons, hostRecord.planes, hostRecord.link),
            std::tuple(untouched.points, untouched.polygons, untouched.planes, untouched.link));
}

// --- lights ---

TEST_F(FrameStore, LightsKeepTheirCoreObjectWhenReplaced) {
  FilledFrame frame(R"({ "type": 5102, "name": "lamp" }, { "type": 5102, "name": "area", "params": { "90002": 8 } })");
  auto const before = HostAllocatedBytes();
  auto make = [&](char const* name) { return ManualRayLight(frame.document, frame.find(name)); };
  // Both addresses are only stored and compared, so nothing may dereference them.
  auto* shader = reinterpret_cast<ILightShader*>(8);
  auto* instance = reinterpret_cast<IInstance*>(16);
  RenderFrameData& store = frame.store;
  store.interactive = true;
  RayLightHandle const lamp = store.addRayLight(make("lamp")), area = store.addRayLight(make("area"));
  EXPECT_EQ(store.getRayLight(lamp).getKind(), ManualRayLight::Kind::Shader);
  EXPECT_EQ(store.getRayLight(area).getKind(), ManualRayLight::Kind::Geometry);
  store.getRayLight(lamp).setNubrixShader(shader);
  store.getRayLight(area).setNubrixInstance(instance);
  // Empties the records of the additions, so the counts below start at zero.
  store.flushChanges();

  // A replacement of the same kind takes over the shader, and the former shader is also listed
  // among the removed ones.
  store.setRayLight(lamp, make("lamp"));
  EXPECT_EQ(store.getRayLight(lamp).getNubrixShader(), shader);
  ASSERT_EQ(store.changes.removedLightShaders.size(), 1);
  EXPECT_EQ(store.changes.removedLightShaders[0].shader, shader);
  EXPECT_TRUE(store.changes.changedRayLights.contains(lamp));
  // For a light with geometry the instance is carried over and listed as updated, not as removed.
  store.setRayLight(area, make("area"));
  EXPECT_EQ(store.getRayLight(area).getNubrixInstance(), instance);
  EXPECT_EQ(store.changes.updatedLightInstances.size(), 1u);
  // Here the kind changes from geometry to shader, so the instance cannot be carried over and is
  // listed as removed.
  store.setRayLight(area, make("lamp"));
  EXPECT_EQ(store.getRayLight(area).getNubrixInstance(), nullptr);
  EXPECT_EQ(store.changes.removedLightInstances.size(), 1u);
  store.removeRayLight(lamp);
  // Nothing was flushed since the replacement of the lamp, so its entry is still there and the
  // removal adds the second.
  EXPECT_EQ(store.changes.removedLightShaders.size(), 2);

  auto moved = ManualRayLight::createInstanced(store.getRayLight(area), MatrixMove({1, 2, 3}),
                                               {nullptr, frame.find("lamp"), frame.find("area")});
  // The inverse of a move by (1,2,3) is a move by (-1,-2,-3); it must be recomputed for the
  // instance, not copied from the source.
  EXPECT_EQ(moved.getLight()->inverse.offset, Vector(-1, -2, -3));
  EXPECT_EQ(moved.getTopObject(), frame.find("lamp"));
  // This light was never added to the store, so clearing the store would not release its data.
  moved.freeData();
  store.clear();
  EXPECT_EQ(HostAllocatedBytes(), before) << "host lights end with the frame";
}

TEST_F(FrameStore, LightsBelongToTheOutermostLightObject) {
  struct Generator : ObjectData {};
  for (Int32 type : {LIGHT_OBJECT, SUN_OBJECT})
    ASSERT_TRUE(RegisterObjectPlugin(
        type, "Light", 0, []() -> NodeData* { return new Generator; }, "", nullptr, 0));
  // outer generator > light object > light object > host light
  BaseObject* outer = BaseObject::Alloc(Onull);
  BaseObject* upper = BaseObject::Alloc(LIGHT_OBJECT);
  BaseObject* lower = BaseObject::Alloc(LIGHT_OBJECT);
  BaseObject* lamp = BaseObject::Alloc(Olight);
  // Caches belong to the object they are set on, so freeing the outermost object at the end frees
  // the whole chain.
  outer->SetCache(upper);
  upper->SetCache(lower);
  lower->SetCache(lamp);
  ManualRayLight light(nullptr, lamp);
  // With two nested light objects the upper one counts. The search goes on past the first match
  // but does not take the plain generator above, which is only the top object.
  EXPECT_EQ(light.getLightObject(), upper);
  EXPECT_EQ(light.getTopObject(), outer);
  EXPECT_EQ(light.getKind(), ManualRayLight::Kind::Geometry);
  ManualRayLight const taken = std::move(light);
  // A light that was moved from must read as empty, with no kind or identity left over.
  EXPECT_EQ(light.getKind(), ManualRayLight::Kind::Empty);
  EXPECT_TRUE(light.getUuid().isEmpty());

  BaseObject* sun = BaseObject::Alloc(SUN_OBJECT);
  BaseObject* rays = BaseObject::Alloc(Olight);
  sun->SetCache(rays);
  // The same type of host light gets another kind here only because of the object whose cache it
  // is in.
  EXPECT_EQ(ManualRayLight(nullptr, rays).getKind(), ManualRayLight::Kind::Sun);
  BaseObject::Free(outer);
  BaseObject::Free(sun);
}

// --- hashes ---

TEST_F(FrameStore, HashesStayWhenOtherThingsComeAndGo) {
  // The additional objects come first in the list, ahead of the ones that are compared.
  auto parse = [](std::string const& extra) {
    return ParseDocument(
        (R"({ "cinema": 1, "objects": [)" + extra + mesh("a", R"(, "children": [{ "type": 5160, "name": "ball" }])") +
         R"(, { "type": 5126, "id": "one", "name": "one", "params": { "1001": { "link": "a" }, "1002": 1 } },
             { "type": 5126, "name": "many", "params": { "1001": { "link": "one" }, "1002": 2 },
               "instances": [[[1,0,0],[1,0,0],[0,1,0],[0,0,1]], [[2,0,0],[1,0,0],[0,1,0],[0,0,1]]] }, )" +
         mesh("b") + "] }")
            .c_str());
  };
  // Identities are the nodes' own: the other frames are copies of the first document.
  BaseDocument* first = parse("");
  BaseDocument* same = first->GetClone(COPYFLAGS::Document);
  BaseDocument* more = first->GetClone(COPYFLAGS::Document);
  BaseDocument* extra =
      parse(mesh("hidden", R"(, "renderMode": 1, "children": [)" + mesh("shown", R"(, "renderMode": 0)") + "]") + "," +
            mesh("leftOut", R"(, "params": { "1035739": true })") + R"(, { "type": 5105, "name": "sky" }, )");
  // The objects are moved into the clone instead of being parsed with it, since a second parse
  // would give the common objects new identities. Each must leave its old document before it is
  // inserted, and that document is freed only afterwards. The child shown travels with hidden.
  for (char const* name : {"sky", "leftOut", "hidden"}) {
    BaseObject* object = extra->FindObject(name);
    object->Remove();
    more->InsertObject(object, nullptr, nullptr);
  }
  BaseList2D::Free(extra);

  // This frees the first document, so the clones had to be made before.
  auto const hashes = hashObjects(first);
  std::set<Hash> all;
  size_t count = 0;
  for (auto const& [name, ofObject] : hashes) {
    all.insert(ofObject.begin(), ofObject.end());
    count += ofObject.size();
  }
  // Two objects by themselves, two through the single instance, two times two through the multiple
  // one, and b: 2 + 2 + 4 + 1 = 9.
  EXPECT_EQ(count, 9u) << "a and the ball: themselves, once and twice instanced; b";
  EXPECT_EQ(all.size(), count) << "each of its own";
  // A builder that was given nothing has this value, so an object with it would not have been
  // hashed.
  EXPECT_FALSE(all.contains(HashBuilder().value)) << "none forgotten";
  EXPECT_EQ(hashObjects(same), hashes);
  auto withMore = hashObjects(more);
  // Of the things added, only shown may bring an object of its own. Once its name is taken out the
  // rest must match exactly, so the sky, leftOut and hidden neither add entries nor disturb the
  // other hashes.
  EXPECT_EQ(withMore.erase("shown"), 1u);
  EXPECT_EQ(withMore, hashes);
}

TEST_F(FrameStore, StoredObjectsStandForTheirObjects) {
  Frame frame(mesh("a") + "," + mesh("b") + R"(, { "type": 5160, "name": "exact", "params": { "1113": true } })");
  // Wraps the host's record under the given name and asks whether it still stands for the given
  // object, as an instance or as itself.
  auto isConsistent = [&](char const* stored, BaseObject* object, bool isInstance) {
    return RayObjectHasher::checkConsistency(ManualRayObject(&frame.getHostObject(stored)), object, isInstance);
  };
  EXPECT_TRUE(isConsistent("a", frame.find("a"), false));
  EXPECT_FALSE(isConsistent("a", frame.find("a"), true)) << "it has no instance record";
  EXPECT_FALSE(isConsistent("a", frame.find("b"), false));
  EXPECT_FALSE(isConsistent("a", nullptr, false));
  // The cache is accepted although the host's record links to the sphere and not to its cache.
  EXPECT_TRUE(isConsistent("exact", frame.find("exact")->GetCache(), false)) << "the host lists the sphere itself";
}

TEST_F(FrameStore, Visibility) {
  Frame frame(R"({ "type": 5140, "name": "off", "renderMode": 1, "children": [{ "type": 5140, "name": "below" }] },
    { "type": 5140, "name": "disabled", "params": { "906": false } }, { "type": 5140, "name": "input", "bits": 512 },
    { "type": 5140, "name": "layered", "layer": "quiet" }, { "type": 5140, "name": "plain" },
    { "type": 5160, "name": "exact", "params": { "1113": true } },
    { "type": 5160, "name": "meshed", "params": { "1113": false } })",
              R"(, "layers": [{ "id": "quiet", "params": { "990004": false } }])");
  // The mode alone does not decide: disabled and layered resolve to 0 like plain, yet they are
  // invisible. The object input is visible but not renderable, so the two questions need separate
  // answers.
  struct Case {
    char const* name;
    int mode;
    bool isVisible, isRenderable;
  };
  for (auto const& [name, mode, isVisible, isRenderable] : {Case{"off", 1, false, false},
                                                            {"below", 1, false, false},
                                                            {"disabled", 0, false, false},
                                                            {"input", 0, true, false},
                                                            {"layered", 0, false, false},
                                                            {"plain", 0, true, true}}) {
    SCOPED_TRACE(name);
    BaseObject& object = *frame.find(name);
    EXPECT_EQ(ObjectVisibility::resolveRenderMode(object), mode);
    EXPECT_EQ(ObjectVisibility::isVisible(object, nullptr), isVisible);
    EXPECT_EQ(ObjectVisibility::isVisibleAndRenderable(object, nullptr), isRenderable);
  }
  for (auto [name, isControl] : {std::pair("exact", false), {"meshed", true}}) {
    BaseObject* cache = frame.find(name)->GetCache();
    ASSERT_TRUE(cache) << name;
    // The bit is set by hand on both caches, so the different answers come from the parent's
    // parameter: the cache of the exact sphere does not count as a control object despite the bit.
    cache->SetBits(NodeBit::Control);
    EXPECT_EQ(ObjectVisibility::isControlObject(*cache), isControl) << name;
  }
}
