// Where nodes come to lie when the editor arranges them.
#include <random>

#include "cinema/Desktop.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/nodesystem/LayoutHelper.h"
#include "materials/nodesystem/NodeEditorWindow.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::NodeSystem;
using Kestal::Vector2;

namespace {

constexpr Int32 DIFFUSE = GeneralMaterial::Diffuse.texture, EMISSION = GeneralMaterial::Emission.texture;
constexpr Int32 FUSION_PORTS[] = {1006, 1007, 1008};
// Shared by arrange() and the repeated sort below, so that both follow the same rules and the
// second one has nothing left to move.
constexpr auto ALL = Kestal::Flags(NodeSortingFlag::StartAtMaterials) | NodeSortingFlag::ByBothEdges;

// Tests build their shaders directly in the document, let the editor make nodes for them, and then
// measure the boxes of these nodes. Distances are in units of the editor, with y growing
// downwards.
class Layout : public NodeEditorWindow {
 protected:
  // Puts the shader below its owner first and then links the port to it. No node is made here;
  // that happens when the owner is dropped or the editor learns of the change.
  BaseShader* addInput(BaseList2D& owner, Int32 port, Int32 type = NodeType::ColourShader) {
    BaseShader* const shader = BaseShader::Alloc(type);
    owner.InsertShader(shader);
    owner.GetDataInstance()->SetLink(port, shader);
    return shader;
  }
  // Only for something that already has a node, as the result of find() is used directly.
  Box getBox(BaseList2D const* attached) const { return find(attached)->getOuterBoundingBox(); }
  void arrange() { LayoutHelper::sortNodes(getView()->getNode(), nullptr, {}, ALL); }

  // What has to hold for an arranged graph of whatever shape: no two boxes overlap, and each
  // source ends to the left of where its target begins.
  void expectReadable() const {
    std::vector<Node*> const nodes = getNodes();
    for (size_t i = 0; i < nodes.size(); ++i) {
      Box const box = nodes[i]->getOuterBoundingBox();
      // Starting at i + 1 takes each pair once and never compares a box with itself.
      for (size_t k = i + 1; k < nodes.size(); ++k) EXPECT_FALSE(box.overlaps(nodes[k]->getOuterBoundingBox()));
      for (PortInfo const& port : nodes[i]->getAllInputPorts())
        if (Node const* const source = Node::cast(port.connectedNode.GetLink(document))) {
          EXPECT_LT(source->getOuterBoundingBox().max.x, box.min.x) << "connections run to the right";
        }
    }
  }
};

}

// Two inputs of one material are enough to check the gaps, the order and the centring exactly.
TEST_F(Layout, InputsStandLeftOfWhatTheyFeedInTheOrderOfPorts) {
  BaseMaterial* const material = addMaterial(MaterialType::General);
  // The lower one is made first on purpose. If nodes were stacked in the order they were made, the
  // two would come out the wrong way round.
  BaseShader* const lower = addInput(*material, EMISSION);
  BaseShader* const upper = addInput(*material, DIFFUSE);
  ASSERT_TRUE(drop(*material, 500, 300));
  arrange();
  Box const m = getBox(material), u = getBox(upper), l = getBox(lower);
  // One unit between the columns, a common left edge for the inputs, and half a unit between the
  // rows.
  EXPECT_NEAR(m.min.x - u.max.x, 1, 1e-4);
  EXPECT_NEAR(u.min.x, l.min.x, 1e-4);
  EXPECT_NEAR(l.min.y - u.max.y, 0.5, 1e-4);
  // The sum of top and bottom is twice the middle, so the material is centred on the stack of its
  // inputs. A material from 2 to 6 and inputs from 1 to 7 both give 8.
  EXPECT_NEAR(m.min.y + m.max.y, u.min.y + l.max.y, 1e-3);
  expectReadable();

  // Once more: nothing moves, and there is nothing to undo.
  UndoHandle undo(*document, UndoHandle::Mode::OwnGroup);
  LayoutHelper::sortNodes(getView()->getNode(), &undo, {}, ALL);
  // Closes the group before Undo() is called. As nothing moved, it must leave no step behind, and
  // the undo below takes back the drop.
  undo.reset();
  EXPECT_EQ(getBox(material).min, m.min);
  EXPECT_TRUE(document->Undo());
  EXPECT_FALSE(find(material)) << "the drop was the last step";
}

// Shaders are added behind the editor's back after the material was dropped. It has to find room
// for them without moving the node that is already there.
TEST_F(Layout, NewNodesLeaveTheOthersWhereTheyAre) {
  BaseMaterial* const material = addMaterial(MaterialType::General);
  Node* const node = drop(*material, 700, 300);
  Vector2 const place = node->getOuterBoundingBox().min;
  BaseShader* const mix = addInput(*material, DIFFUSE, NodeType::FusionShader);
  for (Int32 const port : FUSION_PORTS) addInput(*mix, port);
  EventAdd();  // as after an edit in another window
  settle();
  // The material, the fusion shader and its three inputs.
  EXPECT_EQ(getNodes().size(), 5u);
  EXPECT_EQ(node->getOuterBoundingBox().min, place);
  expectReadable();
}

TEST_F(Layout, LargeGraphsStayReadable) {
  // With a fixed seed, each run builds the same graphs, so a failure can be repeated.
  std::mt19937 random(7);
  for (int round = 0; round < 8; ++round) {
    SCOPED_TRACE(round);
    open(R"({ "cinema": 1, "objects": [] })");
    for (int i = 0; i < 3; ++i) {
      BaseMaterial* const material = addMaterial(MaterialType::General);
      Kestal::Stack<BaseShader*> shaders;
      for (Int32 const port : {DIFFUSE, 4401, 4501, EMISSION})
        if (random() % 2) shaders.push_back(addInput(*material, port, NodeType::FusionShader));
      // The list grows while it is walked, so shaders added here get inputs of their own later.
      // The limit of 12 ends this: with at most 4 shaders to start with and 3 more for each of 12,
      // a material has no more than 40.
      for (int k = 0; k < shaders.size() && k < 12; ++k)
        for (Int32 const port : FUSION_PORTS)
          if (random() % 2) shaders.push_back(addInput(*shaders[k], port, NodeType::FusionShader));
      ASSERT_TRUE(drop(*material, 500, 300));
    }
    arrange();
    expectReadable();
  }
  // Only the graph of the last round is still open and gets pictured.
  frameAll();
  PictureWindows(SOURCE_DIR "/build/windows/nodes/layout");
}
