// Documents with every kind of foreign node.
#include <functional>
#include <limits>

#include "cinema/BaseShader.h"
#include "cinema/C4DThread.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "conversion/scene/ConversionTest.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"

using Phase = Kestal::Nubrix::RenderSession::RenderCallbackPhase;

namespace {

// The ids are used again elsewhere: describeObjects() gives each material to a sphere by its id,
// and the expected messages name "host", "image" and "missing.png". The last materials link to
// earlier ones, "stack" to "sides" and that to "standard" and "advanced", so conversions have to
// follow materials through several levels.
constexpr char MATERIALS[] = R"(
    { "type": 5703, "id": "host", "params": { "8000": {"link": "image"}, "2002": true, "2004": true },
      "reflectionLayers": [{ "32": 0.1 }, { "32": 0.5 }],
      "shaders": [{ "type": 5833, "id": "image", "params": { "1000": {"file": "missing.png"} } }] },
    { "type": 1017730, "id": "hair" },
    { "type": 1038954, "id": "standard", "params": { "2092": {"link": "checks"}, "2093": 0.5 },
      "shaders": [{ "type": 1026701, "id": "checks", "params": { "1000": 47 } }] },
    { "type": 1020295, "id": "advanced", "params": { "3001": 1.0, "3002": 1.0, "4100": {"link": "tarv image"} },
      "shaders": [{ "type": 1037364, "id": "tarv image" }] },
    { "type": 1022115, "id": "sides", "params": { "2100": {"link": "standard"}, "2101": {"link": "advanced"} } },
    { "type": 1022593, "id": "displacement", "params": { "1013": true, "1012": {"link": "bumps"}, "1002": 5.0 },
      "shaders": [{ "type": 1011116, "id": "bumps" }] },
    { "type": 1035110, "id": "stack", "params": { "12100": {"link": "sides"}, "12101": {"link": "host"} } })";

// Returns the objects separated by commas but without the brackets around them. The first one
// carries the id "cam", by which openForeignScene() picks the camera.
std::string describeObjects() {
  std::string objects = R"({ "type": 5103, "id": "cam", "pos": [0, 100, -600], "tags": [{ "type": 1020898 }] },
                           { "type": 5103, "tags": [{ "type": 1021738 }] }, { "type": 5103 }, { "type": 5105 })";
  int place = -400;
  auto const add = [&](int type, std::string const& content) {
    // The place moves on before it is used, so the first object stands at -360 and each later one
    // 40 further; the 21 objects added here end at 440.
    objects += ", { \"type\": " + std::to_string(type) + ", \"pos\": [" + std::to_string(place += 40) + ", 0, 0], " +
               content + " }";
  };
  for (char const* material : {"host", "hair", "standard", "advanced", "sides", "displacement", "stack"})
    add(Osphere,
        R"("params": { "1110": 20 }, "tags": [{ "type": 5616, "material": ")" + std::string(material) + "\" }]");

  // Tarv's lights by kind, its area lights by shape, the host's own by kind, and a sun of the host
  enum { Kind = 1095, Shape = 1009, Area = 3 };
  auto const addTarvLight = [&](int kind, int shape) {
    add(Olight, R"("tags": [{ "type": 1020441, "params": { "1095": )" + std::to_string(kind) + R"(, "1009": )" +
                    std::to_string(shape) + R"( } }, { "type": 1021738 }])");
  };
  // Kind 3 with shape 0 is covered by this loop, so the next one begins at shape 1.
  for (int kind = 0; kind < 6; ++kind) addTarvLight(kind, 0);
  for (int shape = 1; shape < 4; ++shape) addTarvLight(Area, shape);
  for (int kind : {0, 1, 3, 8}) add(Olight, R"("params": { "90002": )" + std::to_string(kind) + " }");
  add(Olight, R"("tags": [{ "type": 5678 }])");
  return objects;
}

class WholeScenes : public ConversionTest {
 protected:
  // render() takes the first video post of these settings for the renderer's, so it has to stay
  // the first one in the list.
  void openForeignScene() {
    open(R"("materials": [)" + std::string(MATERIALS) + R"(], "objects": [)" + describeObjects() + R"(],
        "camera": "cam", "render": [{ "params": { "5300": 1030480 },
                                      "videoPosts": [{ "type": 1030480, "params": { "2501": 1 } }] }])");
  }

  // Renders the document itself; breaks off when the phase is reached.
  Int32 render(Kestal::Optional<Phase> breakAt = {}) {
    // The thread is never started and has nothing to run. RenderDocument() only asks it whether to
    // stop, and ending it answers yes; the false keeps End() from waiting.
    class Breakable : public C4DThread {
      void Main() override {}
    } thread;
    RenderData* const settings = document->GetActiveRenderData();
    // The function refers to variables of this call, so it must not be called after render() has
    // returned. Without a phase to break at it does nothing.
    auto const callback = settings->GetFirstVideoPost()->GetNodeData<RenderVP>()->getSession()->addRenderCallback(
        [&](Kestal::Nubrix::RenderSession&, float, Phase phase) {
          if (breakAt && phase == *breakAt) thread.End(false);
        });
    AutoAlloc<MultipassBitmap> bitmap(16, 12, ColourMode::RgbaFloat);
    // NoDocumentClone matters to the tests: with a clone, whatever a render changes would vanish
    // with the copy and go unnoticed.
    return RenderDocument(document, settings->GetData(), nullptr, nullptr, bitmap,
                          RENDERFLAGS::ExternalRender | RENDERFLAGS::NoDocumentClone, &thread);
  }

  // What there was to say has been said once.
  static void expectMessages(std::initializer_list<char const*> expected) {
    // The order of lines does not matter. Any line said twice fails, and so does an expected one
    // that is absent, but other lines are let through. An empty list therefore asks only that
    // nothing is repeated.
    std::multiset<std::string> seen;
    for (std::string const& line : takeLines()) seen.insert(line);
    for (std::string const& line : seen) EXPECT_EQ(seen.count(line), 1u) << line;
    for (char const* line : expected) EXPECT_TRUE(seen.contains(line)) << line;
  }

  // Visits every value of the foreign nodes, but which objects have which material.
  using Change = std::function<void(BaseList2D& node, GeData& value)>;
  // Values are changed in place. DataAt() gives null behind the last one, which ends the loop. The
  // shaders of a node are visited too, down to shaders within shaders.
  static void change(BaseList2D& node, Change const& visit) {
    for (Int32 i = 0; GeData* value = node.GetDataInstance()->DataAt(i); ++i) visit(node, *value);
    for (BaseShader* each = node.GetFirstShader(); each; each = each->GetNext()) change(*each, visit);
  }
  void changeAll(Change const& visit) {
    for (BaseMaterial* each = document->GetFirstMaterial(); each; each = each->GetNext()) change(*each, visit);
    // Of objects, only lights and cameras have their own values visited, but the tags of all are.
    // The loop does not go down to children, of which the scene has none.
    for (BaseObject* object = document->GetFirstObject(); object; object = object->GetNext()) {
      if (object->GetType() == Olight || object->GetType() == Ocamera) change(*object, visit);
      for (BaseTag* tag = object->GetFirstTag(); tag; tag = tag->GetNext())
        if (tag->GetType() != NodeType::TextureTag) change(*tag, visit);
    }
  }
};

}

TEST_F(WholeScenes, AreLeftAloneByRenders) {
  openForeignScene();
  BaseObject& edited = *document->GetFirstObject();
  // This one undo step is made before the renders. At the end the first Undo() has to take back
  // the name and the second has to find nothing, which shows that renders neither drop steps nor
  // add any.
  document->StartUndo();
  document->AddUndo(UNDOTYPE::CHANGE_SMALL, &edited);
  edited.SetName("edited");
  document->EndUndo();
  std::string const before = save(Binary);
  bool const isChanged = document->IsChanged();
  // The empty entry renders to the end and is traced as -1; the others break off at their phase,
  // where a render has to leave the document as it was too.
  for (auto const& breakAt : std::vector<Kestal::Optional<Phase>>{{}, Phase::ScenePrepared, Phase::Rendering}) {
    SCOPED_TRACE(breakAt ? int(*breakAt) : -1);
    EXPECT_EQ(render(breakAt), breakAt ? RenderResult::UserBreak : RenderResult::Ok);
    EXPECT_EQ(document->IsChanged(), isChanged);
    // Compared outside of EXPECT_EQ, which would print both binary files on failure.
    EXPECT_TRUE(save(Binary) == before);
  }
  EXPECT_TRUE(document->Undo());
  EXPECT_NE(edited.GetName(), String("edited"));
  EXPECT_FALSE(document->Undo());
}

TEST_F(WholeScenes, ConvertAndComeBackAlsoWhenTheyAreDamaged) {
  constexpr Float NO_NUMBER = std::numeric_limits<Float>::quiet_NaN();
  // The returned function outlives this call, so it holds the number by value, as setLinks() does
  // with its choice.
  auto const setNumbers = [](Float to) {
    return [to](BaseList2D&, GeData& value) {
      if (value.GetType() == DataType::Real) value = to;
      if (value.GetType() == DataType::Vector) value = Vector(to, to, to);
    };
  };
  auto const setLinks = [](auto choose) {
    return [choose](BaseList2D& node, GeData& value) {
      if (value.GetType() == DataType::Link) value = GeData(choose(node));
    };
  };
  struct {
    char const* name;
    Change damage;
  } const CASES[] = {
      {"whole", [](BaseList2D&, GeData&) {}},
      {"sizes of 0", setNumbers(0)},
      {"numbers that are none", setNumbers(NO_NUMBER)},
      {"values of the wrong kind", [](BaseList2D&, GeData& value) { value = GeData(String("text")); }},
      {"links to nothing", setLinks([](BaseList2D&) -> BaseList2D* { return nullptr; })},
      {"links in circles", setLinks([](BaseList2D& node) -> BaseList2D* {
         // A node with shaders gets all its links turned to the first of them, and one without
         // gets them turned to itself. "sides", for instance, has no shaders and so becomes both
         // of its own materials.
         BaseShader* const input = node.GetFirstShader();
         return input ? static_cast<BaseList2D*>(input) : &node;
       })},
  };
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.name);
    // The damage stays in the document, so each case begins with a fresh scene.
    openForeignScene();
    changeAll(test.damage);
    // Drops what opening the scene has said, so that the next check sees the render's lines alone.
    takeLines();
    // The damaged scene is rendered twice, before and after its conversion, so both ways of
    // reading the foreign nodes meet the same bad values.
    EXPECT_EQ(render(), RenderResult::Ok);
    expectMessages({});
    convert();
    expectMessages({});
    EXPECT_EQ(render(), RenderResult::Ok);
    expectMessages({});
  }
}

TEST_F(WholeScenes, TellOnceWhatTheyCannotShow) {
  openForeignScene();
  takeLines();
  render();
  // Each check takes the lines said so far, so the steps are judged apart. The missing file is
  // told again after the conversion, then with the material it belongs to.
  expectMessages({R"(The shader "image" cannot be used: its file "missing.png" cannot be read)"});
  convert();
  // The host's own lights render as they are.
  expectMessages({"Left as they are: Light (type 5102), Light (type 5102), Light (type 5102), Light (type 5102)",
                  "Ambient light is not supported: Light (type 5102) stays a light of the host, and shines as one",
                  "The dome light Light (type 5102): Angular is not supported",
                  "The dome light Light (type 5102): Only support spherical dome light."});
  render();
  expectMessages({R"(The shader "image" of "host" cannot be used: its file "missing.png" cannot be read)"});
}
