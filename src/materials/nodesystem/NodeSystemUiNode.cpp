/*
 * Ties a node of the editor to a material or shader and mirrors its links as ports. attachNode
 * sets the tie and getAttachedNode resolves it again, redirecting shaders inside shared textures
 * to the copy that represents them. update compares the present state with that of its last run,
 * reloads the ports from the host node's container, resolves their links through the caller's map
 * and stores the result. The container is what undo and files bring back; the port lists in memory
 * are rebuilt from it, and rows are derived from them last. Duplicating nodes and opening groups
 * during a drag build on the same functions.
 */
#include "materials/nodesystem/NodeSystemUiNode.h"

#include <algorithm>

#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "materials/nodesystem/INodePortsHandler.h"
#include "materials/nodesystem/PreviewCache.h"
#include "materials/shaders/SharedShader.h"
#include "materials/utils/ShaderTree.h"
#include "plugin/PluginRegister.h"

namespace Kestal::Nubrix::NodeSystem {

using namespace EditorNode;

void NodeSystemUiNode::unregisterPlugin() {
  INodePortsHandler::flushCache();
  PreviewCache::cleanup();
}

// Null and nodes of other types give null, so results of links and lists can be passed in
// directly.
NodeSystemUiNode* NodeSystemUiNode::cast(GeListNode const* node) {
  return node && node->GetType() == PLUGIN_ID ? node->GetNodeData<NodeSystemUiNode>() : nullptr;
}

// --- The host node

Bool NodeSystemUiNode::Init(GeListNode*) {
  for (Int32 const id : {X, Y, PanX, PanY}) getData().SetFloat(id, 0);
  for (Int32 const id : {Width, Height, Zoom}) getData().SetFloat(id, 1);
  return true;
}

Bool NodeSystemUiNode::GetDParameter(GeListNode* node, DescID const& id, GeData& value, DESCFLAGS_GET& flags) {
  // Width and height are worked out from the bounding box on each request, whatever the container
  // holds. Got tells the host that the value has been supplied.
  if (id[0].id == Width || id[0].id == Height) {
    Vector2 const size = getOuterBoundingBox().max - getOuterBoundingBox().min;
    value = GeData(Float(id[0].id == Width ? size.x : size.y));
    flags |= DESCFLAGS_GET::Got;
  }
  return NubrixNodePlugin::GetDParameter(node, id, value, flags);
}

// Undo may have replaced the shader that stands for a shared one.
Bool NodeSystemUiNode::Message(GeListNode* node, Int32 type, void* data) {
  if (type == NodeMessage::DocumentInfo && data) {
    Int32 const event = static_cast<DocumentInfoData*>(data)->type;
    // Called for its side effect: it writes the link to the representing shader anew.
    if (event == DocumentEvent::Undone || event == DocumentEvent::Redone) getAttachedNode();
  }
  return NubrixNodePlugin::Message(node, type, data);
}

// --- What it stands for

namespace {

// Copies of a shared texture lie in all its instances; nodes stand for the shaders of one copy.
bool isInOtherCopy(BaseList2D const& shader) {
  // Climbs through the owning shaders and, at each shared one, compares its representative with
  // the child it came through. If X1 represents a texture whose copies are X1 and X2, a shader
  // below X2 gives true and one below X1 goes on climbing.
  BaseList2D const* inner = &shader;
  for (BaseList2D* owner = getOwner(shader); owner && owner->IsInstanceOf(NodeType::Shader); owner = getOwner(*owner)) {
    if (SharedShader::cast(owner) && SharedShader::getRepresentingSubshader(*owner) != inner) return true;
    inner = owner;
  }
  return false;
}

}

void NodeSystemUiNode::attachNode(BaseList2D* node) {
  BaseContainer& data = getData();
  // Both a shared texture and a shader directly inside one lead to the representing shader. The id
  // is stored beside the link so that the shader can be found when another copy comes to represent
  // it.
  SharedShader* shared = SharedShader::cast(node);
  if (!shared && node) shared = SharedShader::cast(getOwner(*node));
  // A leftover id would win over the new link in getAttachedNode.
  data.Remove(SharedId);
  if (shared) {
    node = SharedShader::getRepresentingSubshader(*shared->getShader());
    shared->getId().write(ContainerWrapper(data), SharedId);
  }
  data.SetLink(Attached, node);
  data.SetInt32(Kind, OfMaterialOrShader);
  mInputs.clear();
  // Makes the next update() run in full, even if the dirty counts happen to match.
  mIsUpdated = false;
  if (AutoPtr<INodePortsHandler> const handler = node ? INodePortsHandler::getHandlerFor(*node, {}) : nullptr)
    PortInfo::addPorts(mInputs, *handler);
  storePorts();
  // Has to follow the change of mInputs, as mShownInputs holds indices into it.
  updateActivePorts();
  updateOutputPorts();
}

BaseList2D* NodeSystemUiNode::getAttachedNode() const {
  BaseContainer& data = getData();
  BaseDocument* const document = getNode().GetDocument();
  if (!document || data.GetInt32(Kind) != OfMaterialOrShader) return nullptr;

  // The id goes before the link, because the link may still lead to a copy that no longer
  // represents the texture. The link is then brought up to date.
  if (auto const id = C4DUniqueID::read(ConstContainerWrapper(data), SharedId))
    if (BaseShader* const shader = SharedShader::getRepresentingSubshader(*id, *document)) {
      data.SetLink(Attached, shader);
      return shader;
    }
  BaseList2D* const attached = data.GetLink(Attached, document);
  // A link to the shared texture itself is replaced by its representing shader, and the id is
  // added for the next time.
  if (SharedShader* const shared = SharedShader::cast(attached)) {
    BaseShader* const shader = SharedShader::getRepresentingSubshader(*attached);
    data.SetLink(Attached, shader);
    shared->getId().write(ContainerWrapper(data), SharedId);
    return shader;
  }
  // A shader in another copy counts as gone here; follow() then asks findShownCopy for its
  // counterpart.
  return attached && !isInOtherCopy(*attached) ? attached : nullptr;
}

// Climbs from the linked shader and notes its position among the shaders of each owner, until a
// shared texture is represented by a different child. From that child the positions lead down
// again, outermost first. If L is the second shader of B, and B' represents the texture instead of
// B, the path is 1 and leads to the second shader of B'. Null when no other copy is met.
BaseList2D* NodeSystemUiNode::findShownCopy() const {
  BaseList2D* inner = getData().GetLink(Attached, getNode().GetDocument());
  Stack<int> path;  // from the shared texture down to the shader
  for (BaseList2D* owner = inner ? getOwner(*inner) : nullptr; owner && owner->IsInstanceOf(NodeType::Shader);
       owner = getOwner(*owner)) {
    BaseList2D* shown = SharedShader::cast(owner) ? SharedShader::getRepresentingSubshader(*owner) : inner;
    if (shown != inner) {
      for (; shown && !path.empty(); path.pop_back()) {
        Stack<BaseShader*> const held = getHeldShaders(*shown);
        // A copy with fewer shaders gives null instead of reading past the end.
        shown = path.back() < held.size() ? held[path.back()] : nullptr;
      }
      return shown;
    }
    Stack<BaseShader*> const held = getHeldShaders(*owner);
    path.push_back(int(std::ranges::find(held, inner) - held.begin()));
    inner = owner;
  }
  return nullptr;
}

bool NodeSystemUiNode::isBroken() const {
  constexpr Int32 LARGEST_KIND = 2;
  Int32 const kind = getData().GetInt32(Kind);
  // A kind from 0 to 2 other than OfMaterialOrShader needs nothing attached; a kind of 3 or -1
  // makes the node broken.
  return kind == OfMaterialOrShader ? !getAttachedNode() : kind < 0 || kind > LARGEST_KIND;
}

bool NodeSystemUiNode::isShown() const { return !isFlagSet(IsHidden) && !isBroken(); }

// --- Following it

bool NodeSystemUiNode::update(NodesByAttached const& nodes, Stack<BaseList2D*>* missing) {
  BaseList2D* const attached = getAttachedNode();
  AutoPtr<INodePortsHandler> const handler = attached ? INodePortsHandler::getHandlerFor(*attached, {}) : nullptr;
  Int32 const kind = getData().GetInt32(Kind);
  UInt32 const attachedDirty = attached ? attached->GetDirty(Dirty::Data) : 0;
  // Compares with what the last full run left behind. A new tie also clears the outputs, because
  // updateOutputPorts fills them only when they are empty.
  bool const isNew = !mIsUpdated || kind != mKind || attached != mAttached;
  bool const isChanged = isNew || attachedDirty != mAttachedDirty || getData().GetDirty() != mDataDirty;
  if (isNew) mOutputs.clear();
  if (isChanged && attached) updateName(*attached);
  // Before updateLinks, which works on the reloaded list.
  if (isChanged && handler) reloadPorts(*handler);

  // Runs even if nothing is dirty: a source may have gained or lost its node, which changes the
  // map but neither dirty count.
  bool const hasOtherLinks = handler && updateLinks(*handler, nodes, missing);
  if (!isChanged && !hasOtherLinks) return false;
  storePorts();
  updateActivePorts();
  updateOutputPorts();
  mIsUpdated = true;
  mKind = kind;
  mAttached = attached;
  mAttachedDirty = attachedDirty;
  // Read again after storePorts, which writes to this container; an earlier count would make the
  // next call see a change.
  mDataDirty = getData().GetDirty();
  return true;
}

void NodeSystemUiNode::updateName(BaseList2D const& attached) {
  ::String const name = getTitle(attached);
  // Set only when it differs, so that an unchanged title leaves the host node alone.
  if (!(getNode().GetName() == name)) getNode().SetName(name);
}

bool NodeSystemUiNode::updateLinks(INodePortsHandler& handler, NodesByAttached const& nodes,
                                   Stack<BaseList2D*>* missing) {
  // A handler implies an attached node, and getAttachedNode gives none without a document, so this
  // can be dereferenced.
  BaseDocument const& document = *getNode().GetDocument();
  bool isChanged = false;
  for (PortInfo& port : mInputs) {
    // Taken before the port is resolved, to be compared with the source found afterwards.
    BaseList2D const* const former = port.connectedNode.GetLink(&document);
    NodeSystemUiNode const* const source = port.resolveLinkedWidget(document, handler, nodes);
    isChanged |= former != (source ? &source->getNode() : nullptr);
    if (missing && port.flags.has(PortFlag::LinkedNodeMissing))
      missing->push_back(port.resolveLinkedNode(document, handler));
  }
  return isChanged;
}

bool NodeSystemUiNode::unbreakPorts(NodesByAttached const& nodes) {
  Stack<BaseList2D*> missing;
  // Runs the whole update again with the fuller map; an empty list means that no link lacks its
  // node.
  update(nodes, &missing);
  return missing.empty();
}

// --- Ports

// As they are stored: after undo or loading, the list in memory is an older one.
void NodeSystemUiNode::reloadPorts(INodePortsHandler& handler) {
  Stack<PortInfo> stored;
  BaseContainer const* const entries = getData().FindContainer(Inputs);
  std::unordered_map<Int32, int> places;
  for (Int32 i = 0; GeData const* const entry = entries ? entries->DataAt(i) : nullptr; ++i) {
    Int32 const id = entries->IdAt(i);
    if (id < 1) continue;
    // storePorts writes two entries under one id, told apart by their type. `places` joins them: 5
    // link, 5 slot 2, 7 link, 7 slot 0 become two ports, at places 0 and 1.
    auto const [place, isNew] = places.try_emplace(id, stored.size());
    if (isNew) {
      stored.emplace_back().id = id;
      // Flags are not stored, so they come from the list in memory; folded groups stay folded.
      // That is why mInputs is replaced only after the loop.
      if (PortInfo const* const present = getInputPortById(id)) stored.back().flags = present->flags;
    }
    // Fetched after emplace_back, which may move the elements.
    PortInfo& port = stored[place->second];
    if (BaseLink const* const link = entry->GetBaseLink())
      port.connectedNode = *link;
    else if (entry->GetType() == DataType::Integer)
      port.connectionSlot = entry->GetInt32();
  }
  mInputs = std::move(stored);
  PortInfo::addPorts(mInputs, handler);
}

void NodeSystemUiNode::storePorts() {
  // The link and the slot share the port's id, and reloadPorts depends on that. Outputs are stored
  // empty, since they follow from the attached node.
  BaseContainer ports;
  for (PortInfo const& port : mInputs) {
    ports.Append(port.id, port.connectedNode);
    ports.Append(port.id, port.connectionSlot);
  }
  getData().SetContainer(Inputs, ports);
  getData().SetContainer(Outputs, {});
}

void NodeSystemUiNode::updateOutputPorts() {
  BaseList2D const* const attached = getAttachedNode();
  if (!attached)
    mOutputs.clear();
  else if (mOutputs.empty())
    mOutputs.push_back({PortDataType(*attached)});
}

// One pass is enough if parents come before their children, whose row and depth build on the
// parent's. A hidden port has row -1, which hides what lies below it too. A folded group, its
// child and a plain port get the rows 0, -1 and 1.
void NodeSystemUiNode::updateActivePorts() {
  mShownInputs.clear();
  for (int i = 0; i < mInputs.size(); ++i) {
    PortInfo& port = mInputs[i];
    PortInfo const* const parent = port.parentIndex >= 0 ? &mInputs[port.parentIndex] : nullptr;
    bool const isOpen = !parent || (parent->row >= 0 && !parent->flags.has(PortFlag::Folded));
    bool const isShown = isOpen && !port.flags.has(PortFlag::Hidden);
    port.depth = parent ? parent->depth + 1 : 0;
    port.row = isShown ? mShownInputs.size() : -1;
    if (isShown) mShownInputs.push_back(i);
  }
}

PortInfo const* NodeSystemUiNode::getInputPortByIndex(int row) const {
  return row >= 0 && row < mShownInputs.size() ? &mInputs[mShownInputs[row]] : nullptr;
}

// The pointer leads into mInputs and is void once attachNode or reloadPorts replaces the list.
PortInfo const* NodeSystemUiNode::getInputPortById(Int32 id) const {
  auto const port = std::ranges::find(mInputs, id, &PortInfo::id);
  return port != mInputs.end() ? port : nullptr;
}

// Accepts groups only. Rows below the group shift, so row numbers kept from before no longer fit.
bool NodeSystemUiNode::flipPortFoldStatus(int row) {
  auto* const port = const_cast<PortInfo*>(getInputPortByIndex(row));
  if (!port || !port->isGroup()) return false;
  port->flags =
      port->flags.has(PortFlag::Folded) ? port->flags & ~Flags(PortFlag::Folded) : port->flags | PortFlag::Folded;
  updateActivePorts();
  return true;
}

Stack<NodeSystemUiNode*> NodeSystemUiNode::getConnectedNodes(Flags<ConnectedNodesFlag> flags) const {
  Stack<NodeSystemUiNode*> connected;
  auto const add = [&](NodeSystemUiNode* node) {
    if (std::ranges::find(connected, node) == connected.end()) connected.push_back(node);
  };
  auto const forEachSource = [](NodeSystemUiNode const& node, auto const& visit) {
    BaseDocument const* const document = node.getNode().GetDocument();
    for (PortInfo const& port : node.mInputs)
      if (!port.flags.has(PortFlag::Hidden))
        if (NodeSystemUiNode* const source = cast(port.connectedNode.GetLink(document))) visit(source);
  };
  if (flags.has(ConnectedNodesFlag::Upstream)) forEachSource(*this, add);
  // Ports know their sources but not their targets, so finding what lies downstream means
  // searching the ports of all nodes in the view.
  BaseList2D const* const view = flags.has(ConnectedNodesFlag::Downstream) ? getNode().GetUp() : nullptr;
  for (BaseList2D* each = view ? view->GetDown() : nullptr; each; each = each->GetNext())
    if (NodeSystemUiNode* const node = cast(each))
      forEachSource(*node, [&](NodeSystemUiNode const* source) {
        if (source == this) add(node);
      });
  return connected;
}

// --- Copies

namespace {

// What the ports of a copy link to lies in the copy: it goes, too.
void removeLinks(BaseList2D& copy, Stack<PortInfo> const& ports) {
  auto const handler = INodePortsHandler::getHandlerFor(copy, PortHandlerBehaviorFlag::KeepLayerOnUnlink);
  Stack<BaseList2D*> unused;
  for (PortInfo const& port : ports) {
    BaseList2D* const linked = port.isLink() && handler ? handler->getLinkPropertyValue(port.id) : nullptr;
    if (!linked) continue;
    handler->setPropertyValue(port.id, nullptr);
    // Only what the copy itself owns may go; a shader linked by two ports is listed once, or it
    // would be freed twice. Freeing waits until the links are cut.
    if (getOwner(*linked) == &copy && std::ranges::find(unused, linked) == unused.end()) unused.push_back(linked);
  }
  for (BaseList2D* shader : unused) {
    shader->Remove();
    BaseList2D::Free(shader);
  }
}

}

NodeSystemUiNode* NodeSystemUiNode::duplicate(BaseList2D& view, UndoHandleRef undo) {
  BaseList2D* const attached = getAttachedNode();
  BaseList2D* copy = getNode().GetClone(COPYFLAGS::NoChildren);
  NodeSystemUiNode* const node = cast(copy);
  if (!node) return BaseList2D::Free(copy), nullptr;
  // In the same view the copy goes right in front of its original, otherwise to the front of the
  // other view.
  getNode().GetUp() == &view ? copy->InsertBefore(&getNode()) : copy->InsertUnder(&view);
  if (mIsDuplicatePreview) node->translate(mTranslation, {});

  // Without what the original links to: connections among copies are made anew.
  BaseList2D* const shown = attached ? attached->GetClone(COPYFLAGS::NoChildren) : nullptr;
  if (shown) {
    if (shown->IsInstanceOf(NodeType::Material))
      view.GetDocument()->InsertMaterial(static_cast<BaseMaterial*>(shown));
    else
      static_cast<BaseList2D*>(view.GetMain())->InsertShader(static_cast<BaseShader*>(shown));
    // The original's list of ports serves here, as the clone has the same ones and its node is not
    // attached yet.
    removeLinks(*shown, mInputs);
    if (undo) undo->addUndo(UNDOTYPE::NEWOBJ, shown);
  }
  // Replaces the link to the original's material or shader that came along with the clone.
  node->attachNode(shown);
  if (undo) undo->addUndo(UNDOTYPE::NEWOBJ, copy);
  return node;
}

// --- Groups that open under a dragged connection

bool GroupPortAutoOpener::open(NodeSystemUiNode* node, int row) {
  // mOpen is a stack with the innermost group last. Folding from its end keeps the remaining rows
  // valid, because a fold moves only the rows below it. Groups that were open before the drag stay
  // open.
  auto const foldLast = [&](NodeSystemUiNode& owner) {
    OpenGroup const group = mOpen.back();
    mOpen.pop_back();
    if (group.wasFolded) owner.flipPortFoldStatus(group.row);
  };
  if (mNode != node) {
    // Leaving a node, also for null, restores its folds before another one is tracked.
    if (NodeSystemUiNode* const former = mNode)
      while (!mOpen.empty()) foldLast(*former);
    mOpen.clear();
    mNode = node;
  }
  PortInfo const* port = node ? node->getInputPortByIndex(row) : nullptr;
  if (!port || !port->isGroup() || std::ranges::find(mOpen, row, &OpenGroup::row) != mOpen.end()) return false;

  // Groups beside the new one fold again; those around it stay open.
  auto const& ports = node->getAllInputPorts();
  auto const findParent = [&](PortInfo const& inner) {
    return inner.parentIndex >= 0 ? &ports[inner.parentIndex] : nullptr;
  };
  // The id outlasts the folding below, while the row may not: if an open group at row 1 with two
  // shown children folds, a group at row 4 moves to row 2.
  Int32 const id = port->id;
  // Open groups at rows 0 and 1, with the new one inside the first: the parent's row is 0, so row
  // 1 folds and row 0 stays. Without a parent, -1 makes them all fold.
  int const parentRow = findParent(*port) ? findParent(*port)->row : -1;
  while (!mOpen.empty() && mOpen.back().row > parentRow) foldLast(*node);

  port = node->getInputPortById(id);
  bool const wasFolded = port->flags.has(PortFlag::Folded);
  // A group that was open already is listed too, so that hovering over it again changes nothing.
  mOpen.push_back({port->row, wasFolded});
  if (wasFolded) node->flipPortFoldStatus(port->row);
  return true;
}

}

// createEmptyNode allocates nodes by this type, so the class has to be registered before the first
// one is made.
template<> void Kestal::Nubrix::registerNode<Kestal::Nubrix::HiddenType::EditorView>() {
  getPluginRegister().registerNubrixPlugin<NodeSystem::NodeSystemUiNode>();
}
