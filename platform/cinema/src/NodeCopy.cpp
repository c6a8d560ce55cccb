// Copies of nodes. What a copy shares with its source and what is its own: see COPYFLAGS and GeMarker.
#include <algorithm>
#include <span>

#include "cinema/Memory.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/NodeExtras.h"

namespace {

constexpr Int32 kNewIdentity = 16 | 128;  // bits of COPYFLAGS
constexpr Int32 kTransientTag = 16;       // info word of tags that are never copied
constexpr Int32 kMaxBranches = 32;

// One call of GetClone or CopyTo. Calls that node data make meanwhile belong to it and follow its rule for markers.
class CopyRun {
 public:
  // Only the outermost run on a thread decides about markers; runs nested in it leave the flags
  // alone. Without a table from the caller the run uses its own and translates it at its end,
  // while a caller's table is left for the caller to translate.
  CopyRun(C4DAtom const& source, COPYFLAGS flags, AliasTrans* translation)
      : mOutermost(!sRunning),
        mIsDocument(source.GetType() == NodeType::Document && !Has(flags, COPYFLAGS::NoChildren)),
        mTranslation(translation ? translation : &mOwn) {
    if (!mOutermost) return;
    sRunning = true;
    // A document as source keeps markers with any flags. Other nodes keep them only with
    // NoChildren and neither bit of kNewIdentity: NoChildren alone keeps them, NoChildren with 16
    // does not.
    sKeepsMarkers =
        source.GetType() == NodeType::Document || (Has(flags, COPYFLAGS::NoChildren) && !(Int32(flags) & kNewIdentity));
  }
  // Links are translated only here, when all nodes are made, since a link may point to a node that
  // is copied after it. An exception also passes through here before the callers' handlers answer,
  // so sRunning never stays set.
  ~CopyRun() {
    if (mTranslation == &mOwn) mIsDocument ? NodeCore::TranslateInside(mOwn) : mOwn.Translate(true);
    if (mOutermost) sRunning = false;
  }
  // mTranslation may point to mOwn of the same object; a copied run would use the table of another
  // one.
  CopyRun(CopyRun const&) = delete;
  AliasTrans& GetTranslation() { return *mTranslation; }
  static Bool KeepsMarkers() { return sKeepsMarkers; }

 private:
  static thread_local Bool sRunning, sKeepsMarkers;
  Bool mOutermost, mIsDocument;
  AliasTrans mOwn;
  AliasTrans* mTranslation;
};
thread_local Bool CopyRun::sRunning = false;
thread_local Bool CopyRun::sKeepsMarkers = false;

// Nodes in branches are copied whole, also when the copy of their owner leaves out its children.
COPYFLAGS ForBranches(COPYFLAGS flags) { return flags & ~COPYFLAGS::NoChildren; }

}  // namespace

C4DAtom* C4DAtom::GetClone(COPYFLAGS flags, AliasTrans* translation) const try {
  CopyRun run(*this, flags, translation);
  if (!AsNode()) {
    AutoAlloc<GeListHead> head;
    auto const& source = static_cast<GeListHead const&>(*this);
    // The flag NoChildren is dropped, so a list is copied with everything below its nodes. Only
    // success releases the head to the caller.
    return NodeCore::CopyChildren(source, *head, ForBranches(flags), run.GetTranslation()) ? head.Release() : nullptr;
  }

  NodeCore::Owned copy(NodeCore::CopyNode(*AsNode(), flags, run.GetTranslation()));
  if (!copy || Has(flags, COPYFLAGS::NoChildren)) return copy.release();
  return NodeCore::CopyChildren(*AsNode(), *copy, flags, run.GetTranslation()) ? copy.release() : nullptr;
} catch (std::bad_alloc const&) { return nullptr; }

Bool C4DAtom::CopyTo(C4DAtom* dest, COPYFLAGS flags, AliasTrans* translation) const try {
  // The two negations compare whether both are nodes or both are list heads; the casts below rely
  // on it.
  if (!dest || dest->GetType() != GetType() || !dest->AsNode() != !AsNode()) return false;
  // Going on would free the children of the node before they are read, since CopyChildren empties
  // its target first.
  if (dest == this) return true;
  CopyRun run(*this, flags, translation);
  AliasTrans& links = run.GetTranslation();
  auto const& source = static_cast<GeListNode const&>(*this);
  auto& target = static_cast<GeListNode&>(*dest);
  if (!AsNode()) return NodeCore::CopyChildren(source, target, ForBranches(flags), links);
  if (!NodeCore::CopyState(*AsNode(), *dest->AsNode(), flags, links)) return false;
  return Has(flags, COPYFLAGS::NoChildren) || NodeCore::CopyChildren(source, target, flags, links);
} catch (std::bad_alloc const&) { return false; }

BaseList2D* NodeCore::CopyNode(BaseList2D const& source, COPYFLAGS flags, AliasTrans& links, Bool branches) {
  if (IsMemoryShort()) return nullptr;
  Owned copy(source.mInfo ? Make(*source.mInfo) : new BaseList2D);
  if (!copy) return nullptr;
  // The document itself gets no marker from its source, even in a run that keeps those of the
  // nodes in it.
  if (CopyRun::KeepsMarkers() && source.GetType() != NodeType::Document) copy->mMarker = source.mMarker;
  return CopyState(source, *copy, flags, links, branches) ? copy.release() : nullptr;
}

// Serves new copies and living targets alike, so whatever the target held must be reset or
// replaced. A failure may leave the target half written; CopyNode then frees it, CopyTo leaves it
// as it is.
Bool NodeCore::CopyState(BaseList2D const& source, BaseList2D& dest, COPYFLAGS flags, AliasTrans& links,
                         Bool branches) {
  // what every node has
  RecordCopy(source, dest, links);
  source.mContainer.CopyTo(&dest.mContainer, flags, &links);
  dest.mName = source.mName;
  dest.mBits = source.mBits.load();
  // Layer, watchers and curves fall back to empty, or the target would keep those that the source
  // lacks. The parts below stay, because the target's children are not touched here.
  if (dest.mExtras) *dest.mExtras = {.partsBelow = dest.mExtras->partsBelow, .source = dest.mExtras->source};
  if (source.mExtras) {
    BaseList2D::Extras& extras = MakeExtras(dest);
    extras.layer = source.mExtras->layer;
    for (Watcher const& watcher : source.mExtras->watchers) {
      Watcher& copy = extras.watchers.emplace_back();
      watcher.receiver.CopyTo(&copy.receiver, flags, &links);
      copy.event = watcher.event;
      copy.flags = watcher.flags;
      copy.settings = watcher.settings;
    }
    if (!Has(flags, COPYFLAGS::NoAnimation)) extras.curves = source.mExtras->curves;
    // Curves count as a part, so the nodes above a living target must learn of them.
    TellParts(dest);
  }
  source.CopyClassState(dest, flags, &links);
  // undo copies into living nodes: whoever renders them must notice
  dest.SetDirty(dest.GetKind() == NodeType::Object ? Dirty::Data | Dirty::Matrix : Dirty::Data);

  // the host's branches
  BranchEntry from[kMaxBranches], to[kMaxBranches];
  // Flags of 0 list empty branches too. Source and target then give their lists in the same order,
  // and the loop can pair them by index.
  Int32 count = branches ? HostBranches(&source, from, kMaxBranches, 0) : 0;
  if (branches && HostBranches(&dest, to, kMaxBranches, 0) != count) return false;
  for (Int32 i = 0; i < count; ++i)
    if (from[i].head && to[i].head && !CopyChildren(*from[i].head, *to[i].head, ForBranches(flags), links))
      return false;

  // the node data, and branches that it has filled but not copied; what a living node holds there is replaced
  if (!source.mData || !dest.mData) return true;
  if (branches) {
    BranchEntry all[kMaxBranches];
    // The host's lists in `to` have just been filled and are spared; only lists that the node data
    // adds are emptied, before its CopyTo may fill them.
    for (BranchEntry const& each : std::span(all, std::size_t(dest.GetBranchInfo(all, kMaxBranches, 2))))
      if (std::ranges::find(to, to + count, each.head, &BranchEntry::head) == to + count) each.head->FlushAll();
  }
  auto* const sourceNode = const_cast<BaseList2D*>(&source);
  if (!source.mData->CopyTo(dest.mData, sourceNode, &dest, flags, &links)) return false;
  if (!branches) return true;
  count = source.GetBranchInfo(from, kMaxBranches, 2);
  Int32 const targets = dest.GetBranchInfo(to, kMaxBranches, 0);
  for (Int32 i = 0; i < count; ++i) {
    BranchEntry* const match = std::find_if(to, to + targets, [&](BranchEntry const& entry) {
      // A target must still be empty, which leaves out the host's lists and those that the node
      // data copied itself. It must also be another list than the source's, or emptying it would
      // destroy what is to be copied.
      return entry.id == from[i].id && entry.head && entry.head != from[i].head && !entry.head->mFirst;
    });
    if (match == to + targets) continue;
    if (!CopyChildren(*from[i].head, *match->head, ForBranches(flags), links)) return false;
  }
  return true;
}

Bool NodeCore::IsTransient(GeListNode const& node) {
  // The info word must equal 16 as a whole; a tag with further bits set is copied.
  return node.GetKind() == NodeType::Tag && node.GetInfo() == kTransientTag;
}

// Step by step, not by recursion: trees may be deep.
Bool NodeCore::CopyChildren(GeListNode const& source, GeListNode& dest, COPYFLAGS flags, AliasTrans& links) {
  while (dest.mFirst) BaseList2D::FreeNode(dest.mFirst->AsNode());

  // Nodes at the top of a list refer to its head as holder, while children refer to their parent
  // through mUp.
  Bool const list = IsHead(&source);
  GeListNode* parent = &dest;
  for (GeListNode const* from = source.mFirst; from;) {
    if (!IsTransient(*from)) {
      BaseList2D* const copy = CopyNode(*from->AsNode(), flags, links);
      if (!copy) return false;
      Bool const top = parent == &dest && list;
      Join(*copy, top ? nullptr : parent, top ? parent : nullptr, parent->mLast);
      // Lies inside the condition on purpose: what hangs below a transient tag is left out with
      // it.
      if (from->mFirst) {
        parent = copy;
        from = from->mFirst;
        continue;
      }
    }
    // Source and copy climb together. For A with children B and C, followed by D: after C, `from`
    // returns to A and `parent` to `dest`, then D follows. Top nodes of a list have no mUp, hence
    // the fallback to `dest`.
    while (!from->mNext && parent != &dest) {
      from = from->mUp;
      parent = parent->mUp ? parent->mUp : &dest;
    }
    from = from->mNext;
  }
  // Join tells nobody, so the counters are raised once for the whole list, by the kind of its
  // first node.
  if (dest.mFirst) PlaceChanged(*dest.mFirst);
  return true;
}
