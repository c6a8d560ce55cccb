// Somebody clicks and drags without a plan while others edit the document.
#include <random>

#include "cinema/MainLoop.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/nodesystem/NodeEditorWindow.h"
#include "materials/shaders/SharedShader.h"
#include "menu/CommandIds.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::NodeSystem;

namespace {

// Each act and each interference is drawn from one generator, so a seed replays the same choices.
// An added or removed draw shifts all the choices after it.
class RandomHands : public NodeEditorWindow {
 protected:
  // The count must be at least 1, as it is a divisor. Callers check for empty lists first.
  int pick(int count) { return int(random() % unsigned(count)); }
  bool is(int oneIn) { return pick(oneIn) == 0; }

  Spot pickSpot() {
    std::vector<Node*> const nodes = getNodes();
    // One spot in five is anywhere on the canvas; the others aim at a connector or a connection.
    if (nodes.empty() || is(5)) return {pick(1000), pick(700)};
    Node const& node = *nodes[pick(int(nodes.size()))];
    int const shown = node.getShownPortCount();
    // A node without shown ports has to end here, since pick cannot choose from none.
    if (is(3) || shown == 0) return getOutput(node);
    PortInfo const& port = *node.getInputPortByIndex(pick(shown));
    return is(4) ? getEnd(node, port.id) : getInput(node, port.id);
  }
  Spot pickInside() {
    Spot const spot = pickSpot();
    // Nodes may lie outside the canvas. A spot at -40, 900 becomes 1, 698.
    return {std::clamp(spot.x, 1, 998), std::clamp(spot.y, 1, 698)};
  }
  // Ctrl comes up in 4 of 16 cases, Shift in 3 and none in 9.
  QUALIFIER pickQualifier() { return is(4) ? QUALIFIER::Ctrl : is(4) ? QUALIFIER::Shift : QUALIFIER::None; }

  BaseMaterial* pickMaterial() {
    std::vector<BaseMaterial*> all;
    for (BaseMaterial* each = document->GetFirstMaterial(); each; each = each->GetNext()) all.push_back(each);
    return all.empty() ? nullptr : all[pick(int(all.size()))];
  }

  void reopenWindow() {
    CallCommand(WINDOW);
    settle();
    user().Resize(1850, 720);
  }

  // Also between two steps of a drag, or while a menu is open.
  void interfere() {
    // Of 24 cases, one replaces the document, one closes the window and two edit the materials.
    // The other twenty undo or redo, with undo twice as likely.
    switch (pick(24)) {
      case 0:
        KillDocument(document);
        return show(ParseDocument(EMPTY));
      case 1:
        user().CloseWindow();
        // The window is not reopened here, as an act may still be under way. The test's loop does
        // it once the act has returned.
        isWindowClosed = true;
        return;
      case 2:
      case 3:
        return editElsewhere();
    }
    is(3) ? document->Redo() : document->Undo();
  }

  // What other windows do
  void editElsewhere() {
    BaseMaterial* material = pickMaterial();
    if (!material) return;
    BaseList2D* victim = material;
    if (is(2)) {
      document->UserSetParameter(material, DescID(is(2) ? 4301 : 4401), GeData(nullptr));
      return;
    }
    if (is(2) && material->GetFirstShader()) victim = material->GetFirstShader();
    document->StartUndo();
    // The deletion is recorded while the victim is still in its place, so that undo can put it
    // back there. A new object is the other way round: makeNode records it after it was inserted.
    document->AddUndo(UNDOTYPE::DELETEOBJ, victim);
    victim->Remove();
    BaseList2D::Free(victim);
    document->EndUndo();
    EventAdd();
  }

  void makeNode() {
    constexpr Int32 MATERIALS[] = {MaterialType::General, MaterialType::Physical, MaterialType::Layered, 5703};
    constexpr Int32 SHADERS[] = {NodeType::ColourShader, NodeType::FusionShader, ShaderType::Output, ShaderType::Multi,
                                 NodeType::LayerShader};
    document->StartUndo();
    BaseList2D* const made =
        is(3) ? static_cast<BaseList2D*>(addMaterial(MATERIALS[pick(4)])) : addShader(SHADERS[pick(5)]);
    document->AddUndo(UNDOTYPE::NEWOBJ, made);
    document->EndUndo();
    // If the drop is refused, the object stays in the document without a node of its own.
    drop(*made, pick(1000), pick(700));
  }

  void connect() {
    std::vector<Node*> const nodes = getNodes();
    if (nodes.empty()) return;
    // Both may be the same node, so connecting a node to itself is tried as well.
    Node const &from = *nodes[pick(int(nodes.size()))], &to = *nodes[pick(int(nodes.size()))];
    if (!to.getShownPortCount()) return;
    // Both nodes are moved before the spots are worked out, because the spots depend on their
    // places.
    place(const_cast<Node&>(from), pick(4), pick(3));
    place(const_cast<Node&>(to), pick(4), pick(3));
    Spot const start = getOutput(from), end = getInput(to, to.getInputPortByIndex(pick(to.getShownPortCount()))->id);
    script.PlanDrag({{end.x - start.x, end.y - start.y}});
    user().Mouse(CANVAS, start.x, start.y);
  }

  // With the answer for whatever menu comes up; some do not offer it.
  void useMenu() {
    constexpr char const* ENTRIES[] = {"New shader/Noise", "New shader/Fusion", "New material/Layered Material",
                                       "Arrange All",      "Checkerboard",      "Show Nodes at This Port",
                                       "Hide Nodes",       "Fold Ports",        "Delete Materials and Shaders"};
    // The answer has to be waiting before the click that opens the menu.
    script.Answer(Ask::Popup, ::String(ENTRIES[pick(int(std::size(ENTRIES)))]));
    Spot const spot = pickInside();
    user().Mouse(CANVAS, spot.x, spot.y, 2);
  }

  void pressKey() {
    // Pasting is listed twice, which makes it twice as likely as any other key.
    constexpr std::pair<Int32, QUALIFIER> KEYS[] = {
        {'C', QUALIFIER::Ctrl}, {'V', QUALIFIER::Ctrl}, {'V', QUALIFIER::Ctrl}, {'S', {}}, {'H', {}},
        {Key::Delete, {}}};
    auto const [key, qualifier] = KEYS[pick(int(std::size(KEYS)))];
    script.Key(key, qualifier);
  }

  void doSomething() {
    if (is(8)) return useMenu();
    // All but the last, which saves a file
    if (is(8)) return void(CallCommand(EditorCommand::First + pick(EditorCommand::Last - EditorCommand::First)));
    // Drawn before the switch although many cases do not use it. Moving it into the cases would
    // change what a given seed does.
    Spot const spot = pickInside();
    switch (pick(24)) {
      case 0:
      case 1:
        return makeNode();
      case 2:
        return editElsewhere();
      case 3:
        // Runs one to six times, as pick gives 0 to 5.
        for (int i = pick(6); i >= 0; --i) document->Undo();
        return;
      case 4:
        for (int i = pick(6); i >= 0; --i) document->Redo();
        return;
      case 5:
        return pressKey();
      case 9:
      case 10:
      case 11:
      case 12:
      case 13:
      case 14:
        return connect();
      case 6:
        user().Wheel(CANVAS, spot.x, spot.y, is(2) ? 240 : -240);
        return;
      case 7:
        user().Mouse(CANVAS, spot.x, spot.y, 1 + pick(3), pickQualifier(), is(2));
        return;
      case 8:
        if (!is(10)) return;
        user().CloseWindow();
        settle();
        return reopenWindow();
    }
    // Cases 15 to 23 get here: a drag of one to three steps, each relative to the one before. From
    // 100, 100 by way of 150, 120 to 130, 200 the steps are 50, 20 and -20, 80.
    std::vector<MouseStep> steps;
    QUALIFIER const qualifier = pickQualifier();
    Spot at = spot;
    for (int i = 1 + pick(3); i > 0; --i) {
      Spot const to = pickInside();
      steps.push_back({to.x - at.x, to.y - at.y, qualifier});
      at = to;
    }
    script.PlanDrag(steps, is(6));
    user().Mouse(CANVAS, spot.x, spot.y, is(8) ? 2 : 1, qualifier);
  }

  static constexpr char EMPTY[] = R"({ "cinema": 1, "objects": [] })";
  std::mt19937 random;
  bool isWindowClosed = false;
};

}

TEST_F(RandomHands, LeaveTheGraphAsTheMaterialsAre) {
  // For longer runs: SEED=7 EVENTS=1000
  char const *const wanted = std::getenv("SEED"), *const length = std::getenv("EVENTS");
  // Without SEED, seeds 1 to 3 run with 150 events each. With it, only that seed runs.
  int const first = wanted ? std::atoi(wanted) : 1, count = wanted ? 1 : 3, events = length ? std::atoi(length) : 150;
  for (int seed = first; seed < first + count; ++seed) {
    SCOPED_TRACE("SEED=" + std::to_string(seed));
    random.seed(unsigned(seed));
    open(EMPTY);
    // Stops at the first failure, so the traces name the event that broke the graph.
    for (int i = 0; i < events && !HasFailure(); ++i) {
      SCOPED_TRACE(i);
      // Posted before the act, so it can run in the middle of it, when the main loop next takes up
      // its queue.
      if (is(8)) PostToMainThread([this] { interfere(); });
      doSomething();
      settle();
      // Reads and clears the flag in one step, so the window is reopened once for each closing.
      if (std::exchange(isWindowClosed, false)) reopenWindow();
      settle();
      checkGraph();
    }

    // Steps back and forth lead to the same place.
    std::string const end = describe();
    // The steps are counted because the run may have ended after some undos. Redoing until nothing
    // is left could then go past the state described above.
    int steps = 0;
    while (document->Undo()) ++steps;
    for (; steps > 0; --steps) ASSERT_TRUE(document->Redo());
    settle();
    EXPECT_EQ(describe(), end);
    checkGraph();
  }
}
