#pragma once

#include "kestal/Entity.h"
#include "kestal/NodeHandles.h"
#include "kestal/Serializer.h"

namespace Kestal {

namespace Detail {
enum class EntityReferenceKind : int { Owned = 0 };
void serializeEntityReference(ISerializer&, EntityHolder<Entity const> const&, EntityClassInfo const&,
                              EntityReferenceKind);
// Exception when the class does not fit
EntityHolder<Entity> deserializeEntityReference(IDeserializer&, EntityClassInfo const&, EntityReferenceKind);
template<class T>
void entityReferenceSerialization(SerializationVisitor& visitor, EntityHolder<T>& entity, EntityReferenceKind kind) {
  if (ISerializer* serializer = visitor.getSerializer())
    serializeEntityReference(*serializer, entity, EntityClassInfo::make<T>(), kind);
  else
    entity =
        staticPointerCast<T>(deserializeEntityReference(*visitor.getDeserializer(), EntityClassInfo::make<T>(), kind));
}
}
template<class T> void serializeValue(SerializationVisitor& visitor, EntityHolder<T>& entity) {
  Detail::entityReferenceSerialization(visitor, entity, Detail::EntityReferenceKind::Owned);
}

// What entities are written in: whole at their first reference, by number afterwards. Current on the thread while body
// runs; a reference written without one counts as a context of its own. The arguments are borrowed.
class EntitySerializerContext : public Noncopyable {
 public:
  // substitute: gives what is written in an entity's place, or the entity; nodeName: under which a scene node is found
  // again. Both may be empty: nothing is replaced, nodes are lost.
  EntitySerializerContext(ISerializer& main, ISerializer& external, TaskProgress const&,
                          Function<EntityHolder<Entity>(EntityHolder<Entity> const&)> substitute,
                          Function<String(OpaqueHandle const&)> nodeName);
  void run(Function<void(ISerializer&)> const& body);

 private:
  ISerializer &mMain, &mExternal;
  TaskProgress const& mProgress;
  Function<EntityHolder<Entity>(EntityHolder<Entity> const&)> mSubstitute;
  Function<String(OpaqueHandle const&)> mNodeName;
};
// the mirror
class EntityDeserializerContext : public Noncopyable {
 public:
  // lookup: a new entity for a class name, asked before the class registry; node: the scene node of a name
  EntityDeserializerContext(IDeserializer& main, IDeserializer& external, TaskProgress const&,
                            Function<EntityHolder<Entity>(StringView name)> lookup,
                            Function<OpaqueHandle(StringView name)> node);
  void run(Function<void(IDeserializer&)> const& body);

 private:
  IDeserializer &mMain, &mExternal;
  TaskProgress const& mProgress;
  Function<EntityHolder<Entity>(StringView name)> mLookup;
  Function<OpaqueHandle(StringView name)> mNode;
};

enum class VisitAction : int { Continue = 0, SkipBelow = 1, Stop = 2 };
// start first, depth first, each entity once
void visitEntityGraphNodes(Entity const& start, Function<VisitAction(Entity const&)> const& visitor);

}
