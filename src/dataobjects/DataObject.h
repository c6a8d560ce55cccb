#pragma once

#include "dataobjects/PropertyOptions.h"
#include "dataobjects/TypeDefinitionOf.h"

namespace Kestal {
class DataObjectBase : protected GenericDataObject, protected DataObjects::PropertyOptions {
  friend GenericDataObject& asGeneric(DataObjectBase&);
  friend GenericDataObject const& asGeneric(DataObjectBase const&);
  friend class DataObjects::TypeDatabase;
};
inline GenericDataObject& asGeneric(DataObjectBase& o) { return o; }
inline GenericDataObject const& asGeneric(DataObjectBase const& o) { return o; }

namespace DataObjects {
template<class T> void TypeDatabase::registerGroup(DataObjectBase* object) {
  ThreadContext& context = ThreadContext::get();
  ValueStorage& storage = *object;
  if (context.registrar) return context.registrar->registerGroup(storage, {});
  auto definition = getGroupDefinition<T>();
  checkGroupDefinition(definition, TypeIndex::of<T>());
  storage.reset(definition, nullptr);
  context.groupType = TypeIndex::of<T>();
  context.groupStorage = &storage;
}
template<class T> bool TypeDatabase::registerProperty(PropertyLocator& member, PropertyKind kind, String const& name) {
  ThreadContext& context = ThreadContext::get();
  if (context.registrar) {
    context.registrar->registerProperty(name, getTypeDefinition<T>(), TypeIndex::of<T>(), kind, member);
    return true;
  }
  auto definition = lookupNativeGroupDefinition(context.groupType);
  checkGroupDefinition(definition, context.groupType);
  definition->getLayout().setupPropertyLocator(*context.groupStorage, member);
  checkGroupProperty(definition, member, TypeIndex::of<T>(), kind);
  return false;
}
namespace Detail {
template<class T> bool registerGroup(String const& name, int version) {
  GroupLayout layout;
  alignas(T) unsigned char scratch[sizeof(T)] = {};
  {
    GroupLayoutRegistrar registrar(layout, scratch, sizeof(T));
    ::new (scratch) T();
    reinterpret_cast<T*>(scratch)->~T();
    registrar.finalizeRegistration();
  }
  return TypeDatabase::registerNativeType(createGroupDefinition(name, version, std::move(layout)), TypeIndex::of<T>());
}
template<class T> struct GroupRegistration {
  GroupRegistration()
      : mAccepted(TypeDatabase::addDelayedRegistrationCallback(&doRegistration, TypeIndex::of<T>(),
                                                               TypeDatabase::RegistrationType::Group)) {}
  static bool doRegistration() {
    return registerGroup<T>(getTypeNameFromTypeIndex(TypeIndex::of<T>(), TypeNameFormat::Full), 1);
  }
  bool mAccepted;
};
}
template<class T> SharedPtr<GroupTypeDefinition> getGroupDefinition() {
  if (auto known = TypeDatabase::lookupNativeGroupDefinition(TypeIndex::of<T>())) return known;
  Detail::GroupRegistration<T>::doRegistration();
  return TypeDatabase::lookupNativeGroupDefinition(TypeIndex::of<T>());
}
namespace Detail {
template<class V, class P> class PropertyLValueWrapper {
 public:
  explicit PropertyLValueWrapper(P& p) : mProperty(p), mValue(p.get()) {}
  PropertyLValueWrapper(PropertyLValueWrapper const&) = delete;
  ~PropertyLValueWrapper() {
    try {
      mProperty = std::move(mValue);
    } catch (Exception const&) {}
  }
  V* operator->() { return &mValue; }
  V& operator*() { return mValue; }

 private:
  P& mProperty;
  V mValue;
};
}
inline ValueStorage& storageOf(PropertyLocator const& member) {
  return *reinterpret_cast<ValueStorage*>(reinterpret_cast<char*>(const_cast<PropertyLocator*>(&member)) -
                                          member.definition->memberOffset);
}
struct StorageSnapshot {
  ValueStorage& storage;
  ValueStorage copy;
  explicit StorageSnapshot(ValueStorage& s) : storage(s) {
    if (s.isObserved()) copy = s;
  }
  void tell(PropertyDefinition const& d) {
    if (!storage.isObserved()) return;
    storage.observeProperty(d, copy);
    storage.observeObject(copy);
  }
};
template<class T, class Storage> bool PropertyDefinition::setRegularValueImpl(Storage& storage, T&& value) const {
  using V = std::remove_cvref_t<T>;
  void const* stored;
  if constexpr (std::is_same_v<Storage, ValueStorage>)
    stored = static_cast<char const*>(storage.getData()) + dataOffset;
  else
    stored = storage.list.getItemData(storage.index);
  auto writable = [&]() -> void* {
    if constexpr (std::is_same_v<Storage, ValueStorage>)
      return static_cast<char*>(storage.getMutableData()) + dataOffset;
    else
      return storage.list.getMutableItemData(storage.index);
  };
  if (hasValidator()) {
    if (!shouldStoreValidatedValue(stored, &value)) return false;
    storeValidatedValue(writable(), &value);
    return true;
  }
  if (*static_cast<V const*>(stored) == value) return false;
  *static_cast<V*>(writable()) = std::forward<T>(value);
  return true;
}
template<class T, class Storage>
bool PropertyDefinition::setGroupOrObjectValueImpl(Storage& storage, T const& value) const {
  void const* stored;
  auto const& group = static_cast<GroupTypeDefinition const&>(*type);

  if constexpr (std::is_same_v<Storage, ValueStorage>)
    stored = static_cast<char const*>(storage.getData()) + dataOffset;
  else
    stored = storage.list.getItemData(storage.index);
  void const* given = asGeneric(value).getData();
  if (group.areValuesEqual(stored, given)) return false;
  void* target;
  if constexpr (std::is_same_v<Storage, ValueStorage>)
    target = static_cast<char*>(storage.getMutableData()) + dataOffset;
  else
    target = storage.list.getMutableItemData(storage.index);
  group.destructValue(target);
  group.constructCopyValue(target, given);
  return true;
}
template<class T, class Storage> bool PropertyDefinition::setValue(Storage& storage, T&& value) const {
  StorageSnapshot before(storage);
  bool changed = false;
  if constexpr (isGroup<std::remove_cvref_t<T>>)
    changed = setGroupOrObjectValueImpl<std::remove_cvref_t<T>>(storage, value);
  else
    changed = setRegularValueImpl(storage, std::forward<T>(value));
  if (changed) before.tell(*this);
  return changed;
}
template<class T>
T groupFromStore(SharedPtr<TypeDefinition> const& type, SharedPtr<BackingStore> const& store, void* location) {
  alignas(T) unsigned char stub[sizeof(T)];
  static_cast<GroupTypeDefinition const&>(*type).getLayout().setupGroupStub(type, store, location, stub, sizeof(T));
  struct End {
    T* t;
    ~End() { t->~T(); }
  } end{reinterpret_cast<T*>(stub)};
  return T(*end.t);
}
template<class T, class Storage> T PropertyDefinition::getValue(Storage const& storage) const {
  void const* at = static_cast<char const*>(storage.getData()) + dataOffset;
  if constexpr (isGroup<T>)
    return groupFromStore<T>(type, storage.store, const_cast<void*>(at));
  else
    return *static_cast<T const*>(at);
}
}
template<class T> class ListPropertyValue : public DataObjects::ListValue {
 public:
  ListPropertyValue() : ListValue(DataObjects::getTypeDefinition<T>()) {}
  int64_t size() const { return getListData().count; }
  bool empty() const { return !size(); }
  T const* begin() const requires(!DataObjects::isGroup<T>) { return static_cast<T const*>(getListData().items); }
  T const* end() const requires(!DataObjects::isGroup<T>) { return begin() + size(); }
  decltype(auto) operator[](int64_t i) const {
    if constexpr (DataObjects::isGroup<T>)
      return getGroup(i);
    else
      return *static_cast<T const*>(getItemData(i));
  }
  T* getMutableItems() requires(!DataObjects::isGroup<T>) { return static_cast<T*>(getMutableListData().items); }
  T getGroup(int64_t i) const {
    return DataObjects::groupFromStore<T>(getItemType(), getStore(), const_cast<void*>(getItemData(i)));
  }
  class Iterator {
   public:
    ListPropertyValue const* list;
    int64_t i;
    T operator*() const { return (*list)[i]; }
    Iterator& operator++() {
      ++i;
      return *this;
    }
    bool operator!=(Iterator const& o) const { return i != o.i; }
  };
  Iterator begin() const requires(DataObjects::isGroup<T>) { return {this, 0}; }
  Iterator end() const requires(DataObjects::isGroup<T>) { return {this, size()}; }
};
namespace DataObjects {
inline ListValue& storedList(ValueStorage& s, PropertyDefinition const& d) {
  return *reinterpret_cast<ListValue*>(static_cast<char*>(s.getMutableData()) + d.dataOffset);
}
template<class T>
void ListPropertyDefinition::setListItemsData(ValueStorage& storage, ListPropertyValue<T> list) const {
  StorageSnapshot before(storage);
  bool equal = reinterpret_cast<ListValue const*>(static_cast<char const*>(storage.getData()) + dataOffset)
                   ->areValuesEqual(list);
  storedList(storage, *this) = std::move(list);
  if (!equal) before.tell(*this);
}
template<class T> bool storeItem(PropertyDefinition const& d, ListValue& list, int64_t i, T const& v) {
  MutableListItemValueStorageWrapper item{list, i};
  if constexpr (isGroup<T>)
    return d.setGroupOrObjectValueImpl<T>(item, v);
  else
    return d.setRegularValueImpl(item, v);
}
template<class T> void ListPropertyDefinition::setListItems(ValueStorage& storage, ArrayView<T const> items) const {
  StorageSnapshot before(storage);
  ListValue& list = storedList(storage, *this);
  bool changed = list.getListData().count != int64_t(items.size());
  list.resize(items.size());
  for (int64_t i = 0; i < int64_t(items.size()); ++i) changed |= storeItem(*this, list, i, items[i]);
  if (changed) before.tell(*this);
}
template<class T> void ListPropertyDefinition::appendListItem(ValueStorage& storage, T&& item) const {
  StorageSnapshot before(storage);
  ListValue& list = storedList(storage, *this);
  int64_t n = list.getListData().count;
  list.resize(n + 1);
  storeItem<std::remove_cvref_t<T>>(*this, list, n, item);
  before.tell(*this);
}
template<class T> void ListPropertyDefinition::setListItem(ValueStorage& storage, int64_t i, T&& item) const {
  StorageSnapshot before(storage);
  if (storeItem<std::remove_cvref_t<T>>(*this, storedList(storage, *this), i, item)) before.tell(*this);
}
namespace PropertyDeclaration {
template<class V> class Property : public PropertyLocator {
 public:
  template<int N, class... O> explicit Property(char const (&name)[N], O&&... options) {
    if (TypeDatabase::registerProperty<V>(*this, PropertyKind::Value, name)) apply(std::forward<O>(options)...);
  }
  explicit Property(Property const&) = default;
  V get() const { return definition->getValue<V>(storageOf(*this)); }
  bool set(V value) { return definition->setValue(storageOf(*this), std::move(value)); }
  template<class U>
  requires(!std::is_same_v<std::remove_cvref_t<U>, Property> && std::is_constructible_v<V, U>) Property& operator=(
      U&& value) {
    set(V(std::forward<U>(value)));
    return *this;
  }
  Property& operator=(Property const& o) {
    if (&o != this) set(o.get());
    return *this;
  }
  Detail::PropertyLValueWrapper<V, Property> edit() { return Detail::PropertyLValueWrapper<V, Property>(*this); }

 private:
  PropertyDefinition& changeable() { return const_cast<PropertyDefinition&>(*definition); }
  void apply() {}
  template<class F, class... O> void apply(F&& first, O&&... rest) {
    if constexpr (std::is_base_of_v<PropertyOption, std::remove_cvref_t<F>>) {
      handlePropertyOption<V>(changeable(), first);
      apply(std::forward<O>(rest)...);
    } else {
      static_assert(!isGroup<V>);
      V value(std::forward<F>(first));
      changeable().setDefaultValue(&value);
      apply(std::forward<O>(rest)...);
    }
  }
};
template<class V> class ListProperty : public PropertyLocator {
 public:
  template<int N> explicit ListProperty(char const (&name)[N]) {
    TypeDatabase::registerProperty<V>(*this, PropertyKind::List, name);
  }
  explicit ListProperty(ListProperty const&) = default;
  ListPropertyValue<V> get() const {
    ListPropertyValue<V> l;
    static_cast<ListValue&>(l) = *reinterpret_cast<ListValue const*>(
        static_cast<char const*>(storageOf(*this).getData()) + definition->dataOffset);
    return l;
  }
  ListProperty& operator=(ListPropertyValue<V> list) {
    list_().setListItemsData(storageOf(*this), std::move(list));
    return *this;
  }
  ListProperty& operator=(ListProperty const& o) {
    if (&o != this) *this = o.get();
    return *this;
  }
  void setItems(ArrayView<V const> items) { list_().setListItems(storageOf(*this), items); }
  void appendItem(V item) { list_().appendListItem(storageOf(*this), std::move(item)); }
  void setItem(int64_t i, V item) { list_().setListItem(storageOf(*this), i, std::move(item)); }

 private:
  ListPropertyDefinition const& list_() const { return static_cast<ListPropertyDefinition const&>(*definition); }
};
}
}
template<class T> Optional<T> GenericDataObject::getValue(StringView name) const {
  auto const* p = findProperty(name);
  if (!p || p->kind != DataObjects::PropertyKind::Value || p->type != DataObjects::getTypeDefinition<T>()) return {};
  return p->template getValue<T>(static_cast<DataObjects::ValueStorage const&>(*this));
}
template<class T> bool GenericDataObject::setValue(StringView name, T const& value) {
  auto const* p = findProperty(name);
  if (!p || p->kind != DataObjects::PropertyKind::Value || p->type != DataObjects::getTypeDefinition<T>()) return false;
  p->setValue(static_cast<DataObjects::ValueStorage&>(*this), value);
  return true;
}
template<class T, class = void> class DataObject : public DataObjectBase {
 public:
  template<class V> using Property = DataObjects::PropertyDeclaration::Property<V>;
  template<class V> using ListProperty = DataObjects::PropertyDeclaration::ListProperty<V>;
  DataObject() { DataObjects::TypeDatabase::registerGroup<T>(this); }
  DataObject(DataObject const& o) : DataObject() { assign(o); }
  DataObject& operator=(DataObject const& o) {
    assign(o);
    return *this;
  }

 private:
  void assign(DataObject const& o) { static_cast<DataObjects::ValueStorage&>(*this) = o; }
  static inline DataObjects::Detail::GroupRegistration<T> REGISTRATION;
};
}
