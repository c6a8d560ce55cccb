#pragma once

#include "cinema/BaseObject.h"
#include "foundation/Stack.h"

namespace Kestal::Nubrix {

// Identity of a host object that survives cloning of the document, also for objects inside generator caches: the marker
// of the outermost object and the path from it through the caches down to the node.
class C4DNodeUuid {
 public:
  C4DNodeUuid() = default;  // the empty identity
  // `position` among the siblings, for callers that know it: counting costs as much as there are siblings before.
  explicit C4DNodeUuid(BaseObject const* node, int position = -1);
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
