// Interactive renders show lights of the host and of other renderers as fresh renders do, also once they have moved.
#include <functional>

#include "InteractiveTest.h"
#include "cinema/BaseMaterial.h"

namespace {

// The parameters are a piece of JSON without braces of its own, which the test puts into the
// object named lamp. They must therefore bring the type, and mustn't repeat name, position or
// rotation.
struct Light {
  char const *name, *parameters;
};
// The names become part of the test names, so they have to be unique and made of letters and
// digits only. A link such as the one to panel must fit an id in the scene of the test.
constexpr Light LIGHTS[] = {
    {"Point", R"("type": 5102)"},
    {"WideDisc", R"("type": 5102, "params": { "90002": 8, "100015": 0, "100010": 200, "100011": 50, "100021": true })"},
    {"Panel", R"("type": 5102, "params": { "90002": 8, "100015": 6, "100014": { "link": "panel" }, "100021": true })"},
    {"TarvSun", R"("type": 5102, "params": { "90002": 3 }, "tags": [{ "type": 1020441, "params": { "1095": 2 } }])"},
    {"TarvArea", R"("type": 5102, "tags": [{ "type": 1020441, "params": { "1095": 3 } }])"},
    {"AreasInCloner", R"("type": 1018544, "children": [{ "type": 5102, "params": { "90002": 8, "100021": true } }])"},
};

class InteractiveLights : public InteractiveTest, public testing::WithParamInterface<Light> {};

}

TEST_P(InteractiveLights, ShineAsInFreshRenders) {
  // The scene text breaks off after a comma inside the lamp, the parameters follow, and the last
  // brace closes the object.
  start(R"({ "type": 5103, "id": "cam", "pos": [0, 100, -700] },
           { "type": 5159 }, { "type": 5168, "pos": [0, -100, 0] },
           { "type": 5100, "id": "panel", "name": "panel", "pos": [-150, 0, -150],
             "points": [[-50, -50, 0], [50, -50, 0], [50, 50, 0], [-50, 50, 0]], "polygons": [[0, 1, 2, 3]] },
           { "name": "lamp", "pos": [-150, 200, -100], "rot": [-0.3, -0.8, 0], )" +
        std::string(GetParam().parameters) + "}");
  expectLikeFreshRender();
  Picture const before = readShown()[0];
  // The lamp crosses from x = -150 to x = 150. The panel moves as well, because one of the lights
  // takes its shape from it. All three changes go into a single finishEdit().
  document->FindObject("lamp")->SetAbsPos({150, 220, -50});
  document->FindObject("lamp")->SetAbsRot({0.5, -0.6, 0});
  document->FindObject("panel")->SetAbsPos({150, 0, -200});
  finishEdit();
  SCOPED_TRACE("moved");
  expectLikeFreshRender();
  // Without this, a light that adds nothing to the picture would pass.
  EXPECT_NE(readShown()[0], before);
}

INSTANTIATE_TEST_SUITE_P(, InteractiveLights, testing::ValuesIn(LIGHTS),
                         [](auto const& light) { return std::string(light.param.name); });

TEST_F(InteractiveTest, SkiesFollowTheirMaterialAndSwitch) {
  constexpr Int32 ENABLED = 906, BRIGHTNESS = 2301;
  start(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5159 },
           { "type": 5105, "name": "sky", "tags": [{ "type": 5616, "material": "blue" }] })",
        R"({ "type": 5703, "id": "blue", "params": { "2000": false, "2002": true, "2300": [0.3, 0.5, 1] } })");
  expectLikeFreshRender();
  auto const switchSky = [&](bool isOn) {
    document->UserSetParameter(document->FindObject("sky"), DescID(ENABLED), GeData(isOn));
  };
  // The order counts: "on" is compared with the picture left by "off", and "undone" needs the
  // deletion just before it.
  struct {
    char const* name;
    std::function<void()> make;
  } const edits[] = {
      {"darker", [&] { document->UserSetParameter(document->GetFirstMaterial(), DescID(BRIGHTNESS), GeData(0.5)); }},
      {"off", [&] { switchSky(false); }},
      {"on", [&] { switchSky(true); }},
      {"without its material",
       [&] {
         BaseMaterial* material = document->GetFirstMaterial();
         document->StartUndo();
         // Recorded before the material is freed, so that the last edit can bring it back.
         document->AddUndo(UNDOTYPE::DELETEOBJ, material);
         BaseMaterial::Free(material);
         document->EndUndo();
       }},
      {"undone", [&] { document->Undo(); }}};
  for (auto const& [name, make] : edits) {
    SCOPED_TRACE(name);
    Picture const before = readShown()[0];
    make();
    finishEdit();
    expectLikeFreshRender();
    EXPECT_NE(readShown()[0], before) << "nothing to see";
  }
}
