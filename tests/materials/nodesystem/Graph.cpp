// A material with twenty textures, built in the window with mouse, menus and drops alone.
#include <fstream>
#include <map>
#include <regex>

#include "cinema/Json.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "cinema/src/UserScript.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/nodesystem/NodeEditorWindow.h"

using namespace Kestal::Nubrix;

namespace {

// The same as a document tells it. The noise that two channels use stands there twice.
constexpr char WRITTEN[] = R"(
    {"id": "paint", "type": 1032100, "name": "Paint", "params": {"4103": true, "4511": 0.8, "4541": 1.6, "4108": true, "4850": 0.1,
        "4301": {"link": "coat"}, "4501": {"link": "shine"}, "4512": {"link": "grain"}, "4851": {"link": "dents"},
        "4542": {"link": "edge"}, "4522": {"link": "facing"}, "4532": {"link": "brushed"}}, "shaders": [
      {"id": "coat", "type": 1011109, "params": {"1006": {"link": "inlay"}, "1007": {"link": "patches"}, "1008": {"link": "layers"}}, "shaders": [
        {"id": "inlay", "type": 1011128, "params": {"1001": {"link": "pattern"}}, "shaders": [
          {"id": "pattern", "type": 5833, "params": {"1000": {"file": "textures/tile.png"}}}]},
        {"id": "patches", "type": 1011128, "params": {"1001": {"link": "spots"}}, "shaders": [{"id": "spots", "type": 1011116}]},
        {"id": "layers", "type": 1011123, "params": {"1001": {"custom": 1011131, "data": [
            {"type": 2, "params": {"2002": {"link": "planks"}}}, {"type": 2, "params": {"2002": {"link": "tiles"}}},
            {"type": 2, "params": {"2002": {"link": "bottom"}}}]}}, "shaders": [
          {"id": "planks", "type": 5833, "params": {"1000": {"file": "textures/walnut.jpg"}}},
          {"id": "tiles", "type": 1011115, "params": {"1001": {"link": "squares"}}, "shaders": [{"id": "squares", "type": 5800}]},
          {"id": "bottom", "type": 5832, "params": {"1000": [0.8, 0.35, 0.15]}}]}]},
      {"id": "shine", "type": 1011109, "params": {"1006": {"link": "blue"}, "1007": {"link": "rim"}, "1008": {"link": "white"}}, "shaders": [
        {"id": "blue", "type": 5832, "params": {"1000": [0.3, 0.5, 1]}}, {"id": "rim", "type": 1011103}, {"id": "white", "type": 5832}]},
      {"id": "grain", "type": 1011116}, {"id": "dents", "type": 1011116},
      {"id": "edge", "type": 1011128, "params": {"1001": {"link": "falloff"}}, "shaders": [{"id": "falloff", "type": 1011101}]},
      {"id": "facing", "type": 1011107},
      {"id": "brushed", "type": 1011112, "params": {"1002": {"link": "stripes"}}, "shaders": [{"id": "stripes", "type": 5800}]}]},)";

// Gives an empty string when the file cannot be opened, so a missing file shows up as a failed
// comparison or search.
std::string readFile(std::string const& name) {
  std::ifstream file(name);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Each step goes through play(), which carries it out as a script would, adds its text to "steps"
// and stores the resulting document in "states". The test then walks through the states by undo
// and redo and compares the text with a script file.
class Graph : public NodeEditorWindow {
 protected:
  void open(std::string const& json) {
    NodeEditorWindow::open(json.c_str());
    document->SetDocumentPath(Filename(SOURCE_DIR "/examples"));  // its image lies beside it
  }

  // One thing that a hand does, as script files have it.
  void play(std::string const& step) {
    // A failed ASSERT leaves only play(), and build() runs on; the test asks for fatal failures
    // after it.
    JsonValue source;
    String error;
    ASSERT_TRUE(ParseJson(step.data(), Int64(step.size()), source, &error)) << step << error.ToUtf8();
    DialogDriver window = user();
    ASSERT_TRUE(PlayStep(window, source, error)) << step << " " << error.ToUtf8();
    // Joins the steps as entries of a JSON list, with a comma before all but the first. Only steps
    // that were carried out get here.
    steps += (steps.empty() ? "  " : ",\n  ") + step;
    std::string const now = save();
    // Steps that change nothing in the saved text, such as a new window size, add no state, so
    // neighbours in the list always differ.
    if (states.empty() || states.back() != now) states.push_back(now);
    checkGraph();
  }
  static std::string at(Spot spot) { return "[1012, " + std::to_string(spot.x) + ", " + std::to_string(spot.y) + "]"; }
  // Leaves the JSON object open, so that the caller can add a menu choice or just close it. The
  // way is relative: from 2000, 400 to 1900, 250 it says [[-100, -150]].
  static std::string drag(Spot from, Spot to) {
    return R"({ "drag": )" + at(from) + R"(, "by": [[)" + std::to_string(to.x - from.x) + ", " +
           std::to_string(to.y - from.y) + "]]";
  }
  // The front node is first in the list, and a new node comes to the front. Call this right after
  // the step that made it, as a later click could raise another one.
  BaseList2D* newest() const { return getNodes()[0]->getAttachedNode(); }

  // From an input to an empty place, where a menu asks what to make.
  BaseList2D* make(BaseList2D* owner, Int32 port, std::string const& shader, Spot to) {
    // The port's spot is looked up at each call, since nodes can grow or move as connections are
    // added.
    play(drag(getInput(*find(owner), port), to) + R"(, "popup": ")" + shader + "\" }");
    return newest();
  }
  void connect(BaseList2D* source, BaseList2D* owner, Int32 port) {
    play(drag(getOutput(*find(source)), getInput(*find(owner), port)) + " }");
  }
  // Hides the drop() of the base class: this one writes a script step, so that it is recorded and
  // checked like the others.
  BaseList2D* drop(Spot place, std::string const& what) {
    play(R"({ "drop": )" + at(place) + ", " + what + " }");
    return newest();
  }
  void build();

  // Materials with their shaders as the document's file has them, and the shaders that nothing uses.
  std::string save() const {
    // The same file is overwritten at each call.
    Filename const file((folder / "state.json").c_str());
    EXPECT_TRUE(SaveDocument(document, file, 0, DocumentFormat::Json));
    std::string text = readFile(file.GetString().ToUtf8());
    // Cuts off everything from the objects on, which must follow the materials. Without that key
    // erase() would throw.
    text.erase(text.find("\"objects\""));
    // Selecting a node is no change to the material, and the two texts must not differ because of
    // it.
    text = std::regex_replace(text, std::regex(",\\s*\"selected\": true"), "");
    // Nodes are numbered, those of the editor too.
    std::regex const number("\"n[0-9]+\"");
    // Numbers are given anew in the order in which they first appear: "n17", "n4", "n17" become 0,
    // 1, 0. Two documents with the same links then read the same, whatever numbers the file gave
    // them.
    std::map<std::string, int> numbers;
    std::string same;
    std::sregex_iterator found(text.begin(), text.end(), number);
    std::size_t end = 0;
    for (; found != std::sregex_iterator(); ++found) {
      same += text.substr(end, found->position() - end);
      // The size is taken before the entry is added, so the first name gets 0. A name seen before
      // keeps its number, as try_emplace changes nothing then.
      same += std::to_string(numbers.try_emplace(found->str(), int(numbers.size())).first->second);
      end = found->position() + found->length();
    }
    return same + text.substr(end) + describe();
  }
  std::vector<int> render() const {
    constexpr int SIDE = 48;
    AutoAlloc<MultipassBitmap> picture(SIDE, SIDE, ColourMode::Rgb8);
    EXPECT_EQ(RenderDocument(document, document->GetActiveRenderData()->GetData(), nullptr, nullptr, picture,
                             RENDERFLAGS::ExternalRender, nullptr),
              0);
    std::vector<int> pixels;
    // Row by row, three values per pixel: index 50 is the pixel at 2, 1, and the result has 6912
    // values.
    for (int i = 0; i < SIDE * SIDE; ++i) {
      Int32 r, g, b;
      picture->GetPixel(i % SIDE, i / SIDE, r, g, b);
      pixels.insert(pixels.end(), {r, g, b});
    }
    return pixels;
  }

  std::string steps;
  std::vector<std::string> states;  // each different from the one before
};

void Graph::build() {
  using namespace GeneralMaterial;
  // Ports are numbered per shader, and these names hold for the shaders used below. NewLayer is
  // the port of a layer shader that takes one more layer.
  enum Port : Int32 { Blend = 1006, Mask = 1007, Base = 1008, Input = 1001, Colours = 1002, NewLayer = 10000 };
  // The window has to grow first, because the spots below reach to 2250 across and 1750 down.
  play(R"({ "size": [2400, 1800] })");
  play(R"({ "press": 1006 })");  // the canvas takes the whole window
  // The material is already in the scene and is found by its name. It goes to the right, and its
  // sources are set out to the left of it.
  BaseList2D* const paint = drop({2250, 500}, R"("node": "Paint")");

  BaseList2D* const coat = make(paint, Diffuse.texture, "Fusion", {1900, 250});
  BaseList2D* const inlay = make(coat, Blend, "Filter", {1500, 200});
  // A dropped image has a node but no connection yet, unlike a shader from make(), which is
  // connected by the drag that creates it.
  connect(drop({1100, 200}, R"("file": "textures/tile.png")"), inlay, Input);
  BaseList2D* const patches = make(coat, Mask, "Filter", {1500, 450});
  make(patches, Input, "Noise", {1100, 450});
  BaseList2D* const layers = make(coat, Base, "Layer", {1500, 700});
  // Layers are added from the bottom up: the colour, then the tiles, then the walnut. The written
  // material lists them the other way round.
  connect(drop({1100, 1200}, R"("colour": [0.8, 0.35, 0.15])"), layers, NewLayer);
  BaseList2D* const tiles = make(layers, NewLayer, "Projector", {1100, 700});
  make(tiles, Input, "Checkerboard", {700, 700});
  connect(drop({1000, 950}, R"("file": "textures/walnut.jpg")"), layers, NewLayer);

  BaseList2D* const shine = make(paint, Reflection.texture, "Fusion", {1900, 950});
  connect(drop({1400, 1000}, R"("colour": [0.3, 0.5, 1])"), shine, Blend);
  make(shine, Mask, "Fresnel", {1500, 1300});
  // The menu makes a shader that is connected to nothing, so it takes a second step to use it.
  play(R"({ "menu": "Create/New shader/Colour" })");
  connect(newest(), shine, Base);

  // One noise serves glossiness and bump, which gives 20 shaders here where the written material
  // has 21.
  connect(make(paint, ReflectionGlossiness.texture, "Noise", {1900, 1300}), paint, BumpShader);
  BaseList2D* const edge = make(paint, 4542, "Filter", {1900, 1550});
  make(edge, Input, "Falloff", {1500, 1550});
  make(paint, Anisotropy.texture, "Normal Direction", {2200, 1300});
  BaseList2D* const brushed = make(paint, 4532, "Colouriser", {2200, 1550});
  make(brushed, Colours, "Checkerboard", {1900, 1750});
  // Comes last, since it moves the nodes away from the spots used above.
  play(R"({ "menu": "View/Arrange All" })");
}

}

TEST_F(Graph, LooksAsWrittenAndIsUndoneStepByStep) {
  std::string scene = readFile(SOURCE_DIR "/examples/graph.json");
  open(scene);
  build();
  ASSERT_FALSE(HasFatalFailure());
  EXPECT_EQ(getNodes().size(), 21u);
  std::vector<int> const built = render();

  // Every stage comes back, in both directions and with nothing in between. Moves of nodes change no material.
  auto const travel = [&](auto step, auto first, auto last) {
    for (; first != last; ++first) {
      SCOPED_TRACE(last - first);  // stages from the end
      std::string const former = save();
      for (std::string now = former; now != *first; now = save()) {
        // A step may leave the text as it was, such as a mere move, and the loop goes on. Any text
        // that is neither the former nor the wanted state is a stage in between and fails.
        ASSERT_EQ(now, former);
        ASSERT_TRUE((document->*step)());
        settle();
      }
      checkGraph();
    }
  };
  travel(&BaseDocument::Undo, states.rbegin(), states.rend());
  travel(&BaseDocument::Redo, states.begin(), states.end());
  // Guards against a walk through too few states, which would prove little.
  EXPECT_GT(states.size(), 20u);
  EXPECT_TRUE(render() == built);

  // Replaces the one line that holds the bare material. The search for its end starts one
  // character later, past the line break that is part of the match; the written text brings its
  // own.
  std::size_t const paint = scene.find("\n    {\"id\": \"paint\"");
  scene.replace(paint, scene.find('\n', paint + 1) - paint, WRITTEN);
  open(scene);
  EXPECT_TRUE(render() == built);

  // What has happened here is also the example of a script file.
  std::string const script = "{ \"dialogs\": [ { \"match\": \"Node material editor\", \"steps\": [\n" + steps + R"(,
  { "size": [1200, 2020] },
  { "menu": "View/Frame All" },
  { "wheel": [1012, 600, 1000, -120] },
  { "wait": 3000 },
  { "snapshot": [1012, "graph.png"] } ] } ] }
)";
  // Written before the comparison, so the current script is at hand when the two differ. The steps
  // after the recorded ones, from the second size to the snapshot, are not played in this test.
  std::string const made = SOURCE_DIR "/build/windows/nodes/graph-steps.json";
  std::ofstream(made) << script;
  // The drags contain the pixels of the ports, so a changed layout of the nodes changes this text
  // even if the graph is the same.
  EXPECT_EQ(script, readFile(SOURCE_DIR "/examples/graph-steps.json")) << "ports have moved: copy " << made;
}
