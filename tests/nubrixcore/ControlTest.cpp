#include <thread>

#include "CoreFixture.h"

namespace Kestal::Nubrix {

TEST_F(CoreTest, StopsWhenTold) {
  addFloorAndLight(*core);
  core->getSettings().set(144, 0);  // endless
  for (auto [stop, state] : {std::pair(&IRenderingCore::finish, UserStopState::Finished),
                             std::pair(&IRenderingCore::cancel, UserStopState::Cancelled)}) {
    (core.get()->*stop)();  // nothing renders yet: not kept for the next render
    std::thread renderer([&] { core->render(); });
    while (!core->getStats().getProgress() || core->getStats().getPassCount() < 2) std::this_thread::yield();
    (core.get()->*stop)();
    renderer.join();
    EXPECT_EQ(core->getUserStopState(), state);
    EXPECT_FALSE(core->getStats().getProgress());
  }
  core->getSettings().set(136, 30);  // time limit in ms
  core->render();
  EXPECT_EQ(core->getUserStopState(), UserStopState::EndedByItself);
  EXPECT_GE(core->getStats().getValue(StatId::RenderTimeMs), 30);
}

TEST_F(CoreTest, ReadsAreExposedEncodedAndUpright) {
  core->getScene().setEnvironment(ColorOrMap(Rgb(0.25f, 0.25f, 0.25f)), {});
  core->getSettings().set(340, 1.f);
  core->render();
  IFrameBuffer& frame = core->getFrameBuffer();
  FrameRegion all{{0, 0}, frame.getSize()};
  EXPECT_NEAR(frame.getImage(-1, all, 0x1 | 0x40)(3, 3).g, 0.25f, 1e-4f);
  EXPECT_NEAR(frame.getImage(-1, all, 0x77)(3, 3).g, 0.5f, 1e-4f);
  auto preview = frame.readPreview(-1, 1, 0x37, all);
  EXPECT_NEAR(std::pow(preview.pixels[0].g, 2.2f), 0.5f, 1e-3f);
  EXPECT_THROW(frame.getImage(0, all, 0x77), Exception);
  // Outside the image there is nothing.
  auto larger = frame.getImage(-1, {{-1, -1}, {2, 2}}, 0x79);
  EXPECT_EQ(larger(0, 0).g, 0);
  EXPECT_GT(larger(1, 1).g, 0);
  EXPECT_EQ(larger(1, 2).g, 0);
}

TEST_F(CoreTest, RendersOnlyItsRegions) {
  core->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), {});
  core->getSettings().set(828, true);
  core->getSettings().set(826, Stack<Vector2>{{0, 0}, {0.5f, 0}, {0.5f, 0.5f}, {0, 0.5f}});  // the upper left quarter
  core->render();
  auto image = read(*core);
  EXPECT_EQ(image(5, 5).g, 1);
  EXPECT_EQ(image(40, 5).g, 0);
  EXPECT_EQ(image(5, 28).g, 0);
}

}
