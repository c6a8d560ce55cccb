// Final renders build the mesh of equal objects once; interactive ones, which are compared here, build each.
#include "InteractiveTest.h"
#include "cinema/BaseSelect.h"
#include "cinema/BaseTag.h"
#include "cinema/PolygonObject.h"

TEST_F(InteractiveTest, ObjectsWithOneMeshKeepWhatIsTheirOwn) {
  // The first six and the last three share a type, and thus the shape to be built, but differ in
  // scale, turn, mirroring, material or smoothing. Each entry is a JSON object left open, to which
  // the loop adds the position and the closing brace.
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
  // They stand 260 apart: place 0 at -780, place 3 at 0 and place 8 at 1300.
  for (char const* const object : WORN)
    objects += std::string(", ") + object + R"(, "pos": [)" + std::to_string(place++ * 260 - 780) + ", 0, 0] }";
  start(objects, R"({ "type": 1032100, "id": "red", "params": { "4300": [1, 0, 0] } })");
  expectLikeFreshRender();
  // The points of turned ones are rounded otherwise: whoever builds first, the picture is the same each time.
  Pictures const first = renderAnew();
  // Compared for equality without tolerance, so even a last digit that depends on the order of
  // building would fail.
  for (int i = 0; i < 5; ++i) EXPECT_TRUE(renderAnew() == first) << i;
}

TEST_F(InteractiveTest, EditedCopiesOfAMeshKeepWhatIsTheirOwn) {
  openAsUser(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -900] }, { "type": 1032104, "pos": [0, 900, -900],
                  "params": { "6032": 600, "6033": 600 } },
                { "type": 5100, "name": "roof", "pos": [-360, 0, 0], "points":
                  [[-50, -80, 0], [-50, 80, 0], [0, 80, -40], [0, -80, -40], [50, 80, 0], [50, -80, 0]],
                  "polygons": [[0, 1, 2, 3], [3, 2, 4, 5]], "tags": [
                  { "type": 5612, "params": { "1001": true, "1002": 1.5 } },
                  { "type": 5671, "uvw": [[[0,1,0],[0,0,0],[1,0,0],[1,1,0]], [[0,1,0],[0,0,0],[1,0,0],[1,1,0]]] },
                  { "type": 5616, "material": "tiles", "params": { "1004": 6 } }] })",
             R"({ "type": 1032100, "id": "tiles", "params": { "4301": { "link": "pattern" } },
                  "shaders": [{ "type": 5800, "id": "pattern" }] },
                { "type": 1032100, "name": "red", "params": { "4300": [1, 0, 0] } })");
  auto* const roof = static_cast<PolygonObject*>(document->FindObject("roof"));
  // Done before the cloning, so that each copy starts with this break, too.
  roof->GetPhongBreak()->Select(0);
  int place = 0;
  auto const addCopy = [&]() -> PolygonObject& {
    auto* const copy = static_cast<PolygonObject*>(roof->GetClone(COPYFLAGS(0)));
    // Counts up first, so the copies stand at -240, -120, 0, 120 and 240, beside the roof at -360.
    // The document owns them once they are inserted.
    copy->SetAbsPos({++place * 120. - 360, 0, 0});
    document->InsertObject(copy, nullptr, roof);
    return *copy;
  };
  addCopy().SetRelScale({-1, 1, 1});
  // Empties the texture coordinates of the first polygon in this copy alone; the points stay equal
  // to those of the roof.
  static_cast<UVWTag*>(addCopy().GetTag(NodeType::UvwTag))->EditData()[0] = {};
  PolygonObject& broken = addCopy();
  // Edges count as four times the polygon plus the side. 2 is side 2 of the first polygon and 4 is
  // side 0 of the second: the ridge they share, broken from both sides.
  for (Int32 const side : {2, 4}) broken.GetPhongBreak()->Select(side);
  // Needs one entry for each of the two polygons. All normals point up, unlike those the shape
  // would give.
  auto* const normals = NormalTag::Alloc(2);
  for (int i = 0; i < 2; ++i) normals->EditData()[i] = {{0, 1, 0}, {0, 1, 0}, {0, 1, 0}, {0, 1, 0}};
  addCopy().InsertTag(normals);
  PolygonObject& halfRed = addCopy();
  auto* const half = static_cast<SelectionTag*>(halfRed.MakeTag(NodeType::SelectionTag));
  // The material tag finds the selection by this name, so it must match the string set below. Only
  // polygon 0 turns red.
  half->SetName("half");
  half->GetBaseSelect()->Select(0);
  auto* const red =
      static_cast<TextureTag*>(halfRed.MakeTag(NodeType::TextureTag, halfRed.GetTag(NodeType::TextureTag)));
  red->SetMaterial(document->GetFirstMaterial()->GetNext());
  red->SetParameter(DescID(1006), GeData(String("half")));
  // Starts after the last edit, so the first scene it builds already holds all the differences.
  ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
  expectLikeFreshRender();
}
