/*
 * Lets a group declare its properties as ordinary members that find their storage by themselves.
 * Constructing a member either registers the property, while a registrar is active in the thread's
 * context, or binds the member to the definition that already exists. After that, reads and writes
 * go through the definition to the storage of the group around the member, which getGroupOf
 * computes from the member's own address. A member therefore works only at its place inside a
 * group.
 */
#pragma once

#include "dataobjects/ListProperty.h"
#include "dataobjects/PropertyOptions.h"

namespace Kestal::DataObjects {

// Returns true only while the group type is being registered, which tells the caller that its
// options are still to be applied. Otherwise the member is bound to the existing definition and
// checked against the declared type and kind.
template<class T> bool TypeDatabase::registerProperty(PropertyLocator& member, PropertyKind kind, char const* name) {
  ThreadContext& context = ThreadContext::get();
  if (context.registrar) {
    context.registrar->registerProperty(String::fromAscii(name), getTypeDefinition<T>(), TypeIndex::of<T>(), kind,
                                        member);
    return true;
  }
  // The group's constructor has bound its storage just before.
  auto const& group = static_cast<GroupTypeDefinition const&>(*context.groupStorage->getType());
  group.getLayout().setupPropertyLocator(*context.groupStorage, member);
  checkGroupProperty(member, TypeIndex::of<T>(), kind);
  return false;
}

namespace PropertyDeclaration {

// A member of a group: declares the property when its group is constructed, then reads and writes it. The copy
// constructor is explicit so that only whole groups are copied.
template<class V> class Property : public PropertyLocator {
 public:
  // options: the default value first, then validators and traits
  template<int N, class... Options> explicit Property(char const (&name)[N], Options&&... options) {
    // Later objects of the group skip the options, as the shared definition already has them. They
    // are applied from left to right, which is also the order in which validators are added.
    if (TypeDatabase::registerProperty<V>(*this, PropertyKind::Value, name))
      (apply(std::forward<Options>(options)), ...);
  }
  explicit Property(Property const&) = default;
  V get() const { return definition->getValue<V>(getGroupOf(*this)); }
  bool set(V const& value) { return definition->setValue(getGroupOf(*this), value); }  // true: changed
  bool set(V&& value) { return definition->setValue(getGroupOf(*this), std::move(value)); }
  // Property itself is excluded, so that assigning one member to another reaches the overload
  // below with its test for shared data.
  template<class U>
  requires(!std::is_same_v<std::remove_cvref_t<U>, Property> && std::is_constructible_v<V, U>) Property& operator=(
      U&& value) {
    set(V(std::forward<U>(value)));
    return *this;
  }
  Property& operator=(Property const& other) {
    // With the same definition and the same data, both members read the same place, so there is
    // nothing to copy. This covers self-assignment too.
    bool isShared = definition == other.definition && getGroupOf(*this).getData() == getGroupOf(other).getData();
    if (!isShared) set(other.get());
    return *this;
  }
  // The value is written back when the wrapper is destroyed, for a temporary at the end of the
  // full expression. The wrapper refers to this member, which must outlive it.
  Detail::PropertyLValueWrapper<Property, V> edit() { return Detail::PropertyLValueWrapper<Property, V>(*this); }

 private:
  template<class Option> void apply(Option&& option) {
    // Definitions are constant to everybody else; this runs only during registration.
    auto& registered = const_cast<PropertyDefinition&>(*definition);
    if constexpr (std::is_base_of_v<PropertyOption, std::remove_cvref_t<Option>>) {
      handlePropertyOption<V>(registered, option);
    } else {
      static_assert(!isGroup<V>, "a nested group has the defaults of its own type");
      // Converted to the property's type first: the int 100 given to a Property<float> is stored
      // as 100.0f.
      V value(std::forward<Option>(option));
      registered.setDefaultValue(&value);
    }
  }
};

template<class V> class ListProperty : public PropertyLocator {
 public:
  template<int N> explicit ListProperty(char const (&name)[N]) {
    // The result is ignored because a list takes no options.
    TypeDatabase::registerProperty<V>(*this, PropertyKind::List, name);
  }
  explicit ListProperty(ListProperty const&) = default;
  ListPropertyValue<V> get() const { return ListPropertyValue<V>(getStoredList(getGroupOf(*this), *definition)); }
  // Taken by value, so a temporary list is moved all the way into the storage call.
  ListProperty& operator=(ListPropertyValue<V> list) {
    getDefinition().setListItemsData(getGroupOf(*this), std::move(list));
    return *this;
  }
  ListProperty& operator=(ListProperty const& other) {
    bool isShared = definition == other.definition && getGroupOf(*this).getData() == getGroupOf(other).getData();
    if (!isShared) *this = other.get();
    return *this;
  }
  void setItems(ArrayView<V const> items) { getDefinition().setListItems(getGroupOf(*this), items); }
  void appendItem(V item) { getDefinition().appendListItem(getGroupOf(*this), std::move(item)); }
  void setItem(int64_t index, V item) { getDefinition().setListItem(getGroupOf(*this), index, std::move(item)); }

 private:
  ListPropertyDefinition const& getDefinition() const {
    // Holds because the constructor declares the property with PropertyKind::List.
    return static_cast<ListPropertyDefinition const&>(*definition);
  }
};

}

}
