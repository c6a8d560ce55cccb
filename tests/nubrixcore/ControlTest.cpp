/*
 * Drives a rendering core through its public interface: stopping, reading the picture, regions,
 * masks, the material preview, the stamp, memory shortage and picking. Each test fills the scene
 * of the fixture's core, changes settings, calls render(), which returns when the render has
 * ended, and compares pixels of 48 x 32 images. Several tests render the same core repeatedly,
 * because what remains of the former picture is what they check. Where something must happen
 * during a render or a call, a second thread does it and atomics or the core's statistics tell
 * when.
 */
#include <thread>

#include "CoreFixture.h"
#include "kestal/Thread.h"

namespace Kestal::Nubrix {

namespace {
constexpr int SAVED = ReadFlag::Picture | ReadFlag::Linear;
}

TEST_F(CoreTest, StopsWhenTold) {
  addFloorAndLight(*core);
  core->getSettings().set(Setting::PassLimit, 0);  // endless
  // Pointers to members let both ways of stopping run through the same steps.
  for (auto [stop, state] : {std::pair(&IRenderingCore::finish, UserStopState::Finished),
                             std::pair(&IRenderingCore::cancel, UserStopState::Cancelled)}) {
    (core.get()->*stop)();  // nothing renders yet: not kept for the next render
    // render() blocks until the render ends, so it needs a thread of its own here. Waiting for the
    // second pass makes sure that the stop below meets a running render; an earlier one would be
    // dropped and the endless render would not return.
    std::thread renderer([&] { core->render(); });
    while (!core->getStats().getProgress() || core->getStats().getPassCount() < 2) std::this_thread::yield();
    (core.get()->*stop)();
    renderer.join();
    EXPECT_EQ(core->getUserStopState(), state);
    EXPECT_FALSE(core->getStats().getProgress());
  }
  // The pass limit is still 0, so only the time can end this render.
  core->getSettings().set(Setting::TimeLimit, 30);  // time limit in ms
  core->render();
  EXPECT_EQ(core->getUserStopState(), UserStopState::EndedByItself);
  EXPECT_GE(core->getStats().getValue(StatId::RenderTimeMs), 30);
}

// A window waits for its own thread when it ends, so that thread must not be the last to hold it; and nobody may speak
// with a window that ends.
TEST_F(CoreTest, EndsItsWindowWhileAThreadOfItSpeaksWithTheCore) {
  struct Shared {
    std::atomic<bool> isCalled{false}, isSpokenTo{false}, isCoreGone{false}, hasEnded{false};
    // Plain members: they are written before hasEnded is set and read after it is seen, which
    // orders the accesses.
    bool isEndedByItself = false, isEndedTooEarly = false;
  } shared;
  struct Window : IFrameBufferWindow {
    explicit Window(Shared& shared) : shared(shared) {}
    ~Window() override {
      shared.isEndedTooEarly = shared.isSpokenTo;
      shared.isEndedByItself = thread.get_id() == std::this_thread::get_id();
      // A thread cannot join itself, so in the failing case it is detached and the test reports it
      // instead of hanging.
      shared.isEndedByItself ? thread.detach() : thread.join();
      // Set last, since the test may return as soon as it sees this, and shared lies on its stack.
      shared.hasEnded = true;
    }
    void displayChanged() override {
      constexpr int LONG_ENOUGH_MS = 50;  // for a core that does not wait
      shared.isSpokenTo = shared.isCalled = true;
      // Stays inside the call long enough for core.reset() to overlap with it. A core that does
      // not wait ends the loop early through isCoreGone.
      for (int i = 0; i < LONG_ENOUGH_MS && !shared.isCoreGone; ++i) sleep(1);
      shared.isSpokenTo = false;
    }
    void sizeOrElementsChanged() override {}
    void renderStateChanged() override {}
    Shared& shared;
    std::thread thread;
  };
  auto window = makeSharedPtr<Window>(shared);
  core->setFrameBufferWindow(window);
  // Takes a reference to the core and not the shared pointer, so that core.reset() below really
  // ends it.
  window->thread = std::thread([&speaking = *core] { speaking.refreshDisplay(); });
  // The test gives up its own hold, so the window's life now depends on the core and on whoever it
  // lends the window to.
  window.reset();
  while (!shared.isCalled) std::this_thread::yield();
  core.reset();
  shared.isCoreGone = true;
  while (!shared.hasEnded) std::this_thread::yield();
  EXPECT_FALSE(shared.isEndedByItself);
  EXPECT_FALSE(shared.isEndedTooEarly);
}

TEST_F(CoreTest, ReadsAreExposedEncodedAndUpright) {
  core->getScene().setEnvironment(ColorOrMap(Rgb(0.25f, 0.25f, 0.25f)), {});
  // One step of exposure doubles the light: 0.25 becomes 0.5 in the picture, while the weighted
  // read still gives 0.25.
  core->getSettings().set(Setting::Exposure, 1.f);
  core->render();
  IFrameBuffer& frame = core->getFrameBuffer();
  FrameRegion all{{0, 0}, frame.getSize()};
  EXPECT_NEAR(frame.getImage(-1, all, ReadFlag::Weighted | ReadFlag::Linear)(3, 3).g, 0.25f, 1e-4f);
  EXPECT_NEAR(frame.getImage(-1, all, SAVED)(3, 3).g, 0.5f, 1e-4f);
  auto preview = frame.readPreview(-1, 1, ReadFlag::Picture, all);
  // The preview is encoded for display; raising it to 2.2 brings back the linear 0.5.
  EXPECT_NEAR(std::pow(preview.pixels[0].g, 2.2f), 0.5f, 1e-3f);
  // No render element was added, so there is no pass 0.
  EXPECT_THROW(frame.getImage(0, all, SAVED), Exception);
  // Outside the image there is nothing.
  auto larger = frame.getImage(-1, {{-1, -1}, {2, 2}}, ReadFlag::Weighted | ReadFlag::Alpha | ReadFlag::Linear);
  // The region has 3 x 3 pixels, and its first column is x = -1, left of the image.
  EXPECT_EQ(larger(0, 0).g, 0);
  EXPECT_GT(larger(1, 1).g, 0);
  // A region counts its rows from the bottom, the image that is returned from the top. Its rows
  // are y = 1, 0 and -1, so row 1 is the lowest of the picture and row 2 lies below it.
  EXPECT_EQ(larger(1, 2).g, 0);
}

TEST_F(CoreTest, RendersOnlyItsRegions) {
  core->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), {});
  core->getSettings().set(Setting::RenderRegionsOn, true);
  core->getSettings().set(Setting::RenderRegions,
                          Stack<Vector2>{{0, 0}, {0.5f, 0}, {0.5f, 0.5f}, {0, 0.5f}});  // the upper left quarter
  core->render();
  auto image = read(*core);
  // The quarter covers 24 x 16 pixels: the first point is inside, the second to the right of it,
  // the third below.
  EXPECT_EQ(image(5, 5).g, 1);
  EXPECT_EQ(image(40, 5).g, 0);
  EXPECT_EQ(image(5, 28).g, 0);
}

// With another light, so that what is new can be told from what was there. Regions may grow while they render.
TEST_F(CoreTest, RegionsLeaveTheRestOfThePicture) {
  auto const fresh = createCore();
  addFloorAndLight(*core);
  // Each render has nodes of its own.
  int lamps[4], rendered = 0;
  auto const addPass = [&] {
    RenderElementData lights;
    lights.elementType = RenderElementType::LightSelect;
    lights.name = "All";
    lights.lightSelect.edit()->includedNodes.appendItem(OpaqueHandle(&lamps[rendered++]));
    lights.lightSelect.edit()->includeRest = true;
    core->getFrameBuffer().clearElements();
    core->getFrameBuffer().addElement(lights);
  };
  addPass();
  core->render();
  auto const former = read(*core), formerLights = read(*core, 0);
  // Both cores get the new blue sky, but only core has a former picture, so fresh shows what the
  // region alone should look like.
  for (auto const& target : {core, fresh}) {
    target->getScene().clear();
    target->getScene().setEnvironment(ColorOrMap(Rgb(0, 0, 3)), {});
    target->getSettings().set(Setting::RenderRegionsOn, true);
  }
  auto const render = [](IRenderingCore& target, float right) {
    target.getSettings().set(Setting::RenderRegions, Stack<Vector2>{{0, 0}, {right, 0}, {right, 1}, {0, 1}});
    target.render();
  };
  // The region covers 12 columns, then 36. In the second round columns 12 to 35 must change from
  // the former picture to the new one.
  for (float const right : {0.25f, 0.75f}) {
    addPass();
    render(*core, right);
    render(*fresh, right);
    auto const image = read(*core), expected = read(*fresh);
    for (int y = 0; y < 32; ++y)
      for (int x = 0; x < 48; ++x)
        ASSERT_EQ(image(x, y), float(x) < 48 * right ? expected(x, y) : former(x, y)) << x << ", " << y;
    // Column 45 is outside both regions. The check for light makes sure that the comparison below
    // is not one of zero with zero.
    EXPECT_GT(formerLights(45, 28).g, 0);
    EXPECT_EQ(read(*core, 0)(45, 28), formerLights(45, 28));
  }

  // Whoever edits finds it there after each edit.
  core->getSettings().set(Setting::Interactive, true);
  for (float const light : {1.f, 2.f}) {
    core->getScene().setEnvironment(ColorOrMap(Rgb(0, 0, light)), {});
    render(*core, 0.25f);
    EXPECT_FLOAT_EQ(read(*core)(5, 5).b, light);
    EXPECT_EQ(read(*core)(45, 28), former(45, 28));
  }
  // Without regions the whole picture is new, including the corner that was kept so far.
  core->getSettings().set(Setting::RenderRegionsOn, false);
  core->render();
  EXPECT_FLOAT_EQ(read(*core)(47, 31).b, 2);
}

// The preview stage brings camera and lights of its own; the scene gets them out of the way again.
TEST_F(CoreTest, PreviewsAMaterial) {
  core->getScene().setEnvironment(ColorOrMap(Rgb(100, 0, 0)), {});
  AffineTm scale;
  // The object is made five times as large to match the radius of the configuration below.
  scale.m[0][0] = scale.m[1][1] = scale.m[2][2] = 5;
  add(*core, makeEntity<SphereObject>(), makeDiffuse({0.5f, 0.5f, 0.5f}), scale);
  IRenderingCore::MtlSceneConfig config;
  config.mode = 0;
  config.radius = 5;
  config.forward = {0, 0, 1};
  config.up = {0, 1, 0};
  config.axisConvention = 1;
  config.backdrop = false;
  core->setMtlSceneConfig(config);
  core->render();
  auto image = read(*core);
  int covered = 0;
  // Counts the sphere's pixels in the middle column. It should fill about 85 % of the height, 27
  // of 32 pixels.
  for (int y = 0; y < 32; ++y) covered += image(24, y).a > 0.5f;
  EXPECT_NEAR(covered, 0.85 * 32, 2);
  EXPECT_GT(image(20, 12).g, 0.1f);
  // Equal red and green show that the strongly red sky of the scene does not light the preview.
  EXPECT_NEAR(image(20, 12).r, image(20, 12).g, 0.01f);
  config.radius = -1;
  EXPECT_THROW(core->setMtlSceneConfig(config), Exception);

  config.mode = 1;
  // The radius was set to -1 for the check above, so a valid one has to come back first.
  config.radius = 5;
  core->setMtlSceneConfig(config);
  core->render();
  // In this mode the red sky of the scene is seen again, and below only the sphere is left as an
  // instance: the stage of the first mode is gone.
  EXPECT_GT(read(*core)(0, 0).r, 1);
  EXPECT_EQ(core->getStats().getValue(StatId::Instances), 1);
}

TEST_F(CoreTest, StampIsDrawnWhereItIsWanted) {
  core->getSettings().set(Setting::RenderStampOn, true);
  core->getSettings().set(Setting::RenderStamp, "II");
  core->render();
  FrameRegion all{{0, 0}, core->getFrameBuffer().getSize()};
  auto countInk = [&](int flags) {
    auto image = core->getFrameBuffer().getImage(-1, all, flags);
    int ink = 0;
    // The scene is empty, so pixels of full brightness can only come from the stamp.
    for (int i = 0; i < 48 * 32; ++i) ink += image.data()[i].g == 1;
    return ink;
  };
  EXPECT_GT(countInk(SAVED), 10);
  // Removing the one flag is enough, as the stamp is drawn for the read and is not part of the
  // stored picture.
  EXPECT_EQ(countInk(SAVED & ~ReadFlag::Stamp), 0);
}

TEST_F(CoreTest, MaskLeavesOtherObjectsOut) {
  int wanted = 0, other = 0;
  core->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), {});
  // The two quads meet at x = 0, the middle column, so columns 18 and 30 see one each.
  add(*core, makeQuad({-2, 0, 0}, {0, 0, 2}, {2, 0, 0}), makeDiffuse({1, 1, 1}), AffineTm(), OpaqueHandle(&wanted));
  add(*core, makeQuad({2, 0, 0}, {0, 0, 2}, {2, 0, 0}), makeDiffuse({1, 1, 1}), AffineTm(), OpaqueHandle(&other));
  ExcludedNodes mask;
  mask.inclusive = true;
  mask.insert(OpaqueHandle(&wanted));
  core->getScene().setMask(mask, false);
  core->render();
  EXPECT_EQ(read(*core)(18, 16).a, 1);
  // Alpha tells the missing object from a visible one; the white sky would have the same colour as
  // a white floor under it.
  EXPECT_EQ(read(*core)(30, 16).a, 0);
}

// Edges blend the new object with what was there, and whoever moves it leaves no trail.
TEST_F(CoreTest, MaskLeavesTheRestOfThePicture) {
  int wanted = 0, floor = 0;
  RenderElementData position;
  position.elementType = RenderElementType::WorldPosition;
  core->getFrameBuffer().addElement(position);
  // Builds the scene anew with the lamp at x and a sky of the given brightness. The mask names
  // only the lamp, so the floor and the sky should keep their look from the former picture even
  // when light changes.
  auto const fill = [&](float x, float light) {
    core->getScene().clear();
    core->getScene().setEnvironment(ColorOrMap(Rgb(light, light, light)), {});
    add(*core, makeQuad({}, {0, 0, 9}, {4, 0, 0}), makeDiffuse({1, 1, 1}), AffineTm(), OpaqueHandle(&floor));
    add(*core, makeQuad({x, 1, 0}, {0, 0, 1}, {1, 0, 0}), makeLight({0, 0, 5}), AffineTm(), OpaqueHandle(&wanted));
    ExcludedNodes mask;
    mask.inclusive = true;
    mask.insert(OpaqueHandle(&wanted));
    core->getScene().setMask(mask, true);
  };
  // At x = 20 the lamp is out of view. The empty mask then replaces the one from fill(), so that
  // this first render draws sky and floor as well.
  fill(20, 1);
  constexpr int ROW = 12;
  core->getScene().setMask({}, true);
  core->render();
  auto const former = read(*core), formerPositions = read(*core, 0);
  core->getSettings().set(Setting::PassLimit, 64);
  for (bool const isInteractive : {true, false}) {
    core->getSettings().set(Setting::Interactive, isInteractive);
    for (float const x : {-2.f, 2.f}) {
      // The sky is now 3 and not 1. If floor or sky were rendered again, columns 0 and 24 would
      // show it.
      fill(x, 3);
      core->render();
      auto const image = read(*core);
      // The lamp at x = -2 is seen at column 12, at x = 2 at column 36.
      int const shown = x < 0 ? 12 : 36;
      EXPECT_FLOAT_EQ(image(shown, ROW).b, 5);
      for (int const column : {0, 24})
        EXPECT_NEAR(image(column, ROW).b, former(column, ROW).b, 1e-4f);  // sky and floor
      EXPECT_NEAR(read(*core, 0)(24, ROW).b, formerPositions(24, ROW).b, 1e-4f);
      // In the second round this is column 12, which the lamp has just left: the floor must be
      // back there.
      if (isInteractive) { EXPECT_NEAR(image(48 - shown, ROW).b, former(48 - shown, ROW).b, 1e-4f); }
      bool hasSoftEdge = false;
      // The sky has 1 and the lamp 5, so a pixel half covered by the lamp gets about 3.
      for (int i = 0; i < 48; ++i) hasSoftEdge |= image(i, ROW).b > 1.5f && image(i, ROW).b < 4.5f;
      EXPECT_TRUE(hasSoftEdge);
    }
  }

  // It stays as it was shown: without noise, whatever filters the new samples.
  constexpr int WINDOWED_SINC = 5;
  // A new full picture, this time with the lamp in view and denoised after only two passes, so
  // that the noisy and the shown version differ.
  fill(2, 1);
  core->getScene().setMask({}, true);
  for (auto const& [id, value] :
       std::map<int, Property>{{Setting::PassLimit, 2}, {Setting::DenoiseMode, 1}, {Setting::DenoiseAmount, 1.f}})
    core->getSettings().set(id, value);
  core->render();
  constexpr int AS_SHOWN = ReadFlag::Weighted | ReadFlag::Linear | ReadFlag::Denoised;
  auto const shown = core->getFrameBuffer().getImage(-1, {{0, 0}, {48, 32}}, AS_SHOWN);
  core->getSettings().set(Setting::DenoiseMode, 0);
  core->getSettings().set(Setting::PixelFilter, WINDOWED_SINC);
  // The masked object is out of view now, so the render adds nothing and the row must equal the
  // denoised image read before.
  fill(20, 3);
  core->render();
  for (int i = 0; i < 48; ++i) EXPECT_NEAR(read(*core)(i, ROW).b, shown(i, ROW).b, 1e-3f);

  // Nothing stays in a picture of another size, also while someone edits.
  core->getSettings().set(Setting::Interactive, true);
  core->render();
  core->getFrameBuffer().setSizeAndRegion({96, 64}, {{0, 0}, {96, 64}});
  core->render();
  // The former picture had 48 x 32 pixels and cannot be kept for 96 x 64. With the lamp out of
  // view, nothing is left to show.
  EXPECT_EQ(read(*core)(48, 2 * ROW).b, 0);
}

TEST_F(CoreTest, SurvivesAFullMemory) {
  addFloorAndLight(*core);
  // A limit of 1 makes both calls below run out of memory; 0 lifts the limit, so it must be
  // restored before the core is expected to work.
  setAllocationLimit(1);
  EXPECT_THROW(core->render(), OutOfMemoryException);
  EXPECT_THROW(core->getFrameBuffer().setSizeAndRegion({4000, 4000}, {}), OutOfMemoryException);
  setAllocationLimit(0);
  EXPECT_FALSE(core->getStats().getProgress());
  // The failed resize must leave the old frame buffer in place and not half of a new one.
  EXPECT_EQ(core->getFrameBuffer().getSize().x, 48);
  core->render();
  EXPECT_GT(read(*core)(24, 16).g, 0);
}

TEST_F(CoreTest, TellsWhichNodeLiesUnderAPoint) {
  // Only the addresses are used, as the sources of the two instances.
  int left, right;
  add(*core, makeQuad({-2, 0, 0}, {0, 0, 1}, {1, 0, 0}), makeDiffuse({1, 1, 1}), AffineTm(), OpaqueHandle(&left));
  add(*core, makeQuad({2, 0, 0}, {0, 0, 1}, {1, 0, 0}), makeDiffuse({1, 1, 1}), AffineTm(), OpaqueHandle(&right));
  EXPECT_FALSE(core->pick({0.5f, 0.5f})) << "no render yet";
  core->render();
  auto const find = [&](float x) {
    auto const found = core->pick({x, 0.5f});
    return found ? found->source : OpaqueHandle();
  };
  EXPECT_EQ(find(0.3f), OpaqueHandle(&left));
  EXPECT_EQ(find(0.7f), OpaqueHandle(&right));
  // Between the quads, from x = -1 to x = 1, there is nothing to hit.
  EXPECT_EQ(find(0.5f), OpaqueHandle());
  // The ray to this point is about 10.2 long. The depth is thus measured along the viewing
  // direction, not along the ray.
  EXPECT_NEAR(core->pick({0.3f, 0.5f})->depth, 10, 0.1f) << "the camera is 10 away from the middle";
  // The picture is still there, but a pick must not return a node of a scene that has been
  // cleared.
  core->getScene().clear();
  EXPECT_FALSE(core->pick({0.3f, 0.5f}));
}

}
