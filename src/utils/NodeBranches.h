#pragma once

#include <algorithm>

#include "cinema/BaseList2D.h"
#include "cinema/NodeTypes.h"
#include "utils/DocumentUtils.h"
#include "utils/NodeUtils.h"

// What belongs to a host node beside what lies below it, list by list: tags, shaders, materials of a document …
namespace Kestal::Nubrix {

using NodeWalk = Detail::C4DNodeIterator<BaseList2D>;

// All nodes of a list, parents first. Empty for lists that hold no links.
inline NodeWalk walkBranch(BranchEntry const& branch) {
  GeListNode* const first = branch.head && isBranchTranslated(branch.id) ? branch.head->GetFirst() : nullptr;
  bool const isWalked = first && first->IsInstanceOf(NodeType::ListNode);
  return NodeWalk(isWalked ? static_cast<BaseList2D*>(first) : nullptr);
}

class NodeBranches {
 public:
  explicit NodeBranches(BaseList2D const& node) : mCount(std::min(node.GetBranchInfo(mEntries, MOST, 0), MOST)) {}
  BranchEntry const* begin() const { return mEntries; }
  BranchEntry const* end() const { return mEntries + mCount; }

 private:
  static constexpr Int32 MOST = 32;
  BranchEntry mEntries[MOST];
  Int32 mCount;
};

template<class Visit> void forEachBranchNode(BaseList2D const& node, Visit visit) {
  for (BranchEntry const& branch : NodeBranches(node))
    for (NodeWalk member = walkBranch(branch); member; ++member) visit(**member);
}

}
