#include "CoreFixture.h"

namespace Kestal::Nubrix {

TEST_F(CoreTest, RendersAFloorUnderALight) {
  addFloorAndLight(*core);
  core->render();

  EXPECT_EQ(core->getStats().getPassCount(), 4u);
  EXPECT_TRUE(core->getFrameBuffer().hasImage());
  auto image = read(*core);
  Pixel size = image.getSize();
  // Light of radiance 10 and area 4 at height 4: the floor below it shows albedo / pi x irradiance.
  Rgb middle = image(size.x / 2, size.y / 2);
  EXPECT_NEAR(middle.g, 0.5 / 3.14159 * 10 * 4 / 16, 0.15);
  EXPECT_EQ(middle.a, 1);
  EXPECT_EQ(image(0, 0).a, 0);
}

}
