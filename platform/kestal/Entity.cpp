#include "kestal/Entity.h"

#include <mutex>
#include <unordered_map>

#include "kestal/DataObjectRuntime.h"

namespace Kestal {

namespace {

struct ClassRecord {
  String name;
  Function<EntityHolder<Entity>()> factory;  // empty for abstract classes
};
// Lives until the process ends, like the names that it has handed out.
struct ClassRegistry {
  std::mutex lock;
  std::unordered_map<TypeIndex, ClassRecord> classes;
};
ClassRegistry& getRegistry() {
  static auto* registry = new ClassRegistry;
  return *registry;
}

}

String const& Entity::registerClass(EntityClassInfo const& info, Function<EntityHolder<Entity>()> const& factory) {
  ClassRegistry& registry = getRegistry();
  std::lock_guard lock(registry.lock);
  auto [record, isNew] = registry.classes.try_emplace(info.type);
  if (isNew) {
    using namespace DataObjects::Detail;
    record->second = {getTypeNameFromTypeIndex(info.type, TypeNameFormat::Full), factory};
  }
  return record->second.name;
}
String const& Entity::registerAbstractClass(EntityClassInfo const& info) { return registerClass(info, {}); }

EntityHolder<Entity> Entity::createByClassName(StringView name) {
  Function<EntityHolder<Entity>()> factory;
  {
    ClassRegistry& registry = getRegistry();
    std::lock_guard lock(registry.lock);
    for (auto const& [type, record] : registry.classes)
      if (record.name == name) factory = record.factory;
  }
  return factory ? factory() : EntityHolder<Entity>();
}

Entity::~Entity() = default;
StringView Entity::getClassName() const { return {}; }
GenericDataObject* Entity::getDataObject() { return nullptr; }
EntityHolder<Entity> Entity::createInstance() const { KESTAL_STOP(); }

void Entity::copyStateFrom(Entity const& other) {
  GenericDataObject* source = const_cast<Entity&>(other).getDataObject();
  if (GenericDataObject* group = getDataObject(); group && source) group->assign(*source);
}
void Entity::saveInternalData(ISerializer& serializer) const {
  SerializationVisitor visitor(serializer);
  if (GenericDataObject* group = const_cast<Entity*>(this)->getDataObject()) group->serialize(visitor);
}
void Entity::loadInternalData(IDeserializer& deserializer) {
  SerializationVisitor visitor(deserializer);
  if (GenericDataObject* group = getDataObject()) group->serialize(visitor);
}
void Entity::saveExternalData(ISerializer const&) const {}
void Entity::loadExternalData(IDeserializer const&) {}
bool Entity::isTransitiveToUndoTracking() const { return true; }

}
