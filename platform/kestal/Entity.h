#pragma once

#include "foundation/EntityHolder.h"
#include "foundation/Function.h"
#include "foundation/String.h"

namespace Kestal {

class GenericDataObject;
class IDeserializer;
class ISerializer;

// what the class registry knows of an entity class
struct EntityClassInfo {
  TypeIndex type;
  bool (*test)(EntityHolder<Entity> const&);  // false for an empty holder
  template<class T> static EntityClassInfo make();
};

// Base of the render core's shared, serialisable objects: made by makeEntity, owned by EntityHolder, known to the class
// registry by name. The registry may be used from any thread, an entity follows its owner. Virtual operations in this
// order.
class Entity {
 public:
  Entity() = default;
  Entity(Entity const&) {}  // the self reference is never copied
  Entity& operator=(Entity const&) { return *this; }
  virtual ~Entity();
  virtual StringView getClassName() const;
  virtual GenericDataObject* getDataObject();           // null: no group
  virtual EntityHolder<Entity> createInstance() const;  // a new default one; here: stop exception
  // these three work on the group
  virtual void copyStateFrom(Entity const&);
  virtual void saveInternalData(ISerializer&) const;
  virtual void loadInternalData(IDeserializer&);
  virtual void saveExternalData(ISerializer const&) const;  // this and the next: nothing
  virtual void loadExternalData(IDeserializer const&);
  virtual bool isTransitiveToUndoTracking() const;  // true

  // the class's name, which stays valid; a class that is registered already keeps what it has
  static String const& registerClass(EntityClassInfo const&, Function<EntityHolder<Entity>()> const& factory);
  static String const& registerAbstractClass(EntityClassInfo const&);
  template<class T> static String const& registerClass();
  static EntityHolder<Entity> createByClassName(StringView);  // empty when unknown or abstract
  WeakPtr<Entity> const& getSelf() const { return mSelf; }

 private:
  template<class T, class... A> friend EntityHolder<T> makeEntity(A&&...);
  WeakPtr<Entity> mSelf;
};

template<class T, class... A> EntityHolder<T> makeEntity(A&&... arguments) {
  SharedPtr<T> entity = makeSharedPtr<T>(std::forward<A>(arguments)...);
  entity->Entity::mSelf = WeakPtr<Entity>(entity);
  return EntityHolder<T>(std::move(entity));
}
template<class T> EntityClassInfo EntityClassInfo::make() {
  return {TypeIndex::of<T>(), [](EntityHolder<Entity> const& e) { return dynamic_cast<T*>(e.get()) != nullptr; }};
}
template<class T> String const& Entity::registerClass() {
  return registerClass(EntityClassInfo::make<T>(), [] { return EntityHolder<Entity>(makeEntity<T>()); });
}

// base of every concrete entity class
template<class Own, class Base = Entity> class EntityClass : public Base {
 public:
  using Base::Base;
  static inline String const& CLASS_NAME = Entity::registerClass<Own>();
  StringView getClassName() const override { return CLASS_NAME; }
  EntityHolder<Entity> createInstance() const override { return makeEntity<Own>(); }
  // the public member "data", when there is one
  GenericDataObject* getDataObject() override {
    if constexpr (requires(Own & own) { own.data; })
      return &asGeneric(static_cast<Own*>(this)->data);
    else
      return Base::getDataObject();
  }
};

}
