#include "kestal/EntitySerialization.h"

#include <unordered_map>
#include <unordered_set>

#include "kestal/DataObjectRuntime.h"

namespace Kestal {

namespace {

// How a reference begins: the number of an entity that is known already, or one of these.
constexpr int NO_ENTITY = 0, WHOLE_ENTITY = -1;
constexpr int DEEPEST_NESTING = 500;  // of entities in a file: far above any real one, far below the end of the stack

struct WritingState {
  ISerializer* external = nullptr;
  TaskProgress const* progress = nullptr;
  Function<EntityHolder<Entity>(EntityHolder<Entity> const&)> substitute;
  Function<String(OpaqueHandle const&)> nodeName;
  std::unordered_map<Entity const*, int> numbers;  // in order of completion; 0 while it is being written
  int completeCount = 0;
  Stack<EntityHolder<Entity const>> kept;                   // so that no address is used twice
  Stack<EntityHolder<Entity const>>* references = nullptr;  // set: note them, write nothing
};
struct ReadingState {
  IDeserializer* external = nullptr;
  TaskProgress const* progress = nullptr;
  Function<EntityHolder<Entity>(StringView)> lookup;
  Function<OpaqueHandle(StringView)> node;
  Stack<EntityHolder<Entity>> known;  // complete ones: no file can make an entity refer to itself
  int depth = 0;
};
thread_local WritingState* currentWriting = nullptr;
thread_local ReadingState* currentReading = nullptr;

template<class T> class Scope : public Noncopyable {
 public:
  Scope(T& place, T value) : mPlace(place), mOuter(std::exchange(place, value)) {}
  ~Scope() { mPlace = mOuter; }

 private:
  T& mPlace;
  T mOuter;
};
void checkProgress(TaskProgress const* progress) {
  if (progress && progress->isCancelled()) throw Exception("Cancelled");
}

void writeEntity(ISerializer& serializer, WritingState& state, EntityHolder<Entity const> const& entity) {
  SerializationVisitor visitor(serializer);
  int number = NO_ENTITY;
  if (!entity) {
    visitor.value(L"entity", number);
    return;
  }
  if (auto known = state.numbers.find(entity.get()); known != state.numbers.end()) {
    if (known->second == 0) throw Exception("An entity contains itself");
    visitor.value(L"entity", known->second);
    return;
  }

  checkProgress(state.progress);
  state.numbers[entity.get()] = 0;
  state.kept.push_back(entity);
  number = WHOLE_ENTITY;
  String className(entity->getClassName());
  visitor.value(L"entity", number);
  visitor.value(L"class", className);
  serializer.open(L"data");
  entity->saveInternalData(serializer);
  serializer.close();
  if (state.external) entity->saveExternalData(*state.external);
  state.numbers[entity.get()] = ++state.completeCount;
}

EntityHolder<Entity> readEntity(IDeserializer& deserializer, ReadingState& state) {
  SerializationVisitor visitor(deserializer);
  int number = NO_ENTITY;
  visitor.value(L"entity", number);
  if (number == NO_ENTITY) return {};
  if (number > 0 && number <= state.known.size()) return state.known[number - 1];
  if (number != WHOLE_ENTITY || state.depth >= DEEPEST_NESTING) throw Exception("Damaged entity reference");

  checkProgress(state.progress);
  Scope deeper(state.depth, state.depth + 1);
  String className;
  visitor.value(L"class", className);
  EntityHolder<Entity> entity;
  if (state.lookup) entity = state.lookup(className);
  if (!entity) entity = Entity::createByClassName(className);
  if (!entity) throw Exception(StringView("Unknown class " + className));
  if (deserializer.open(L"data")) {
    entity->loadInternalData(deserializer);
    deserializer.close();
  }
  if (state.external) entity->loadExternalData(*state.external);
  state.known.push_back(entity);
  return entity;
}

// takes everything and keeps nothing
class NullSerializer : public ISerializer {
 public:
  void open(StringView) override {}
  void close() override {}
  void abort() noexcept override {}
  void writeInt(int64_t, int) override {}
  void writeUnsigned(uint64_t, int) override {}
  void writeBool(bool) override {}
  void writeFloat(double, int) override {}
  void writeText(StringView) override {}
  void writeBytes(void const*, int64_t) override {}
};

}

void Detail::serializeEntityReference(ISerializer& serializer, EntityHolder<Entity const> const& entity,
                                      EntityClassInfo const&, EntityReferenceKind) {
  WritingState own;
  WritingState& state = currentWriting ? *currentWriting : own;
  if (state.references) {
    if (entity) state.references->push_back(entity);
    return;
  }
  Scope current(currentWriting, &state);
  if (!entity || !state.substitute) return writeEntity(serializer, state, entity);
  writeEntity(serializer, state, state.substitute(EntityHolder<Entity>(const_cast<Entity&>(*entity))));
}
EntityHolder<Entity> Detail::deserializeEntityReference(IDeserializer& deserializer, EntityClassInfo const& entityClass,
                                                        EntityReferenceKind) {
  ReadingState own;
  ReadingState& state = currentReading ? *currentReading : own;
  Scope current(currentReading, &state);
  EntityHolder<Entity> entity = readEntity(deserializer, state);
  if (entity && !entityClass.test(entity)) throw Exception("An entity of another class is expected");
  return entity;
}

// A handle with a pointer goes by the node's name, one without as it is.
void serializeValue(SerializationVisitor& visitor, OpaqueHandle& handle) {
  bool isNode = handle.pointer != nullptr;
  String name;
  if (visitor.getSerializer() && isNode && currentWriting && currentWriting->nodeName)
    name = currentWriting->nodeName(handle);
  visitor.value(L"isNode", isNode);
  if (isNode) {
    visitor.value(L"name", name);
    if (!visitor.getDeserializer()) return;
    bool isFound = !name.empty() && currentReading && currentReading->node;
    handle = isFound ? currentReading->node(name) : OpaqueHandle();
  } else {
    if (visitor.getDeserializer()) handle.pointer = nullptr;
    visitor.value(L"type", handle.typeHash);
  }
}

EntitySerializerContext::EntitySerializerContext(ISerializer& main, ISerializer& external, TaskProgress const& progress,
                                                 Function<EntityHolder<Entity>(EntityHolder<Entity> const&)> substitute,
                                                 Function<String(OpaqueHandle const&)> nodeName)
    : mMain(main),
      mExternal(external),
      mProgress(progress),
      mSubstitute(std::move(substitute)),
      mNodeName(std::move(nodeName)) {}
void EntitySerializerContext::run(Function<void(ISerializer&)> const& body) {
  WritingState state;
  state.external = &mExternal;
  state.progress = &mProgress;
  state.substitute = mSubstitute;
  state.nodeName = mNodeName;
  Scope current(currentWriting, &state);
  body(mMain);
}

EntityDeserializerContext::EntityDeserializerContext(IDeserializer& main, IDeserializer& external,
                                                     TaskProgress const& progress,
                                                     Function<EntityHolder<Entity>(StringView name)> lookup,
                                                     Function<OpaqueHandle(StringView name)> node)
    : mMain(main), mExternal(external), mProgress(progress), mLookup(std::move(lookup)), mNode(std::move(node)) {}
void EntityDeserializerContext::run(Function<void(IDeserializer&)> const& body) {
  ReadingState state;
  state.external = &mExternal;
  state.progress = &mProgress;
  state.lookup = mLookup;
  state.node = mNode;
  Scope current(currentReading, &state);
  body(mMain);
}

// What an entity refers to is what it would write: so the maps inside slots and lists are found too.
static VisitAction visitNode(Entity const& entity, Function<VisitAction(Entity const&)> const& visitor,
                             std::unordered_set<Entity const*>& visited) {
  if (!visited.insert(&entity).second) return VisitAction::Continue;
  VisitAction action = visitor(entity);
  if (action != VisitAction::Continue) return action;

  Stack<EntityHolder<Entity const>> references;
  {
    WritingState state;
    state.references = &references;
    Scope current(currentWriting, &state);
    NullSerializer serializer;
    entity.saveInternalData(serializer);
  }
  for (auto const& reference : references)
    if (visitNode(*reference, visitor, visited) == VisitAction::Stop) return VisitAction::Stop;
  return VisitAction::Continue;
}
void visitEntityGraphNodes(Entity const& start, Function<VisitAction(Entity const&)> const& visitor) {
  std::unordered_set<Entity const*> visited;
  visitNode(start, visitor, visited);
}

}
