/*
 * Lets links find a node through a shared, counted LinkGoal instead of its address. HoldGoal
 * returns a goal with one use added, which the caller must pass to SetGoal or give back with
 * Release. While nodes are copied, links enter themselves in an AliasTrans and RecordCopy adds
 * pairs of source and copy; Translate then re-points the links and empties the translation. For
 * undo, GetIdentity keeps marker and goal beyond the node's life, and SetIdentity gives both to
 * the node that takes its place.
 */
#include "cinema/BaseLink.h"

#include <mutex>
#include <new>
#include <random>

#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/src/NodeCore.h"

// Links hold the goal, never the node. So a deleted node empties all its links at once, undo fills them again by giving
// the goal another node, and sending them elsewhere takes one step, however many there are.
struct LinkGoal {
  // The first use belongs to whoever makes the goal: a node, or a link whose goal has no node yet.
  std::atomic<Int32> uses{1};
  std::atomic<BaseList2D*> node{nullptr};
  std::atomic<LinkGoal*> moved{nullptr};  // held; the links go on to this one
  // Held; only where links lead out of a copied document. They tell which node is meant, but never lead to it: it is
  // edited and freed on another thread.
  LinkGoal* outside = nullptr;
};

namespace {

void Hold(LinkGoal* goal) {
  if (goal) goal->uses.fetch_add(1, std::memory_order_relaxed);
}

void Release(LinkGoal* goal) {
  // A goal holds the one it leads to, so the last use of one ends a use of the next. If A leads to
  // B and both have one use left, releasing A frees both, in a loop rather than by recursion.
  while (goal && goal->uses.fetch_sub(1, std::memory_order_acq_rel) == 1) {
    // Read before the delete, since the goal is gone afterwards.
    LinkGoal* const next = goal->outside ? goal->outside : goal->moved.load();
    delete goal;
    goal = next;
  }
}

// What the goal stands for; held by it.
LinkGoal const* MeantBy(LinkGoal const* goal) {
  // A goal with `outside` set has no node of its own, yet it compares as the goal it was made
  // from.
  if (goal && goal->outside) goal = goal->outside;
  while (goal && goal->moved) goal = goal->moved;
  return goal;
}

// Guards the goal of a link between reading it and holding it; many links share one lock.
std::mutex& LockOf(BaseLink const* link) {
  static std::array<std::mutex, 64> locks;
  // The shift drops low address bits that tend to be equal in aligned objects. Two links may get
  // the same mutex, so a thread must not hold the locks of two links at once.
  return locks[(reinterpret_cast<std::uintptr_t>(link) >> 4) % locks.size()];
}

std::mutex gTranslationLock;  // links leaving translations, and translations ending

}  // namespace

// --- links ---

BaseLink* BaseLink::Alloc() { return new BaseLink; }

void BaseLink::Free(BaseLink*& link) {
  delete link;
  link = nullptr;
}

// The use that HoldGoal adds passes to the new link. The copy is not entered in the other link's
// translation.
BaseLink::BaseLink(BaseLink const& other) { SetGoal(other.HoldGoal()); }

BaseLink& BaseLink::operator=(BaseLink const& other) {
  if (this != &other) SetGoal(other.HoldGoal());
  return *this;
}

BaseLink::~BaseLink() {
  // The translation has the bare address of this link, so the entry must go before the memory
  // does.
  LeaveTranslation();
  Release(mGoal);
}

LinkGoal* BaseLink::HoldGoal() const {
  if (!mGoal.load(std::memory_order_relaxed)) return nullptr;
  // Without the lock, another thread's SetGoal could free the goal after it was read here and
  // before it was counted.
  std::lock_guard const guard(LockOf(this));
  LinkGoal* const first = mGoal;
  LinkGoal* last = first;
  while (last && last->moved) last = last->moved;
  Hold(last);
  if (last != first) {  // take the short way from now on
    // A second use: one is for the caller, this one for mGoal. With A moved to B and B to C, the
    // link now holds C, and its use of A ends.
    Hold(last);
    mGoal = last;
    Release(first);
  }
  return last;
}

void BaseLink::SetGoal(LinkGoal* held) {
  {
    std::lock_guard const guard(LockOf(this));
    held = mGoal.exchange(held);
  }
  // Outside the lock, because freeing a chain of goals needs none. A reader that found the former
  // goal has already counted its own use.
  Release(held);
}

void BaseLink::SetLink(C4DAtom* target) {
  // Otherwise a later Translate could re-point or empty the link after it got its new target.
  LeaveTranslation();
  BaseList2D* const node = NodeCore::AsNode(target);
  SetGoal(node ? NodeCore::HoldGoal(*node) : nullptr);
}

BaseList2D* BaseLink::ForceGetLink() const {
  LinkGoal* const goal = HoldGoal();
  BaseList2D* const node = goal ? goal->node.load(std::memory_order_acquire) : nullptr;
  // From here on nothing is held: the use protected the goal, and the returned node can still be
  // deleted by its owner.
  Release(goal);
  return node;
}

BaseList2D* BaseLink::GetLink(BaseDocument const* doc, Int32 instanceOf) const {
  BaseList2D* const node = ForceGetLink();
  if (!node || (doc && node->GetDocument() != doc) || (instanceOf && !node->IsInstanceOf(instanceOf))) return nullptr;
  return node;
}

Bool BaseLink::CopyTo(BaseLink* dest, COPYFLAGS, AliasTrans* translation) const {
  if (!dest) return false;
  if (dest == this) return true;
  // A link has only one mSlot, so it must leave its former translation before it enters another.
  dest->LeaveTranslation();
  dest->SetGoal(HoldGoal());
  // An empty link has nothing to translate and is not entered.
  if (!translation || !dest->mGoal) return true;

  std::lock_guard const guard(gTranslationLock);
  translation->mLinks.push_back(dest);
  dest->mSlot = Int32(translation->mLinks.size()) - 1;
  dest->mTranslation = translation;
  return true;
}

Bool BaseLink::SameTarget(BaseLink const& other) const {
  // Both goals stay held while MeantBy walks their chains. Two empty links count as equal, since
  // both give null.
  LinkGoal *const mine = HoldGoal(), *const theirs = other.HoldGoal();
  Bool const same = MeantBy(mine) == MeantBy(theirs);
  Release(mine);
  Release(theirs);
  return same;
}

void BaseLink::LeaveTranslation() {
  if (!mTranslation) return;
  // The test above is only a short cut. Flush may clear mTranslation in between, so the exchange
  // under the lock decides.
  std::lock_guard const guard(gTranslationLock);
  // The entry is emptied, not erased, since the other links' mSlot values are indexes into the
  // same vector.
  if (AliasTrans* const translation = mTranslation.exchange(nullptr)) translation->mLinks[mSlot] = nullptr;
}

// --- link arrays ---

Bool BaseLinkArray::FromAtomArray(AtomArray const& atoms) {
  mLinks = std::vector<BaseLink>(atoms.GetCount());
  for (Int32 i = 0; i < atoms.GetCount(); ++i) mLinks[i].SetLink(atoms.At(i));
  return true;
}

Int32 BaseLinkArray::GetCount() const { return Int32(mLinks.size()); }

BaseList2D* BaseLinkArray::At(Int32 index, BaseDocument const* doc) const {
  return index >= 0 && index < GetCount() ? mLinks[index].GetLink(doc) : nullptr;
}

Bool BaseLinkArray::SameTargets(AtomArray const& atoms, BaseDocument const* doc) const {
  if (atoms.GetCount() != GetCount()) return false;
  for (Int32 i = 0; i < GetCount(); ++i)
    if (At(i, doc) != atoms.At(i)) return false;
  return true;
}

// --- translations ---

AliasTrans* AliasTrans::Alloc() { return new AliasTrans; }

void AliasTrans::Free(AliasTrans*& translation) {
  delete translation;
  translation = nullptr;
}

AliasTrans::~AliasTrans() { Flush(); }

void AliasTrans::Flush() {
  {
    // Keeps a link from dying on another thread between its entry being read and its mTranslation
    // being cleared.
    std::lock_guard const guard(gTranslationLock);
    for (BaseLink* const link : mLinks)
      if (link) link->mTranslation = nullptr;
    mLinks.clear();
  }
  for (auto const& [source, copy] : mCopies) {
    Release(source);
    Release(copy);
  }
  mCopies.clear();
}

Bool AliasTrans::Init(BaseDocument const* source) { return source != nullptr; }

void AliasTrans::Translate(Bool keepOthers) {
  for (BaseLink* const link : mLinks) {
    if (!link) continue;
    LinkGoal* const source = link->HoldGoal();
    auto const copy = mCopies.find(source);
    if (copy != mCopies.end()) {
      // The map keeps its own use until Flush, so the link needs one more.
      Hold(copy->second);
      link->SetGoal(copy->second);
    } else if (!keepOthers) {
      link->SetGoal(nullptr);
    }
    Release(source);
  }
  Flush();
}

// Links whose target was not copied get a goal without a node that only remembers the source.
// Those with a copy are left for Translate, which keeps the others as they are.
void NodeCore::TranslateInside(AliasTrans& translation) {
  for (BaseLink* const link : translation.mLinks) {
    LinkGoal* const source = link ? link->HoldGoal() : nullptr;
    if (!source || source->outside || translation.mCopies.contains(source)) {
      Release(source);
      continue;
    }
    // The closed goal takes over the use of `source`. Without memory that use is given back and
    // the link becomes empty.
    auto* const closed = new (std::nothrow) LinkGoal;
    if (closed)
      closed->outside = source;
    else
      Release(source);
    link->SetGoal(closed);
  }
  translation.Translate(true);
}

// --- identity ---

GeMarker* GeMarker::Alloc() { return new GeMarker(NodeCore::NewMarker()); }

void GeMarker::Free(GeMarker*& marker) {
  delete marker;
  marker = nullptr;
}

void GeMarker::Set(GeMarker const& other) { mValue = other.mValue; }
Bool GeMarker::operator==(GeMarker const& other) const { return mValue == other.mValue; }

void GeMarker::GetBytes(void const*& data, Int32& size) const {
  data = mValue.data();
  size = sizeof mValue;
}

GeMarker NodeCore::NewMarker() {
  static UInt64 const process = [] {
    std::random_device random;
    return UInt64(random()) << 32 | random();
  }();
  static std::atomic<UInt64> count{0};
  GeMarker marker;
  // The first half is drawn once per run, the second counts from 1, so a new marker differs from
  // the default one, which is all zero and stands for "none".
  marker.mValue = {process, ++count};
  return marker;
}

LinkGoal* NodeCore::HoldGoal(BaseList2D const& node) {
  LinkGoal* goal = node.mGoal.load(std::memory_order_acquire);
  if (!goal) {
    auto* const fresh = new LinkGoal;  // the first use is the node's
    fresh->node = const_cast<BaseList2D*>(&node);
    // Two threads may make the first goal at once. The loser deletes its own and finds the
    // winner's in `goal`.
    if (node.mGoal.compare_exchange_strong(goal, fresh))
      goal = fresh;
    else
      delete fresh;
  }
  Hold(goal);
  return goal;
}

void NodeCore::FreeGoal(BaseList2D& node) {
  // The exchange makes a second call harmless: FreeNode calls this, and the node's destructor does
  // so again.
  LinkGoal* const goal = node.mGoal.exchange(nullptr);
  if (goal) goal->node = nullptr;
  Release(goal);
}

void NodeCore::RecordCopy(BaseList2D const& source, BaseList2D const& copy, AliasTrans& translation) {
  if (!source.mGoal) return;  // no link knows the source
  LinkGoal* const key = HoldGoal(source);
  auto const [entry, isNew] = translation.mCopies.try_emplace(key, nullptr);
  // The map takes the use of the key only with a new entry. If a source is copied twice, the later
  // copy replaces the earlier one.
  if (!isNew) Release(key);
  Release(std::exchange(entry->second, HoldGoal(copy)));
}

void BaseList2D::TransferGoals(BaseList2D* to) {
  if (!to || to == this || !mGoal) return;
  LinkGoal* const target = NodeCore::HoldGoal(*to);
  LinkGoal* const goal = mGoal.exchange(nullptr);
  // The use gained from HoldGoal now belongs to `moved`. If no link holds the old goal, the
  // Release below frees it and gives that use back.
  goal->moved = target;
  goal->node = nullptr;
  Release(goal);
}

NodeCore::Identity NodeCore::GetIdentity(BaseList2D const& node) {
  Identity identity;
  identity.mMarker = node.mMarker;
  identity.mLink.SetGoal(HoldGoal(node));
  return identity;
}

void NodeCore::SetIdentity(BaseList2D& node, Identity const& identity) {
  node.mMarker = identity.mMarker;
  LinkGoal* const goal = identity.mLink.HoldGoal();
  BaseList2D* nobody = nullptr;
  // The exchange succeeds only while the goal has no node. Otherwise the node gets the marker
  // alone and keeps its own goal.
  if (!goal || !goal->node.compare_exchange_strong(nobody, &node)) {  // its links went to another node, or it lives
    Release(goal);
    return;
  }
  LinkGoal* const former = node.mGoal.exchange(goal);
  if (!former) return;
  // The node took over the first use, so `former->moved` needs another.
  Hold(goal);
  former->moved = goal;  // links to the copy itself
  former->node = nullptr;
  Release(former);
}

NodeCore::Identity NodeCore::AwaitNode(GeMarker const& marker) {
  Identity identity;
  identity.mMarker = marker;
  // Links can be set to this goal before its node exists; SetIdentity fills it in later.
  identity.mLink.SetGoal(new LinkGoal);
  return identity;
}

void NodeCore::SetMarker(BaseList2D& node, GeMarker const& marker) { node.mMarker = marker; }
