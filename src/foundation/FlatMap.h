#pragma once

#include "foundation/Compare.h"
#include "foundation/Stack.h"

namespace Kestal {
template<class K, class V> struct KeyValue {
  K key;
  V value;
  bool operator==(KeyValue const& o) const { return key == o.key && value == o.value; }
};
template<class K, class V, class Less = HeteroOperatorLess<K>, class Allocator = HeapAllocator> class FlatMap {
 public:
  using Entry = KeyValue<K, V>;
  template<class Q> std::pair<Entry*, bool> lowerBound(Q const& key) {
    Entry* p = std::lower_bound(begin(), end(), key, [](Entry const& e, Q const& k) { return Less()(e.key, k); });
    return {p, p != end() && !Less()(key, p->key)};
  }
  template<class Q> Entry* find(Q const& key) {
    auto [p, found] = lowerBound(key);
    return found ? p : end();
  }
  template<class Q> Entry const* find(Q const& key) const { return const_cast<FlatMap*>(this)->find(key); }
  template<class Q> bool contains(Q const& key) const { return find(key) != end(); }
  bool insert(K&& key, V&& value) {
    auto [p, found] = lowerBound(key);
    if (!found) mItems.insert(int(p - begin()), Entry{std::move(key), std::move(value)});
    return !found;
  }
  V& operator[](K const& key) {
    auto [p, found] = lowerBound(key);
    int i = int(p - begin());
    if (!found) mItems.insert(i, Entry{key, V()});
    return mItems[i].value;
  }
  template<class Q> bool erase(Q const& key) {
    auto [p, found] = lowerBound(key);
    if (found) mItems.erase(int(p - begin()));
    return found;
  }
  Entry* begin() { return mItems.begin(); }
  Entry* end() { return mItems.end(); }
  Entry const* begin() const { return mItems.begin(); }
  Entry const* end() const { return mItems.end(); }
  int size() const { return mItems.size(); }
  bool empty() const { return mItems.empty(); }
  void clear() { mItems.clear(); }
  bool operator==(FlatMap const& o) const { return mItems == o.mItems; }

 private:
  Stack<Entry, Allocator> mItems;
};
}
