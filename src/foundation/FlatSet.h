#pragma once

#include "foundation/Compare.h"
#include "foundation/Stack.h"

namespace Kestal {
template<class K, class Less = HeteroOperatorLess<K>, class Allocator = HeapAllocator> class FlatSet {
 public:
  template<class Q> std::pair<K const*, bool> lowerBound(Q const& key) const {
    K const* p = std::lower_bound(begin(), end(), key, Less());
    return {p, p != end() && !Less()(key, *p)};
  }
  template<class Q> bool contains(Q const& key) const { return lowerBound(key).second; }
  bool insert(K key) {
    auto [p, found] = lowerBound(key);
    if (!found) mItems.insert(p - begin(), std::move(key));
    return !found;
  }
  template<class Q> bool erase(Q const& key) {
    auto [p, found] = lowerBound(key);
    if (found) mItems.erase(p - begin());
    return found;
  }
  K const* begin() const { return mItems.begin(); }
  K const* end() const { return mItems.end(); }
  int64_t size() const { return mItems.size(); }
  bool empty() const { return mItems.empty(); }
  void clear() { mItems.clear(); }
  bool operator==(FlatSet const& o) const { return mItems == o.mItems; }

 private:
  Stack<K, Allocator, long> mItems;
};
}
