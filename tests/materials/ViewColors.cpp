// What the host's viewport shows of materials without a colour of their own.
#include "cinema/DocumentFile.h"
#include "cinema/NodeTypes.h"
#include "materials/NodesInDocument.h"
#include "materials/ViewedColor.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"

using namespace Kestal::Nubrix;

using ViewColors = NodesInDocument;

TEST_F(ViewColors, StandForLightsVolumesPortalsAndOtherMaterials) {
  struct {
    char const *name, *materials;  // the first one is shown
    // Red, green, blue and opacity from 0 to 255. The volume is multiplied by its 0.5, which is
    // also its opacity: 0.2 x 0.5 x 255 = 25.5, rounded to 26, and 128. The light comes out at
    // three times its colour, 0.6 and 0.3, with the 1.2 of blue cut to 255. A circle of links has
    // to end, and shows the same white as a missing link.
    ViewedColor expected;
  } const CASES[] = {
      {"light", R"({"type": 1035372, "params": {"14101": [0.2, 0.1, 0.4], "14110": 2.0}})", {153, 77, 255, 255}},
      {"volume", R"({"type": 1035373, "params": {"15110": [0.2, 0.4, 0.6], "15112": 0.5}})", {26, 51, 77, 128}},
      {"gold, measured", R"({"type": 1056306, "params": {"20102": 0, "21103": true}})", {252, 223, 159, 255}},
      {"portal", R"({"type": 1035108})", {255, 255, 255, 64}},
      {"nothing linked", R"({"type": 1035321})", {255, 255, 255, 255}},
      {"another material",
       R"({"type": 1035321, "params": {"13100": {"link": "a"}}}, {"id": "a", "type": 1032100, "params": {"4300": [0.2, 0.4, 0.8]}})",
       {51, 102, 204, 255}},
      {"a circle",
       R"({"id": "a", "type": 1035321, "params": {"13100": {"link": "b"}}}, {"id": "b", "type": 1035321, "params": {"13100": {"link": "a"}}})",
       {255, 255, 255, 255}}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.name);
    // The former document goes first, together with the materials of the case before.
    BaseDocument::Free(document);
    document = ParseDocument((std::string(R"({"cinema": 1, "materials": [)") + c.materials + "]}").c_str());
    ASSERT_TRUE(document);
    expectViewed(document->GetFirstMaterial(), c.expected);
  }
}

// Another material that does not show, or no material at all, cannot be linked.
TEST_F(ViewColors, ComeFromMaterialsThatShow) {
  struct {
    Int32 type;
    bool isAllowed;
  } const CASES[] = {{MaterialType::General, true}, {NodeType::StandardMaterial, true}, {MaterialType::Portal, false}};
  BaseMaterial* external = BaseMaterial::Alloc(MaterialType::External);
  for (auto const& c : CASES) {
    // Belongs to no document, and the question whether it may be linked sets no link, so it is
    // freed by hand.
    BaseMaterial* candidate = BaseMaterial::Alloc(c.type);
    EXPECT_EQ(BaseNubrixMaterial::nubrixMaterialCast(external)->isLinkAllowed(13100, *candidate), c.isAllowed)
        << c.type;
    BaseMaterial::Free(candidate);
  }
  BaseMaterial::Free(external);
}
