// Final renders build the mesh of equal objects once; interactive ones, which are compared here, build each.
#include "InteractiveTest.h"

TEST_F(InteractiveTest, ObjectsWithOneMeshKeepWhatIsTheirOwn) {
  constexpr char const* WORN[] = {
      R"({ "type": 5159, "scale": [1, 0, 1] )",
      R"({ "type": 5159 )",
      R"({ "type": 5159, "rot": [0.5, 0, 0] )",
      R"({ "type": 5159, "scale": [-1, 1, 1], "rot": [0.5, 0.3, 0] )",
      R"({ "type": 5159, "tags": [{ "type": 5616, "material": "red" }])",
      R"({ "type": 5159, "tags": [{ "type": 5616, "material": "red" }, { "type": 5612 }])",
      R"({ "type": 5170, "tags": [{ "type": 5612 }])",
      R"({ "type": 5170, "tags": [{ "type": 5612, "params": { "1001": 0.1 } }])",
      R"({ "type": 5170 )",
  };
  std::string objects =
      R"({ "type": 5103, "id": "cam", "pos": [0, 200, -1500] }, { "type": 1032104, "pos": [0, 900, -900],
                              "params": { "6032": 600, "6033": 600 } })";
  int place = 0;
  for (char const* const object : WORN)
    objects += std::string(", ") + object + R"(, "pos": [)" + std::to_string(place++ * 260 - 780) + ", 0, 0] }";
  start(objects, R"({ "type": 1032100, "id": "red", "params": { "4300": [1, 0, 0] } })");
  expectLikeFreshRender();
  // The points of turned ones are rounded otherwise: whoever builds first, the picture is the same each time.
  Pictures const first = renderAnew();
  for (int i = 0; i < 5; ++i) EXPECT_TRUE(renderAnew() == first) << i;
}
