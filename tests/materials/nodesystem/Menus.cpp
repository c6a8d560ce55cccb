// Menus and commands of the node editor.
#include <fstream>

#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/Desktop.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/nodesystem/NodeEditorWindow.h"
#include "menu/CommandIds.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::NodeSystem;
using Kestal::Vector2;

namespace {

// "Submenu/Entry"
void findEntries(BaseContainer const& menu, std::string const& path, std::vector<std::string>& entries) {
  // Collects the entries of all submenus with their paths, in the form rightClick() takes. Entries
  // at the top level have an empty path and are left out, as are separators and titles.
  constexpr Int32 SEPARATOR = 0, TITLE = 1;
  // DataAt() gives null behind the last entry, which ends the loop.
  for (Int32 i = 0; GeData const* const entry = menu.DataAt(i); ++i) {
    Int32 const id = menu.IdAt(i);
    if (BaseContainer const* const submenu = const_cast<GeData*>(entry)->FindContainer())
      findEntries(*submenu, path + submenu->GetString(TITLE).ToUtf8() + "/", entries);
    else if (id != SEPARATOR && id != TITLE && !path.empty())
      entries.push_back(path + entry->GetString().ToUtf8());
  }
}

constexpr Int32 DIFFUSE = GeneralMaterial::Diffuse.texture;

// Drives the editor through its menus, popups and keys. Popups and questions are answered by the
// script, so a test states the answer before the action that asks for it. The helpers settle
// afterwards, and describe() gives the document as text for comparing states before and after.
class Menus : public NodeEditorWindow {
 protected:
  // The answer has to be given first, as the popup opens while the click is being played.
  void rightClick(Spot spot, char const* entry) {
    script.Answer(Ask::Popup, ::String(entry));
    EXPECT_TRUE(user().Mouse(CANVAS, spot.x, spot.y, 2));
    settle();
  }
  void choose(char const* path) {
    EXPECT_TRUE(user().Menu(path)) << path;
    settle();
  }
  void click(Node const& node, QUALIFIER q = {}) {
    Spot const title = getTitle(node);
    EXPECT_TRUE(user().Mouse(CANVAS, title.x, title.y, 1, q));
    settle();
  }
  // Also checks that nodes and document agree afterwards. A failing ASSERT leaves only this helper
  // and not the test that called it.
  void undo() {
    ASSERT_TRUE(document->Undo());
    settle();
    checkGraph();
  }
  // getNodes() includes hidden nodes, so this can be less than its size.
  int countShown() const { return int(std::ranges::count_if(getNodes(), &Node::isShown)); }
  int countMaterials() const {
    int count = 0;
    for (BaseMaterial* each = document->GetFirstMaterial(); each; each = each->GetNext()) ++count;
    return count;
  }
};

}

// Starts from an empty canvas and makes, connects, arranges and deletes nodes without setting
// anything in the document directly.
TEST_F(Menus, AGraphIsMadeFromMenusAlone) {
  rightClick({700, 300}, "New material/General Material");
  ASSERT_EQ(countMaterials(), 1);
  BaseMaterial* const material = document->GetFirstMaterial();
  ASSERT_TRUE(find(material));
  // Makes room on the left, where the input is dropped next.
  place(*find(material), 4, 0.1);

  // Dropped on the background, an input asks for what it can take.
  script.Answer(Ask::Popup, ::String("Noise"));
  drag(getInput(*find(material), DIFFUSE), {300, 200});
  auto const* const noise = material->GetDataInstance()->GetLink(DIFFUSE, document);
  ASSERT_TRUE(noise);
  EXPECT_EQ(noise->GetType(), NodeType::NoiseShader);
  // The new shader has to belong to the material, not just be linked by it.
  EXPECT_EQ(getOwner(*noise), material);
  ASSERT_TRUE(find(noise));
  EXPECT_NEAR(getOutput(*find(noise)).x, 300, 3) << "its output comes to the pointer";
  choose("Create/New shader/Colour");
  // The material, its noise and a colour that feeds nothing yet.
  EXPECT_EQ(getNodes().size(), 3u);
  checkGraph();
  choose("View/Arrange All");
  choose("View/Frame All");
  std::unique_ptr<BaseBitmap> const canvas(user().Snapshot(CANVAS));
  ViewPlacement const view = getView()->getViewPlacement();
  Vector2 const last(float(canvas->GetWidth()), float(canvas->GetHeight()));
  // What the canvas shows, one pixel wider on each side, so that a node that just touches the edge
  // does not fail through rounding.
  Box const seen{view.toUnits({-1, -1}), view.toUnits(last + Vector2(1, 1))};
  for (Node const* const node : getNodes()) {
    Box const box = node->getOuterBoundingBox();
    EXPECT_TRUE(box.min.x >= seen.min.x && box.min.y >= seen.min.y && box.max.x <= seen.max.x &&
                box.max.y <= seen.max.y)
        << node->getNode().GetName().ToUtf8();
  }
  PictureWindows(SOURCE_DIR "/build/windows/nodes/menus");

  // Only the colour goes. The noise is linked by the material and stays, although no object uses
  // that material.
  choose("View/Delete Unused Shaders");
  EXPECT_EQ(getNodes().size(), 2u);
  // The store for shaders without an owner must be empty too, or the colour would live on there
  // without a node.
  EXPECT_FALSE(getOrphans()->GetFirstShader());
  ASSERT_TRUE(document->Undo());
  settle();
  EXPECT_EQ(countShown(), 3) << "the shader is back, too";
  // No object wears the material, so it counts as unused.
  choose("View/Delete Unused Materials");
  EXPECT_EQ(countMaterials(), 0);
  ASSERT_TRUE(document->Undo());
  settle();
  EXPECT_EQ(countMaterials(), 1);
  EXPECT_EQ(getNodes().size(), 3u);
  checkGraph();
  // Looks through all that happened during the test, so that a fault which left no visible trace
  // is noticed too.
  for (auto const& event : script.GetTranscript()) EXPECT_NE(event.kind.ToUtf8(), "fault") << event.text.ToUtf8();
}

// Takes one connected shader through the menus of titles and ports, and finally deletes and
// restores it.
TEST_F(Menus, NodesAreHiddenFoldedAndDeleted) {
  BaseMaterial* const material = addMaterial(MaterialType::General);
  Node* const node = drop(*material, 600, 100);
  place(*node, 3, 0.1);
  script.Answer(Ask::Popup, ::String("Noise"));
  drag(getInput(*node, DIFFUSE), {300, 200});
  auto* const noise = material->GetDataInstance()->GetLink(DIFFUSE, document);
  ASSERT_TRUE(noise);

  rightClick(getTitle(*node), "Fold Ports");
  EXPECT_TRUE(node->isFlagSet(EditorNode::PortsFolded));
  // The check mark in the menu has to agree with the flag of the selected node.
  EXPECT_EQ(CommandState(EditorCommand::FoldPorts), CommandChecked);
  // The same command again takes the folding back.
  choose("Node/Fold Ports");
  EXPECT_FALSE(node->isFlagSet(EditorNode::PortsFolded));

  rightClick(getTitle(*find(noise)), "Hide Nodes");
  EXPECT_FALSE(find(noise)->isShown());
  // The popup of a port leads back to nodes that are hidden and so cannot be clicked themselves.
  rightClick(getInput(*node, DIFFUSE), "Show Nodes at This Port");
  EXPECT_TRUE(find(noise)->isShown());

  std::string const before = describe();
  rightClick(getTitle(*find(noise)), "Delete Materials and Shaders");
  // Deleting the shader must clear the link to it as well, and the single undo below has to
  // restore both.
  EXPECT_FALSE(material->GetDataInstance()->GetLink(DIFFUSE, document));
  EXPECT_EQ(getNodes().size(), 1u);
  ASSERT_TRUE(document->Undo());
  settle();
  EXPECT_EQ(describe(), before);
  EXPECT_EQ(getNodes().size(), 2u);
  checkGraph();
}

// Reads the entries from the popup itself, so that whatever is added to the menu later is tested
// without changing this test.
TEST_F(Menus, EverythingThatCanBeMadeComesAndGoesInOneStep) {
  // Chooses nothing. The popup is still recorded with its entries, which are read from the last
  // event of the transcript right after the click.
  script.Answer(Ask::Popup, GeData(false));
  user().Mouse(CANVAS, 500, 300, 2);
  std::vector<std::string> entries;
  findEntries(script.GetTranscript().back().data, "", entries);
  // With an empty list, the loop below would pass without testing anything.
  EXPECT_GT(entries.size(), 30u);

  rightClick({500, 300}, "New shader/Load image...");
  EXPECT_TRUE(getNodes().empty()) << "nobody chose a file";
  // A standing answer, as the loop comes to the entry that loads an image again and now has to
  // make a shader.
  script.Always(Ask::File, Filename("wood.png"));
  std::string const before = describe();
  for (std::string const& entry : entries) {
    SCOPED_TRACE(entry);
    rightClick({500, 300}, entry.c_str());
    // One node appears and the document changes, then a single undo removes both traces.
    EXPECT_EQ(countShown(), 1);
    EXPECT_NE(describe(), before);
    undo();
    EXPECT_EQ(countShown(), 0);
    EXPECT_EQ(describe(), before);
  }
}

// Uses the dialog that lists the materials and shaders of the document, first to show a material
// and then to connect a shader that another material already uses.
TEST_F(Menus, AnInputTakesWhatOtherMaterialsHave) {
  open(R"({ "cinema": 1, "objects": [], "materials": [
    { "type": 1032100, "name": "Wall", "shaders": [ { "type": 1011116, "name": "Clouds" } ] },
    { "type": 1032100, "name": "Floor" } ] })");
  BaseMaterial* const wall = document->GetFirstMaterial();
  BaseMaterial* const floor = wall->GetNext();
  // The shader is stored below the wall but not linked yet. Only with this link is it in use when
  // the floor asks for it.
  wall->GetDataInstance()->SetLink(DIFFUSE, wall->GetFirstShader());
  // The handler below holds this list by reference, so changing the list later changes what is
  // clicked when the dialog opens again.
  std::vector<char const*> clicks{"Floor"};
  script.OnDialog("Select", [&](DialogDriver& window) {
    constexpr Int32 OK = 1, TREE = 1002, NAMES = 1007;
    for (char const* const path : clicks) EXPECT_TRUE(window.TreeClick(TREE, path, NAMES)) << path;
    EXPECT_TRUE(window.Press(OK));
  });
  choose("Create/Choose Material or Shader…");
  ASSERT_TRUE(find(floor));
  place(*find(floor), 3, 0.1);

  std::string const before = describe();
  // Chosen again, it comes into sight.
  float const away = 40;
  // Moves the view away from the node. Choosing the floor again must bring the view back to it,
  // not make a second node.
  getView()->getData().SetFloat(EditorNode::PanX, away);
  choose("Create/Choose Material or Shader…");
  EXPECT_EQ(getNodes().size(), 1u);
  EXPECT_TRUE(isInSight(*find(floor)));

  clicks = {"Wall", "Wall/Clouds"};
  script.Answer(Ask::Popup, ::String("Choose Material or Shader…"));
  // The input asks what it shall take, and the answer leads on to the dialog, where the clouds are
  // chosen.
  drag(getInput(*find(floor), DIFFUSE), {200, 300});
  // Now two materials use the clouds. The link of the wall has to change as well, so both lead to
  // a Shared shader, and one undo takes back both changes.
  for (BaseMaterial* const each : {wall, floor}) {
    BaseList2D const* const linked = each->GetDataInstance()->GetLink(DIFFUSE, document);
    ASSERT_TRUE(linked);
    EXPECT_EQ(linked->GetType(), ShaderType::Shared);
  }
  checkGraph();
  undo();
  EXPECT_EQ(describe(), before);
}

// Previews and folding leave no steps in the undo history, while hiding nodes does. The number of
// undos that lead back to the connection proves it.
TEST_F(Menus, HowNodesLookIsNoStepOfUndo) {
  BaseMaterial* const material = addMaterial(MaterialType::General);
  Node* const node = drop(*material, 600, 100);
  script.Answer(Ask::Popup, ::String("Noise"));
  drag(getInput(*node, DIFFUSE), {300, 200});
  Node* const noise = find(material->GetDataInstance()->GetLink(DIFFUSE, document));
  ASSERT_TRUE(noise);

  using namespace EditorNode;
  // The commands for the whole view set a value, so they come in pairs that name it. Those for
  // selected nodes switch, so the same command stands twice with opposite results.
  struct {
    char const* command;
    Int32 flag;
    bool value;
  } const commands[] = {
      {"View/Hide All Previews", PreviewHidden, true}, {"View/Show All Previews", PreviewHidden, false},
      {"View/Fold All Nodes", PortsFolded, true},      {"View/Unfold All Nodes", PortsFolded, false},
      {"Node/Hide Preview", PreviewHidden, true},      {"Node/Hide Preview", PreviewHidden, false},
      {"Node/Fold Ports", PortsFolded, true},          {"Node/Fold Ports", PortsFolded, false}};
  // The noise is clicked last, which makes it the one the others follow.
  click(*node);
  click(*noise, QUALIFIER::Shift);
  node->getData().SetBool(PortsFolded, true);  // the others follow the one that was selected last
  for (auto const& [command, flag, value] : commands) {
    choose(command);
    for (Node const* const each : {node, noise}) EXPECT_EQ(each->isFlagSet(flag), value) << command;
  }
  choose("Node/Hide Nodes");
  EXPECT_EQ(countShown(), 0);
  undo();
  EXPECT_EQ(countShown(), 2) << "the Delete key hides, too";
  choose("Node/Hide Nodes");
  choose("View/Show Hidden Nodes");
  EXPECT_EQ(countShown(), 2);

  // The second undo already removes the connection. So hiding and showing again count as one step
  // together, and the eight commands above as none.
  undo();
  undo();
  EXPECT_FALSE(material->GetDataInstance()->GetLink(DIFFUSE, document)) << "the others are no steps";
  ASSERT_TRUE(document->Redo());
  settle();
  EXPECT_EQ(countShown(), 2);
}

// Delete hides and Shift with Delete removes from the document. Neither may act on something the
// user cannot see.
TEST_F(Menus, KeysHideAndDeleteWhatIsSeen) {
  BaseMaterial* const first = addMaterial(MaterialType::General);
  BaseMaterial* const second = addMaterial(MaterialType::General);
  place(*drop(*first, 100, 10), 1, 0.1);
  place(*drop(*second, 500, 10), 3, 0.1);
  std::string const before = describe();
  click(*find(first));
  auto const hasNote = [&] {  // in the lower left corner
    std::unique_ptr<BaseBitmap> const canvas(user().Snapshot(CANVAS));
    // Searches a strip at the bottom, 95 pixels wide and 30 high, for one pixel with much red and
    // little blue. GetPixel() fills the colours before the comma, so the test behind it sees the
    // current pixel. White fails on its blue.
    for (Int32 x = 5; x < 100; ++x)
      for (Int32 y = canvas->GetHeight() - 30, r, g, b; y < canvas->GetHeight(); ++y)
        if (canvas->GetPixel(x, y, r, g, b), r > 180 && b < 120) return true;
    return false;
  };
  EXPECT_FALSE(hasNote());
  script.Key(Key::Delete);
  settle();
  EXPECT_FALSE(find(first)->isShown());
  EXPECT_TRUE(hasNote()) << "it still acts";
  // The first node is still selected but hidden, so nothing may be deleted. The text also equals
  // the one from before hiding, so it says nothing about what is shown.
  script.Key(Key::Delete, QUALIFIER::Shift);
  settle();
  EXPECT_EQ(describe(), before) << "what is hidden stays";

  // Joins the hidden node in the selection. Only this one is visible, so only its material goes.
  click(*find(second), QUALIFIER::Shift);
  script.Key(Key::Delete, QUALIFIER::Shift);
  settle();
  EXPECT_EQ(document->GetFirstMaterial(), first);
  EXPECT_EQ(countMaterials(), 1);
  undo();
  EXPECT_EQ(describe(), before);

  // A shader that feeds nothing has no port through which it could be shown again.
  Node* const unused = drop(*addShader(NodeType::NoiseShader), 500, 10);
  click(*unused);
  script.Key(Key::Delete);
  settle();
  EXPECT_TRUE(unused->isShown()) << "nothing would lead to it";
  choose("View/Show Hidden Nodes");
  EXPECT_EQ(countShown(), 3);
}

// Arranging a selection, arranging all and undoing either are told apart by the heights at which
// three nodes lie.
TEST_F(Menus, ArrangingTheSelectedOnesLeavesTheOthers) {
  BaseMaterial* const material = addMaterial(MaterialType::General);
  Node* const node = drop(*material, 600, 100);
  script.Answer(Ask::Popup, ::String("Noise"));
  drag(getInput(*node, DIFFUSE), {300, 200});
  Node* const noise = find(material->GetDataInstance()->GetLink(DIFFUSE, document));
  Node* const other = drop(*addMaterial(MaterialType::General), 800, 300);
  place(*noise, 0.1, 2);  // far below what it feeds
  place(*node, 2, 0.1);
  // In the order noise, node, other. The checks below use these as indices 0, 1 and 2.
  auto const getPlaces = [&] {
    std::vector<float> places;
    for (Node* const each : {noise, node, other}) places.push_back(each->getOuterBoundingBox().min.y);
    return places;
  };
  auto const before = getPlaces();
  click(*node);
  click(*noise, QUALIFIER::Shift);
  choose("Node/Arrange Selected Nodes");
  auto const after = getPlaces();
  // The noise has come closer to the height of the node it feeds, while the node that was not
  // selected has kept its place.
  EXPECT_LT(after[0] - after[1], before[0] - before[1]);
  EXPECT_EQ(after[2], before[2]);
  undo();
  EXPECT_EQ(getPlaces(), before);
  choose("View/Arrange All");
  EXPECT_NE(getPlaces(), before);
  undo();
  ASSERT_EQ(getNodes().size(), 3u);
  EXPECT_EQ(getPlaces(), before);

  // Clears the selection, so that the next click leaves only the noise selected.
  EXPECT_TRUE(user().Mouse(CANVAS, 600, 600));  // nothing is selected now
  click(*noise);
  choose("Node/Hide Nodes");
  click(*node);
  // The connected noise is hidden, and the command has to bring it back.
  choose("Node/Show Connected Nodes");
  EXPECT_TRUE(noise->isShown());
  click(*noise, QUALIFIER::Shift);
  choose("Node/Hide Nodes");
  // Only the node that is not connected remains.
  EXPECT_EQ(countShown(), 1);
  // The material already has a node, so dropping it makes no second one but shows the hidden ones
  // again.
  drop(*material, 600, 100);
  EXPECT_EQ(countShown(), 3) << "dropped again, it is back with its textures";
}

// Three nodes in a row, the middle one hidden while the others are arranged.
TEST_F(Menus, HiddenNodesTakeNoRoomAndHaveSomeWhenTheyComeBack) {
  std::vector<Node*> nodes;
  for (int i = 0; i < 3; ++i) nodes.push_back(drop(*addMaterial(MaterialType::General), 100 + 250 * i, 10));
  click(*nodes[1]);
  choose("Node/Hide Nodes");
  click(*nodes[0]);  // those in front come first
  choose("View/Arrange All");
  Box const first = nodes[0]->getOuterBoundingBox(), last = nodes[2]->getOuterBoundingBox();
  constexpr float GAP = 0.5f;
  // The two visible nodes stand directly above each other, whichever comes first. With a height of
  // 4, their tops are 4.5 apart; room kept for a hidden node would make it more.
  EXPECT_NEAR(std::abs(first.min.y - last.min.y), first.max.y - first.min.y + GAP, 0.01f);
  choose("View/Show Hidden Nodes");
  Box const back = nodes[1]->getOuterBoundingBox();
  // The place it had may be taken by now, so it has to come back where it covers neither of them.
  EXPECT_FALSE(back.overlaps(first) || back.overlaps(last));
}

// The noise feeds a fusion shader that feeds two materials, so deleting it in one place would
// leave it in another.
TEST_F(Menus, ATextureInsideASharedOneIsDeletedInAllPlaces) {
  Node* const first = drop(*addMaterial(MaterialType::General), 500, 10);
  Node* const second = drop(*addMaterial(MaterialType::General), 800, 10);
  Node* const fusion = drop(*addShader(NodeType::FusionShader), 100, 300);
  Node* const noise = drop(*addShader(NodeType::NoiseShader), 10, 10);
  drag(getOutput(*noise), getInput(*fusion, fusion->getInputPortByIndex(0)->id));
  for (Node* const target : {first, second}) drag(getOutput(*fusion), getInput(*target, DIFFUSE));
  std::string const before = describe();
  std::string const type = "type " + std::to_string(NodeType::NoiseShader);
  // First and last mention differ, so the text names the type at least twice. Otherwise this would
  // not test several places.
  ASSERT_NE(before.find(type), before.rfind(type)) << before;

  click(*noise);
  choose("Node/Delete Materials and Shaders");
  EXPECT_EQ(describe().find(type), std::string::npos) << describe();
  checkGraph();
  undo();
  EXPECT_EQ(describe(), before);
}

// The cube wears the layered material, and that one uses the inner one. The inner material is on
// no object itself but still has to count as used.
TEST_F(Menus, MaterialsOfMaterialsInUseStay) {
  BaseMaterial* const layers = addMaterial(MaterialType::Layered);
  BaseMaterial* const inner = addMaterial(MaterialType::General);
  BaseMaterial* const unused = addMaterial(MaterialType::General);
  Node* const target = drop(*layers, 600, 10);
  drag(getOutput(*drop(*inner, 100, 10)), getInput(*target, target->getInputPortByIndex(0)->id));
  drop(*unused, 300, 300);
  BaseObject* const cube = BaseObject::Alloc(Ocube);
  document->InsertObject(cube, nullptr, nullptr);
  static_cast<TextureTag*>(cube->MakeTag(NodeType::TextureTag))->SetMaterial(layers);
  choose("View/Delete Unused Materials");
  EXPECT_EQ(countMaterials(), 2);
  EXPECT_TRUE(find(layers) && find(inner));
}

// Scripts may run them at any time.
TEST_F(Menus, CommandsOfAClosedWindowLeaveOtherDocumentsAlone) {
  BaseMaterial* const material = addMaterial(MaterialType::General);
  drop(*material, 100, 10);
  click(*find(material));
  // The node is still selected in the document when the window closes, so the commands would have
  // something to act on.
  user().CloseWindow();
  BaseDocument* const former = document;
  open(R"({ "cinema": 1, "objects": [] })");
  // Runs each command of the editor, including those that delete. The former document must not
  // notice any of them.
  for (Int32 id = EditorCommand::First; id <= EditorCommand::Last; ++id) CallCommand(id);
  settle();
  EXPECT_EQ(former->GetFirstMaterial(), material);
}

// Each question takes its answer from the script: a name for the new view, another for renaming
// it, and a yes for removing it.
TEST_F(Menus, ViewsAreAddedNamedAndRemoved) {
  auto const getName = [&] { return getView()->getNode().GetName().ToUtf8(); };
  EXPECT_EQ(getName(), "Default");
  script.Answer(Ask::Rename, ::String("Wood"));
  choose("View/New View…");
  EXPECT_EQ(getName(), "Wood");
  script.Answer(Ask::Rename, ::String("Oak"));
  choose("View/Rename View…");
  EXPECT_EQ(getName(), "Oak");
  // No answer was given beforehand, which counts as no, so the view stays.
  choose("View/Remove View…");
  EXPECT_EQ(getName(), "Oak") << "nobody said yes";
  script.Answer(Ask::Question, true);
  choose("View/Remove View…");
  EXPECT_EQ(getName(), "Default");
}

// Saves under a changed name and loads that file again, as only this shows what was really
// written. The open document has to stay as it is.
TEST_F(Menus, ACopyIsSavedWithoutSharedShaders) {
  Node* const first = drop(*addMaterial(MaterialType::General), 500, 10);
  Node* const second = drop(*addMaterial(MaterialType::General), 800, 10);
  Node* const noise = drop(*addShader(NodeType::NoiseShader), 100, 100);
  for (Node* const target : {first, second}) drag(getOutput(*noise), getInput(*target, DIFFUSE));
  Node* const unused = drop(*addShader(NodeType::FusionShader), 100, 400);
  // A third use of the noise, in a shader that feeds no material, as the copy must not miss those
  // either.
  drag(getOutput(*noise), getInput(*unused, unused->getInputPortByIndex(0)->id));
  std::string const before = describe();
  // Has to be there beforehand, or its absence from the copy would prove nothing.
  ASSERT_NE(before.find("1040749"), std::string::npos);

  BaseDocument* const original = document;
  // The first name has a dot in the middle: the addition belongs before the last suffix, and
  // "wood.old" stays whole.
  struct {
    char const *name, *copy, *start;
  } const cases[] = {{"wood.old.c4d", "wood.old_unshared.c4d", "c"}, {"wood.json", "wood_unshared.json", "{"}};
  for (auto const& [name, copy, start] : cases) {
    SCOPED_TRACE(name);
    // The round before has left the loaded copy in document.
    document = original;
    document->SetDocumentPath(Filename(folder.c_str()));
    document->SetDocumentName(Filename(name));
    script.Answer(Ask::Question, true);
    choose("Tools/Save a Copy without Shared Shaders…");
    EXPECT_EQ(describe(), before);
    std::string const file = (folder / copy).string();
    // The first character tells the two formats apart, so the copy has to be written in the one
    // its suffix names.
    EXPECT_EQ(std::string(1, char(std::ifstream(file).get())), start) << "the suffix says what it is";
    document = LoadDocument(Filename(file.c_str()), {});
    ASSERT_TRUE(document);
    InsertDocument(document);  // which frees it
    std::string const saved = describe();
    EXPECT_EQ(saved.find("1040749"), std::string::npos) << saved;
    // The noise itself must still be in the copy; dropping it along with the sharing would also
    // satisfy the check above.
    EXPECT_NE(saved.find("1011116"), std::string::npos);
  }
}
