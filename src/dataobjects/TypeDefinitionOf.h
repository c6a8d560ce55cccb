#pragma once

#include "kestal/DataObjectRuntime.h"

namespace Kestal::DataObjects {
template<class T> class NativeTypeDefinition : public TypeDefinition {
 public:
  explicit NativeTypeDefinition(Kind kind = Plain)
      : TypeDefinition(kind, Detail::getTypeNameFromTypeIndex(TypeIndex::of<T>(), Detail::TypeNameFormat::Full),
                       TypeIndex::of<T>(), sizeof(T), alignof(T)) {
    mIsTrivial = std::is_trivially_copyable_v<T>;
  }
  bool valuesEqual(void const* a, void const* b) const override {
    return *static_cast<T const*>(a) == *static_cast<T const*>(b);
  }
  void constructDefaultValue(void* at) const override { ::new (at) T(); }
  void constructCopyValue(void* at, void const* from) const override { ::new (at) T(*static_cast<T const*>(from)); }
  void destructValue(void* at) const override { static_cast<T*>(at)->~T(); }
  void serialize(SerializationVisitor& v, void* value) const override { serializeValue(v, *static_cast<T*>(value)); }
};
template<class T> constexpr bool isGroup = std::is_base_of_v<DataObjectBase, T>;
template<class T> SharedPtr<GroupTypeDefinition> getGroupDefinition();  // registers the group when nobody has
template<class T> SharedPtr<TypeDefinition> getTypeDefinition() {
  if constexpr (isGroup<T>)
    return getGroupDefinition<T>();
  else {
    if (auto known = TypeDatabase::lookupNativeTypeDefinition(TypeIndex::of<T>())) return known;
    if constexpr (requires { enumItemsOf(T()); })
      Detail::autoRegisterExtendedEnum(TypeIndex::of<T>(), sizeof(T), alignof(T), sizeof(T) == 1, enumItems<T>());
    else
      TypeDatabase::registerNativeType(makeSharedPtr<NativeTypeDefinition<T>>(), TypeIndex::of<T>());
    return TypeDatabase::lookupNativeTypeDefinition(TypeIndex::of<T>());
  }
}
}
