#pragma once

#include <atomic>

#include "dataobjects/TypeDefinitionOf.h"

namespace Kestal::DataObjects {

namespace Detail {

// Runs the group's constructor once on a scratch object, which tells the registrar where everything lies.
template<class T> bool registerGroup(String const& name, int version) {
  GroupLayout layout;
  {
    alignas(T) unsigned char scratch[sizeof(T)] = {};
    GroupLayoutRegistrar registrar(layout, scratch, sizeof(T));
    destroyInplace(*::new (scratch) T());
    registrar.finalizeRegistration();
  }
  return TypeDatabase::registerNativeType(createGroupDefinition(name, version, std::move(layout)), TypeIndex::of<T>());
}

// Leaves a callback with the type database that registers the group when somebody first asks for it.
template<class T> class GroupRegistration {
 public:
  GroupRegistration()
      : mIsAccepted(TypeDatabase::addDelayedRegistrationCallback(&doRegistration, TypeIndex::of<T>(),
                                                                 TypeDatabase::RegistrationType::Group)) {}
  static bool doRegistration() {
    return registerGroup<T>(getTypeNameFromTypeIndex(TypeIndex::of<T>(), TypeNameFormat::Full), 1);
  }

 private:
  bool mIsAccepted;
};

}

// Groups need no preparation: one that nobody has registered yet is registered here.
template<class T> SharedPtr<GroupTypeDefinition> getGroupDefinition() {
  if (auto known = TypeDatabase::lookupNativeGroupDefinition(TypeIndex::of<T>())) return known;
  Detail::GroupRegistration<T>::doRegistration();
  return TypeDatabase::lookupNativeGroupDefinition(TypeIndex::of<T>());
}

}
