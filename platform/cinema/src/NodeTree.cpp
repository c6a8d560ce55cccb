// Nodes in lists and trees: joining, leaving, walking, and what that does to the counters.
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"
#include "cinema/Registration.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/NodeExtras.h"

namespace {

constexpr Int32 kMaxBranches = 32;
constexpr Int32 kFilledOnly = 2;  // GetBranchInfo

// Follows parents only and ends at the node that stands directly in a list, or in none.
GeListNode const* TopOf(GeListNode const* node) {
  while (node->GetUp()) node = node->GetUp();
  return node;
}

}  // namespace

// --- where a node is ---

GeListNode::GeListNode() = default;
GeListNode* GeListNode::GetNext() const { return mNext; }
GeListNode* GeListNode::GetPred() const { return mPred; }
GeListNode* GeListNode::GetUp() const { return mUp; }
GeListNode* GeListNode::GetDown() const { return mFirst; }
GeListNode* GeListNode::GetLastChild() const { return mLast; }

// Only the topmost node of a tree has the list as its holder; those below it have just mUp.
GeListHead* GeListNode::GetListHead() const { return static_cast<GeListHead*>(TopOf(this)->mHolder); }

GeListNode* GeListNode::GetMain() const {
  GeListHead const* const head = AsNode() ? GetListHead() : nullptr;
  return head ? head->mHolder : AsNode() ? nullptr : mHolder;
}

// List heads are passed over: for a tag in a list of an object, mHolder is the head and the head's
// mHolder the object. Null when the list has no owner.
GeListNode* NodeCore::Above(GeListNode const* node) {
  if (node->mUp) return node->mUp;
  return node->mHolder && node->AsNode() ? node->mHolder->mHolder : node->mHolder;
}

BaseDocument* GeListNode::GetDocument() const {
  auto* const self = const_cast<GeListNode*>(this);
  return mData ? mData->GetDocument(self) : NodeCore::DocumentByPosition(this);
}

BaseDocument* NodeCore::DocumentByPosition(GeListNode const* node) {
  if (!node) return nullptr;
  GeListNode const* const top = TopOf(node);
  if (top->GetType() == NodeType::Document) return static_cast<BaseDocument*>(const_cast<GeListNode*>(top));
  GeListNode const* owner = Above(top);
  if (!owner && top->AsNode()) owner = top->AsNode()->GetOwner();
  // Asks the owner through GetDocument, so its node data has a say, and lists nested in lists are
  // climbed one owner at a time.
  return owner ? owner->GetDocument() : nullptr;
}

// --- joining and leaving ---

void NodeCore::Join(GeListNode& node, GeListNode* up, GeListNode* holder, GeListNode* pred) {
  GeListNode* const list = up ? up : holder;
  node.mUp = up;
  node.mHolder = holder;
  node.mPred = pred;
  // Without `pred` the node goes in front of the former first one. With neither `pred` nor a list
  // it has no neighbour.
  node.mNext = pred ? pred->mNext : list ? list->mFirst : nullptr;
  if (node.mNext) node.mNext->mPred = &node;
  if (pred) pred->mNext = &node;
  if (!list) return;
  if (!pred) list->mFirst = &node;
  if (!node.mNext) list->mLast = &node;
  // Needs mUp and mHolder in place, since it climbs from the node.
  TellParts(*node.AsNode());
}

// Finds the owner through the node's links, so it must run while they stand: after Join, but
// before Remove cuts them.
void NodeCore::PlaceChanged(GeListNode const& node) {
  GeListNode* const above = Above(&node);
  BaseList2D* const owner = AsNode(above);
  if (!owner || owner->mDying) return;
  // Nodes in a list of the owner, such as tags, are not its children and don't count here.
  if (node.mUp) Raise(*owner, Children);
  switch (node.GetKind()) {
    case NodeType::Object:
      return RaiseUpwards(owner, ObjectTree);
    case NodeType::Shader:
      return RaiseShaders(*owner);
    case NodeType::Tag:
      return RaiseData(*owner);
  }
}

void GeListNode::Remove() {
  if (!AsNode()) return;  // a list head is in no list; its holder is the owner
  GeListNode* const list = mUp ? mUp : mHolder;
  // Siblings may be chained without any list, so missing holders alone do not mean that the node
  // stands free.
  if (!list && !mNext && !mPred) return;
  NodeCore::PlaceChanged(*this);
  if (mNext) mNext->mPred = mPred;
  if (mPred) mPred->mNext = mNext;
  if (list && list->mFirst == this) list->mFirst = mNext;
  if (list && list->mLast == this) list->mLast = mPred;
  mNext = mPred = mUp = mHolder = nullptr;
}

// Only nodes go into lists, and never below themselves.
Bool GeListNode::CanJoin(GeListNode const* neighbour) const {
  // The climb crosses lists to their owners, so an object cannot go below its own tag either. A
  // node is also refused as its own neighbour, and so is null.
  if (!AsNode() || !neighbour) return false;
  while (neighbour && neighbour != this) neighbour = NodeCore::Above(neighbour);
  return !neighbour;
}

void GeListNode::InsertBefore(GeListNode* next) {
  if (!next || !next->AsNode() || !CanJoin(next)) return;
  Remove();
  // The links of `next` are read only after Remove: if this node stood just before it, next->mPred
  // has changed.
  NodeCore::Join(*this, next->mUp, next->mHolder, next->mPred);
  if (mNext != next) {  // siblings without a list
    mNext = next;
    next->mPred = this;
  }
  NodeCore::PlaceChanged(*this);
}

void GeListNode::InsertAfter(GeListNode* pred) {
  if (!pred || !pred->AsNode() || !CanJoin(pred)) return;
  Remove();
  NodeCore::Join(*this, pred->mUp, pred->mHolder, pred);
  NodeCore::PlaceChanged(*this);
}

void GeListNode::InsertUnder(GeListNode* parent) {
  if (!CanJoin(parent)) return;
  Remove();
  Bool const toHead = NodeCore::IsHead(parent);
  // A head becomes the holder, a node the parent; one of the two is always null.
  NodeCore::Join(*this, toHead ? nullptr : parent, toHead ? parent : nullptr, nullptr);
  NodeCore::PlaceChanged(*this);
}

void GeListNode::InsertAsLastChild(GeListNode* parent) {
  if (!CanJoin(parent)) return;
  Remove();
  Bool const toHead = NodeCore::IsHead(parent);
  // mLast is read after Remove, or a node that is already the last child would become its own
  // predecessor.
  NodeCore::Join(*this, toHead ? nullptr : parent, toHead ? parent : nullptr, parent->mLast);
  NodeCore::PlaceChanged(*this);
}

// --- bits and the rest ---

Int32 GeListNode::GetBits() const { return mBits; }
// True only when all the asked bits are set.
Bool GeListNode::HasBits(Int32 bits) const { return (mBits & bits) == bits; }
void GeListNode::SetBits(Int32 bits) { mBits |= bits; }
void GeListNode::ClearBits(Int32 bits) { mBits &= ~bits; }
Int32 GeListNode::GetInfo() const { return mInfo ? mInfo->info : 0; }
Int64 GeListNode::GetRowId() const { return reinterpret_cast<Int64>(this); }
NodeData* GeListNode::NodeDataAt(Int32 index) const { return index == 0 ? mData : nullptr; }

Int32 GeListNode::GetBranchInfo(BranchEntry* out, Int32 max, Int32 flags) const {
  if (!out || !AsNode()) return 0;
  auto* const self = const_cast<GeListNode*>(this);
  // Node data answers in place of the host, so the host's own lists appear only if the data
  // reports them.
  return mData ? mData->GetBranchInfo(self, out, max, flags) : NodeCore::HostBranches(this, out, max, flags);
}

Int32 NodeCore::HostBranches(GeListNode const* node, BranchEntry* out, Int32 max, Int32 flags) {
  // Static because the entries point to it and outlive the call.
  static String const kShaders("Shaders");
  BaseList2D* const owner = AsNode(node);
  if (!owner || !out) return 0;
  BranchEntry all[kMaxBranches];
  // One place is kept free for the shaders, which are added behind the lists of the class.
  Int32 found = owner->GetClassBranches(all, kMaxBranches - 1);
  all[found++] = {&owner->mShaders, &kShaders, NodeType::Shader, 0};

  Int32 count = 0;
  for (Int32 i = 0; i < found && count < max; ++i)
    if (!(flags & kFilledOnly) || (all[i].head && all[i].head->GetFirst())) out[count++] = all[i];
  return count;
}

// Visits a node before what lies below it, branches before children. Children are walked in a loop
// and only branches recurse. The links of a node are read after its visit, so the visitor must not
// remove or free it.
Bool NodeCore::Walk(GeListNode* root, std::function<Bool(BaseList2D&)> const& visit, Int32 parts) {
  for (GeListNode* node = root; node;) {
    BaseList2D* const each = node->AsNode();
    if (each && !visit(*each)) return false;

    // branches: each list is a tree of its own
    Bool const goesBelow = !each || !parts || LieBelow(*each, parts);
    BranchEntry branches[kMaxBranches];
    Int32 const count = goesBelow ? node->GetBranchInfo(branches, kMaxBranches, kFilledOnly) : 0;
    for (Int32 i = 0; i < count; ++i)
      if (branches[i].head && !Walk(branches[i].head, visit, parts)) return false;

    if (goesBelow && node->mFirst) {
      node = node->mFirst;
      continue;
    }
    while (node != root && !node->mNext) node = node->mUp ? node->mUp : root;
    // Ends at the root, so its siblings are not visited.
    node = node == root ? nullptr : node->mNext;
  }
  return true;
}

// --- evaluation ---

Bool NodeCore::LieBelow(BaseList2D const& node, Int32 parts) {
  return node.mExtras && (node.mExtras->partsBelow & parts);
}

Bool NodeCore::DrawsItself(BaseObject const& object) { return object.mData && !object.mInfo->defaults; }

void NodeCore::TellParts(BaseList2D const& node) {
  // Starts with what is known to lie below, so that a whole subtree makes itself known when its
  // top node is joined.
  Int32 parts = node.mExtras ? node.mExtras->partsBelow : 0;
  if (!GetCurves(node).empty()) parts |= HasCurves;
  if (node.GetKind() == NodeType::Tag && node.mData) parts |= HasExpression;
  if (node.GetKind() == NodeType::Object) {
    auto const& object = static_cast<BaseObject const&>(node);
    if (node.mData && (node.GetInfo() & PluginInfo::Object::Execution)) parts |= HasExpression;
    if (DrawsItself(object)) parts |= HasDrawing;
    // An object that comes from below a generator, or goes there, must be told so. Not all parents are objects.
    BaseList2D const* const parent = node.GetUp();
    Bool const isBelowInput =
        parent && parent->GetKind() == NodeType::Object && static_cast<BaseObject const*>(parent)->IsInput();
    Bool const isMoved = object.IsInput() != isBelowInput;
    if (object.IsGenerator() || node.GetType() == NodeType::Deformer || isMoved) parts |= HasCache;
  }
  for (BaseList2D* above = AsNode(Above(&node)); above && parts; above = AsNode(Above(above))) {
    Int32& known = MakeExtras(*above).partsBelow;
    // A node that knows these parts has passed them on before, so the climb can end early.
    if ((known & parts) == parts) return;
    known |= parts;
  }
}

// --- counters ---

void NodeCore::RaiseUpwards(GeListNode* from, Counter counter) {
  // Counts at `from` itself too, and ends at a node that is being freed.
  for (; from && !from->mDying; from = Above(from))
    if (BaseList2D* const node = from->AsNode()) Raise(*node, counter);
}

void NodeCore::RaiseData(BaseList2D& node) {
  Raise(node, Data);
  Int32 const kind = node.GetKind();
  // Leads on to the shader's owner and never back to the shader, so the two methods call each
  // other without end being at risk.
  if (kind == NodeType::Shader) RaiseShaders(node);
  if (kind != NodeType::Tag) return;
  BaseList2D* const object = AsNode(Above(&node));
  if (object) Raise(*object, Data);
}

// An edited shader is an edit of the material, object or tag that it belongs to: two steps, since one counts as none.
void NodeCore::RaiseShaders(BaseList2D& node) {
  RaiseUpwards(&node, Shaders);
  GeListNode* owner = &node;
  while (owner && owner->GetKind() == NodeType::Shader) owner = Above(owner);
  if (!owner || !owner->AsNode() || owner->mDying) return;
  // RaiseData also counts for the object of a tag: a shader edited in a tag adds 2 to Data of the
  // tag and 2 to that of its object.
  RaiseData(*owner->AsNode());
  RaiseData(*owner->AsNode());
}

// --- list heads ---

GeListHead::GeListHead() = default;
GeListHead::~GeListHead() {
  // Without a holder the nodes find no owner above them, so freeing them raises no counters there.
  mHolder = nullptr;
  FlushAll();
}

GeListHead* GeListHead::Alloc() { return new GeListHead; }

void GeListHead::Free(GeListHead*& head) {
  delete head;
  head = nullptr;
}

void GeListHead::SetParent(GeListNode* owner) {
  mHolder = owner;
  // Nodes that joined before the list had an owner could tell nobody above it what parts they
  // have.
  for (GeListNode* node = mFirst; node; node = node->mNext) NodeCore::TellParts(*node->AsNode());
}
GeListNode* GeListHead::GetFirst() const { return mFirst; }
GeListNode* GeListHead::GetLast() const { return mLast; }

void GeListHead::InsertFirst(GeListNode* node) {
  if (node) node->InsertUnder(this);
}

void GeListHead::InsertLast(GeListNode* node) {
  if (node) node->InsertAsLastChild(this);
}

// Relies on FreeNode to take the node out of the list; the loop ends only when mFirst is null.
void GeListHead::FlushAll() {
  while (mFirst) BaseList2D::FreeNode(mFirst->AsNode());
}
