#include "renderer/newir/IrLinkTranslator.h"

#include <algorithm>

#include "cinema/CustomData.h"
#include "cinema/NodeTypes.h"
#include "kestal/Environment.h"
#include "utils/NodeBranches.h"

namespace Kestal::Nubrix {

namespace {

// Tags that exist in the user's documents only.
bool isTransient(BaseList2D const& node) {
  constexpr Int32 ONLY_IN_DOCUMENT = 16;
  return node.GetKind() == NodeType::Tag && node.GetInfo() == ONLY_IN_DOCUMENT;
}

}

// --- pairs

void IrLinkTranslator::updateTrackedRecords(BaseList2D& node, BaseList2D& clone, BranchesUpdate mode) {
  // With NoBranches the map stays empty, so only the node itself is recorded.
  Branches branches;
  if (mode == BranchesUpdate::AllBranches) constructBranchesMap(branches, node, clone);
  updateTrackedRecords(node, clone, branches);
}

void IrLinkTranslator::updateTrackedRecords(BaseList2D& node, BaseList2D& clone, Branches const& branches) {
  records.update(&node, &clone);
  updateTrackedRecords(branches);
}

void IrLinkTranslator::updateTrackedRecords(Branches const& branches) {
  for (auto const& [node, clone] : branches) records.update(node, clone);
}

// Goes deeper only below members that had a record. The record of `clone` itself stays; callers
// remove it separately.
void IrLinkTranslator::removeBranchesRecords(BaseList2D& clone) {
  forEachBranchNode(clone, [&](BaseList2D& member) {
    if (records.eraseByValue(&member)) removeBranchesRecords(member);
  });
}

// The search resumes behind the last match. With branches A, B, C here and A, C there, B finds
// nothing and moves nothing, so C still meets C.
void IrLinkTranslator::constructBranchesMap(Branches& out, BaseList2D& node, BaseList2D& copy, int excludedBranch) {
  NodeBranches const branches(node), copied(copy);
  BranchEntry const* next = copied.begin();
  for (BranchEntry const& branch : branches) {
    // Both name their branches in the same order, but either may have some that the other lacks.
    auto const isSame = [&](BranchEntry const& other) { return other.id == branch.id && *other.name == *branch.name; };
    BranchEntry const* const counterpart = std::find_if(next, copied.end(), isSame);
    if (counterpart == copied.end()) continue;
    // Moves on before the exclusion is tested, so that a later branch of the same id and name
    // cannot match the excluded one.
    next = counterpart + 1;
    if (branch.id == excludedBranch) continue;

    NodeWalk member = walkBranch(branch), copiedMember = walkBranch(*counterpart);
    for (; member && copiedMember; ++member) {
      // Only the user's side advances here. With T1, a transient tag and T2 against T1 and T2, the
      // second copied tag waits and T2 meets it.
      if (isTransient(**member)) continue;
      // A node already in `out` keeps its first partner and is not entered again.
      bool const isNew = out.try_emplace(*member, *copiedMember).second;
      if (isNew) constructBranchesMap(out, **member, **copiedMember);
      ++copiedMember;
    }
  }
}

// --- exchanging nodes

void IrLinkTranslator::transferNode(BaseList2D& source, BaseList2D& target, Branches const& branches, bool replace) {
  target.TransferGoals(&source);
  // Needs the records of the former members, so it comes before anything below that overwrites or
  // erases them.
  transferNodeBranchesGoals(target, branches);
  if (replace) {
    updateTrackedRecords(branches);
    // The user's node that led to the target leads to the source from now on. Placing the source
    // in the document and disposing of the target is left to the caller.
    auto const known = records.reverse.find(&target);
    if (known != records.reverse.end()) records.update(known->second->first, &source);
    appendNodeForTranslation(source, branches);
    return;
  }

  // The target's former branches are gone after the copying: their records go with them.
  for (auto const& [node, member] : branches) records.erase(node);
  source.CopyTo(&target, COPYFLAGS::NoChildren);
  source.TransferGoals(&target);
  // CopyTo makes new members in the target, so the pairs are joined over two maps: `branches` has
  // U to S, `copies` has S to T, and the record becomes U to T.
  Branches copies;
  constructBranchesMap(copies, source, target);
  awaitTranslation(target);
  for (auto const& [node, member] : branches) {
    auto const copy = copies.find(member);
    if (copy == copies.end()) continue;
    member->TransferGoals(copy->second);
    records.update(node, copy->second);
    awaitTranslation(*copy->second);
  }
}

// Hands links to each recorded member over to its successor in `branches`. A member without one
// loses its record; one with a successor keeps it until the caller enters the new pair.
void IrLinkTranslator::transferNodeBranchesGoals(BaseList2D& node, Branches const& branches) {
  forEachBranchNode(node, [&](BaseList2D& member) {
    auto const known = records.reverse.find(&member);
    if (known != records.reverse.end()) {
      BaseList2D* const original = known->second->first;
      auto const successor = branches.find(original);
      if (successor == branches.end())
        records.erase(original);
      else
        member.TransferGoals(successor->second);
    }
    transferNodeBranchesGoals(member, branches);
  });
}

// --- links

void IrLinkTranslator::awaitTranslation(BaseList2D& node) { mPendingNodes.emplace_back().SetLink(&node); }

void IrLinkTranslator::appendNodeForTranslation(BaseList2D& node, Branches const& branches) {
  awaitTranslation(node);
  for (auto const& [original, member] : branches) awaitTranslation(*member);
}

void IrLinkTranslator::fixLinks() {
  // The queue holds links rather than pointers, so a node freed in the meantime comes back as null
  // and is skipped.
  for (BaseLink const& pending : mPendingNodes)
    if (BaseList2D* const node = pending.ForceGetLink()) fixNodeLinks(*node);
  mPendingNodes.clear();
}

void IrLinkTranslator::fixNodeLinks(BaseList2D& node) {
  BrowseContainer entries(node.GetDataInstance());
  Int32 id = 0;
  GeData* value = nullptr;
  while (entries.GetNext(&id, &value)) translateData(*value);
}

BaseList2D* IrLinkTranslator::findClone(BaseList2D* node) const {
  if (records.reverse.contains(node)) return node;
  auto const entry = records.forward.find(node);
  return entry == records.forward.end() ? nullptr : entry->second;
}

void IrLinkTranslator::translateData(GeData& value) {
  if (BaseLink* const link = value.GetBaseLink()) {
    if (link->SameTarget(BaseLink())) return;
    BaseList2D* const target = link->ForceGetLink();
    if (BaseList2D* const clone = findClone(target)) {
      if (clone == target) return;
      if (isDevelopmentEnviro())
        DebugLogger("renderer/newir/LinkTranslator", __LINE__, __func__, "IR")
            << "link from" << target << "to" << clone;
      link->SetLink(clone);
    } else if (!isStandIn(target)) {
      // Also reached when the target cannot be resolved at all. getStandIn stores the link as it
      // was before SetLink overwrites it, which lets takeStandIn recognise the node later.
      link->SetLink(&getStandIn(*link));
    }
  } else if (auto* const list = static_cast<InExcludeData*>(value.GetCustomData(InExcludeData::ID))) {
    // Each entry in turn goes from the front to the end. Those whose node is not known drop out.
    for (Int32 left = list->GetCount(); left > 0; --left) {
      // The count is taken beforehand, so each entry has one turn. With B unknown, A, B, C becomes
      // B, C, A', then C, A', and ends as A', C' in the old order.
      list->InsertObject(findClone(list->ObjectFromIndex(nullptr, 0)), list->FlagsAt(0));
      list->RemoveAt(0);
    }
  }
}

GeData IrLinkTranslator::translateData(GeData const& source) {
  GeData result(source);
  translateData(result);
  return result;
}

// --- nodes that the copy lacks

void IrLinkTranslator::closeLinks(BaseList2D& owner, BaseDocument const& copy) {
  // The data of `owner` itself is not looked at, only that of its branch members at any depth.
  forEachBranchNode(owner, [&](BaseList2D& member) {
    BrowseContainer entries(member.GetDataInstance());
    Int32 id = 0;
    GeData* value = nullptr;
    while (entries.GetNext(&id, &value)) {
      if (BaseLink* const link = value->GetBaseLink()) {
        if (!link->SameTarget(BaseLink()) && !link->GetLink(&copy)) link->SetLink(&getStandIn(*link));
      } else if (auto* const list = static_cast<InExcludeData*>(value->GetCustomData(InExcludeData::ID))) {
        for (Int32 i = list->GetCount(); i-- > 0;)
          if (!list->ObjectFromIndex(&copy, i)) list->RemoveAt(i);
      }
    }
    closeLinks(member, copy);
  });
}

// Compares link targets, not addresses. The result points into mMissingNodes, so it must not be
// kept across a change of that stack.
IrLinkTranslator::MissingNode* IrLinkTranslator::findMissing(BaseLink const& link) {
  MissingNode* const found = std::ranges::find_if(
      mMissingNodes, [&link](MissingNode const& missing) { return missing.link.SameTarget(link); });
  return found == mMissingNodes.end() ? nullptr : found;
}

bool IrLinkTranslator::isStandIn(BaseList2D const* node) const {
  return node &&
         std::ranges::any_of(mMissingNodes, [node](auto const& missing) { return missing.standIn.get() == node; });
}

BaseList2D& IrLinkTranslator::getStandIn(BaseLink const& missing) {
  if (MissingNode const* const known = findMissing(missing)) return *known->standIn;
  NodePtr<BaseList2D> standIn(BaseList2D::Alloc(NodeType::Layer));
  if (!standIn) throw OutOfMemoryException();
  mMissingNodes.push_back({missing, std::move(standIn)});
  return *mMissingNodes.back().standIn;
}

NodePtr<BaseList2D> IrLinkTranslator::takeStandIn(BaseLink const& brought) {
  MissingNode* const known = findMissing(brought);
  if (!known) return nullptr;
  NodePtr<BaseList2D> standIn = std::move(known->standIn);
  mMissingNodes.erase(int(known - mMissingNodes.begin()));
  return standIn;
}

void IrLinkTranslator::dealloc() {
  records = {};
  mPendingNodes.dealloc();
  mMissingNodes.clear();
}

}
