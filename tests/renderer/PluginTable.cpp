// What the table for other plug-ins answers; tests/plugin has one that renders with it.
#include <thread>

#include "InteractiveTest.h"
#include "api/NubrixPluginInterface.h"

// Each test talks to the table through NubrixPluginInterface, while the fixture supplies the
// document and the host whose event loop has to be pumped for a render to end.
class PluginTable : public InteractiveTest {
 protected:
  using Mode = NubrixPluginInterface::ColorMode;
  using Mapping = NubrixPluginInterface::ColorMappingMode;

  // Starts a render in the frame-buffer window and pumps the host until the table reports that
  // it's over. A failing ASSERT leaves this helper but not the calling test, which goes on with
  // its own checks.
  void render(NubrixPluginInterface const& renderer) {
    ASSERT_TRUE(renderer.startRendering(NubrixPluginInterface::TargetWindow::FrameBufferWindow));
    ASSERT_TRUE(host->PumpUntil([&] { return !renderer.isRendering(); }, LONGEST_WAIT_MS));
  }
};

TEST_F(PluginTable, HandsOutRegionsOfThePictureAndOfNothingElse) {
  NubrixPluginInterface const renderer;
  std::vector<float> out(4 * WIDTH * HEIGHT);
  // One pixel at the origin is a region that would be fine later on. It is refused here because
  // this test hasn't rendered yet.
  EXPECT_FALSE(renderer.getBeautyData(out.data(), Mode::Rgba, Mapping::Rendered, -1, {0, 0, 1, 1}));
  openAsUser(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5159, "pos": [-60, 60, 0] },
                { "type": 1032104, "pos": [0, 200, -600], "params": { "6125": 100 } })");
  render(renderer);
  auto const info = renderer.getRenderOutputInfo();
  EXPECT_EQ(info.width, WIDTH);
  // The count leaves out one of the CHANNELS. The reads below reach the picture itself as pass -1
  // and the first render pass as 0.
  EXPECT_EQ(info.passCount, CHANNELS - 1);

  struct Case {
    NubrixPluginInterface::ImageRegion region;
    Int32 renderId;
    bool isGiven;
  };
  // With x = 1 the sum x + width would overflow Int32, so a bounds check that adds the two could
  // take this region for one inside the picture.
  constexpr Int32 MOST = std::numeric_limits<Int32>::max();
  // A render id of -1 asks for no particular render, while one below the current id is refused.
  // Regions must lie wholly inside: x = 1 with a width of WIDTH ends one pixel too far, and a
  // width of 0 is no region.
  for (auto const& [region, renderId, isGiven] :
       {Case{{0, 0, WIDTH, HEIGHT}, info.renderId, true}, Case{{WIDTH - 1, HEIGHT - 1, 1, 1}, -1, true},
        Case{{0, 0, 1, 1}, info.renderId - 1, false}, Case{{-1, 0, 1, 1}, -1, false}, Case{{0, -1, 1, 1}, -1, false},
        Case{{1, 0, WIDTH, 1}, -1, false}, Case{{0, 1, 1, HEIGHT}, -1, false}, Case{{1, 0, MOST, 1}, -1, false},
        Case{{0, 0, 0, 1}, -1, false}})
    EXPECT_EQ(renderer.getBeautyData(out.data(), Mode::Rgba, Mapping::Rendered, renderId, region), isGiven)
        << region.x << " " << region.y << " " << region.width << " " << region.height;

  // The cube is in the upper left quarter.
  auto const read = [&](Int32 pass, Mode mode, Int32 x, Int32 y) {
    // Neither 0 nor 1, so a call that writes nothing can't pass for an expected alpha.
    float value = -1;
    EXPECT_TRUE(renderer.getMultipassData(pass, &value, mode, Mapping::Rendered, -1, {x, y, 1, 1}));
    return value;
  };
  constexpr Int32 LEFT = WIDTH / 2 - 8, RIGHT = WIDTH / 2 + 8, TOP = HEIGHT / 2 - 8, BOTTOM = HEIGHT / 2 + 8;
  EXPECT_GT(read(-1, Mode::Grey, LEFT, TOP), 0);
  EXPECT_EQ(read(-1, Mode::Alpha, LEFT, TOP), 1);
  EXPECT_EQ(read(-1, Mode::Alpha, LEFT, BOTTOM), 0);
  EXPECT_EQ(read(-1, Mode::Alpha, RIGHT, TOP), 0);
  EXPECT_EQ(read(0, Mode::Alpha, RIGHT, TOP), 1) << "render passes are opaque";

  EXPECT_FALSE(renderer.getMultipassChannelName(0, info.renderId).IsEmpty());
  // Pass indices start at 0, so passCount is the first one without a name.
  EXPECT_TRUE(renderer.getMultipassChannelName(info.passCount, -1).IsEmpty());
}

// A lamp of Tarv's, which else is a white one of the host.
TEST_F(PluginTable, TheWindowShowsForeignScenesAlsoWhenTheyAreConvertedFirst) {
  NubrixPluginInterface const renderer;
  openAsUser(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5159 },
                { "type": 5102, "pos": [0, 0, -600], "tags": [{ "type": 1020441,
                  "params": { "1095": 3, "1061": 100, "1067": [1, 0, 0] } }] })");
  // The red pixel below is expected although the user's settings have this switched off.
  getVideoPost()->GetDataInstance()->SetBool(Kestal::Nubrix::RenderParameters::ConvertForeignNodes, false);
  render(renderer);
  float pixel[3];
  ASSERT_TRUE(renderer.getBeautyData(pixel, Mode::Rgb, Mapping::Rendered, -1, {WIDTH / 2, HEIGHT / 2, 1, 1}));
  // The tag's colour is pure red. A white lamp would put light into green as well.
  EXPECT_GT(pixel[0], 0);
  EXPECT_EQ(pixel[1], 0);
  // The lamp is the third object, after the camera and the cube. Its tag has to survive, so the
  // conversion may not touch the user's document.
  EXPECT_TRUE(document->GetFirstObject()->GetNext()->GetNext()->GetFirstTag()) << "the user's lamp stays";
}

// Asks for the next render as soon as one has ended.
static void countEveryEnd(float, NubrixPluginApi::RenderPhase phase, NubrixPluginApi::ImageInfo&, Int32, void* count) {
  // A one-time callback lasts for a render and not for a single call: phases before the end return
  // here, and the registration must still be there when the end comes.
  if (phase != NubrixPluginApi::RenderPhase::SequenceEnded) return;
  ++*static_cast<std::atomic<int>*>(count);
  // Registers from inside the running callback, so the table must bear a change to its callbacks
  // while it calls them. The new entry counts from the next render on.
  NubrixPluginInterface().addOnetimeRenderCallback(countEveryEnd, count);
}

TEST_F(PluginTable, CallbacksCountOncePerRenderUntilTheyAreTakenAway) {
  openAsUser(R"({ "type": 5103, "id": "cam" })");
  NubrixPluginInterface renderer;
  using NubrixPluginApi::RenderPhase;
  auto const countEnd = [](float, RenderPhase phase, NubrixPluginApi::ImageInfo&, Int32, void* count) {
    if (phase == RenderPhase::SequenceEnded) ++*static_cast<std::atomic<int>*>(count);
  };
  std::atomic<int> always = 0, once = 0, again = 0;
  renderer.addRenderCallback(countEnd, &always);
  // The same function with the same pointer again. After two renders the counter stands at 2 and
  // not at 4, so the pair is held once.
  renderer.addRenderCallback(countEnd, &always);
  renderer.addOnetimeRenderCallback(countEnd, &once);
  renderer.addOnetimeRenderCallback(countEveryEnd, &again);
  render(renderer);
  render(renderer);
  renderer.removeRenderCallback(countEnd, &always);
  render(renderer);
  // The third end has registered this one anew with a pointer to a local variable. It must be gone
  // before the test returns, or a later render would write to a dead counter.
  renderer.removeRenderCallback(countEveryEnd, &again);
  EXPECT_EQ(always, 2);
  EXPECT_EQ(once, 1);
  EXPECT_EQ(again, 3);
}

TEST_F(PluginTable, ACallbackMayCancelItsOwnRender) {
  openAsUser(R"({ "type": 5103, "id": "cam" })");
  NubrixPluginInterface renderer;
  // Cancels at whichever phase calls it, and again if further phases follow. The render still has
  // to end within the longest wait.
  renderer.addOnetimeRenderCallback([](float, NubrixPluginApi::RenderPhase, NubrixPluginApi::ImageInfo&, Int32,
                                       void*) { NubrixPluginInterface().cancelRendering(); },
                                    nullptr);
  render(renderer);
}

// For the sanitizers, above all.
TEST_F(PluginTable, AnyThreadMayLookWhileRendersComeAndGo) {
  openAsUser(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5159 })");
  NubrixPluginInterface const renderer;
  std::atomic<bool> isOver = false;
  std::thread onlooker([&] {
    std::vector<float> out(3 * WIDTH * HEIGHT);
    while (!isOver) {
      // A render may end or give way to another between this call and the next. Passing on its id
      // ties the pixels to the size just read.
      auto const info = renderer.getRenderOutputInfo();
      renderer.getBeautyData(out.data(), Mode::Rgb, Mapping::Displayed, info.renderId, {0, 0, info.width, info.height});
      MultipassBitmap* picture = renderer.getRenderedBitmap(nullptr);
      MultipassBitmap::Free(picture);
      renderer.isRendering();
    }
  });
  for (int i = 0; i < 10; ++i) {
    EXPECT_TRUE(i % 2 ? renderer.startInteractiveRendering()
                      : renderer.startRendering(NubrixPluginInterface::TargetWindow::FrameBufferWindow));
    // The condition is never met, so this waits the full time: from 0 to 90 ms, which cancels the
    // renders at different stages.
    host->PumpUntil([] { return false; }, 10 * i);
    renderer.cancelRendering();
  }
  isOver = true;
  // The thread uses locals of this test, so it has to end before they do. Destroying a joinable
  // std::thread would also terminate the program.
  onlooker.join();
}

TEST_F(PluginTable, RefusesUnknownWaysToRender) {
  openAsUser(R"({ "type": 5103, "id": "cam" })");
  // Takes the bare table, as its startRendering accepts plain integers where the wrapper is given
  // enumerators.
  auto const& table = *static_cast<NubrixPluginApi::Table const*>(CheckLib(NubrixPluginApi::LIBRARY, 0, nullptr));
  for (Int32 const mode : {3, 0x13, 0x21, 0x30, -1}) EXPECT_FALSE(table.startRendering(mode)) << mode;
}
