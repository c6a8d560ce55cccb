// Graphs come from files, whole or damaged, and go back into them.
#include <fstream>
#include <set>

#include "cinema/BaseBitmap.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "materials/nodesystem/NodeEditorWindow.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::NodeSystem;

namespace {

constexpr Int32 BINARY = DocumentFormat::Binary, JSON = DocumentFormat::Json;

// The tests compare documents as JSON text: save writes it, getMaterials and getViews cut out the
// part that matters, and renderPixel adds a check on the picture itself.
class Saving : public NodeEditorWindow {
 protected:
  // Goes through one file, saved.json, which each call overwrites. A failed save is reported
  // without ending the test, so the text returned then is whatever the file holds.
  std::string save(BaseDocument& saved) const {
    Filename const name((folder / "saved.json").c_str());
    EXPECT_TRUE(SaveDocument(&saved, name, 0, JSON));
    std::ifstream file(name.GetString().ToUtf8());
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // Relies on the materials being written ahead of the "objects" key. Without that key, find gives
  // npos and the whole text comes back.
  static std::string getMaterials(std::string const& saved) { return saved.substr(0, saved.find("\"objects\"")); }
  // Runs from the "hooks" key to the end. If the key is absent, substr throws std::out_of_range,
  // because npos lies beyond the text.
  static std::string getViews(std::string const& saved) { return saved.substr(saved.find("\"hooks\"")); }
  // Packs the pixel at (4, 4) of an 8 by 8 picture into one number, so that two renders compare
  // with a single ==. Pure green (0, 255, 0) gives 255 << 8 = 65280.
  int renderPixel() const {
    AutoAlloc<MultipassBitmap> picture(8, 8, ColourMode::Rgb8);
    EXPECT_EQ(RenderDocument(document, document->GetActiveRenderData()->GetData(), nullptr, nullptr, picture,
                             RENDERFLAGS::ExternalRender, nullptr),
              0);
    Int32 r, g, b;
    picture->GetPixel(4, 4, r, g, b);
    return r << 16 | g << 8 | b;
  }
};

}

TEST_F(Saving, ViewsPlacesFoldsAndLooseShadersStay) {
  BaseMaterial* const material = addMaterial(MaterialType::General);
  Node* const node = drop(*material, 500, 100);
  ASSERT_TRUE(node && drop(*addShader(NodeType::NoiseShader), 200, 300));
  place(*node, 3.25, -1.5);
  ASSERT_TRUE(user().Menu("View/Fold All Nodes"));
  ASSERT_TRUE(user().Menu("View/Frame All"));
  // The answer must be ready before the menu entry is chosen, as the command asks for the name
  // while it runs.
  script.Answer(Ask::Rename, "Second");
  ASSERT_TRUE(user().Menu("View/New View…"));
  settle();
  ASSERT_TRUE(drop(*material, 700, 200));
  // Taken once, after all edits: each form below has to give back exactly this text.
  std::string const before = getViews(save(*document));
  EXPECT_NE(before.find("Second"), std::string::npos);

  for (Int32 const form : {BINARY, JSON, 0}) {  // 0: a copy
    SCOPED_TRACE(form);
    // Both formats use the same name without a suffix, and LoadDocument is not told which one was
    // written. The second round overwrites the first.
    Filename const file((folder / "scene").c_str());
    BaseDocument* again = nullptr;
    if (form) {
      ASSERT_TRUE(SaveDocument(document, file, 0, form));
      again = LoadDocument(file, SCENEFILTER(0));
    } else {
      again = document->GetClone(COPYFLAGS::Document);
    }
    ASSERT_TRUE(again);
    show(again);
    EXPECT_EQ(getViews(save(*document)), before) << "also after the editor has shown it";
    checkGraph();
  }
}

TEST_F(Saving, SharedTexturesStayWhereTheyWere) {
  constexpr Int32 DIFFUSE = 4301;
  Node* const fusion = drop(*addShader(NodeType::FusionShader), 300, 10);
  Node* const noise = drop(*addShader(NodeType::NoiseShader), 100, 10);
  drag(getOutput(*noise), getInput(*fusion, fusion->getInputPortByIndex(0)->id));
  for (int i = 0; i < 3; ++i)  // the last material comes first
    drag(getOutput(*fusion), getInput(*drop(*addMaterial(MaterialType::General), 600, 10), DIFFUSE));
  // Placed after the links are made, at values that a float holds exactly, so the pairs can be
  // looked up by equality further down.
  place(*fusion, -7, 3);
  place(*noise, -9, 5);
  for (Int32 const form : {BINARY, JSON}) {
    SCOPED_TRACE(form);
    Filename const file((folder / "scene").c_str());
    ASSERT_TRUE(SaveDocument(document, file, 0, form));
    show(LoadDocument(file, SCENEFILTER(0)));
    // A multiset, because the three materials were dropped on one point and nodes at equal places
    // must still be counted singly.
    std::multiset<std::pair<float, float>> places;
    for (Node const* const node : getNodes())
      if (node->isShown()) places.emplace(node->getOuterBoundingBox().min.x, node->getOuterBoundingBox().min.y);
    EXPECT_TRUE(places.contains({-7, 3}) && places.contains({-9, 5}));
    // One fusion, one noise and three materials. A shared texture shown once for each material
    // would raise the count.
    EXPECT_EQ(places.size(), 5u);
    checkGraph();
  }
}

TEST_F(Saving, DamagedGraphsLoseNothing) {
  // Stops inside the material, after the comma that follows its params. The shaders of each case
  // and the closing brackets are added in the loop, so this text is no valid JSON alone.
  constexpr char const* HEAD = R"({ "cinema": 1, "camera": "cam",
    "objects": [{ "type": 5103, "id": "cam" }, { "type": 5105, "id": "sky", "tags": [{ "type": 5616, "material": "glow" }] }],
    "render": [{ "active": true, "params": { "5300": 1030480 }, "videoPosts": [{ "type": 1030480, "params": { "2501": 1 } }] }],
    "materials": [{ "type": 1032100, "id": "glow", "params": { "4101": false, "4105": true, "4701": [0, 1, 0], "4702": {"link": "a"} }, )";
  struct {
    char const* what;
    char const* shaders;
    char const* views;
  } const documents[] = {
      {"links in a circle",
       R"([{ "id": "a", "type": 1011109, "params": { "1008": {"link": "b"}, "1006": {"link": "a"} }, "shaders": [
             { "id": "b", "type": 1011128, "params": { "1001": {"link": "a"} } } ] }])",
       "[]"},
      {"missing plug-ins",
       R"([{ "id": "a", "type": 1011109, "params": { "1008": {"link": "b"} }, "shaders": [
             { "id": "b", "type": 1999999, "params": { "7": 3 }, "shaders": [ { "type": 5832 } ] } ] }, { "type": 1999998 }])",
       R"([{ "type": 1040910, "params": { "2000": 1 }, "children": [ { "type": 1040910, "params": { "2001": {"link": "b"} } } ] }])"},
      {"nodes of unknown kinds for things that have none",
       R"([{ "id": "a", "type": 5832, "params": { "1000": [0, 1, 0] } }])",
       R"([{ "type": 1040910, "params": { "2000": 77, "3000": -5.0, "3001": 1e300 }, "children": [
             { "type": 1040910, "params": { "2000": 99, "2001": {"link": "a"} } },
             { "type": 1040910, "params": { "2001": {"link": "sky"}, "1000": 1e300, "2002": 5 } },
             { "type": 5140 }, { "type": 1040910, "children": [ { "type": 1040910, "params": { "2001": {"link": "a"} } } ] },
             { "type": 1040910, "params": { "2001": {"link": "a"}, "2002": {"container": [[4702, {"link": "a"}], [123456, -1]]} } } ] },
           { "type": 1999999 }])"}};
  for (auto const& [what, shaders, views] : documents) {
    SCOPED_TRACE(what);
    // Closes the material and its list after the shaders, then puts the views into a hook. With
    // "[]" as views the hook is there but its list is empty.
    std::string const json = std::string(HEAD) + "\"shaders\": " + shaders +
                             R"(}], "hooks": [{ "type": 1040750, "lists": { "CNodeSystemViews": )" + views + " } }] }";
    String error;
    BaseDocument* const damaged = ParseDocument(json.c_str(), &error);
    ASSERT_TRUE(damaged) << error.ToUtf8();
    // Text and pixel are both taken before the editor is shown this document, so any later
    // difference comes from showing, dropping or drawing.
    std::string const before = getMaterials(save(*damaged));
    SetActiveDocument(nullptr);
    document = damaged;
    int const pixel = renderPixel();
    show(damaged);
    // Makes the editor work on the damaged graph. A node added to a view does not count as a loss,
    // since the comparison covers just the text ahead of the objects.
    if (BaseMaterial* const material = document->GetFirstMaterial()) drop(*material, 500, 100);
    // The bitmap is not examined: asking for it makes the canvas draw the graph. The unique_ptr
    // frees it at the end of the round.
    std::unique_ptr<BaseBitmap> const drawn(user().Snapshot(CANVAS));
    EXPECT_EQ(renderPixel(), pixel);
    EXPECT_EQ(getMaterials(save(*document)), before);
  }
}
