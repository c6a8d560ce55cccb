/*
 * Gives typed access to the lists kept in a group's storage and carries out the writes to them.
 * Reading wraps the stored list in a ListPropertyValue, which hands out plain items by pointer and
 * builds group items on demand. A write takes a StorageSnapshot first, changes the list through
 * getWritableList, and tells the observers afterwards if it counts as a change. Single items pass
 * through storeListItem, so they meet the same comparison and validation as an ordinary property.
 */
#pragma once

#include "dataobjects/PropertyAccess.h"

namespace Kestal {

// A list of items of one type. Copies share the items until one side writes; items that are groups come by value.
template<class T> class ListPropertyValue : public DataObjects::ListValue {
  static constexpr bool isPlain = !DataObjects::isGroup<T>;

 public:
  class GroupIterator {
   public:
    GroupIterator(ListPropertyValue const& list, int64_t index) : mList(&list), mIndex(index) {}
    // Builds a group object at each call, so writing to the result does not change the list.
    T operator*() const { return mList->getGroup(mIndex); }
    GroupIterator& operator++() {
      ++mIndex;
      return *this;
    }
    // Compares positions alone, so both iterators must come from the same list.
    bool operator==(GroupIterator const& other) const { return mIndex == other.mIndex; }

   private:
    // Not owned: the list must outlive its iterators.
    ListPropertyValue const* mList;
    int64_t mIndex;
  };

  ListPropertyValue() : ListValue(DataObjects::getTypeDefinition<T>()) {}
  explicit ListPropertyValue(ListValue const& list) : ListValue(list) {}  // of items of type T
  int64_t size() const { return getListData().count; }
  bool empty() const { return size() == 0; }
  T const* begin() const requires isPlain { return static_cast<T const*>(getListData().items); }
  T const* end() const requires isPlain { return begin() + size(); }
  T const& operator[](int64_t i) const requires isPlain { return begin()[i]; }
  void appendItems(ArrayView<T const> items) requires isPlain { appendValues(items.data(), int64_t(items.size())); }
  T* getMutableItems() requires isPlain { return static_cast<T*>(getMutableListData().items); }

  GroupIterator begin() const requires(!isPlain) { return {*this, 0}; }
  GroupIterator end() const requires(!isPlain) { return {*this, size()}; }
  T operator[](int64_t i) const requires(!isPlain) { return getGroup(i); }
  T getGroup(int64_t i) const { return DataObjects::getGroupFromStore<T>(getItemType(), getStore(), getItemData(i)); }
};

namespace DataObjects {

inline ListValue const& getStoredList(ValueStorage const& group, PropertyDefinition const& property) {
  return *static_cast<ListValue const*>(getStoredValue(group, property));
}
inline ListValue& getWritableList(ValueStorage& group, PropertyDefinition const& property) {
  return *static_cast<ListValue*>(getWritableValue(group, property));
}
// Returns whether the stored item changed. The wrapper makes one list item look like a storage,
// which lets the property's own setters serve for items too.
template<class T> bool storeListItem(PropertyDefinition const& property, ListValue& list, int64_t index, T&& value) {
  using Value = std::remove_cvref_t<T>;
  MutableListItemValueStorageWrapper item{list, index};
  if constexpr (isGroup<Value>)
    return property.setGroupOrObjectValueImpl<Value>(item, value);
  else
    return property.setRegularValueImpl(item, std::forward<T>(value));
}

template<class T>
void ListPropertyDefinition::setListItemsData(ValueStorage& group, ListPropertyValue<T>&& list) const {
  if (hasValidator()) {
    // Corrections are made on a copy. If none is needed, the given list is stored as it came and
    // goes on sharing its items.
    ListPropertyValue<T> valid = list;
    bool isChanged = false;
    // The |= runs the call for every item; a short-circuiting || would leave the items after the
    // first correction unvalidated.
    for (int64_t i = 0; i < valid.size(); ++i) isChanged |= validateValueInPlace(valid.getMutableItemData(i));
    if (isChanged) list = std::move(valid);
  }
  StorageSnapshot<ValueStorage> before(group);
  // Must be compared before the assignment below, after which both lists are equal.
  bool isChanged = !getStoredList(group, *this).areValuesEqual(list);
  getWritableList(group, *this) = list;  // equal ones too: they are shared from now on
  if (isChanged) before.tellObservers(*this);
}
template<class T>
void ListPropertyDefinition::setListItemsData(ValueStorage& group, ListPropertyValue<T> const& list) const {
  setListItemsData(group, ListPropertyValue<T>(list));
}
template<class T> void ListPropertyDefinition::setListItems(ValueStorage& group, ArrayView<T const> items) const {
  StorageSnapshot<ValueStorage> before(group);
  ListValue& list = getWritableList(group, *this);
  int64_t count = int64_t(items.size());
  // A different length is a change by itself: going from {1, 2, 3} to {1, 2} tells the observers
  // although both remaining items are equal.
  bool isChanged = list.getListData().count != count;
  if (isChanged) list.resize(count);
  for (int64_t i = 0; i < count; ++i) isChanged |= storeListItem(*this, list, i, items[i]);
  if (isChanged) before.tellObservers(*this);
}
template<class T> void ListPropertyDefinition::appendListItem(ValueStorage& group, T&& item) const {
  StorageSnapshot<ValueStorage> before(group);
  ListValue& list = getWritableList(group, *this);
  int64_t count = list.getListData().count;
  // With 3 items the list grows to 4 and the new one goes to index 3. The list has grown whatever
  // the item is, so the result of storeListItem is not needed.
  list.resize(count + 1);
  storeListItem(*this, list, count, std::forward<T>(item));
  before.tellObservers(*this);
}
template<class T> void ListPropertyDefinition::setListItem(ValueStorage& group, int64_t index, T&& item) const {
  // Valid indices run from 0 to count - 1. The test comes before the snapshot and before the list
  // is made writable.
  if (index < 0 || index >= getStoredList(group, *this).getListData().count) KESTAL_STOP();
  StorageSnapshot<ValueStorage> before(group);
  if (storeListItem(*this, getWritableList(group, *this), index, std::forward<T>(item))) before.tellObservers(*this);
}

}

}
