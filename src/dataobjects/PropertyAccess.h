#pragma once

#include <exception>
#include <new>

#include "dataobjects/StorageSnapshot.h"
#include "dataobjects/StoreValue.h"

namespace Kestal {

namespace DataObjects {

template<class T, class Storage> bool PropertyDefinition::setValue(Storage& storage, T&& value) const {
  using Value = std::remove_cvref_t<T>;
  StorageSnapshot<Storage> before(storage);
  bool isChanged = false;
  if constexpr (isGroup<Value>)
    isChanged = setGroupOrObjectValueImpl<Value>(storage, value);
  else
    isChanged = setRegularValueImpl(storage, std::forward<T>(value));
  if (isChanged) before.tellObservers(*this);
  return isChanged;
}

// A group object that shows the values at a place in a store and shares the store until it is written to.
template<class T>
T getGroupFromStore(SharedPtr<TypeDefinition> const& type, SharedPtr<BackingStore> const& store, void const* location) {
  alignas(T) unsigned char stub[sizeof(T)];
  auto const& layout = static_cast<GroupTypeDefinition const&>(*type).getLayout();
  layout.setupGroupStub(type, store, const_cast<void*>(location), stub, sizeof(T));
  struct Guard {
    T& object;
    ~Guard() { destroyInplace(object); }
  } guard{*std::launder(reinterpret_cast<T*>(stub))};
  return T(guard.object);
}
template<class T, class Storage> T PropertyDefinition::getValue(Storage const& storage) const {
  void const* stored = getStoredValue(storage, *this);
  if constexpr (isGroup<T>)
    if (type->getKind() == TypeDefinition::Group) return getGroupFromStore<T>(type, storage.getStore(), stored);
  return *static_cast<T const*>(stored);
}

// the group object that a member belongs to
inline ValueStorage& getGroupOf(PropertyLocator const& member) {
  auto* address = reinterpret_cast<char*>(const_cast<PropertyLocator*>(&member));
  return *reinterpret_cast<ValueStorage*>(address - member.definition->memberOffset);
}

namespace Detail {
// A property's value while it is edited: read at first, written back at the end. What the validator or an observer
// refuses by Exception is given up. When there is no memory for it the end throws, as any other setting does.
template<class Property, class Value> class PropertyLValueWrapper : public Noncopyable {
 public:
  explicit PropertyLValueWrapper(Property& property) : mProperty(property), mValue(property.get()) {}
  ~PropertyLValueWrapper() noexcept(false) {
    try {
      mProperty.set(std::move(mValue));
    } catch (Exception const&) {
    } catch (std::bad_alloc const&) {
      if (std::uncaught_exceptions() == mExceptionCount) throw;
    }
  }
  Value* operator->() { return &mValue; }
  Value& operator*() { return mValue; }

 private:
  int const mExceptionCount = std::uncaught_exceptions();  // that were on their way already
  Property& mProperty;
  Value mValue;
};
}

}

template<class T> Optional<T> GenericDataObject::getValue(StringView name) const {
  auto const* property = findProperty(name);
  if (!property || property->kind != DataObjects::PropertyKind::Value) return {};
  if (property->type->getTypeIndex() != TypeIndex::of<T>()) return {};
  return property->template getValue<T>(static_cast<ValueStorage const&>(*this));
}
template<class T> bool GenericDataObject::setValue(StringView name, T const& value) {
  auto const* property = findProperty(name);
  if (!property || property->kind != DataObjects::PropertyKind::Value) return false;
  if (property->type->getTypeIndex() != TypeIndex::of<T>()) return false;
  property->setValue(static_cast<ValueStorage&>(*this), value);
  return true;
}

}
