#pragma once

#include "foundation/Compare.h"
#include "foundation/Stack.h"

namespace Kestal {

template<class K, class V> struct KeyValue {
  K key;
  V value;
  bool operator==(KeyValue const& other) const { return key == other.key && value == other.value; }
};

// A map in one array sorted by key: found by bisection, slow to change when large. Look-ups take every type that Less
// compares with the key. References end with the next insertion or erasure.
template<class K, class V, class Less = HeteroOperatorLess<K>, class Allocator = HeapAllocator> class FlatMap {
 public:
  using Entry = KeyValue<K, V>;

  // the first entry that is not before the key, and whether it has the key
  template<class Q> std::pair<Entry*, bool> lowerBound(Q const& key) {
    Entry* found = Detail::bisect(begin(), size(), [&](Entry const& entry) { return Less()(entry.key, key); });
    return {found, found != end() && !Less()(key, found->key)};
  }
  template<class Q> std::pair<Entry const*, bool> lowerBound(Q const& key) const {
    return const_cast<FlatMap*>(this)->lowerBound(key);
  }
  template<class Q> Entry* find(Q const& key) {
    auto [position, isFound] = lowerBound(key);
    return isFound ? position : end();
  }
  template<class Q> Entry const* find(Q const& key) const { return const_cast<FlatMap*>(this)->find(key); }
  template<class Q> bool contains(Q const& key) const { return lowerBound(key).second; }

  // false when the key is present: then neither the map nor the arguments change
  bool insert(Entry&& entry) { return insert(std::move(entry.key), std::move(entry.value)); }
  bool insert(K const& key, V const& value) { return insert(Entry{key, value}); }
  bool insert(K&& key, V&& value) {
    auto [position, isFound] = lowerBound(key);
    if (!isFound) mItems.insert(int(position - begin()), Entry{std::move(key), std::move(value)});
    return !isFound;
  }
  V& operator[](K const& key) { return getOrInsert(key); }
  V& operator[](K&& key) { return getOrInsert(std::move(key)); }
  template<class Q> bool erase(Q const& key) {
    auto [position, isFound] = lowerBound(key);
    if (isFound) mItems.erase(int(position - begin()));
    return isFound;
  }
  void clear() { mItems.clear(); }

  Entry* begin() { return mItems.begin(); }
  Entry* end() { return mItems.end(); }
  Entry const* begin() const { return mItems.begin(); }
  Entry const* end() const { return mItems.end(); }
  int size() const { return mItems.size(); }
  bool empty() const { return mItems.empty(); }
  bool operator==(FlatMap const& other) const { return mItems == other.mItems; }

 private:
  template<class Q> V& getOrInsert(Q&& key) {
    auto [position, isFound] = lowerBound(key);
    int index = int(position - begin());
    if (!isFound) mItems.insert(index, Entry{std::forward<Q>(key), V()});
    return mItems[index].value;
  }

  Stack<Entry, Allocator> mItems;
};

}
