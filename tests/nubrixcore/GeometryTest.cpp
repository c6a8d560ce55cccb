/*
 * Renders small scenes through the core, then checks where geometry ends up by reading pixels of a
 * 48 x 32 image, and what it costs by reading the core's statistics. PlacementTest fixes a view
 * from above and turns ground coordinates into pixels; ReliefTest builds on it with a layer of
 * normals and a displaced material. A test fills the scene, changes settings, calls render() and
 * only then reads. Several tests change the scene and render again with the same core, so updates
 * are checked as well as first builds. A test that makes a new core loses the fixture's camera
 * unless it copies it over.
 */
#include <numbers>

#include "CoreFixture.h"

namespace Kestal::Nubrix {

namespace {

// Relies on a fresh AffineTm being the identity and writes only the fourth column, so the result
// moves without turning or scaling. Some tests then overwrite the other columns.
AffineTm makeOffset(float x, float y, float z) {
  AffineTm result;
  result.m[0][3] = x;
  result.m[1][3] = y;
  result.m[2][3] = z;
  return result;
}

}

// Pixels are counted by their coverage: the camera looks down at unit squares on an empty ground.
class PlacementTest : public CoreTest {
 protected:
  PlacementTest() {
    CameraData& camera = core->getScene().getCameraData();
    camera.type = CameraType::Orthographic;
    camera.position = AnimatedType<Pos>(Pos(0, 10, 0));
    camera.target = AnimatedType<Pos>(Pos(0, 0, 0));
    // The view runs along y, so up has to be a direction on the ground; z then points to the top
    // of the image.
    camera.up = AnimatedType<Dir>(Dir(0, 0, 1));
    camera.orthographicWidth = AnimatedType<float>(6.f);  // a pixel is 1/8 wide, the image 6 x 4
  }
  // The two vectors reach from the centre to the sides, so halves give a square of side 1 around
  // the origin, made of two triangles.
  EntityHolder<IGeometryObject> makeSquare() { return makeQuad({}, {0, 0, 0.5f}, {0.5f, 0, 0}); }
  // Coverage at a place of the ground.
  float getCoverage(float x, float z) {
    auto image = read(*core);
    // The ground's origin is the middle: (0, 0) gives column 3 * 8 = 24 and row 2 * 8 = 16. Rows
    // count downwards, hence 2 - z. Keep x in [-3, 3) and z in (-2, 2], or the pixel lies outside
    // the image.
    return image(int((x + 3) * 8), int((2 - z) * 8)).a;
  }
};

TEST_F(PlacementTest, InstancesShareAGroupAndMayBeAddedAnew) {
  IGeometryGroup* group = core->getScene().createGeometryGroup();
  group->addObject(makeSquare());
  group->addInstance(makeOffset(-2, 0, 1), NO_SOURCE);
  group->addInstance(makeOffset(2, 0, -1), NO_SOURCE);
  core->render();
  EXPECT_EQ(getCoverage(-2.1f, 1), 1);
  EXPECT_EQ(getCoverage(2.1f, -1), 1);
  EXPECT_EQ(getCoverage(0, 0), 0);
  // The square's two triangles count once as unique, but once per instance as instanced: 2 * 2 =
  // 4.
  EXPECT_EQ(core->getStats().getValue(StatId::UniquePrimitives), 2);
  EXPECT_EQ(core->getStats().getValue(StatId::InstancedPrimitives), 4);

  // After a reset the geometry serves the next instances, until new geometry comes.
  group->reset();
  group->addInstance(makeOffset(0, 0, 0), NO_SOURCE);
  core->render();
  EXPECT_EQ(getCoverage(0, 0), 1);
  EXPECT_EQ(getCoverage(-2.1f, 1), 0);
  // Unlike the reset above, this one is followed by new geometry, which must replace the old
  // square: x = 1 is covered and x = 0 is not.
  group->reset();
  group->addObject(makeQuad({1, 0, 0}, {0, 0, 0.5f}, {0.5f, 0, 0}));
  group->addInstance(makeOffset(0, 0, 0), NO_SOURCE);
  core->render();
  EXPECT_EQ(getCoverage(0, 0), 0);
  EXPECT_EQ(getCoverage(1, 0), 1);
}

TEST_F(PlacementTest, SeveralThreadsAddInstancesAtOnce) {
  constexpr int THREADS = 4, COUNT = 500;
  IGeometryGroup* groups[2];
  for (IGeometryGroup*& group : groups) {
    group = core->getScene().createGeometryGroup();
    group->addObject(makeSquare());
  }
  // Each thread alternates between the groups, so both groups get instances from several threads
  // while materials are being added too. Threads 0 to 3 place theirs at x = -2 to 1.
  auto const addAll = [&](int thread) {
    for (int i = 0; i < COUNT; ++i)
      groups[i % 2]->addInstance(makeOffset(float(thread - 2), 0, 0), NO_SOURCE)->addMaterial(makeDiffuse({1, 1, 1}));
  };
  {
    // A jthread joins when it is destroyed, so the end of this block waits until all instances are
    // added; the render must not start earlier.
    std::vector<std::jthread> threads;
    for (int i = 0; i < THREADS; ++i) threads.emplace_back(addAll, i);
  }
  core->render();
  // The 2 stands for the triangles of a square, not for the groups: 4 * 500 instances make 4000
  // triangles.
  EXPECT_EQ(core->getStats().getValue(StatId::InstancedPrimitives), 2 * THREADS * COUNT);
  EXPECT_EQ(getCoverage(-2, 0), 1);
}

TEST_F(PlacementTest, ChangedObjectsAreBuiltAgain) {
  auto mesh = makeSquare();
  add(*core, mesh, makeDiffuse({1, 1, 1}));
  core->render();
  EXPECT_EQ(getCoverage(0, 0), 1);
  // The mesh is edited directly after it was rendered, with no call that tells the scene, so the
  // next render has to find the change by itself.
  auto& data = static_cast<TriangleObject&>(*mesh).data;
  // Only the snapshots are replaced. The old triangles still fit, because both quads come from
  // makeQuad and number their corners alike.
  data.mbSnapshots = static_cast<TriangleObject&>(*makeQuad({2, 0, 0}, {0, 0, 0.5f}, {0.5f, 0, 0})).data.mbSnapshots;
  core->render();
  EXPECT_EQ(getCoverage(0, 0), 0);
  EXPECT_EQ(getCoverage(2, 0), 1);
}

// Their tree outlives the one that it was made from, and goes with the last of them.
TEST_F(PlacementTest, EqualMeshesShareATree) {
  constexpr int COUNT = 100;
  auto const fill = [&](bool areEqual) {
    for (int i = 0; i < COUNT; ++i) {
      // Unequal meshes are shifted by 0.0001 more each time, 0.0099 at most: hardly visible, but
      // enough that no two have the same vertices.
      auto const mesh = makeQuad({areEqual ? 0 : i * 1e-4f, 0, 0}, {0, 0, 0.5f}, {0.5f, 0, 0});
      add(*core, mesh, makeDiffuse({1, 1, 1}), makeOffset(i % 2 ? 2 : -2, 0, 1));
    }
    core->render();
    return core->getStats().getValue(StatId::GeometryBytes);
  };
  auto const different = fill(false);
  core->getScene().clear();
  // The first figure was taken before clear(), from as many meshes with as many triangles, so only
  // the sharing can account for the difference.
  EXPECT_LT(fill(true), different / 2);
  EXPECT_EQ(getCoverage(2.1f, 1), 1);

  core->getScene().clear();
  core->getSettings().set(Setting::Interactive, true);
  core->prepareInteractive();
  IGeometryGroup* groups[3];
  // Three groups get equal squares of their own at x = -2, 0 and 2. Then the first changes its
  // object and the last is removed; the middle one must keep its square through both.
  for (int i = 0; i < 3; ++i) {
    groups[i] = core->getScene().createGeometryGroup();
    groups[i]->addObject(makeSquare());
    groups[i]->addInstance(makeOffset(float(2 * i - 2), 0, 0), NO_SOURCE);
  }
  core->render();
  groups[0]->setObject(makeQuad({0, 0, 1}, {0, 0, 0.5f}, {0.5f, 0, 0}));
  core->getScene().removeGeometryGroup(groups[2]);
  core->render();
  EXPECT_EQ(getCoverage(-2, 0), 0);
  EXPECT_EQ(getCoverage(-2, 1), 1);
  EXPECT_EQ(getCoverage(0, 0), 1);
  EXPECT_EQ(getCoverage(2, 0), 0);

  // What shares an object may have more of its own.
  auto const shared = makeSquare();
  // groups[2] has left the scene, so only the first two are filled again.
  for (int i = 0; i < 2; ++i) {
    groups[i]->reset();
    groups[i]->addObject(shared);
    if (i) groups[i]->addObject(makeQuad({0, 0, 1}, {0, 0, 0.5f}, {0.5f, 0, 0}));
    groups[i]->addInstance(makeOffset(float(2 * i - 2), 0, 0), NO_SOURCE);
  }
  core->render();
  // The extra square at z = 1 belongs to group 1 alone; sharing the other object must not carry it
  // into group 0.
  EXPECT_EQ(getCoverage(-2, 1), 0);
  EXPECT_EQ(getCoverage(0, 1), 1);
}

// The same picture in less memory
TEST_F(PlacementTest, LargeMeshesHaveCompactTreesWhenMemoryIsShort) {
  constexpr int SIDE = 160;
  auto const terrain = makeEntity<TriangleObject>();
  TriangleObject::MbSnapshot snapshot;
  // A grid of 161 x 161 vertices over a unit square: i % 161 is the column, i / 161 the row.
  for (int i = 0; i < (SIDE + 1) * (SIDE + 1); ++i)
    snapshot.vertices.appendItem({float(i % (SIDE + 1)) / SIDE, 0, float(i / (SIDE + 1)) / SIDE});
  terrain->data.mbSnapshots.appendItem(snapshot);
  ListPropertyValue<TriangleObject::Triangle> triangles;
  // Each cell starts at its lowest vertex, so the last row is not visited and the last column is
  // skipped. Cell 0 gives the triangles (0, 161, 1) and (1, 161, 162); in all there are 160 * 160
  // * 2 = 51200.
  for (int i = 0; i < SIDE * (SIDE + 1); ++i)
    if (int const above = i + SIDE + 1; i % (SIDE + 1) < SIDE)
      triangles.appendItems({{{{i, above, i + 1}}, {{i + 1, above, above + 1}}}});
  terrain->data.triangles = triangles;

  int64_t bytes[2];
  for (bool const isShort : {false, true}) {
    // Set before the core is made, so that the core meets this figure from its start.
    LowSystemMemoryChecker::setFreeMemory(isShort ? 15'000'000 : 4'000'000'000);
    auto const next = createCore();
    next->getScene().getCameraData() = core->getScene().getCameraData();
    add(*next, terrain, makeDiffuse({1, 1, 1}));
    next->render();
    bytes[isShort] = next->getStats().getValue(StatId::GeometryBytes);
    // Column 28 and row 12 are x = 0.5 and z = 0.5, the middle of the terrain.
    EXPECT_EQ(read(*next)(28, 12).a, 1);
  }
  // The figure is static and would otherwise last into later tests. A failed EXPECT does not leave
  // the test, so this line is reached even then.
  LowSystemMemoryChecker::setFreeMemory({});
  EXPECT_LT(bytes[1], bytes[0] * 2 / 3);
}

TEST_F(PlacementTest, AHandfulOfObjectsLooksAsInACrowd) {
  AffineTm tilted = makeOffset(0.5f, 1.5f, 0.2f);  // mirrored, too
  // In x and y the determinant is -0.64 - 0.36 = -1, which mirrors; z is stretched to twice its
  // length.
  float const turn[3][3] = {{-0.8f, 0.6f, 0}, {0.6f, 0.8f, 0}, {0, 0, 2}};
  // Copies three of the four columns, so the offset set above stays.
  for (int row = 0; row < 3; ++row) std::copy_n(turn[row], 3, tilted.m[row]);
  auto const veil = makeEntity<NativeMtlHandle>();
  veil->data.common.edit()->opacity = MaterialMapSlot(0.5f);
  BitmapImpl<Rgb, false> images[2];
  for (bool const isCrowd : {false, true}) {
    core = createCore();
    add(*core, makeQuad({}, {0, 0, 0.5f}, {0.7f, 0, 0}), veil, tilted);
    add(*core, makeEntity<SphereObject>(), makeDiffuse({0.8f, 0.2f, 0.2f}), makeOffset(-2, 1, 0));
    addFloorAndLight(*core);  // after those that rays meet in another space
    // Ten specks far below the scene raise the number of objects without showing in the picture,
    // so both images should agree.
    for (int i = 0; i < 10 && isCrowd; ++i)
      add(*core, makeQuad({}, {0, 0, 0.01f}, {0.01f, 0, 0}), veil, makeOffset(float(i), -1000, 0));
    core->render();
    images[isCrowd] = read(*core);
  }
  // Two black images would agree as well, so the first must hold some light.
  EXPECT_GT(getMean(images[0]).g, 0.05f);
  int others = 0;  // a path may take another turn where numbers are rounded
  for (int i = 0; i < 48 * 32; ++i) others += std::abs(images[0].data()[i].g - images[1].data()[i].g) > 0.001f;
  EXPECT_LT(others, 20);
}

TEST_F(PlacementTest, MotionSpreadsOverTheShutter) {
  core->getSettings().set(Setting::PassLimit, 64);
  AnimatedType<AffineTm> transform;
  // The centre travels 3 units while the shutter is open. The square is 1 wide, so it lies over x
  // = 0 for 1 of these 3 units.
  transform.samples = Array<AffineTm>(ArrayView<AffineTm const>{makeOffset(-1.5f, 0, 0), makeOffset(1.5f, 0, 0)});
  add(*core, makeSquare(), makeDiffuse({1, 1, 1}), transform);
  core->render();
  // The square passes the middle for a third of the time and reaches the ends of its way at one moment only.
  EXPECT_NEAR(getCoverage(0, 0), 1 / 3.f, 0.06f);
  // This place is covered only while the centre goes from 1 to 1.5, which is 0.5 of 3 units. The
  // square's edge gets no further than x = 2, so 2.3 stays empty.
  EXPECT_NEAR(getCoverage(1.5f, 0), 1 / 6.f, 0.06f);
  EXPECT_EQ(getCoverage(2.3f, 0), 0);
}

// Triangles that name vertices which are not there are left out, the others stay.
TEST_F(PlacementTest, DamagedMeshesKeepTheirSoundTriangles) {
  auto mesh = makeSquare();
  // The quad has vertices 0 to 3, so 77 and -1 name none. Only the first triangle remains, one
  // half of the square.
  static_cast<TriangleObject&>(*mesh).data.triangles.setItems({{{0, 1, 2}}, {{0, 2, 77}}, {{-1, 2, 3}}});
  static_cast<TriangleObject&>(*mesh).data.mappingChannels.setItems({});
  add(*core, mesh, makeDiffuse({1, 1, 1}));
  // A mesh without vertices or triangles must not disturb the render either.
  add(*core, makeEntity<TriangleObject>(), makeDiffuse({1, 1, 1}));
  core->render();
  // The two places lie on opposite sides of either diagonal, so exactly one is covered, whichever
  // way the quad is split.
  EXPECT_EQ(getCoverage(-0.3f, 0.2f) + getCoverage(0.3f, -0.2f), 1);
}

// Seen from far away, many rays meet the edges between such small triangles.
TEST_F(PlacementTest, NoLightGetsThroughBetweenTriangles) {
  constexpr int SIDE = 500;
  auto cloth = makeEntity<TriangleObject>();
  TriangleObject::MbSnapshot snapshot;
  Stack<CompressedPos> vertices;
  Stack<TriangleObject::Triangle> triangles;
  for (int y = 0; y <= SIDE; ++y)
    for (int x = 0; x <= SIDE; ++x) {
      // The cloth spans -4 to 4 both ways, more than the image shows. Its cells are 0.016 wide, so
      // nearly 8 fit across a pixel of 0.125, and small waves keep neighbouring triangles out of
      // one plane.
      vertices.push_back(
          {float(x) * 8 / SIDE - 4, std::sin(float(x)) * std::cos(float(y)) * 0.01f, float(y) * 8 / SIDE - 4});
      int const i = y * (SIDE + 1) + x;
      // Vertices of the last column and row start no cell; their neighbours would be missing or
      // lie in the next row.
      if (x == SIDE || y == SIDE) continue;
      triangles.push_back({{i, i + 1, i + SIDE + 1}});
      triangles.push_back({{i + 1, i + SIDE + 2, i + SIDE + 1}});
    }
  snapshot.vertices.setItems(vertices);
  cloth->data.mbSnapshots.appendItem(snapshot);
  cloth->data.triangles.setItems(triangles);
  add(*core, cloth, makeDiffuse({1, 1, 1}));
  // The target stays at the origin, so the rays now come in at a slant.
  core->getScene().getCameraData().position = AnimatedType<Pos>(Pos(30, 100, 20));
  core->getSettings().set(Setting::PassLimit, 64);
  core->render();
  auto const image = read(*core);
  int holes = 0;
  // Coverage is gathered over all passes, so even a few rays that slip through leave a pixel below
  // 1 and count as a hole.
  for (int y = 0; y < 32; ++y)
    for (int x = 0; x < 48; ++x) holes += image(x, y).a < 1;
  EXPECT_EQ(holes, 0);
}

// Embree ends the program when a ray cannot be taken into an object's space.
TEST_F(PlacementTest, WhatNoRayCanEnterIsLeftOut) {
  IGeometryGroup* group = core->getScene().createGeometryGroup();
  group->addObject(makeSquare());
  // This sound instance shares its group with all the others, so it also shows that leaving those
  // out does not cost the group its good ones.
  group->addInstance(makeOffset(2, 0, 0), NO_SOURCE);
  auto makeScaled = [](float x) {
    AffineTm result = makeOffset(-1, 0, 0);
    result.m[0][0] = x;
    return result;
  };
  constexpr float INF = std::numeric_limits<float>::infinity();
  // All of these would sit at x = -1. The tiny factors are not zero, but their inverses are huge:
  // 1e-30 would stretch a ray by 1e30.
  for (float x : {0.f, 1e-30f, 1e-12f, INF, std::nanf("")}) group->addInstance(makeScaled(x), NO_SOURCE);
  group->addInstance(makeOffset(INF, 0, 0), NO_SOURCE);
  AffineTm const flatAndTurned{{{0.301744f, 0.399174f, 0.653232f, -1},  // has an inverse, by rounding
                                {0.478458f, -0.834106f, 0.27397f, 0},
                                {-0.218261f, -0.258558f, -0.456832f, 0}}};
  group->addInstance(flatAndTurned, NO_SOURCE);
  // The x scale goes from 1 to -1 and is 0 in the middle of the shutter time. The square must stay
  // at its first sample for the whole time: full coverage at (0, 1), none at (-1, 0).
  AnimatedType<AffineTm> turnedInsideOut;  // flat halfway: it stands still
  turnedInsideOut.samples = Array<AffineTm>(ArrayView<AffineTm const>{makeOffset(0, 0, 1), makeScaled(-1)});
  group->addInstance(turnedInsideOut, NO_SOURCE);
  core->render();
  EXPECT_EQ(getCoverage(2, 0), 1);
  EXPECT_EQ(getCoverage(0, 1), 1);
  EXPECT_EQ(getCoverage(-1, 0), 0);

  // Near 1e20 neighbouring floats are about 9e12 apart, so a ray from there cannot tell the
  // ground's place. The render must still finish, with an empty image.
  core->getScene().getCameraData().position = AnimatedType<Pos>(Pos(0, 1e20f, 0));
  core->render();
  EXPECT_EQ(getCoverage(2, 0), 0);
}

TEST_F(PlacementTest, NothingBehindTheCameraShows) {
  IGeometryGroup* group = core->getScene().createGeometryGroup();
  group->addObject(makeSquare());
  group->addInstance(makeOffset(0, 12, 0), NO_SOURCE);
  group->addInstance(makeOffset(2, 0, 0), NO_SOURCE);
  // The camera is at y = 10 and the first square at 12, behind it. A negative near clip must not
  // let rays start far enough back to meet that square.
  core->getScene().getCameraData().nearClip = -100;
  core->render();
  EXPECT_EQ(getCoverage(0, 0), 0);
  EXPECT_EQ(getCoverage(2, 0), 1);
}

TEST_F(PlacementTest, LampsThatTheCameraLiesOnLeaveItsView) {
  for (Pos const& place : {Pos(), Pos(0, 10, 0), Pos(300, -70, 20)}) {
    core = createCore();
    core->getScene().getCameraData().createPerspective(place, place + Pos(1, -2, 3), Dir(0, 1, 0), 0.9f,
                                                       Handedness::Left);
    // The view is (1, -2, 3): 3 - 3 = 0 for across and 2 - 20 + 18 = 0 for along. The lamp's plane
    // thus passes through the camera edge-on to no ray but square to the view, and the camera lies
    // at its centre.
    Pos const across(3, 0, -1), along(2, 10, 6);  // at right angles to the view
    add(*core, makeQuad({}, across, along), makeLight({1, 1, 1}), makeOffset(place.x, place.y, place.z));
    core->render();
    EXPECT_EQ(getMean(read(*core)).g, 0) << place.x;
  }
}

TEST_F(PlacementTest, DisplacementMovesAndCutsTheSurface) {
  auto material = makeEntity<NativeMtlHandle>();
  CommonMtlData common;
  DisplacementMaterialData displacement;
  displacement.enabled = true;
  displacement.maxLevel = 2;
  displacement.map = MaterialMapSlot(0.5f);
  common.displacement = displacement;
  material->data.common = common;
  core->getSettings().set(Setting::DisplacementInWorldSize, true);
  core->getSettings().set(Setting::DisplacementWorldSize, 0.4f);
  RenderElementData position;
  position.elementType = Variant<RenderElementType, int>(RenderElementType::WorldPosition);
  core->getFrameBuffer().addElement(position);
  auto const square = makeSquare();
  add(*core, square, material);
  core->render();
  EXPECT_NEAR(read(*core, 0)(24, 16).g, 1, 1e-3f);                     // half of the way from 0 to 2
  // Two splits bring the sides to 0.25 and the diagonal to about 0.35, both under 0.4; one split
  // would leave 0.5 and 0.71. Each split makes four triangles of one: 2 * 4 * 4 = 32.
  EXPECT_EQ(core->getStats().getValue(StatId::UniquePrimitives), 32);  // sides of 1 split twice

  // A small copy is split by its own size: not at all.
  AffineTm small = makeOffset(2, 0, 1);
  // At a quarter of the size the sides are 0.25 and the diagonal 0.35 before any split, so its two
  // triangles stay as they are.
  for (int i = 0; i < 3; ++i) small.m[i][i] = 0.25f;
  add(*core, square, material, small);
  core->render();
  EXPECT_EQ(core->getStats().getValue(StatId::UniquePrimitives), 32 + 2);

  // A height that is no number moves nothing.
  displacement.maxLevel = NAN;
  // The material holds what was assigned to it, so a change to the local displacement has to go
  // through common and into the material again before each render.
  common.displacement = displacement;
  material->data.common = common;
  core->render();
  EXPECT_NEAR(read(*core, 0)(24, 16).g, 0, 1e-3f);
  EXPECT_EQ(getCoverage(0, 0), 1);

  displacement.waterLevelEnabled = true;
  // The map gives 0.5 everywhere, below this level, so the whole surface is cut away. maxLevel is
  // still NAN here, and the cut must work all the same.
  displacement.waterLevel = 0.6f;
  common.displacement = displacement;
  material->data.common = common;
  core->render();
  EXPECT_EQ(getCoverage(0, 0), 0);
}

// Waves of length 1 across a floor of side 4.
class WaveMap : public EntityClass<WaveMap, IMap> {
 public:
  MonoAlpha evalMonoImpl(IShadeContext const& context, MapCache*) const override {
    // The sine has a period of 0.25 in u, so four waves fit between u = 0 and 1. Heights stay
    // between 0 and 1.
    return {0.5f + 0.5f * std::sin(context.getUvw(0).x * 8 * std::numbers::pi_v<float>), 1};
  }
  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache* cache) const override {
    float const height = evalMonoImpl(context, cache).value;
    return {Rgb(height, height, height), 1};
  }
  // Gives the same value everywhere, so relief that shows in the normals has to be derived from
  // the heights.
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}
};

// A second layer shows the normals.
class ReliefTest : public PlacementTest {
 protected:
  // The base constructor has already set the camera. The normals are the first element added,
  // which is why renderNormals reads layer 0.
  ReliefTest() {
    RenderElementData normals;
    normals.elementType = RenderElementType::Normals;
    core->getFrameBuffer().addElement(normals);
    core->getSettings().set(Setting::DisplacementInWorldSize, true);
  }
  static EntityHolder<IMaterialHandle> makeDisplaced(MaterialMapSlot const& heights) {
    DisplacementMaterialData displacement;
    displacement.enabled = true;
    displacement.maxLevel = 0.2f;
    displacement.map = heights;
    auto material = makeEntity<NativeMtlHandle>();
    material->data.diffuse = MaterialMapSlot(0.5f);
    material->data.common.edit()->displacement = displacement;
    return material;
  }
  // Sets both settings on every call, so no render depends on the one before it. The argument
  // triangles is the wanted size of their sides, not their number.
  BitmapImpl<Rgb, false> renderNormals(float triangles, bool hasBump) {
    core->getSettings().set(Setting::DisplacementWorldSize, triangles);
    core->getSettings().set(Setting::AutoBump, hasBump);
    core->render();
    return read(*core, 0);
  }
  // FINE makes triangles smaller than a pixel; COARSE makes them as long as a whole wave of
  // WaveMap, too large to follow it.
  static constexpr float FINE = 0.07f, COARSE = 1;  // a pixel is 0.125 wide
};

TEST_F(ReliefTest, FinerThanTheTrianglesIsBump) {
  auto const material = makeDisplaced(MaterialMapSlot(Rgb(), makeEntity<WaveMap>()));
  // The second half of the picture shows a copy from behind, turned and mirrored.
  IGeometryGroup* group = core->getScene().createGeometryGroup();
  group->addObject(makeQuad({}, {0, 0, 2}, {2, 0, 0}));
  // Takes (x, y, z) to (z + 2, -y, -x): the waves now run along z, the underside faces the camera,
  // and the determinant is -1.
  AffineTm turned = makeOffset(2, 0, 0);
  turned.m[0][0] = turned.m[2][2] = 0;
  turned.m[0][2] = 1;
  turned.m[1][1] = turned.m[2][0] = -1;
  for (AffineTm const& place : {makeOffset(-2, 0, 0), turned})
    group->addInstance(place, NO_SOURCE)->addMaterial(material);

  // Mean difference per pixel over one half of the image, 24 columns wide, so that each copy is
  // judged by itself.
  auto const getDifference = [](auto const& a, auto const& b, int firstColumn) {
    float sum = 0;
    for (int y = 0; y < 32; ++y)
      for (int x = firstColumn; x < firstColumn + 24; ++x)
        sum += std::abs(a(x, y).r - b(x, y).r) + std::abs(a(x, y).b - b(x, y).b);
    return sum / (32 * 24);
  };
  // The first render is the measure: real relief without bump. The last has neither fine triangles
  // nor bump and shows how much gets lost.
  auto const wanted = renderNormals(FINE, false), fine = renderNormals(FINE, true),
             coarse = renderNormals(COARSE, true), smooth = renderNormals(COARSE, false);
  for (int const half : {0, 24}) {
    EXPECT_EQ(getDifference(fine, wanted, half), 0);
    float const missing = getDifference(smooth, wanted, half);
    // The loss must be plain, or the next check would prove little. With a loss of 0.2, bump on
    // coarse triangles may be off by less than 0.06, so it wins back over 70 percent.
    EXPECT_GT(missing, 0.1f);
    EXPECT_LT(getDifference(coarse, wanted, half), 0.3f * missing);
  }
}

// Without relief, bump changes nothing.
TEST_F(ReliefTest, TurnsWithTheSurfaceWhileTheShutterIsOpen) {
  // Tilts about the x axis by some 58 degrees and shrinks a little, as 0.5 * 0.5 + 0.8 * 0.8 is
  // 0.89.
  AffineTm tilted;
  tilted.m[1][1] = tilted.m[2][2] = 0.5f;
  tilted.m[1][2] = -0.8f, tilted.m[2][1] = 0.8f;
  AnimatedType<AffineTm> turning;
  turning.samples = Array<AffineTm>(ArrayView<AffineTm const>{AffineTm(), tilted});
  add(*core, makeQuad({}, {0, 0, 2}, {2, 0, 0}), makeDisplaced(MaterialMapSlot(0.5f)), turning);
  float const wanted = renderNormals(COARSE, false)(24, 16).b;
  // Makes sure that the tilt shows in the normals at all; two renders that both ignored it would
  // agree too.
  EXPECT_GT(wanted, 0.6f);
  EXPECT_NEAR(renderNormals(COARSE, true)(24, 16).b, wanted, 1e-3f);
}

TEST_F(ReliefTest, LeavesRoundThingsRound) {
  auto const dome = makeQuad({}, {0, 0, 1.5f}, {1.5f, 0, 0});
  auto& mesh = static_cast<TriangleObject&>(*dome).data;
  // A copy: the normals are added to it while its own vertices are read, and it is put back into
  // the mesh below.
  auto snapshot = mesh.mbSnapshots.get()[0];
  for (CompressedPos const& corner : snapshot.vertices.get())
    snapshot.normals.appendItem(CompressedNormal(Dir(corner.x, 2, corner.z) * (1 / std::sqrt(8.5f))));
  mesh.mbSnapshots.setItems({snapshot});
  // The second three indices of each triangle name its normals, which were added in the order of
  // the vertices, so both sets are equal.
  mesh.triangles.setItems({{{0, 1, 2}, {0, 1, 2}}, {{0, 2, 3}, {0, 2, 3}}});
  IInstance* const instance = add(*core, dome, makeDiffuse({0.5f, 0.5f, 0.5f}));
  // Taken with a plain material, this shows the normals as the mesh gives them. The constant
  // height used afterwards only lifts the flat quad, so the rounded shading must stay, with bump
  // and without.
  auto const given = renderNormals(FINE, false);
  // The plain material has to go first, so that the displaced one takes its place.
  instance->dropMaterials();
  instance->addMaterial(makeDisplaced(MaterialMapSlot(0.5f)));
  for (bool const hasBump : {false, true}) {
    auto const shown = renderNormals(FINE, hasBump);
    for (int const column : {15, 20, 30}) EXPECT_NEAR(shown(column, 14).r, given(column, 14).r, 0.01f);
  }
}

}
