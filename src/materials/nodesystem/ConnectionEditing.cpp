/*
 * Makes, moves and cuts the links between the ports of materials and shaders, and keeps the shader
 * tree, the shared instances and the editor nodes in step with them. Creating and rewiring first
 * clear a port that is taken through removeConnection, which sees to what was linked there.
 * createConnection then decides whether a shader can move to its new user or has to be shared, and
 * rewireConnection falls back on it when the former node still needs the shader. Undo steps
 * recorded here come before the change, except for a new instance, which is recorded once it is
 * inserted.
 */
#include "materials/nodesystem/ConnectionEditing.h"

#include <algorithm>

#include "cinema/BaseDocument.h"
#include "materials/nodesystem/INodePortsHandler.h"
#include "materials/nodesystem/MaterialNodesHook.h"
#include "materials/shaders/SharedShader.h"
#include "materials/utils/ShaderTree.h"
#include "utils/NodeLinks.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

// Through any of its parameters
bool isLinkedBy(BaseList2D& owner, BaseList2D const& shader) {
  bool isLinked = false;
  forEachLinkedNode(owner, [&](BaseList2D& linked, bool) { isLinked |= &linked == &shader; });
  auto const handler = INodePortsHandler::getHandlerFor(owner, {});
  // Links outside the container are found only through the ports. Without this second search a
  // shader in use would look unused, and createConnection would move it away from its owner
  // instead of sharing it.
  if (isLinked || !handler || !handler->getFlags().has(PortsHandlerFlag::LinksOutsideContainer)) return isLinked;
  Stack<PortInfo> ports;
  PortInfo::addPorts(ports, *handler);
  return std::ranges::any_of(
      ports, [&](PortInfo const& port) { return port.isLink() && handler->getLinkPropertyValue(port.id) == &shader; });
}

// An input port of a material or shader, for the span of one edit.
class Input {
 public:
  Input(NodeSystemUiNode* node, Int32 port, UndoHandle& undo, Flags<PortHandlerBehaviorFlag> behaviour = {})
      : mNode(node ? node->getAttachedNode() : nullptr), mPort(port), mUndo(undo) {
    if (mNode) mHandler = INodePortsHandler::getHandlerFor(*mNode, behaviour);
  }
  // False when the editor node is null or has nothing attached. The other methods use the node or
  // the handler unchecked, so callers test this first.
  explicit operator bool() const { return bool(mHandler); }
  BaseList2D& getNode() const { return *mNode; }
  BaseList2D* getLinked() const { return mHandler->getLinkPropertyValue(mPort); }
  void link(BaseList2D* node) const {
    // The handler writes without undo, so the state of the node is recorded before the change.
    mUndo.addUndo(UNDOTYPE::CHANGE_SMALL, mNode);
    mHandler->setPropertyValue(mPort, GeData(node));
  }
  void removeEmptyPorts() const { mHandler->removeEmptyDynamicPorts(); }

 private:
  BaseList2D* const mNode;
  Int32 const mPort;
  UndoHandle& mUndo;
  AutoPtr<INodePortsHandler> mHandler;
};

BaseShader* toShader(BaseList2D* node) {
  return node && node->IsInstanceOf(NodeType::Shader) ? static_cast<BaseShader*>(node) : nullptr;
}

void moveShader(BaseShader& shader, BaseList2D& owner, UndoHandle& undo) {
  // The undo step has to see the shader at its old place, so it comes before the removal.
  undo.addUndo(UNDOTYPE::HIERARCHY_PSR, &shader);
  shader.Remove();
  owner.InsertShader(&shader);
}

// The document's list of shaders that the editor shows and nothing uses.
void moveToOrphans(BaseShader& shader, UndoHandle& undo) {
  // In a document without views the shader stays in its owner, only without a link.
  GeListHead const* const views = MaterialNodesHook::getNodeSystemHead(shader.GetDocument());
  if (views) moveShader(shader, static_cast<BaseList2D&>(*views->GetMain()), undo);
}

// Editor nodes that stand for one copy of a texture stand for another one from now on, in all views.
void reattachNodes(BaseShader& former, BaseShader& replacement, UndoHandle& undo) {
  // Both texture trees are walked in step, and shaders are paired by position. Where the numbers
  // of held shaders differ, say 2 and 3, the pair itself still counts but nothing below it, as
  // positions no longer match. The walk does not go below a shared instance either.
  std::unordered_map<BaseList2D*, BaseShader*> replacements;
  Stack<std::pair<BaseShader*, BaseShader*>> open{{&former, &replacement}};
  while (!open.empty()) {
    auto const [from, to] = open.back();
    open.pop_back();
    replacements[from] = to;
    Stack<BaseShader*> const inner = getHeldShaders(*from), others = getHeldShaders(*to);
    if (SharedShader::cast(from) || inner.size() != others.size()) continue;
    for (int i = 0; i < inner.size(); ++i) open.push_back({inner[i], others[i]});
  }

  GeListHead* const views = MaterialNodesHook::getNodeSystemHead(former.GetDocument());
  for (auto* view = views ? static_cast<BaseList2D*>(views->GetFirst()) : nullptr; view; view = view->GetNext())
    for (BaseList2D* each = view->GetDown(); each; each = each->GetNext()) {
      BaseContainer& data = *each->GetDataInstance();
      auto const found = replacements.find(data.GetLink(EditorNode::Attached, nullptr));
      if (found == replacements.end()) continue;
      undo.addUndo(UNDOTYPE::CHANGE_SMALL, each);
      data.SetLink(EditorNode::Attached, found->second);
    }
}

// Frees an instance that nothing links to any more, and ends a share that then has one place only.
void removeInstance(SharedShader& shared, UndoHandle& undo) {
  BaseList2D* instance = shared.getShader();
  BaseShader* const texture = shared.getSubshader();
  Stack<BaseShader*> others = shared.getRepresentingInstances();
  // The instance itself must not count as another place. Of two places one is left, which is
  // unshared below; of three, two are left and the share goes on.
  if (auto const own = std::ranges::find(others, instance); own != others.end())
    others.erase(int(own - others.begin()));
  BaseShader* const other = others.empty() ? nullptr : SharedShader::cast(others[0])->getSubshader();
  // Has to come before the instance is freed, as the walk reads both textures.
  if (texture && other) reattachNodes(*texture, *other, undo);
  undo.addUndo(UNDOTYPE::DELETEOBJ, instance);
  instance->Remove();
  BaseList2D::Free(instance);
  if (others.size() == 1) SharedShader::cast(others[0])->unshareSelf(undo.getRef());
}

}

void createConnection(ConnectionInfo const& info, UndoHandle& undo) {
  Input const input(info.targetNode, info.targetPortId, undo);
  if (!info.sourceNode || !input) return;
  // Makes room without dropping the layer, so that the port id in the input still holds for the
  // link that follows.
  if (input.getLinked()) removeConnection(info, undo, true);
  BaseList2D* const source = info.sourceNode->getAttachedNode();  // the removal may have moved it
  if (!source) return;

  BaseShader* const shader = toShader(source);
  if (!shader) {
    // What is not a shader, such as a material, is only linked and keeps its place in the
    // document.
    input.link(source);
  } else if (BaseList2D* const owner = getOwner(*shader); !owner || !isLinkedBy(*owner, *shader)) {  // nothing uses it
    moveShader(*shader, input.getNode(), undo);
    input.link(shader);
  } else if (BaseShader* const instance = BaseShader::Alloc(ShaderType::Shared)) {
    // The shader already serves its owner and has to stay there, so this port gets an instance of
    // its own that refers to it.
    input.getNode().InsertShader(instance);
    undo.addUndo(UNDOTYPE::NEWOBJ, instance);
    input.link(instance);
    SharedShader::cast(instance)->setShader(shader, undo.getRef());
  }
  EventAdd();
}

void rewireConnection(ConnectionInfo const& from, ConnectionInfo const& to, UndoHandle& undo) {
  bool const isSameTarget = from.targetNode == to.targetNode;
  Flags<PortHandlerBehaviorFlag> behaviour;
  if (isSameTarget) behaviour = PortHandlerBehaviorFlag::KeepLayerOnUnlink;  // ids stay until both ports are written
  Input const former(from.targetNode, from.targetPortId, undo, behaviour);
  Input const input(to.targetNode, to.targetPortId, undo, behaviour);
  if (!former || !input) return;
  if (input.getLinked()) removeConnection(to, undo, true);
  // Read only after the removal, which can change this link: if both ports held the last two
  // instances of one texture, removing one unshares the other.
  BaseList2D* const linked = former.getLinked();
  if (!linked) return;

  // Has to be empty before isLinkedBy is asked below, or this very link would count as another
  // use.
  former.link(nullptr);
  BaseShader* const shader = toShader(linked);
  if (shader && !isSameTarget) {
    // Another port of the former node still uses the shader, so it cannot move. createConnection
    // finds it in use and shares it.
    if (isLinkedBy(former.getNode(), *shader)) return createConnection(to, undo);
    moveShader(*shader, input.getNode(), undo);
  }
  input.link(linked);
  // Emptied ports were kept so far for the sake of the ids, which are no longer needed here.
  if (isSameTarget) input.removeEmptyPorts();
  EventAdd();
}

void removeConnection(ConnectionInfo const& info, UndoHandle& undo, bool makesRoom) {
  Flags<PortHandlerBehaviorFlag> behaviour;
  if (makesRoom) behaviour = PortHandlerBehaviorFlag::KeepLayerOnUnlink;
  Input const input(info.targetNode, info.targetPortId, undo, behaviour);
  BaseList2D* linked = input ? input.getLinked() : nullptr;
  if (!linked) return;

  // The last place of a shared texture is a usual one.
  if (SharedShader* const shared = SharedShader::cast(linked);
      shared && shared->getRepresentingInstances().size() < 2) {
    shared->unshareSelf(undo.getRef());
    // Unsharing can put another shader into the port, so the link is read again.
    linked = input.getLinked();
  }
  // Cut first, so that the search below sees only the remaining links. A shader at two ports of
  // this node stays in it when one is cut, and one that lies in another owner is not touched.
  input.link(nullptr);
  BaseShader* const shader = toShader(linked);
  if (shader && getOwner(*shader) == &input.getNode() && !isLinkedBy(input.getNode(), *shader)) {
    if (SharedShader* const shared = SharedShader::cast(shader))
      removeInstance(*shared, undo);
    else
      moveToOrphans(*shader, undo);
  }
  EventAdd();
}

}
