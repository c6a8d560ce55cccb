// What the renderer's own shaders do to a picture.
#include "PictureTest.h"

namespace Kestal::Nubrix {

// Two grey panels under an exposure; the texture of the second one is kept from it.
TEST_F(PictureTest, TonemapControl) {
  open("tonemapcontrol.json");
  Picture const picture = renderDocument();
  Rgb const exposed = picture.getBlock(3, 4), kept = picture.getBlock(8, 4);
  float const grey = toLinear(0.5f);
  EXPECT_GT(exposed.g, 1.5f * grey);
  EXPECT_NEAR(kept.g, grey, 0.01f * grey);
}

}
