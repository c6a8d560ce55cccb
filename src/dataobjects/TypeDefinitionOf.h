/*
 * Supplies the runtime description of a C++ type, through which storages handle values they know
 * only by address. getTypeDefinition sends groups to their own registration and looks up other
 * types in the TypeDatabase, registering them if they are missing. Plain types get a
 * NativeTypeDefinition, whose overrides cast the untyped pointers back to T.
 */
#pragma once

#include "kestal/DataObjectRuntime.h"

namespace Kestal::DataObjects {

template<class T> constexpr bool isGroup = std::is_base_of_v<DataObjectBase, T>;
template<class T> SharedPtr<GroupTypeDefinition> getGroupDefinition();  // dataobjects/GroupRegistration.h

// a definition made from T's own operations
template<class T> class NativeTypeDefinition : public TypeDefinition {
 public:
  explicit NativeTypeDefinition(Kind kind = Plain)
      : TypeDefinition(kind, Detail::getTypeNameFromTypeIndex(TypeIndex::of<T>(), Detail::TypeNameFormat::Full),
                       TypeIndex::of<T>(), sizeof(T), alignof(T)) {
    // Tells users of the definition that values of T may be copied as bytes.
    mIsTrivial = std::is_trivially_copyable_v<T>;
  }
  bool valuesEqual(void const* a, void const* b) const override {
    // Every plain property type therefore needs operator==.
    return *static_cast<T const*>(a) == *static_cast<T const*>(b);
  }
  // The parentheses matter: T() sets numbers to zero, where a plain T would leave them
  // uninitialised.
  void constructDefaultValue(void* at) const override { ::new (at) T(); }
  void constructCopyValue(void* at, void const* from) const override { ::new (at) T(*static_cast<T const*>(from)); }
  // The target must be raw memory. The source is destroyed as well, so its place is raw afterwards
  // and must not be destructed again.
  void relocateValue(void* at, void* from) const override {
    ::new (at) T(std::move(*static_cast<T*>(from)));
    destructValue(from);
  }
  void destructValue(void* at) const override { static_cast<T*>(at)->~T(); }
  void serialize(SerializationVisitor& visitor, void* value) const override {
    serializeValue(visitor, *static_cast<T*>(value));
  }
};

namespace Detail {
// Yields the entity class of an EntityHolder, and void for anything else, which getTypeDefinition
// uses as its test.
template<class T> struct HeldClass { using Type = void; };
template<class E> struct HeldClass<EntityHolder<E>> { using Type = E; };
}

// The definition of a value type, registered at its first use. Another thread may do so meanwhile: the first one stays.
template<class T> SharedPtr<TypeDefinition> getTypeDefinition() {
  using Held = typename Detail::HeldClass<T>::Type;
  if constexpr (isGroup<T>)
    return getGroupDefinition<T>();
  else {
    TypeIndex type = TypeIndex::of<T>();
    if (auto known = TypeDatabase::lookupNativeTypeDefinition(type)) return known;
    // A type counts as an enumeration if enumItemsOf accepts it. This is tested first, so such a
    // type never falls through to the plain definition.
    if constexpr (requires { enumItemsOf(T()); })
      Detail::autoRegisterExtendedEnum(type, sizeof(T), alignof(T), sizeof(T) == 1, enumItems<T>());
    else if constexpr (!std::is_void_v<Held>)
      Detail::autoRegisterEntityHolder(type, EntityClassInfo::make<Held>(), false);
    else
      TypeDatabase::registerNativeType(makeSharedPtr<NativeTypeDefinition<T>>(), type);
    // Looked up again instead of returning the one just made: if another thread was first, its
    // definition is the one that stays, and all callers must share it.
    return TypeDatabase::lookupNativeTypeDefinition(type);
  }
}

}
