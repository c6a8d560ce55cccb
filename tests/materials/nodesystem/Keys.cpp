// Keys in the node editor's window concern what it shows, never the scene behind it.
#include <set>

#include "cinema/BaseObject.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/nodesystem/NodeEditorWindow.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::NodeSystem;

namespace {

constexpr Int32 DIFFUSE = GeneralMaterial::Diffuse.texture;

// Clicks and keys are played as a user would make them, and both helpers settle before they
// return. The lists of shown and selected nodes therefore already reflect the last key when a test
// reads them.
class EditorKeys : public NodeEditorWindow {
 protected:
  // Clicks the title, away from the connectors. The tests pass Shift to add a node to those
  // already selected.
  void click(Node const& node, QUALIFIER q = {}) {
    Spot const title = getTitle(node);
    EXPECT_TRUE(user().Mouse(CANVAS, title.x, title.y, 1, q));
    settle();
  }
  void press(Int32 key, QUALIFIER q = {}) {
    script.Key(key, q);
    settle();
  }
  std::vector<Node*> getShown() const {
    std::vector<Node*> shown = getNodes();
    std::erase_if(shown, [](Node const* node) { return !node->isShown(); });
    return shown;
  }
  // Built on getShown(), so a node that is selected but hidden does not appear here.
  std::vector<Node*> getSelected() const {
    std::vector<Node*> selected = getShown();
    std::erase_if(selected, [](Node const* node) { return !node->isSelected(); });
    return selected;
  }
};

}

// H has to bring both nodes into sight and S only the selected one. The scale tells the two apart,
// as both keys leave the near node visible.
TEST_F(EditorKeys, FrameTheSelectedNodesOrAll) {
  Node* const near = drop(*addMaterial(MaterialType::General), 300, 100);
  Node* const far = drop(*addMaterial(MaterialType::General), 600, 100);
  // Far enough apart that both fit into the view only at a small scale.
  place(*far, 30, 20);
  click(*near);
  press('H');
  EXPECT_TRUE(isInSight(*near) && isInSight(*far));
  float const small = getView()->getViewPlacement().scale;
  press('S');
  EXPECT_TRUE(isInSight(*near) && !isInSight(*far));
  // One node alone fills the view at more than four times the scale needed for both.
  EXPECT_GT(getView()->getViewPlacement().scale, small * 4);
}

// Copies two of three connected nodes. The connection between these two has to come along, while
// the one to the material, which is not selected, must not.
TEST_F(EditorKeys, CopyAndPasteTexturesWithTheConnectionsAmongThem) {
  Node* const material = drop(*addMaterial(MaterialType::General), 800, 10);
  Node* const fusion = drop(*addShader(NodeType::FusionShader), 400, 10);
  Node* const noise = drop(*addShader(NodeType::NoiseShader), 100, 10);
  Int32 const input = fusion->getInputPortByIndex(0)->id;
  drag(getOutput(*noise), getInput(*fusion, input));
  drag(getOutput(*fusion), getInput(*material, DIFFUSE));
  document->GetFirstMaterial()->SetName("Wall");
  // Taken after the renaming, so that undoing the paste has to lead back to exactly this text.
  std::string const before = describe();

  click(*fusion);
  click(*noise, QUALIFIER::Shift);
  press('C', QUALIFIER::Ctrl);
  press('V', QUALIFIER::Ctrl);
  // Three nodes from before and two copies.
  EXPECT_EQ(getShown().size(), 5u);
  std::vector<Node*> const pasted = getSelected();
  ASSERT_EQ(pasted.size(), 2u);
  // The order of the pasted nodes is not relied on, so the type tells which one is the fusion
  // shader.
  Node const& copy = *(pasted[0]->getAttachedNode()->GetType() == NodeType::FusionShader ? pasted[0] : pasted[1]);
  EXPECT_NE(&copy, fusion);
  // Upstream is the copied noise. Downstream would be the material, and a connection there would
  // mean that pasting had changed a node nobody copied.
  EXPECT_EQ(copy.getConnectedNodes(Node::ConnectedNodesFlag::Upstream).size(), 1);
  EXPECT_EQ(copy.getConnectedNodes(Node::ConnectedNodesFlag::Downstream).size(), 0);
  checkGraph();
  std::string const after = describe();
  // One undo removes both copies with their connection, and one redo brings back the very same
  // text.
  ASSERT_TRUE(document->Undo());
  settle();
  EXPECT_EQ(describe(), before);
  ASSERT_TRUE(document->Redo());
  settle();
  EXPECT_EQ(describe(), after);

  // Another document takes them, too, also when the first one is gone.
  BaseDocument* former = document;
  // The old document is remembered before this, as document then stands for the new one. It is
  // killed before pasting, so the copied nodes cannot depend on it.
  open(R"({ "cinema": 1, "objects": [] })");
  KillDocument(former);
  settle();
  press('V', QUALIFIER::Ctrl);
  EXPECT_EQ(getShown().size(), 2u);
  // Only textures were copied, so no material may come with them.
  EXPECT_FALSE(document->GetFirstMaterial());
  checkGraph();
}

// Follows one clipboard through copies made in the window and outside it, and checks that keys
// pressed in the window do not touch the objects of the scene.
TEST_F(EditorKeys, PasteMaterialsWithNodesAndLeaveObjectsAlone) {
  BaseObject* const cube = BaseObject::Alloc(Ocube);
  document->InsertObject(cube, nullptr, nullptr);
  // With the cube selected in the scene, a key that got through to the scene would copy, cut or
  // multiply it.
  document->SetSelection(cube, 0);
  BaseMaterial* const wall = addMaterial(MaterialType::General);
  Node* const node = drop(*wall, 600, 10);
  Node* const noise = drop(*addShader(NodeType::NoiseShader), 100, 10);
  drag(getOutput(*noise), getInput(*node, DIFFUSE));
  click(*node);
  std::string const before = describe();
  press('C', QUALIFIER::Ctrl);
  press('V', QUALIFIER::Ctrl);
  EXPECT_EQ(getShown().size(), 4u) << "the copy and its texture";
  // The texture is pasted with its material, but only the material, which was selected for
  // copying, is selected afterwards.
  ASSERT_EQ(getSelected().size(), 1u);
  EXPECT_NE(getSelected()[0]->getAttachedNode(), wall);
  checkGraph();
  ASSERT_TRUE(document->Undo());
  settle();
  EXPECT_EQ(describe(), before) << "in one step";
  EXPECT_EQ(getShown().size(), 2u);

  // What was copied last counts, wherever that was.
  click(*noise);
  press('C', QUALIFIER::Ctrl);
  press('V', QUALIFIER::Ctrl);
  // The two nodes from before and a second noise.
  EXPECT_EQ(getShown().size(), 3u);
  AtomArray copied;
  copied.Append(wall);
  // Copies the material without using the window. The next paste must bring this material and its
  // texture, 3 + 2 = 5, and not the noise again.
  CopyNodes(document, copied);
  press('V', QUALIFIER::Ctrl);
  EXPECT_EQ(getShown().size(), 5u);

  // The same content pasted twice in a row must not land on the same spot. Two nodes with one
  // upper left corner would share an entry of the set and make it smaller than the number of
  // nodes.
  press('V', QUALIFIER::Ctrl);
  std::set<std::pair<float, float>> places;
  for (Node const* const shown : getShown())
    places.emplace(shown->getOuterBoundingBox().min.x, shown->getOuterBoundingBox().min.y);
  EXPECT_EQ(places.size(), getShown().size()) << "none hides another one";

  copied.Flush();
  copied.Append(cube);
  // Now an object is what was copied last, for which the editor has no node, so pasting must add
  // nothing.
  CopyNodes(document, copied);
  std::string const last = describe();
  for (Int32 const key : {'V', 'X', 'A'}) press(key, QUALIFIER::Ctrl);
  // Still the first object and without a next one, so it was neither removed nor doubled.
  EXPECT_EQ(document->GetFirstObject(), cube);
  EXPECT_FALSE(cube->GetNext());
  EXPECT_EQ(describe(), last);
}
