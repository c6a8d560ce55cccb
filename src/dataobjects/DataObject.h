#pragma once

#include "dataobjects/GroupRegistration.h"
#include "dataobjects/PropertyDeclaration.h"

namespace Kestal {

class DataObjectBase : protected GenericDataObject, protected DataObjects::PropertyOptions {
  friend GenericDataObject& asGeneric(DataObjectBase&);
  friend GenericDataObject const& asGeneric(DataObjectBase const&);
  friend class DataObjects::TypeDatabase;
};
inline GenericDataObject& asGeneric(DataObjectBase& group) { return group; }
inline GenericDataObject const& asGeneric(DataObjectBase const& group) { return group; }

// Binds a group object that is being constructed to its definition, with default values; or hands it to the registrar.
template<class T> void DataObjects::TypeDatabase::registerGroup(DataObjectBase* object) {
  ThreadContext& context = ThreadContext::get();
  GenericDataObject& storage = asGeneric(*object);
  if (context.registrar) return context.registrar->registerGroup(storage, {});

  auto definition = getGroupDefinition<T>();
  checkGroupDefinition(definition, TypeIndex::of<T>());
  storage.reset(definition, nullptr);
  context.groupStorage = &storage;
}

// Base of a parameter group T, whose members are its properties in order and nothing else:
//   struct Fog : DataObject<Fog> {
//     Property<float> density{"density", 0.5f, MinimumValue(0)};
//     ListProperty<int> layers{"layers"};
//   };
// Copies share their values until one side writes. A group object belongs to one thread at a time, shared values to
// any.
template<class T, class = void> class DataObject : public DataObjectBase {
 public:
  template<class V> using Property = DataObjects::PropertyDeclaration::Property<V>;
  template<class V> using ListProperty = DataObjects::PropertyDeclaration::ListProperty<V>;
  DataObject() { DataObjects::TypeDatabase::registerGroup<T>(this); }
  DataObject(DataObject const&) = default;
  DataObject& operator=(DataObject const& other) {
    assign(other);
    return *this;
  }

 private:
  // Exists only where the class is instantiated as a whole (GroupRegistrations.cpp), not in every file that uses T.
  static inline DataObjects::Detail::GroupRegistration<T> REGISTRATION;
};

}
