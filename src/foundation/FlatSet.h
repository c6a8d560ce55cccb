#pragma once

#include "foundation/Compare.h"
#include "foundation/Stack.h"

namespace Kestal {

// A set in one sorted array, the counterpart of FlatMap.
template<class K, class Less = HeteroOperatorLess<K>, class Allocator = HeapAllocator> class FlatSet {
 public:
  // the first key that is not before the given one, and whether the two are equivalent
  template<class Q> std::pair<K const*, bool> lowerBound(Q const& key) const {
    K const* found = Detail::bisect(begin(), size(), [&](K const& item) { return Less()(item, key); });
    return {found, found != end() && !Less()(key, *found)};
  }
  template<class Q> bool contains(Q const& key) const { return lowerBound(key).second; }

  // false when an equivalent key is present: then neither the set nor the argument changes
  bool insert(K const& key) { return insertKey(key); }
  bool insert(K&& key) { return insertKey(std::move(key)); }
  template<class Q> bool erase(Q const& key) {
    auto [position, isFound] = lowerBound(key);
    if (isFound) mItems.erase(position - begin());
    return isFound;
  }
  void clear() { mItems.clear(); }

  K const* begin() const { return mItems.begin(); }
  K const* end() const { return mItems.end(); }
  int64_t size() const { return mItems.size(); }
  bool empty() const { return mItems.empty(); }
  bool operator==(FlatSet const& other) const { return mItems == other.mItems; }

 private:
  template<class Q> bool insertKey(Q&& key) {
    auto [position, isFound] = lowerBound(key);
    if (!isFound) mItems.insert(position - begin(), std::forward<Q>(key));
    return !isFound;
  }

  Stack<K, Allocator, long> mItems;
};

}
