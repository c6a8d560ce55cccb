#pragma once

#include "dataobjects/TypeDefinitionOf.h"

namespace Kestal::DataObjects {

// Where a property's value lies in a group's data, or a list's item; the writable place belongs to the storage alone.
inline void const* getStoredValue(ValueStorage const& group, PropertyDefinition const& property) {
  return static_cast<char const*>(group.getData()) + property.dataOffset;
}
inline void* getWritableValue(ValueStorage& group, PropertyDefinition const& property) {
  return static_cast<char*>(group.getMutableData()) + property.dataOffset;
}
inline void const* getStoredValue(MutableListItemValueStorageWrapper const& item, PropertyDefinition const&) {
  return item.list.getItemData(item.index);
}
inline void* getWritableValue(MutableListItemValueStorageWrapper& item, PropertyDefinition const&) {
  return item.list.getMutableItemData(item.index);
}

// Both decide before they touch the storage: a write that changes nothing leaves shared values shared.
template<class T, class Storage> bool PropertyDefinition::setRegularValueImpl(Storage& storage, T&& value) const {
  using Value = std::remove_cvref_t<T>;
  void const* stored = getStoredValue(storage, *this);
  if (hasValidator()) {
    if (!shouldStoreValidatedValue(stored, &value)) return false;
    storeValidatedValue(getWritableValue(storage, *this), &value);
    return true;
  }
  if (*static_cast<Value const*>(stored) == value) return false;
  *static_cast<Value*>(getWritableValue(storage, *this)) = std::forward<T>(value);
  return true;
}

template<class T, class Storage>
bool PropertyDefinition::setGroupOrObjectValueImpl(Storage& storage, T const& value) const {
  void const* stored = getStoredValue(storage, *this);

  if (type->getKind() != TypeDefinition::Group) {  // a whole group object is the value
    if (type->valuesEqual(stored, &value)) return false;
    T copy(value);
    auto* target = static_cast<T*>(getWritableValue(storage, *this));
    std::destroy_at(target);
    std::construct_at(target, copy);  // shares the copy's values, which needs no memory
    return true;
  }

  GenericDataObject const& given = asGeneric(value);
  if (!given.getType() || !given.getType()->conformsTo(type)) return false;
  if (type->valuesEqual(stored, given.getData())) return false;
  BackingStore copy(type);
  copy.append(given.getData(), 1);
  void* target = getWritableValue(storage, *this);
  type->destructValue(target);
  copy.moveOut(target);
  return true;
}

}
