/*
 * Checks how the pool turns the texture tags of an object into one material. TexturedObject lays
 * out the tags as a host ray object with its assignments, createGroup hands both to the pool, and
 * the result is compared by identity with the handles that build() returns for single materials.
 * Groups are cached in the pool, so tests that go through several tag lists or overrides empty
 * that cache between cases. Further tests cover concurrent requests, the material override,
 * displacement shared by several tags, and which objects an edited override marks for rebuilding
 * between frames.
 */
#include <thread>

#include "MaterialPoolTest.h"
#include "renderer/RenderFrameData.h"
#include "renderer/materials/MaterialOverride.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using Special = Kestal::Nubrix::Detail::MaterialPoolSpecialMaterial;

namespace {

using MaterialGroups = MaterialPoolTest;

TEST_F(MaterialGroups, TagsLieOverEachOtherUpToTheOneThatHidesTheRest) {
  BaseMaterial* const first = add(native());
  BaseMaterial* const second = add(native());
  BaseMaterial* const clear = add(nativeWithOpacity(0.5f));
  for (BaseMaterial* material : {first, second, clear}) build(material);

  // The first tag lies on top. No layers: the base material stands alone.
  EntityHolder<IMaterialHandle> const bare = special(Special::ExitOpacity);
  // With zero layers the group has to be the base handle itself. A tag without a material counts
  // as no tag. A tag that ends somewhere or shows on one side leaves the bare material below it,
  // while in "clear above" the covering second tag supplies the base and the layer count is still
  // two.
  struct {
    char const* name;
    Stack<TexturedObject::Tag> tags;
    EntityHolder<IMaterialHandle> base;
    int layers;
  } const cases[] = {{"none", {}, defaultMaterial(), 0},
                     {"empty", {{nullptr}}, defaultMaterial(), 0},
                     {"covers all", {{first}}, build(first), 0},
                     {"ends somewhere", {{first, false}}, bare, 1},
                     {"one side", {{first, true, 1}}, bare, 1},
                     {"opaque above", {{first}, {second}}, build(first), 0},
                     {"clear above", {{clear}, {second}}, build(second), 2},
                     {"clear above a part", {{clear}, {second, false}}, bare, 2}};
  for (auto const& c : cases) {
    EntityHolder<IMaterialHandle> const group = TexturedObject(c.tags).createGroup(pool);
    // Emptied before the checks so that the next case cannot receive a group made for this one;
    // the local handle was taken beforehand.
    pool.clearMaterialGroupCache();
    if (c.layers == 0) {
      EXPECT_EQ(group, c.base) << c.name;
      continue;
    }
    auto const layered = dynamicPointerCast<LayeredMtlHandle>(group);
    ASSERT_TRUE(layered) << c.name;
    EXPECT_EQ(layered->data.baseMaterial.get(), c.base) << c.name;
    EXPECT_EQ(layered->data.layers.get().size(), c.layers) << c.name;
  }
}

TEST_F(MaterialGroups, EachRayTypeSeesItsOwnMaterial) {
  BaseMaterial* const normal = add(native());
  BaseMaterial* const mirrored = add(native());
  // The position of a link decides its ray type: normal, reflected, refracted, direct. Only the
  // second differs from the normal material here.
  RawMaterialData raw = linkTo({normal, mirrored, normal, normal});
  raw.data = RaySwitcherMtlData();
  BaseMaterial* const switching = add(raw);
  build(switching);
  auto const group = dynamicPointerCast<RaySwitcherMtlHandle>(TexturedObject({{switching}}).createGroup(pool));
  ASSERT_TRUE(group);
  EXPECT_EQ(group->data.normalMaterial.get(), build(normal));
  EXPECT_EQ(group->data.reflectedMaterial.get(), build(mirrored));
  // The refracted link names the normal material again, so its own entry stays empty. The visible
  // flag then tells this apart from a ray type that sees nothing.
  EXPECT_FALSE(group->data.refractedMaterial.get());
  EXPECT_TRUE(group->data.refractedVisible.get());
}

TEST_F(MaterialGroups, ThreadsShareOneMaterialPerGroupAndVisibility) {
  BaseMaterial* const material = add(native());
  build(material);
  TexturedObject const seen({{material, false}});
  TexturedObject const hidden({{material, false}});
  // The object is const, but that covers the pointer and not the ray behind it, so the switch can
  // still be changed. It has to happen before the threads start, as they share both objects.
  hidden.ray->switch1002 = 0;  // from the camera

  constexpr int THREADS = 8, ROUNDS = 200;
  // Each thread writes to its own row, so the array needs no lock; the rows are compared with one
  // another after the join. In total 8 * 200 * 2 = 3200 requests compete for two groups.
  EntityHolder<IMaterialHandle> found[THREADS][2];
  std::vector<std::thread> threads;
  for (int t = 0; t < THREADS; ++t)
    threads.emplace_back([&, t] {
      for (int i = 0; i < ROUNDS; ++i)
        for (int kind = 0; kind < 2; ++kind) {
          auto group = (kind ? hidden : seen).createGroup(pool);
          // The first round has no earlier handle to compare with. From then on the pool must
          // return the one it gave before.
          if (i) { EXPECT_EQ(group, found[t][kind]); }
          found[t][kind] = group;
        }
    });
  for (std::thread& thread : threads) thread.join();
  for (auto const& [full, limited] : found) {
    EXPECT_EQ(full, found[0][0]);
    EXPECT_EQ(limited, found[0][1]);
  }
  auto const switcher = dynamicPointerCast<RaySwitcherMtlHandle>(found[0][1]);
  ASSERT_TRUE(switcher);
  // The limited variant wraps the very handle of the unrestricted group instead of building its
  // content a second time.
  EXPECT_EQ(switcher->data.normalMaterial.get(), found[0][0]);
  EXPECT_FALSE(switcher->data.directVisible.get());

  // The masks of a group know its number: another group with the same tags has masks of its own.
  TexturedObject other({{material, false}});
  auto const assignment = other.assignments.distinctAssignments[0];
  // The same assignment stands twice, so groups 0 and 1 differ in their number alone. The tag does
  // not cover everything, which is what makes a mask necessary.
  other.assignments.distinctAssignments =
      Array<AssignedPolygonMaterials>(ArrayView<AssignedPolygonMaterials const>{assignment, assignment});
  EXPECT_FALSE(other.createGroup(pool, 1) == other.createGroup(pool, 0));
}

TEST_F(MaterialGroups, TheOverrideReplacesWhatItsListSays) {
  BaseMaterial* const own = add(native());
  BaseMaterial* const replacing = add(native());
  BaseMaterial* const foreign = BaseMaterial::Alloc(NodeType::HairMaterial);
  document->InsertMaterial(foreign);
  for (BaseMaterial* material : {own, replacing, foreign}) build(material);
  BaseObject* const object = BaseObject::Alloc(Onull);
  document->InsertObject(object, nullptr, nullptr);

  // An exclusive list names the exceptions, an inclusive one names what is replaced. An empty list
  // thus replaces everything when exclusive and nothing when inclusive. KeepForeignMaterials
  // spares the foreign material although the empty exclusive list would replace it.
  struct {
    char const* name;
    BaseMaterial* material;
    bool listsObject, listsMaterial, inclusive;
    Flags<MaterialOverrideFlag> kept;
    bool isReplaced;
  } const cases[] = {{"all", own, false, false, false, {}, true},
                     {"but this object", own, true, false, false, {}, false},
                     {"but this material", own, false, true, false, {}, false},
                     {"nothing listed", own, false, false, true, {}, false},
                     {"only this object", own, true, false, true, {}, true},
                     {"only this material", own, false, true, true, {}, true},
                     {"foreign", foreign, false, false, false, {}, true},
                     {"foreign kept", foreign, false, false, false, MaterialOverrideFlag::KeepForeignMaterials, false}};
  for (auto const& c : cases) {
    ExcludedNodes nodes;
    nodes.inclusive = c.inclusive;
    if (c.listsObject) nodes.insert(OpaqueHandle(object));
    if (c.listsMaterial) nodes.insert(OpaqueHandle(c.material));
    pool.setMaterialOverride(replacing, c.kept, &nodes);
    EXPECT_EQ(TexturedObject({{c.material}}, object).createGroup(pool), build(c.isReplaced ? replacing : c.material))
        << c.name;
    // The same material on the same object has a different answer under the next override, so its
    // group must be made anew.
    pool.clearMaterialGroupCache();
  }

  // Objects that wear the tags of the same parent are told apart.
  ExcludedNodes onlyObject;
  onlyObject.inclusive = true;
  onlyObject.insert(OpaqueHandle(object));
  pool.setMaterialOverride(replacing, {}, &onlyObject);
  TexturedObject const sibling({{own}}), listed({{own}}, object);
  // Both rays now share the texture link and differ in their own link. The cache is not emptied
  // between the two requests below, so a group found by its tags alone would give the listed
  // object the sibling's material.
  listed.ray->textureLink = sibling.ray->textureLink;
  EXPECT_EQ(sibling.createGroup(pool), build(own));
  EXPECT_EQ(listed.createGroup(pool), build(replacing));
}

TEST_F(MaterialGroups, DisplacementsOfAllTagsShareOneRangeOfLevels) {
  auto addDisplaced = [&](float low, float high) {
    DisplacementMaterialData displacement;
    displacement.enabled = true;
    displacement.minLevel = low;
    displacement.maxLevel = high;
    displacement.map = MaterialMapSlot(1.f);
    // Half opacity keeps an upper tag from hiding the ones below, so that two displacements can
    // meet in one group.
    BaseMaterial* const material = add(nativeWithOpacity(0.5f), displacement);
    build(material);
    return material;
  };
  BaseMaterial* const low = addDisplaced(0, 1);
  BaseMaterial* const high = addDisplaced(-1, 3);
  BaseMaterial* const flat = add(native());
  build(flat);
  auto getDisplacement = [&](Stack<TexturedObject::Tag> const& tags) {
    return pool.createDisplacementForMaterialGroup(TexturedObject(tags).assignments, 0, nullptr, nullptr);
  };

  EXPECT_FALSE(getDisplacement({{flat}}).enabled.get());
  EXPECT_FALSE(getDisplacement({{low, true, 2}}).enabled.get());  // on the back only

  DisplacementMaterialData const single = getDisplacement({{low}});
  // One covering tag passes its displacement on as it is: the range stays 0 to 1 and the constant
  // does not turn into a map.
  EXPECT_EQ(single.maxLevel.get(), 1);
  EXPECT_FALSE(single.map.get().map);
  EXPECT_TRUE(getDisplacement({{flat}, {low}}).map.get().map);  // needs the mapping of its own tag

  DisplacementMaterialData const both = getDisplacement({{low}, {high}});
  EXPECT_TRUE(both.enabled.get());
  // The shared range spans both tags: the lower minimum of 0 and -1, and the higher maximum of 1
  // and 3. The two constants now have to be combined, which takes a map.
  EXPECT_EQ(both.minLevel.get(), -1);
  EXPECT_EQ(both.maxLevel.get(), 3);
  EXPECT_TRUE(both.map.get().map);

  // The group's material carries it.
  auto const group = dynamicPointerCast<NativeMtlHandle>(TexturedObject({{low}}).createGroup(pool));
  ASSERT_TRUE(group);
  EXPECT_TRUE(group->data.common.get().displacement.get().enabled.get());
}

TEST_F(MaterialGroups, AnEditedOverrideConcernsTheObjectsThatItReachesOrReached) {
  // SetUp started the pool without flags; this test starts it again as an interactive one.
  pool.initialize(document, MaterialPool::Flag::Interactive);
  BaseMaterial* const replacing = add(native());
  RenderFrameData frame;
  BaseMaterial* const worn[] = {add(native()), add(native())};
  BaseObject* objects[2];
  TexturedObject* rays[2];
  for (int i = 0; i < 2; ++i) {
    objects[i] = BaseObject::Alloc(Onull);
    document->InsertObject(objects[i], nullptr, nullptr);
    // Kept on the heap because the frame refers to the rays through the whole test; they are
    // deleted after the frame has been cleared.
    rays[i] = new TexturedObject({{worn[i]}}, objects[i]);
    frame.addRayObject(ManualRayObject(rays[i]->ray));
  }
  ExcludedNodes const all;
  ExcludedNodes butFirst;
  butFirst.insert(OpaqueHandle(objects[0]));
  ExcludedNodes onlySecondMaterial;
  onlySecondMaterial.inclusive = true;
  onlySecondMaterial.insert(OpaqueHandle(worn[1]));
  // The rows build on one another, as an edit is judged against the override before it. "without
  // the first" concerns the first object because it loses the replacement, while the second keeps
  // it. "switched off" then concerns the second alone, since the first was already free.
  struct {
    char const* name;
    BaseMaterial* material;
    ExcludedNodes const& nodes;
    bool isConcerned[2];
  } const edits[] = {{"switched on", replacing, all, {true, true}},
                     {"as before", replacing, all, {false, false}},
                     {"without the first", replacing, butFirst, {true, false}},
                     {"switched off", nullptr, butFirst, {false, true}},
                     {"still off", nullptr, all, {false, false}},
                     {"for one material", replacing, onlySecondMaterial, {false, true}}};
  for (auto const& edit : edits) {
    pool.setMaterialOverride(edit.material, {}, &edit.nodes);
    // Compares the new override with the previous one and records the affected objects in the
    // frame's changes. It must follow setMaterialOverride, and the flush below empties the record
    // for the next row.
    pool.prepareObjectMaterials(frame);
    for (int i = 0; i < 2; ++i)
      EXPECT_EQ(frame.changes.rebuiltRayObjects.contains(C4DNodeUuid(objects[i])), edit.isConcerned[i])
          << edit.name << ", object " << i;
    frame.flushChanges();
  }
  // Lets go of the rays before their owners free them.
  frame.clear();
  for (TexturedObject* ray : rays) delete ray;
}

TEST_F(MaterialGroups, SurfacesOutsideEveryTagStayVisibleFromFrameToFrame) {
  auto const bare = dynamicPointerCast<NativeMtlHandle>(special(Special::ExitOpacity));
  auto const map = dynamicPointerCast<AbstractCinemaMap>(bare->data.common.get().opacity.get().map);
  ASSERT_TRUE(map);
  // A reset detaches the maps of ordinary shaders, but the bare material is kept from frame to
  // frame, so its opacity map has to survive. Finalizing the pool ends it, and TearDown then
  // finalizes the pool once more.
  pool.reset();
  EXPECT_FALSE(map->isDetached());
  pool.finalize();
  EXPECT_TRUE(map->isDetached());
}

}
