#pragma once

#include <unordered_map>

#include "cinema/BaseObject.h"
#include "foundation/Stack.h"

namespace Kestal::Nubrix {

// Where objects stand among their siblings, for a walk over many of them: each list is counted on from the object asked
// for last. The lists stay as they are meanwhile.
class SiblingPositions {
 public:
  int find(BaseObject const&);

 private:
  struct Place {
    BaseObject const* object = nullptr;
    int position = 0;
  };
  std::unordered_map<BaseObject const*, Place> mLast;  // by parent
};

// Identity of a host object that survives cloning of the document, also for objects inside generator caches: the marker
// of the outermost object and the path from it through the caches down to the node.
class C4DNodeUuid {
 public:
  C4DNodeUuid() = default;  // the empty identity
  // Callers with many objects keep the positions: without them an object costs as much as there are siblings before it.
  explicit C4DNodeUuid(BaseObject const* node, SiblingPositions* = nullptr);
  void setCacheParent(BaseObject& outermost, int type);  // rebases onto another outermost object; the path stays

  Hash getHash() const { return mHash; }
  bool isEmpty() const { return *this == C4DNodeUuid(); }
  bool operator==(C4DNodeUuid const&) const;

 private:
  Hash mHash = HashBuilder().value;
  Hash mMarkerHash = 0;
  uint64_t mPathCode = 0;  // two bits for each step
  Stack<int, HybridAllocator<int, 5>> mPath;
};

}
template<> struct std::hash<Kestal::Nubrix::C4DNodeUuid> {
  size_t operator()(Kestal::Nubrix::C4DNodeUuid const& uuid) const { return uuid.getHash(); }
};
