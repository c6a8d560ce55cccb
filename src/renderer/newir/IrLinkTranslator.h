#pragma once

#include <unordered_map>
#include <utility>

#include "cinema/BaseLink.h"
#include "cinema/BaseList2D.h"
#include "foundation/Stack.h"
#include "utils/NodePtr.h"

namespace Kestal::Nubrix {

// Pairs that are found from both sides.
template<class K, class V> class BidirectionalMap {
 public:
  std::unordered_map<K, V> forward;
  std::unordered_map<V, std::pair<K const, V>*> reverse;  // into `forward`; of keys with one value, the last

  // The entry, and whether the key is new.
  std::pair<std::pair<K const, V>&, bool> update(K const& key, V const& value) {
    auto const [place, inserted] = forward.try_emplace(key, value);
    std::pair<K const, V>& entry = *place;
    if (!inserted && entry.second != value) {
      forget(entry);
      entry.second = value;
    }
    reverse[value] = &entry;
    return {entry, inserted};
  }
  bool erase(K const& key) {
    auto const entry = forward.find(key);
    if (entry == forward.end()) return false;
    forget(*entry);
    forward.erase(entry);
    return true;
  }
  bool eraseByValue(V const& value) {
    auto const entry = reverse.find(value);
    return entry != reverse.end() && erase(entry->second->first);
  }

 private:
  void forget(std::pair<K const, V>& entry) {
    auto const known = reverse.find(entry.second);
    if (known != reverse.end() && known->second == &entry) reverse.erase(known);
  }
};

// Nodes of the user's document and their counterparts in a copy of it that is rendered. Keeps the links inside the copy
// in the copy while nodes are brought over or exchanged. Owns none of these nodes; for one thread at a time.
class IrLinkTranslator {
 public:
  enum class BranchesUpdate : int { NoBranches = 0, AllBranches = 1 };
  // Nodes in the branches of one node (tags, shaders and so on) and the corresponding ones of its copy.
  using Branches = std::unordered_map<BaseList2D*, BaseList2D*>;
  static constexpr int NO_BRANCH = -1;

  void updateTrackedRecords(BaseList2D& node, BaseList2D& clone, BranchesUpdate);
  void updateTrackedRecords(BaseList2D& node, BaseList2D& clone, Branches const&);
  void updateTrackedRecords(Branches const&);
  void removeRecordWithOriginal(BaseList2D* node) { records.erase(node); }
  void removeRecordWithCloned(BaseList2D* clone) { records.eraseByValue(clone); }
  void removeBranchesRecords(BaseList2D& clone);
  static void constructBranchesMap(Branches& out, BaseList2D& node, BaseList2D& copy, int excludedBranch = NO_BRANCH);

  // The source, whose branches came from those of a user's node, becomes what the target was in the copy. Links follow.
  // With `replace` it takes the target's place; else it only hands its data over, and both stay.
  void transferNode(BaseList2D& source, BaseList2D& target, Branches const&, bool replace);
  void transferNodeBranchesGoals(BaseList2D& node, Branches const&);

  // Nodes brought over hold links into the user's document until the next call of fixLinks.
  void appendNodeForTranslation(BaseList2D& node, Branches const&);
  void fixLinks();
  void fixNodeLinks(BaseList2D&);
  void translateData(GeData&);  // in place
  GeData translateData(GeData const&);

  // The user may free a node at any moment, and undo may bring a deleted one back: nobody may follow a link out of the
  // copy. So links to what the copy lacks lead to a stand-in, which is of no use to anybody, until whoever brings the
  // node over takes the stand-in and its links.
  void closeLinks(BaseList2D& owner, BaseDocument const& copy);  // of all that belongs to it; main thread, a new copy
  BaseList2D& getStandIn(BaseLink const& missing);
  NodePtr<BaseList2D> takeStandIn(BaseLink const& brought);  // null: no link in the copy led to it

  void dealloc();

  BidirectionalMap<BaseList2D*, BaseList2D*> records;

 private:
  BaseList2D* findClone(BaseList2D* node) const;  // itself when it is one; null: not known
  void awaitTranslation(BaseList2D&);

  struct MissingNode {
    BaseLink link;  // only compared
    NodePtr<BaseList2D> standIn;
  };
  MissingNode* findMissing(BaseLink const&);
  bool isStandIn(BaseList2D const*) const;

  Stack<BaseLink> mPendingNodes;  // some may be freed before their turn
  Stack<MissingNode> mMissingNodes;
};

}
