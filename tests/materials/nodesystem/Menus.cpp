// Menus and commands of the node editor.
#include "cinema/Desktop.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/nodesystem/NodeEditorWindow.h"
#include "menu/CommandIds.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::NodeSystem;

namespace {

constexpr Int32 DIFFUSE = GeneralMaterial::Diffuse.texture;

class Menus : public NodeEditorWindow {
 protected:
  void rightClick(Spot spot, char const* entry) {
    script.Answer(Ask::Popup, ::String(entry));
    EXPECT_TRUE(user().Mouse(CANVAS, spot.x, spot.y, 2));
    settle();
  }
  void choose(char const* path) {
    EXPECT_TRUE(user().Menu(path)) << path;
    settle();
  }
  Spot getTitle(Node const& node) const {
    auto const at = getView()->getViewPlacement().toPixels(node.getOuterBoundingBox().min);
    return {int(at.x) + 80, int(at.y) + 125};
  }
  int countMaterials() const {
    int count = 0;
    for (BaseMaterial* each = document->GetFirstMaterial(); each; each = each->GetNext()) ++count;
    return count;
  }
};

}

TEST_F(Menus, AGraphIsMadeFromMenusAlone) {
  rightClick({700, 300}, "New material/General Material");
  ASSERT_EQ(countMaterials(), 1);
  BaseMaterial* const material = document->GetFirstMaterial();
  ASSERT_TRUE(find(material));
  place(*find(material), 4, 0.1);

  // Dropped on the background, an input asks for what it can take.
  script.Answer(Ask::Popup, ::String("Noise"));
  drag(getInput(*find(material), DIFFUSE), {300, 200});
  auto const* const noise = material->GetDataInstance()->GetLink(DIFFUSE, document);
  ASSERT_TRUE(noise);
  EXPECT_EQ(noise->GetType(), NodeType::NoiseShader);
  EXPECT_EQ(getOwner(*noise), material);
  ASSERT_TRUE(find(noise));
  EXPECT_NEAR(getOutput(*find(noise)).x, 300, 3) << "its output comes to the pointer";
  choose("Create/New shader/Colour");
  EXPECT_EQ(getNodes().size(), 3u);
  checkGraph();
  choose("View/Arrange All");
  choose("View/Frame All");
  PictureWindows(SOURCE_DIR "/build/windows/nodes/menus");

  choose("View/Delete Unused Shaders");
  EXPECT_EQ(getNodes().size(), 2u);
  EXPECT_FALSE(getOrphans()->GetFirstShader());
  ASSERT_TRUE(document->Undo());
  settle();
  EXPECT_EQ(getNodes().size(), 3u);
  choose("View/Delete Unused Materials");
  EXPECT_EQ(countMaterials(), 0);
  ASSERT_TRUE(document->Undo());
  settle();
  EXPECT_EQ(countMaterials(), 1);
  EXPECT_EQ(getNodes().size(), 3u);
  checkGraph();
  for (auto const& event : script.GetTranscript()) EXPECT_NE(event.kind.ToUtf8(), "fault") << event.text.ToUtf8();
}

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
  EXPECT_EQ(CommandState(EditorCommand::FoldPorts), CommandChecked);
  choose("Node/Fold Ports");
  EXPECT_FALSE(node->isFlagSet(EditorNode::PortsFolded));

  rightClick(getTitle(*find(noise)), "Hide Nodes");
  EXPECT_FALSE(find(noise)->isShown());
  rightClick(getInput(*node, DIFFUSE), "Show Nodes at This Port");
  EXPECT_TRUE(find(noise)->isShown());

  std::string const before = describe();
  rightClick(getTitle(*find(noise)), "Delete Materials and Shaders");
  EXPECT_FALSE(material->GetDataInstance()->GetLink(DIFFUSE, document));
  EXPECT_EQ(getNodes().size(), 1u);
  ASSERT_TRUE(document->Undo());
  settle();
  EXPECT_EQ(describe(), before);
  EXPECT_EQ(getNodes().size(), 2u);
  checkGraph();
}

TEST_F(Menus, ViewsAreAddedNamedAndRemoved) {
  auto const getName = [&] { return getView()->getNode().GetName().ToUtf8(); };
  EXPECT_EQ(getName(), "Default");
  script.Answer(Ask::Rename, ::String("Wood"));
  choose("View/New View…");
  EXPECT_EQ(getName(), "Wood");
  script.Answer(Ask::Rename, ::String("Oak"));
  choose("View/Rename View…");
  EXPECT_EQ(getName(), "Oak");
  choose("View/Remove View…");
  EXPECT_EQ(getName(), "Oak") << "nobody said yes";
  script.Answer(Ask::Question, true);
  choose("View/Remove View…");
  EXPECT_EQ(getName(), "Default");
}

TEST_F(Menus, ACopyIsSavedWithoutSharedShaders) {
  Node* const first = drop(*addMaterial(MaterialType::General), 500, 10);
  Node* const second = drop(*addMaterial(MaterialType::General), 800, 10);
  Node* const noise = drop(*addShader(NodeType::NoiseShader), 100, 100);
  for (Node* const target : {first, second}) drag(getOutput(*noise), getInput(*target, DIFFUSE));
  std::string const before = describe();
  ASSERT_NE(before.find("1040749"), std::string::npos);

  document->SetDocumentPath(Filename(folder.c_str()));
  document->SetDocumentName(Filename("wood.old.c4d"));
  script.Answer(Ask::Question, true);
  choose("Tools/Save a Copy without Shared Shaders…");
  EXPECT_EQ(describe(), before);
  document = LoadDocument(Filename((folder / "wood.old_unshared.c4d").c_str()), {});
  ASSERT_TRUE(document);
  std::string const saved = describe();
  EXPECT_EQ(saved.find("1040749"), std::string::npos) << saved;
  EXPECT_NE(saved.find("1011116"), std::string::npos);
}
