/*
 * Tests the helpers for nodes and documents: walking caches, finding lights, resolving instances,
 * replacing links, undo groups, units, unique ids and locked node references. Most tests describe
 * a small scene as JSON, have parse() turn it into the fixture's document, look objects up by name
 * and compare the outcome with a text or a table. The document belongs to the fixture, which frees
 * it with the objects in it after the test.
 */
#include <algorithm>
#include <atomic>
#include <thread>

#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeTypes.h"
#include "lights/LightChecks.h"
#include "materials/nodesystem/LinkReplacement.h"
#include "support/RunningHost.h"
#include "utils/C4DNodeRef.h"
#include "utils/C4DUniqueId.h"
#include "utils/DocumentUtils.h"
#include "utils/InstanceWrapper.h"
#include "utils/NodeUtils.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

class NodeTools : public RunningHost {
 protected:
  // Takes the members of the scene without the outer braces, which are added here. Call it once
  // per test: a second call would replace the pointer, and TearDown() frees just the document it
  // finds there.
  BaseDocument& parse(std::string const& content) {
    ::String error;
    document = ParseDocument((R"({ "cinema": 1, )" + content + "}").c_str(), &error);
    // A mistake in the JSON ends the test with the parser's message instead of a null pointer
    // further on.
    if (!document) throw std::runtime_error(error.ToUtf8());
    // Brings animation, expressions and caches up to date before the test looks at the nodes.
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
    return *document;
  }
  void TearDown() override {
    // The pointer is still null in tests that parse nothing.
    BaseList2D::Free(document);
    RunningHost::TearDown();
  }
  BaseDocument* document = nullptr;
};

namespace {

std::string getLeaves(BaseObject* root, Flags<CacheIterationFlag> flags) {
  std::string names;
  for (BaseObject* leaf : Nubrix::Detail::C4DCacheIterator(root, flags)) names += leaf->GetName().ToUtf8() + " ";
  return names;
}
// Without a parent the new object is in no document, and the caller has to pass it on or free it.
BaseObject* makeObject(int type, char const* name, BaseObject* parent = nullptr) {
  BaseObject* object = BaseObject::Alloc(type);
  object->SetName(name);
  if (parent) object->InsertAsLastChild(parent);
  return object;
}

}

TEST_F(NodeTools, CachesStandForTheirGenerators) {
  using enum CacheIterationFlag;
  parse(R"("layers": [{ "id": "quiet", "params": { "990004": false } }], "objects": [
    { "type": 5140, "name": "off", "renderMode": 1, "children": [
      { "type": 5102, "name": "dark" }, { "type": 5102, "name": "lit", "renderMode": 0 } ] },
    { "type": 5140, "name": "generator", "children": [{ "type": 5102, "name": "input" }] },
    { "type": 5102, "name": "layered", "layer": "quiet", "children": [{ "type": 5102, "name": "below" }] },
    { "type": 5102, "name": "control", "bits": 512 }, { "type": 5102, "name": "last" }])");
  // generator > group > (group > first, second), third
  BaseObject* generator = document->FindObject("generator");
  BaseObject* cache = makeObject(Onull, "cache");
  BaseObject* inner = makeObject(Onull, "inner", cache);
  makeObject(Olight, "first", inner);
  makeObject(Olight, "second", inner);
  makeObject(Olight, "third", cache);
  // From here on the cache stands for the generator, and its child "input" must no longer turn up.
  // The cache is now the generator's, so the test does not free it.
  generator->SetCache(cache);

  BaseObject* first = document->GetFirstObject();
  Flags<CacheIterationFlag> const all = Flags(Children) | RootSiblings;
  // Groups contribute their children but not themselves, and "control" is left out because of its
  // bits.
  EXPECT_EQ(getLeaves(first, all), "dark lit first second third layered below last ");
  // "dark" takes its visibility from the hidden parent, while "lit" has a setting of its own that
  // overrides it. The layer hides "layered" but not its child "below", which is not on that layer.
  EXPECT_EQ(getLeaves(first, all | RenderVisible), "lit first second third below last ");
  EXPECT_EQ(getLeaves(document->FindObject("dark"), RenderVisible), "") << "ancestors count";
  // Without RootSiblings the walk stays with the generator and does not go on to "layered".
  EXPECT_EQ(getLeaves(generator, CacheContents), "first second third ");
  EXPECT_EQ(getLeaves(nullptr, all), "");
}

TEST_F(NodeTools, Lights) {
  parse(R"("materials": [{ "id": "glow", "type": 5703 }], "objects": [
    { "type": 5102, "id": "lamp", "name": "lamp" },
    { "type": 5140, "name": "group", "children": [{ "type": 5140, "children": [{ "type": 5102 }] }] },
    { "type": 5140, "name": "dark", "renderMode": 1, "children": [{ "type": 5102 }] },
    { "type": 5126, "name": "instance", "params": { "1001": { "link": "lamp" } } },
    { "type": 5126, "id": "a", "name": "circle", "params": { "1001": { "link": "a" } } },
    { "type": 5140, "name": "empty" }])");
  using enum LightCheckFlags;
  struct Case {
    char const* name;
    Flags<LightCheckFlags> flags;
    bool isLight;
  };
  // A light two levels down makes "group" a light only with Children, and a hidden parent rules it
  // out unless visibility is ignored. "circle" is an instance of itself: following its link has to
  // end with false, not run forever.
  for (auto const& [name, flags, isLight] : {Case{"lamp", {}, true},
                                             {"group", {}, false},
                                             {"group", Children, true},
                                             {"dark", Children, false},
                                             {"dark", Flags(Children) | IgnoreVisibility, true},
                                             {"instance", ResolveInstances, true},
                                             {"circle", Flags(ResolveInstances) | Children, false},
                                             {"empty", Children, false}})
    EXPECT_EQ(isLightNode(document->FindObject(name), nullptr, flags), isLight) << name << " " << flags.getBits();
  EXPECT_FALSE(hasLightInCache(document->FindObject("instance"), nullptr, {}));
}

TEST_F(NodeTools, InstancesBecomeObjects) {
  // "far" points to an instance that points to the ball, so links must be followed through several
  // steps. "self" points to the group it lies in, so a copy of its target would contain itself
  // again.
  parse(R"("materials": [{ "id": "red", "type": 5703, "name": "Red" }], "objects": [
    { "type": 5140, "id": "root", "name": "root", "children": [
      { "type": 5126, "name": "one", "pos": [1,0,0], "params": { "1001": { "link": "ball" } } },
      { "type": 5126, "name": "two", "pos": [2,0,0], "params": { "1001": { "link": "ball" } } },
      { "type": 5126, "name": "far", "pos": [3,0,0], "params": { "1001": { "link": "other" } } },
      { "type": 5126, "name": "self", "params": { "1001": { "link": "root" } } } ] },
    { "type": 5126, "id": "other", "name": "other", "params": { "1001": { "link": "ball" } } },
    { "type": 5160, "id": "ball", "name": "ball", "tags": [{ "type": 5616, "material": "red" }] }])");
  BaseObject* root = document->FindObject("root");
  // The root is no instance, so the same node comes back and just its children change.
  EXPECT_EQ(replaceInstancesWithCopies(root, document).node, root);
  std::string found;
  for (BaseObject* child = root->GetDown(); child; child = child->GetNext()) {
    auto* tag = static_cast<TextureTag*>(child->GetTag(NodeType::TextureTag));
    ASSERT_TRUE(tag);
    found += child->GetName().ToUtf8() + ":" + std::to_string(child->GetType()) + ":" +
             std::to_string(int(child->GetAbsPos().x)) + ":" + tag->GetMaterial()->GetName().ToUtf8() + " ";
  }
  // The copies have the ball's type but the name and position of their instance, and each gets its
  // own material, named after both: "Red" and "one" give "Red_one". "self" cannot be resolved and
  // is gone.
  EXPECT_EQ(found, "one:5160:1:Red_one two:5160:2:Red_two far:5160:3:Red_far ");
  auto* original = static_cast<TextureTag*>(document->FindObject("ball")->GetTag(NodeType::TextureTag));
  // The ball outside the root keeps its material, which shows that the copies were not made by
  // renaming it.
  EXPECT_EQ(original->GetMaterial()->GetName().ToUtf8(), "Red");
}

TEST_F(NodeTools, ElementsOfInstances) {
  parse(R"("objects": [{ "type": 5126, "name": "one", "pos": [1,0,0], "params": { "1002": 1 } },
    { "type": 5126, "name": "many", "params": { "1002": 2 },
      "instances": [[[5,0,0],[1,0,0],[0,1,0],[0,0,1]], [[6,0,0],[1,0,0],[0,1,0],[0,0,1],[0,1,0]]] }])");
  std::vector<C4DInstanceData> elements;
  // The plain instance gives one element from its own matrix, the multi-instance one per entry of
  // its list: 1 + 2 = 3.
  for (char const* name : {"one", "many"})
    for (C4DInstanceData const& element : iterateInstances(document->FindObject(name))) elements.push_back(element);
  ASSERT_EQ(elements.size(), 3u);
  EXPECT_EQ(elements[0].matrix.offset, Vector(1, 0, 0));
  EXPECT_FALSE(elements[0].isMultiInstance);
  EXPECT_EQ(elements[2].matrix.offset, Vector(6, 0, 0));
  EXPECT_EQ(elements[2].colour, Vector(0, 1, 0));
  // The index counts within its own object, so the third element overall is number 1 of "many".
  EXPECT_EQ(elements[2].index, 1);
}

// --- documents ---

TEST_F(NodeTools, LinksAreReplacedEverywhereWithOneStepPerNode) {
  parse(R"("materials": [{ "id": "old", "type": 5703, "name": "old" }, { "id": "new", "type": 5703, "name": "new" }],
    "objects": [{ "type": 5140, "id": "x", "name": "x" }, { "type": 5140, "id": "y", "name": "y" },
                { "type": 5140, "name": "user", "children": [{ "type": 5140, "tags": [{ "type": 5637 }] }] }])");
  // The old material is linked in each place the replacement has to reach: twice in one container,
  // two containers deep, in a list and on the tag of a child object.
  constexpr int LINK = 70001, SAME = 70002, INNER = 70003, LIST = 70004, LIST_TYPE = 1009290;
  BaseMaterial* oldNode = document->GetFirstMaterial();
  BaseMaterial* newNode = oldNode->GetNext();
  BaseObject* user = document->FindObject("user");
  BaseContainer* data = user->GetDataInstance();
  BaseContainer inner, innermost;
  innermost.SetLink(LINK, oldNode);
  inner.SetContainer(INNER, innermost);
  data->SetLink(LINK, oldNode);
  data->SetLink(SAME, oldNode);
  data->SetContainer(INNER, inner);
  InExcludeData* list = InExcludeData::Alloc();
  // The numbers 1 to 3 are flags. They show that the list keeps its order, length and flags when
  // one entry is exchanged.
  list->InsertObject(oldNode, 1);
  list->InsertObject(document->FindObject("x"), 2);
  list->InsertObject(document->FindObject("y"), 3);
  data->SetData(LIST, GeData(LIST_TYPE, *list));
  // The list can go now: isReplaced() reads the entries from the container later on.
  InExcludeData::Free(list);
  BaseTag* tag = user->GetDown()->GetTag(NodeType::CompositingTag);
  tag->GetDataInstance()->SetLink(LINK, oldNode);

  // Fetches the container anew on each call, since the replacement and the undo both work on the
  // node in between.
  auto isReplaced = [&](BaseList2D* node) {
    BaseContainer const& c = *user->GetDataInstance();
    auto* entries = static_cast<InExcludeData*>(c.FindCustomData(LIST, LIST_TYPE));
    return c.GetLink(LINK, document) == node && c.GetLink(SAME, document) == node &&
           c.FindContainer(INNER)->FindContainer(INNER)->GetLink(LINK, document) == node && entries->GetCount() == 3 &&
           entries->ObjectFromIndex(document, 0) == node && entries->FlagsAt(0) == 1 &&
           entries->ObjectFromIndex(document, 1) == document->FindObject("x") && entries->FlagsAt(2) == 3 &&
           tag->GetDataInstance()->GetLink(LINK, document) == node;
  };
  ASSERT_TRUE(isReplaced(oldNode));
  {
    // The group is closed when the handle goes out of scope, which has to happen before Undo() is
    // called.
    UndoHandle undo(*document, UndoHandle::Mode::OwnGroup);
    replaceDocumentLinksWithUndo(&undo, *document, *oldNode, *newNode);
  }
  EXPECT_TRUE(isReplaced(newNode));
  EXPECT_TRUE(document->Undo());
  EXPECT_TRUE(isReplaced(oldNode)) << "one group holds every step";
  // A null handle is allowed: the links are replaced, but no undo step is asked for.
  replaceDocumentLinksWithUndo(nullptr, *document, *oldNode, *newNode);
  EXPECT_TRUE(isReplaced(newNode));
}

TEST_F(NodeTools, UndoGroups) {
  parse(R"("objects": [{ "type": 5140, "name": "a" }])");
  BaseObject* object = document->GetFirstObject();
  auto rename = [&](UndoHandle& undo, char const* name) {
    // The old state has to be recorded before the change; afterwards there would be nothing to go
    // back to.
    undo.addUndo(UNDOTYPE::CHANGE_SMALL, object);
    object->SetName(name);
  };
  {
    UndoHandle undo(*object, UndoHandle::Mode::OwnGroup);
    rename(undo, "b");
    // The group moves with the handle, so "b" and "c" belong together although two handles
    // recorded them.
    UndoHandle taken = std::move(undo);
    rename(taken, "c");
    // Ends the group, so the change to "d" is undone by itself. The first Undo() gives "c", the
    // second skips "b" and gives "a", and the third finds nothing, which shows that the emptied
    // handle left no group behind.
    taken.reset();
    rename(taken, "d");
  }
  EXPECT_TRUE(document->Undo());
  EXPECT_EQ(object->GetName().ToUtf8(), "c");
  EXPECT_TRUE(document->Undo());
  EXPECT_EQ(object->GetName().ToUtf8(), "a");
  EXPECT_FALSE(document->Undo());

  document->EnableUndo(false);
  // Neither handle can record anything, one because undo is switched off in the document and one
  // because it has no document. Callers need not check for this before they edit.
  UndoHandle refused(*document, UndoHandle::Mode::OwnGroup), none(UndoHandle::Initialization::NoDocument, {});
  rename(refused, "e");
  rename(none, "f");
  EXPECT_EQ(object->GetName().ToUtf8(), "f") << "edits go on without undo";
}

TEST_F(NodeTools, UnitsOfDocuments) {
  parse(R"("objects": [])");
  // Without a document the scale is 1, so lengths stay as they are.
  EXPECT_EQ(getDocumentToMmUnitScale(nullptr), 1);
  UnitScaleData* unit = UnitScaleData::Alloc();
  unit->SetUnitScale(2, DOCUMENT_UNIT::Metre);
  document->GetSettingsInstance(2)->SetData(2117, GeData(200000275, *unit));
  // Two metres to the unit are 2 * 1000 mm.
  EXPECT_DOUBLE_EQ(getDocumentToMmUnitScale(document), 2000);
  UnitScaleData::Free(unit);
  // The polygon belongs to the caller, who frees it.
  PolygonObject* dummy = allocDummyPolygon();
  EXPECT_EQ(std::tuple(dummy->GetPointCount(), dummy->GetPolygonCount()), std::tuple(1, 1));
  BaseList2D::Free(dummy);
}

// --- identities ---

TEST_F(NodeTools, UniqueIdsAreKept) {
  // Default construction makes a new id each time, so two of them must differ.
  C4DUniqueID const id, other;
  EXPECT_FALSE(id == other);
  std::byte bytes[16];
  id.write(bytes);
  EXPECT_EQ(C4DUniqueID::read(bytes), id);

  BaseContainer container;
  id.write(container, 5);
  EXPECT_EQ(C4DUniqueID::read(container, 5).value(), id);
  // The id lies in a container of its own under the given number. Replacing one of its parts by a
  // value of another type must make the whole id unreadable, not give a wrong one.
  container.FindContainer(5)->SetInt32(1, 7);
  EXPECT_FALSE(C4DUniqueID::read(container, 5)) << "a 32-bit number is no part of an id";
  EXPECT_FALSE(C4DUniqueID::read(container, 6));

  Filename const name((folder / "id").c_str());
  // Writing has to come first, as the second round reads the file the first one left.
  for (FILEOPEN mode : {FILEOPEN::Write, FILEOPEN::Read}) {
    HyperFile* file = HyperFile::Alloc();
    ASSERT_TRUE(file->Open(1, name, mode));
    if (mode == FILEOPEN::Write) {
      EXPECT_TRUE(id.write(*file));
    } else {
      EXPECT_EQ(C4DUniqueID::read(*file).value(), id);
      EXPECT_FALSE(C4DUniqueID::read(*file)) << "the file has ended";
    }
    file->Close();
    HyperFile::Free(file);
  }

  std::atomic<uint64_t> sessions[4];
  std::vector<std::thread> threads;
  // The threads ask at the same time, and all must get the same number. The loop variable is
  // itself a reference, so the capture leads to the array element and stays valid after the loop
  // step.
  for (auto& session : sessions) threads.emplace_back([&] { session = C4DUniqueID::getSessionUid(); });
  for (std::thread& thread : threads) thread.join();
  for (auto& session : sessions) EXPECT_EQ(session, C4DUniqueID::getSessionUid());
}

// A locked node cannot be freed; a freed one cannot be locked.
TEST_F(NodeTools, ObservedNodes) {
  parse(R"("objects": [{ "type": 5140 }])");
  BaseObject* node = document->GetFirstObject();
  EXPECT_FALSE(ObservableNodeRef(*node).lockExistence()) << "supports no observation";

  // The node offers no storage for observers, so the test builds one by hand and plays the part of
  // the node's owner.
  auto existence = makeSharedPtr<Nubrix::Detail::C4DObservableNodeStorage>();
  existence->node = node;
  ObservableNodeRef reference;
  reference.storage = existence;
  C4DLockedNodeRef locked = reference.lockExistence();
  ASSERT_EQ(locked.get(), node);
  // A second lock from the same thread is granted while the first is still held.
  C4DLockedNodeRef second = reference.lockExistence();
  // The assignment gives up the lock that "second" held and takes over the other, so one lock is
  // left.
  second = std::move(locked);
  EXPECT_EQ(second.get(), node);
  EXPECT_FALSE(locked);

  std::atomic<bool> isFreed{false};
  // Does what freeing the node would do: it has to wait for the storage's lock before it may clear
  // the pointer.
  std::thread freeing([&] {
    std::lock_guard lock(existence->lock);
    existence->node = nullptr;
    isFreed = true;
  });
  // Gives the thread time to reach the lock. If it starts later than that, the check still holds,
  // so a slow machine cannot make the test fail.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  EXPECT_FALSE(isFreed);
  // Has to come before join(), as the thread waits for this lock and the two would otherwise wait
  // for each other.
  second.unlock();
  freeing.join();
  // Refused here because the pointer is null, and below because the storage itself is gone: the
  // reference does not keep it alive.
  EXPECT_FALSE(reference.lockExistence());
  existence.reset();
  EXPECT_FALSE(reference.lockExistence());
}
