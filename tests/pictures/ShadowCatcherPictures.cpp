/*
 * Renders a scene three times, taking away first the ball and then the floor, to show that a floor
 * which catches shadows is invisible over its photograph until something casts a shadow on it.
 */
#include "PictureTest.h"
#include "cinema/BaseObject.h"

namespace Kestal::Nubrix {

// The photograph stays as it was, but for the shadow and the reflection of a ball.
TEST_F(PictureTest, ShadowCatcherUnderItsPhotograph) {
  open("shadowcatcher.json");
  auto const renderWithout = [&](char const* name) {
    BaseObject* object = document->FindObject(name);
    object->Remove();
    BaseObject::Free(object);
    return renderDocument();
  };
  // The order counts: each call removes its object for good, so the last picture lacks the ball as
  // well as the floor.
  Picture const whole = renderDocument(), floor = renderWithout("Ball"), photograph = renderWithout("Floor");
  float difference = 0, brightest = 0;
  for (size_t i = 0; i < photograph.light.size(); ++i) {
    // The fourth value of a pixel is no colour.
    if (i % 4 == 3) continue;
    difference = std::max(difference, std::abs(floor.light[i] - photograph.light[i]));
    brightest = std::max(brightest, photograph.light[i]);
  }
  EXPECT_GT(brightest, 0.2f);
  EXPECT_LT(difference, 1e-4f);

  constexpr int MIDDLE = WIDTH / BLOCK / 2, BELOW_THE_BALL = 5;
  EXPECT_LT(whole.getBlock(MIDDLE, BELOW_THE_BALL).getMean(),
            0.6f * photograph.getBlock(MIDDLE, BELOW_THE_BALL).getMean());
}

}
