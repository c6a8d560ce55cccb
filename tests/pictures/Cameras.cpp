/*
 * Checks the renderer's cameras against the host's view by comparing where each ball's light is
 * centred with where the view projects its middle. One scene serves all cases: each moves the same
 * camera, sets its parameters, renders and then asks the view. The camera's container is copied
 * first and put back last, so parameters do not leak into the next case; position and rotation are
 * set anew each time.
 */
#include "PictureTest.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"

namespace Kestal::Nubrix {

// Three small balls, a primary colour each: the middle of each colour lies where the host's view draws the ball's
// middle.
TEST_F(PictureTest, PointsLandWhereTheHostDrawsThem) {
  constexpr Int32 KIND = 1001, ZOOM = 1000, FOCAL_LENGTH = 500, FILM_WIDTH = 1006, OFFSET_X = 1118, OFFSET_Y = 1119;
  struct Case {
    char const* name;
    ::Vector position, rotation;
    std::vector<std::pair<Int32, double>> values;
  };
  Case const cases[] = {
      {"new camera", {0, 0, -350}, {}, {}},
      {"turned long lens", {250, 120, -700}, {0.34, -0.16, 0.4}, {{FOCAL_LENGTH, 60}}},
      {"shifted small film", {-40, 0, -560}, {0, 0, 0}, {{FILM_WIDTH, 30}, {OFFSET_X, -0.15}, {OFFSET_Y, 0.1}}},
      {"parallel", {100, 100, -300}, {0.2, -0.1, 0}, {{KIND, 1}, {ZOOM, 2}}},
      {"from the right", {500, 0, 0}, {}, {{KIND, 3}, {ZOOM, 2.5}}},
      {"from above", {0, 500, 0}, {}, {{KIND, 6}, {ZOOM, 2.5}, {OFFSET_X, 0.1}, {OFFSET_Y, 0.05}}},
  };
  open("points.json");
  BaseObject* const camera = document->FindObject("Camera");
  for (Case const& c : cases) {
    SCOPED_TRACE(c.name);
    BaseContainer const before = *camera->GetDataInstance();
    camera->SetAbsPos(c.position);
    camera->SetAbsRot(c.rotation);
    // KIND is stored as an integer, the other parameters as floating-point numbers.
    for (auto const& [id, value] : c.values)
      camera->SetParameter(DescID(id), id == KIND ? GeData(Int32(value)) : GeData(value));
    Picture const picture = renderDocument();

    BaseDraw* const view = document->GetRenderBaseDraw();
    // Gives the view the picture's size, so that its projected points are in the same pixels.
    view->SetRenderFrame(WIDTH, HEIGHT);
    for (int channel = 0; channel < 3; ++channel) {
      char const* const ball = std::array{"Red", "Green", "Blue"}[channel];
      ::Vector const expected = view->WorldToScreen(document->FindObject(ball)->GetMg().offset);
      double sum = 0, x = 0, y = 0;
      for (int row = 0; row < HEIGHT; ++row)
        for (int column = 0; column < WIDTH; ++column) {
          double const light = picture.at(column, row)[channel];
          sum += light;
          // Light is weighted by pixel centres, hence the half: a single lit pixel in column 7
          // yields 7.5.
          x += light * (column + 0.5);
          y += light * (row + 0.5);
        }
      // Stops before the divisions below when the ball's colour is nowhere in the picture.
      ASSERT_GT(sum, 1) << ball << " should be at " << expected.x << ", " << expected.y;
      EXPECT_NEAR(x / sum, expected.x, 0.5) << ball;
      EXPECT_NEAR(y / sum, expected.y, 0.5) << ball;
    }
    view->SetRenderFrame(0, 0);
    *camera->GetDataInstance() = before;
  }
}

}
