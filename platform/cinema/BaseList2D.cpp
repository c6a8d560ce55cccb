/*
 * Makes, frees and describes the nodes that objects, materials and other classes build on.
 * NodeCore::Make finds the class by type, lays down default parameters and starts the node data;
 * FreeNode takes a whole tree apart without recursion. Layers are stored as markers and looked up
 * in the document when asked for, watchers as links, so neither keeps an address that could go
 * stale. Both lie in Extras, which a node gets only when it first needs them. The virtual hooks at
 * the end are neutral defaults for the derived classes.
 */
#include "cinema/BaseList2D.h"

#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseShader.h"
#include "cinema/Icons.h"
#include "cinema/Layer.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/NodeExtras.h"

namespace {
// parameters of a layer node
constexpr Int32 kLayerColour = 990001, kLayerSolo = 990002, kLayerView = 990003, kLayerRender = 990004;
}  // namespace

BaseList2D::BaseList2D() : mMarker(NodeCore::NewMarker()) {
  for (auto& counter : mCounters) counter = 1;
  mContainer.mNode = this;
  mShaders.SetParent(this);
}

BaseList2D::~BaseList2D() {
  // Members are destroyed after this body, so the container must stop pointing to the node first.
  mContainer.mNode = nullptr;
  NodeCore::FreeGoal(*this);
}

BaseList2D* BaseList2D::Alloc(Int32 type) {
  NodeTypeInfo const* const info = FindNodeType(type);
  return info ? NodeCore::Make(*info) : nullptr;
}

BaseList2D* NodeCore::Make(NodeTypeInfo const& info) try {
  // the class is that of the type or the nearest family above it
  NodeTypeInfo const* maker = &info;
  while (maker && !maker->create) maker = maker->base == maker->type ? nullptr : FindNodeType(maker->base);
  // Owned keeps the node until release() hands it out, so the early returns and a bad_alloc need
  // no clean-up of their own.
  Owned node(maker ? maker->create() : new BaseList2D);
  if (!node) return nullptr;
  node->mInfo = &info;
  NodeTypeInfo const* const family = info.base == info.type ? nullptr : FindNodeType(info.base);
  // Only the direct family counts here, not those further up. Its defaults come first and those of
  // the type are merged into them.
  if (family && family->defaults) node->mContainer = *family->defaults;
  if (info.defaults) node->mContainer.Merge(*info.defaults);
  if (!info.alloc) return node.release();

  node->mData = info.alloc();
  if (!node->mData) return nullptr;
  // Set before Init, so that the node data can already reach its node there.
  node->mData->mNode = node.get();
  return node->mData->Init(node.get()) ? node.release() : nullptr;
} catch (std::bad_alloc const&) { return nullptr; }

// Walks the tree while it stands, since node data may take nodes out of it in their Free; no depth is too deep.
void BaseList2D::FreeNode(BaseList2D* root) {
  if (!root) return;
  // The tree leaves its list first, so the walk below stays within it.
  root->Remove();
  for (GeListNode* node = root; node;) {
    // A parent is visited again after each of its children; mDying keeps Free from being called
    // more than once. With children A and B the order is: root's Free, B freed and deleted, then
    // A, then root deleted.
    if (!node->mDying && node->mData) node->mData->Free(node);
    node->mDying = true;
    // Read anew at each visit, as Free or the deletion of a child may have changed the list.
    if (node->mLast) {
      node = node->mLast;
      continue;
    }

    BranchEntry branches[32];
    Int32 const count = NodeCore::HostBranches(node, branches, 32, 0);
    for (Int32 i = 0; i < count; ++i)
      if (branches[i].head) branches[i].head->FlushAll();

    // Must be read before Remove and delete. For the root it is null, which ends the loop.
    GeListNode* const up = node == root ? nullptr : node->mUp;
    node->Remove();
    // Empties the links while the node is still whole, before its data and then the node itself
    // go.
    NodeCore::FreeGoal(*node->AsNode());
    delete std::exchange(node->mData, nullptr);
    delete node;
    node = up;
  }
}

// --- name, container, lists ---

// A tag without a name has that of its type.
String BaseList2D::GetName() const { return mName.IsEmpty() && GetKind() == NodeType::Tag ? GetTypeName() : mName; }

void BaseList2D::SetName(String const& name) {
  // An equal name is no edit and must not raise the data counter.
  if (mName == name) return;
  mName = name;
  NodeCore::RaiseData(*this);
}

String BaseList2D::GetTypeName() const { return mInfo ? mInfo->name : String(); }
String BaseList2D::GetLabel() const {
  return mName.IsEmpty() ? GetTypeName() + " (type " + IntToString(GetType()) + ")" : "\"" + mName + "\"";
}
BaseContainer* BaseList2D::GetDataInstance() { return &mContainer; }
BaseContainer BaseList2D::GetData() const { return mContainer; }
void BaseList2D::SetData(BaseContainer const& data) { mContainer = data; }
GeMarker const& BaseList2D::GetMarker() const { return mMarker; }

BaseShader* BaseList2D::GetFirstShader() const { return static_cast<BaseShader*>(mShaders.GetFirst()); }

void BaseList2D::InsertShader(BaseShader* shader, BaseShader* pred) {
  if (!shader) return;
  if (pred)
    shader->InsertAfter(pred);
  else
    mShaders.InsertFirst(shader);
}

void BaseList2D::GetIcon(NodeIcon* icon) {
  // An unknown type clears the caller's icon, so no earlier content stays in it.
  if (icon && !FindIcon(GetType(), *icon)) *icon = {};
}

// --- layer ---

BaseList2D::Extras& NodeCore::MakeExtras(BaseList2D& node) {
  if (!node.mExtras) node.mExtras = std::make_unique<BaseList2D::Extras>();
  return *node.mExtras;
}

// What a generator makes stands on its layer.
static BaseList2D const* GetGenerator(BaseList2D const& node) {
  // Climbs to the top of the tree, because only the root of a cache knows its generator. A node in
  // the middle of a cache thus finds the same generator as its root.
  BaseList2D const* root = &node;
  while (root->GetUp()) root = static_cast<BaseList2D const*>(root->GetUp());
  // Damaged documents have objects below other nodes.
  return root->GetKind() == NodeType::Object ? static_cast<BaseObject const*>(root)->GetCacheParent() : nullptr;
}

// By marker, so that a node carried into a copy of its document stands on that copy's layer.
BaseList2D* NodeCore::GetLayer(BaseList2D const& node, BaseDocument const* document) {
  if (document && !document->GetFirstLayer()) return nullptr;
  // A layer of its own wins. Without one the node asks its generator, which may lie in another
  // generator's cache, so the question climbs through nested caches until a layer is set or no
  // generator is left.
  if (!node.mExtras || node.mExtras->layer == GeMarker()) {
    BaseList2D const* const generator = GetGenerator(node);
    return generator ? GetLayer(*generator, document) : nullptr;
  }
  if (!document) document = node.GetDocument();
  BaseList2D* layer = document ? document->GetFirstLayer() : nullptr;
  while (layer && !(layer->mMarker == node.mExtras->layer)) layer = layer->GetNext();
  // Null too when no layer of this document has the marker, as when the layer was deleted.
  return layer;
}
BaseList2D* GetLayer(BaseList2D const& node, BaseDocument const* document) {
  return NodeCore::GetLayer(node, document);
}

void BaseList2D::SetLayer(BaseList2D* layer) {
  // A node without Extras has no layer to clear, so none are made just for that.
  if (!layer && !mExtras) return;
  NodeCore::MakeExtras(*this).layer = layer ? layer->mMarker : GeMarker();
  NodeCore::RaiseData(*this);
}

LayerData const* BaseList2D::GetLayerData(BaseDocument const* document, Bool) const {
  BaseList2D const* const layer = NodeCore::GetLayer(*this, document);
  if (!layer) return nullptr;
  BaseContainer const& data = layer->mContainer;
  // several threads ask at once, and a caller may hold the answers for an object and its parents
  thread_local LayerData answers[16];
  thread_local UInt32 next = 0;
  // The 16 places are used in turn: the 17th call on a thread overwrites the answer of the first.
  // Callers must copy what they want to keep longer.
  LayerData& answer = answers[next++ % 16];
  // Missing switches count as solo off, view on and render on, with white as colour.
  answer = {data.GetVector(kLayerColour, {1, 1, 1}), data.GetBool(kLayerSolo), data.GetBool(kLayerView, true),
            data.GetBool(kLayerRender, true)};
  return &answer;
}

// --- watchers ---

Bool BaseList2D::AddEventNotification(BaseList2D* receiver, Int32 event, Int32 flags, BaseContainer const* settings) {
  if (!receiver) return false;
  // A second request for the same receiver and event changes nothing: the flags and settings of
  // the first stay, and the answer is still true.
  if (HasEventNotification(nullptr, receiver, event)) return true;
  Watcher& watcher = NodeCore::MakeExtras(*this).watchers.emplace_back();
  watcher.receiver.SetLink(receiver);
  watcher.event = event;
  watcher.flags = flags;
  if (settings) watcher.settings = *settings;
  return true;
}

Bool BaseList2D::RemoveEventNotification(BaseDocument const* document, BaseList2D* receiver, Int32 event) {
  if (!mExtras || !receiver) return false;
  return mExtras->watchers.remove_if([=](Watcher const& watcher) {
    // A deleted receiver resolves to null and so matches no receiver given here; neither does one
    // outside the given document.
    return watcher.event == event && watcher.receiver.GetLink(document) == receiver;
  }) > 0;
}

Bool BaseList2D::HasEventNotification(BaseDocument const* document, BaseList2D* receiver, Int32 event) const {
  if (!mExtras || !receiver) return false;
  for (Watcher const& watcher : mExtras->watchers)
    if (watcher.event == event && watcher.receiver.GetLink(document) == receiver) return true;
  return false;
}

void NodeCore::NotifyWatchers(BaseList2D& node, Int32 event, Int32 value) {
  if (!node.mExtras || node.mExtras->watchers.empty()) return;
  // Links rather than pointers, since one receiver may delete another while it handles the
  // message. Each is resolved just before its turn and skipped if gone.
  std::vector<BaseLink> receivers;  // they may change the list
  for (Watcher const& watcher : node.mExtras->watchers)
    if (watcher.event == event) receivers.push_back(watcher.receiver);
  // Points to a local value, so receivers may use it only during the call.
  EventNotification message{&node, event, &value};
  for (BaseLink const& receiver : receivers)
    if (BaseList2D* const target = receiver.ForceGetLink()) target->Message(NodeMessage::Event, &message);
}

// --- hooks of the node classes ---

void BaseList2D::CopyClassState(BaseList2D&, COPYFLAGS, AliasTrans*) const {}
// Writes nothing, as the default below reads nothing. A class that overrides one must override the
// other, with the same values in the same order.
Bool BaseList2D::WriteClassState(HyperFile&) const { return true; }
Bool BaseList2D::ReadClassState(HyperFile&, Int32) { return true; }
Bool BaseList2D::GetClassParameter(DescID const&, GeData&) const { return false; }
Bool BaseList2D::SetClassParameter(DescID const&, GeData const&, Bool&) { return false; }
Int32 BaseList2D::GetClassBranches(BranchEntry[], Int32) const { return 0; }
Bool BaseList2D::ClassMessage(Int32, void*) { return true; }
GeListNode* BaseList2D::GetOwner() const { return nullptr; }
