/*
 * Gives tests a running node editor and drives it by mouse positions worked out from the nodes'
 * own layout. A test puts a material or shader into the document, drops it on the canvas to get
 * its node, turns that node's ports into pixel spots with the current view placement, and drags
 * between the spots. Changes reach the graph while the host pumps its messages, so show, drop and
 * drag settle before they return. The current document is shared state: opening another one
 * replaces it, and nodes and materials fetched before belong to the old one. Afterwards the graph
 * and the links in the materials can be compared, however the edit was made.
 */
#pragma once

#include <sstream>

#include "cinema/AtomArray.h"
#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/CommandData.h"
#include "cinema/DocumentFile.h"
#include "cinema/HostScript.h"
#include "materials/nodesystem/INodePortsHandler.h"
#include "materials/nodesystem/MaterialNodesHook.h"
#include "materials/nodesystem/NodeSystemUiNode.h"
#include "materials/utils/ShaderTree.h"
#include "support/RunningPlugin.h"

// The node editor with an empty document, used through its window as a person uses it. Places are pixels in the canvas.
class NodeEditorWindow : public RunningPlugin {
 protected:
  using Node = Kestal::Nubrix::NodeSystem::NodeSystemUiNode;
  static constexpr Int32 WINDOW = 1040908, CANVAS = 1012;

  void SetUp() override {
    RunningPlugin::SetUp();
    open(R"({ "cinema": 1, "objects": [] })");
    ASSERT_TRUE(CallCommand(WINDOW));
    settle();
    // Tests count on this size: fixed places such as 500, 300 and random ones below 1000 and 700
    // have to land on the canvas.
    user().Resize(1850, 720);  // the canvas has 1000 x 700 of it
    settle();
  }

  void open(char const* json) { show(ParseDocument(json)); }
  void show(BaseDocument* opened) {  // the host frees it
    document = opened;
    // A failed assertion leaves only this function. The caller goes on, with document already set
    // to null.
    ASSERT_TRUE(document);
    InsertDocument(document);
    SetActiveDocument(document);
    EventAdd();
    settle();
  }

  DialogDriver user() { return script.Find(WINDOW); }
  void settle() {  // the host has told everybody what has changed
    for (int i = 0; i < 3; ++i) host->Pump();
  }

  // With all its channels on: others have no ports.
  BaseMaterial* addMaterial(Int32 type) {
    BaseMaterial* const material = BaseMaterial::Alloc(type);
    // The switches have consecutive ids, so the loop below turns on ten of them, 4101 to 4110.
    // Materials of other types are inserted as Alloc leaves them.
    constexpr Int32 FIRST_SWITCH = 4101, LAST_SWITCH = 4110;
    if (type == Kestal::Nubrix::MaterialType::General)
      for (Int32 id = FIRST_SWITCH; id <= LAST_SWITCH; ++id) material->GetDataInstance()->SetBool(id, true);
    document->InsertMaterial(material);
    return material;
  }
  // One that nothing uses.
  BaseShader* addShader(Int32 type) {
    BaseShader* const shader = BaseShader::Alloc(type);
    // The scene hook becomes the owner, so the shader is part of the document although no material
    // links it.
    getOrphans()->InsertShader(shader);
    return shader;
  }
  BaseList2D* getOrphans() const { return document->FindSceneHook(Kestal::Nubrix::HiddenType::MaterialNodesHook); }
  // Null: refused.
  Node* drop(BaseList2D& node, int x, int y) {
    AtomArray nodes;
    nodes.Append(&node);
    if (!user().Drop(CANVAS, x, y, 201, &nodes)) return nullptr;
    // The node is looked up only after the messages have run. The result is also null if the drop
    // was taken but the view has no node for the object.
    settle();
    return find(&node);
  }

  Node* getView() const {
    GeListHead const* const views = Kestal::Nubrix::MaterialNodesHook::getNodeSystemHead(document);
    // The first view with the selected bit wins. If none has it, the first in the list is used.
    for (GeListNode const* view = views->GetFirst(); view; view = view->GetNext())
      if (view->HasBits(NodeBit::Selected)) return Node::cast(view);
    return Node::cast(views->GetFirst());
  }
  std::vector<Node*> getNodes() const {
    std::vector<Node*> nodes;
    // Only the direct children of the view are listed, in the order of the document. checkGraph
    // relies on that order.
    for (BaseList2D* each = getView()->getNode().GetDown(); each; each = each->GetNext())
      nodes.push_back(Node::cast(each));
    return nodes;
  }
  Node* find(BaseList2D const* attached) const {
    for (Node* const node : getNodes())
      if (node->getAttachedNode() == attached) return node;
    return nullptr;
  }
  // Takes units of the graph, while drop takes pixels. Spots worked out before a call are out of
  // date after it.
  void place(Node& node, double x, double y) {
    node.getData().SetFloat(Kestal::Nubrix::NodeSystem::EditorNode::X, x);
    node.getData().SetFloat(Kestal::Nubrix::NodeSystem::EditorNode::Y, y);
  }

  void frameAll() {  // for pictures
    using namespace Kestal::Nubrix::NodeSystem;
    Box const box = getView()->getInnerBoundingBox(Node::InnerBoundingBoxType::All);
    Kestal::Vector2 const size = box.max - box.min;
    BaseBitmap* canvas = user().Snapshot(CANVAS);
    // Pixels per unit: the tightest of width, height and a cap of twice the normal size. The 0.4
    // is a margin of 0.2 on both sides. For a box of 9.6 x 3.1 on 1000 x 700 pixels, the width
    // allows 100 and the height 200, so 100 is taken unless the cap is lower.
    double const scale =
        std::min({canvas->GetWidth() / (size.x + 0.4), canvas->GetHeight() / (size.y + 0.4), 2. * PIXELS_PER_UNIT});
    BaseBitmap::Free(canvas);
    getView()->getData().SetFloat(EditorNode::Zoom, scale / PIXELS_PER_UNIT);
    getView()->getData().SetFloat(EditorNode::PanX, box.min.x - 0.2);
    getView()->getData().SetFloat(EditorNode::PanY, box.min.y - 0.2);
  }

  bool isInSight(Node const& node) {  // the whole of it
    std::unique_ptr<BaseBitmap> const canvas(user().Snapshot(CANVAS));
    auto const view = getView()->getViewPlacement();
    auto const box = node.getOuterBoundingBox();
    Kestal::Vector2 const first = view.toPixels(box.min), last = view.toPixels(box.max);
    // One pixel of tolerance on each side absorbs rounding: on a canvas 1000 wide, a right edge at
    // 1000.6 still counts as visible.
    return first.x >= -1 && first.y >= -1 && last.x <= float(canvas->GetWidth() + 1) &&
           last.y <= float(canvas->GetHeight() + 1);
  }

  struct Spot {
    int x, y;
  };
  Spot getTitle(Node const& node) const {
    using namespace Kestal::Nubrix::NodeSystem;
    // The offset is in units from the node's upper left corner. With the preview shown, the title
    // sits 0.7 lower.
    Kestal::Vector2 const title{0.6f, node.isFlagSet(EditorNode::PreviewHidden) ? 0.09f : 0.79f};
    auto const at = getView()->getViewPlacement().toPixels(node.getOuterBoundingBox().min + title);
    return {int(at.x), int(at.y)};
  }
  Spot getInput(Node const& node, Int32 port) const {
    using namespace Kestal::Nubrix::NodeSystem;
    auto const view = getView()->getViewPlacement();
    auto const at = node.getInputPosition(node.getInputPortById(port)->row, view);
    // Moved right, into the node, by an inset that grows with the zoom. getOutput moves left for
    // the same reason: the spot has to be on the connector and not on its edge.
    return {int(at.x + CONNECTOR_INSET * view.scale), int(at.y)};
  }
  Spot getOutput(Node const& node) const {
    using namespace Kestal::Nubrix::NodeSystem;
    auto const view = getView()->getViewPlacement();
    auto const at = node.getOutputPosition(0, view);
    return {int(at.x - CONNECTOR_INSET * view.scale), int(at.y)};
  }
  // On the connection into a port, beside the node: there it can be taken off.
  Spot getEnd(Node const& node, Int32 port) const {
    auto const at = node.getInputPosition(node.getInputPortById(port)->row, getView()->getViewPlacement());
    return {int(at.x) - 8, int(at.y)};
  }
  void drag(Spot from, Spot to, QUALIFIER q = {}) {
    // The plan must be there before the button goes down, as the drag is played during that call.
    // Steps are relative: from 100, 50 to 160, 40 is planned as 60, -10.
    script.PlanDrag({{to.x - from.x, to.y - from.y, q}});
    ASSERT_TRUE(user().Mouse(CANVAS, from.x, from.y, 1, q));
    settle();
  }

  // What holds after every edit: a linked shader belongs to what links it, and the graph shows exactly those links.
  void checkGraph() const {
    using namespace Kestal::Nubrix;
    using namespace Kestal::Nubrix::NodeSystem;
    bool isUnselectedSeen = false;
    for (Node* const node : getNodes()) {
      SCOPED_TRACE(node->getNode().GetName().ToUtf8());
      EXPECT_FALSE(node->isSelected() && isUnselectedSeen) << "selected nodes come first";
      // Once an unselected node has been seen, a selected one after it fails the check above.
      isUnselectedSeen |= !node->isSelected();
      BaseList2D* const attached = node->getAttachedNode();
      if (!attached) continue;
      auto const handler = INodePortsHandler::getHandlerFor(*attached, {});
      for (PortInfo const& port : node->getAllInputPorts()) {
        BaseList2D* const linked = port.isLink() ? handler->getLinkPropertyValue(port.id) : nullptr;
        SCOPED_TRACE(port.id);
        if (linked && linked->IsInstanceOf(NodeType::Shader)) { EXPECT_EQ(getOwner(*linked), attached); }
        Node* const source = Node::cast(port.connectedNode.GetLink(document));
        // Compares the connection stored in the port with what the material's data resolves to
        // now. Two nulls agree: an unconnected port must have no linked node either.
        EXPECT_EQ(source ? source->getAttachedNode() : nullptr, port.resolveLinkedNode(*document, *handler));
      }
    }
  }

  // Materials and shaders with all their links.
  std::string describe() const {
    // Numbers stand in for pointers, so that descriptions can be compared even if undo and redo
    // have made objects anew.
    std::unordered_map<BaseList2D const*, int> numbers;
    Kestal::Stack<BaseList2D*> nodes{getOrphans()};
    for (BaseMaterial* each = document->GetFirstMaterial(); each; each = each->GetNext()) nodes.push_back(each);
    // The list grows while it is walked, which reaches shaders at any depth. The hook always gets
    // number 0.
    for (int i = 0; i < nodes.size(); ++i) {
      numbers[nodes[i]] = i;
      for (BaseShader* held : Kestal::Nubrix::getHeldShaders(*nodes[i])) nodes.push_back(held);
    }
    std::ostringstream out;
    // A second pass, because a link may lead to a node that is numbered later. An owner or target
    // without a number is written as 0, like the hook.
    for (int i = 0; i < nodes.size(); ++i) {
      out << "\n"
          << i << " type " << nodes[i]->GetType() << " in " << numbers[Kestal::Nubrix::getOwner(*nodes[i])] << ":";
      BaseContainer const& data = *nodes[i]->GetDataInstance();
      for (Int32 k = 0; data.DataAt(k); ++k)
        if (BaseList2D const* const linked = data.DataAt(k)->GetLink(document))
          out << " " << data.IdAt(k) << "->" << numbers[linked];
    }
    return out.str();
  }

  HostScript& script = HostScript::Get();
  BaseDocument* document = nullptr;
};
