/*
 * Keeps the process-wide table that leads from a C++ type to the definition used to construct,
 * compare and serialize its values. Definitions come in when the table is created, through direct
 * registration, or from a waiting callback that runs at the first lookup of its type. A lookup
 * tries a lock-free cache first and takes the database lock only when that misses. Entries are
 * never removed, which is what lets the cache and the returned pointers go without reference
 * counts. Enumerations and entity holders get definitions of their own here.
 */
#include <cxxabi.h>

#include <cstdlib>
#include <cstring>
#include <mutex>
#include <unordered_map>

#include "dataobjects/TypeDefinitionOf.h"
#include "kestal/AnimatedType.h"
#include "kestal/Bitmap.h"
#include "kestal/Curve.h"
#include "kestal/NodeHandles.h"
#include "kestal/Path.h"
#include "kestal/SampleInterpolation.h"

namespace Kestal::DataObjects {

namespace {

// Handles the values of an enumeration as raw bytes of its width, so one class serves them all.
// Moving a value is a plain copy, as nothing has to be destroyed at the old place.
class EnumDefinition : public TypeDefinition {
 public:
  EnumDefinition(TypeIndex type, int width, int alignment, bool isUnsigned, ArrayView<GenericEnumItem const> items)
      : TypeDefinition(Enumeration, Detail::getTypeNameFromTypeIndex(type, Detail::TypeNameFormat::Full), type, width,
                       alignment),
        mIsUnsigned(isUnsigned),
        mItems(items) {
    mIsTrivial = true;
  }
  ArrayView<GenericEnumItem const> getEnumItems() const override { return mItems; }
  bool valuesEqual(void const* a, void const* b) const override { return !std::memcmp(a, b, getSize()); }
  // The default is 0, whether or not an item has that value.
  void constructDefaultValue(void* at) const override { std::memset(at, 0, getSize()); }
  void constructCopyValue(void* at, void const* from) const override { std::memcpy(at, from, getSize()); }
  void relocateValue(void* at, void* from) const override { std::memcpy(at, from, getSize()); }
  void destructValue(void*) const override {}
  void serialize(SerializationVisitor& visitor, void* value) const override {
    int width = int(getSize());
    if (ISerializer* serializer = visitor.getSerializer())
      return mIsUnsigned ? serializer->writeUnsigned(read(value), width) : serializer->writeInt(read(value), width);
    IDeserializer& deserializer = *visitor.getDeserializer();
    // The number is consumed even when no item matches, so the reader stands at the next value
    // either way.
    int64_t number = mIsUnsigned ? int64_t(deserializer.readUnsigned(width)) : deserializer.readInt(width);
    // A name that this version does not know: the value stays as it is.
    for (GenericEnumItem const& item : mItems)
      if (item.value == number) std::memcpy(value, &number, width);
  }

 private:
  int64_t read(void const* value) const {
    // Zeroed first, because a narrow value fills only its own bytes: on a little-endian machine a
    // one-byte 3 reads as 3. The width must not exceed 8.
    int64_t number = 0;
    std::memcpy(&number, value, getSize());  // no item is negative
    return number;
  }
  bool mIsUnsigned;
  ArrayView<GenericEnumItem const> mItems;
};

// Holders of all classes have one shape, and Entity is the first base of every entity class.
using AnyHolder = EntityHolder<Entity>;
// Uses the native definition of AnyHolder for a holder of any entity class; only the name, the
// type index and the class differ.
class HolderDefinition : public NativeTypeDefinition<AnyHolder> {
 public:
  HolderDefinition(TypeIndex type, EntityClassInfo const& entityClass)
      : NativeTypeDefinition<AnyHolder>(Holder), mClass(entityClass) {
    // The base class describes AnyHolder, so name and index are replaced by those of the actual
    // holder type. Lookups compare the index.
    mName = Detail::getTypeNameFromTypeIndex(type, Detail::TypeNameFormat::Full);
    mTypeIndex = type;
  }
  EntityClassInfo const* getEntityClass() const override { return &mClass; }
  void serialize(SerializationVisitor& visitor, void* value) const override {
    auto& holder = *static_cast<AnyHolder*>(value);
    // A holder owns its entity, so both directions must use this same kind of reference.
    constexpr auto owned = Kestal::Detail::EntityReferenceKind::Owned;
    if (ISerializer* serializer = visitor.getSerializer())
      Kestal::Detail::serializeEntityReference(*serializer, holder, mClass, owned);
    else
      holder = Kestal::Detail::deserializeEntityReference(*visitor.getDeserializer(), mClass, owned);
  }

 private:
  EntityClassInfo mClass;
};

// Lives until the process ends: static initialisers and exit handlers of any library may ask it.
struct Database {
  // Recursive, because a waiting callback runs under the lock and may register or look up types
  // itself.
  std::recursive_mutex lock;
  std::unordered_map<TypeIndex, Function<bool()>> waiting;
  std::unordered_map<TypeIndex, SharedPtr<TypeDefinition>> types;
  // What was looked up last under each hash. Every new value asks for its type, so this takes no lock.
  StaticArray<std::atomic<TypeDefinition*>, 1024> found{};

  template<class... T> void addNative() {
    (types.emplace(TypeIndex::of<T>(), makeSharedPtr<NativeTypeDefinition<T>>()), ...);
  }
};
Database* createDatabase() {
  auto* database = new Database;
  // Filled directly, not through registerNativeType: that would ask getDatabase for the static
  // that is still being initialised.
  database
      ->addNative<bool, int, unsigned int, float, String, Vector2, Pos, Dir, AffineTm, CompressedPos, CompressedNormal,
                  Rgb, Io::Path, Curve, ColorCurve, SampleInterpolation, OpaqueHandle, ExcludedNodes>();
  return database;
}
Database& getDatabase() {
  static Database* database = createDatabase();
  return *database;
}

}

// The database

TypeDatabase::ThreadContext& TypeDatabase::ThreadContext::get() {
  // One context per thread, made when the thread first asks for it.
  thread_local ThreadContext context;
  return context;
}
bool TypeDatabase::addDelayedRegistrationCallback(Function<bool()> const& callback, TypeIndex type, RegistrationType) {
  Database& database = getDatabase();
  std::lock_guard lock(database.lock);
  // True when the type is already known or the callback was taken; false when another callback is
  // waiting for the type, which then stays.
  return database.types.contains(type) || database.waiting.emplace(type, callback).second;
}
bool TypeDatabase::registerNativeType(SharedPtr<TypeDefinition> const& definition, TypeIndex type) {
  Database& database = getDatabase();
  std::lock_guard lock(database.lock);
  // The first definition wins. A later one is dropped without being changed, and the answer is
  // still true.
  if (database.types.contains(type)) return true;
  // Must come before the definition can be found: the cache check in the lookup relies on the
  // index being that of the key.
  definition->mTypeIndex = type;
  database.types.emplace(type, definition);
  return true;
}
// Gives the definition of a type, or an empty pointer if it has none. Nothing is cached for an
// unknown type, so a later registration is still found.
SharedPtr<TypeDefinition> TypeDatabase::lookupNativeTypeDefinition(TypeIndex type) {
  // The database never gives a type up. Uncounted pointers keep the threads that make values out of each other's way.
  auto share = [](TypeDefinition* definition) { return SharedPtr<TypeDefinition>(definition, nullptr); };
  Database& database = getDatabase();
  auto& found = database.found[type.getHash() % database.found.size()];
  // Acquire pairs with the release below: a thread that sees the pointer also sees the finished
  // definition.
  if (auto* known = found.load(std::memory_order_acquire); known && known->getTypeIndex() == type) return share(known);

  std::lock_guard lock(database.lock);
  // The callback is taken out before it runs, so it runs once, and a lookup of the same type from
  // inside it does not start it again. Its result is not used; the search that follows decides.
  if (auto callback = database.waiting.extract(type)) callback.mapped()();
  auto entry = database.types.find(type);
  if (entry == database.types.end()) return {};
  found.store(entry->second.get(), std::memory_order_release);
  return share(entry->second.get());
}
SharedPtr<GroupTypeDefinition> TypeDatabase::lookupNativeGroupDefinition(TypeIndex type) {
  SharedPtr<TypeDefinition> definition = lookupNativeTypeDefinition(type);
  // A type that is known but not a group is answered like an unknown one.
  if (!definition || definition->getKind() != TypeDefinition::Group) return {};
  return staticPointerCast<GroupTypeDefinition>(definition);
}
// Stops the program when the definition is missing or belongs to another type.
void TypeDatabase::checkGroupDefinition(SharedPtr<GroupTypeDefinition> const& definition, TypeIndex type) {
  if (!definition || definition->getTypeIndex() != type) KESTAL_STOP();
}
void TypeDatabase::checkGroupProperty(PropertyLocator const& member, TypeIndex type, PropertyKind kind) {
  if (member.definition->kind != kind || member.definition->type->getTypeIndex() != type) KESTAL_STOP();
}
void TypeDatabase::deleteStaticRegistrationCallbacks() {
  Database& database = getDatabase();
  std::lock_guard lock(database.lock);
  // Types already registered stay; one whose callback is dropped here remains unknown until it is
  // registered another way.
  database.waiting.clear();
}
int TypeDatabase::countDelayedCallbacks() {
  Database& database = getDatabase();
  std::lock_guard lock(database.lock);
  return int(database.waiting.size());
}

String Detail::getTypeNameFromTypeIndex(TypeIndex type, TypeNameFormat) {
  // The demangler allocates the name with malloc, hence free. It returns null for a name it cannot
  // read, and then the raw name is used: "i" becomes "int".
  std::unique_ptr<char, void (*)(void*)> name(abi::__cxa_demangle(type.getName(), nullptr, nullptr, nullptr),
                                              std::free);
  char const* text = name ? name.get() : type.getName();
  return String::fromAscii(text, int(std::strlen(text)));
}
SharedPtr<GroupTypeDefinition> Detail::createGroupDefinition(String const& name, int version, GroupLayout&& layout) {
  return makeSharedPtr<GroupTypeDefinition>(name, version, std::move(layout));
}
bool Detail::autoRegisterExtendedEnum(TypeIndex type, int width, int alignment, bool isUnsigned,
                                      ArrayView<GenericEnumItem const> items) {
  // The definition is built in any case and discarded if the type already has one.
  return TypeDatabase::registerNativeType(makeSharedPtr<EnumDefinition>(type, width, alignment, isUnsigned, items),
                                          type);
}
bool Detail::autoRegisterEntityHolder(TypeIndex type, EntityClassInfo const& entityClass, bool) {
  return TypeDatabase::registerNativeType(makeSharedPtr<HolderDefinition>(type, entityClass), type);
}

}
