// The table of custom data types, with those that the host brings.
#include "cinema/src/CustomTypes.h"

#include <memory>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>

namespace {

// A type of the host: one class of values that copies, compares and streams itself.
template<class T> class HostType : public CustomDataTypeClass {
 public:
  HostType(Int32 id, char const* symbol) : mId(id), mSymbol(symbol) {}
  Int32 GetId() override { return mId; }
  CustomDataType* AllocData() override { return new T; }
  void FreeData(CustomDataType* data) override { delete data; }
  Bool CopyData(CustomDataType const* source, CustomDataType* dest, AliasTrans* translation) override {
    // Chosen at compile time: classes with a fitting CopyFrom get the translation, the others are
    // assigned and ignore it.
    if constexpr (requires(T & to, T const& from) { to.CopyFrom(from, translation); })
      static_cast<T*>(dest)->CopyFrom(*static_cast<T const*>(source), translation);
    else
      *static_cast<T*>(dest) = *static_cast<T const*>(source);
    return true;
  }
  Int32 Compare(CustomDataType const* a, CustomDataType const* b) override {
    // Tells only equal from different. The 1 says nothing about which is greater, so it cannot
    // serve for sorting.
    return *static_cast<T const*>(a) == *static_cast<T const*>(b) ? 0 : 1;
  }
  Bool WriteData(CustomDataType const* data, HyperFile* file) override {
    return static_cast<T const*>(data)->Write(*file);
  }
  Bool ReadData(CustomDataType* data, HyperFile* file, Int32) override { return static_cast<T*>(data)->Read(*file); }
  // May be null. The search by symbol passes over such types, and they are found by their id
  // alone.
  char const* GetResourceSym() override { return mSymbol; }

 private:
  Int32 mId;
  char const* mSymbol;
};

// Many threads may read the table at once, but a change needs the lock alone. The types lie behind
// pointers, so their addresses stay the same when the map grows, and a pointer handed out holds
// until its id is removed.
struct CustomTypes {
  struct Record {
    std::unique_ptr<CustomDataTypeClass> type;
    Int32 diskLevel;
  };
  std::shared_mutex lock;
  std::unordered_map<Int32, Record> byId;

  // Needs no lock: it runs while the static in GetCustomTypes is set up, which C++ does once while
  // other threads wait. The host's ids are therefore taken before AddCustomDataType can add one.
  CustomTypes() {
    auto const add = [this](CustomDataTypeClass* type) {
      byId[type->GetId()] = {std::unique_ptr<CustomDataTypeClass>(type), 0};
    };
    add(new HostType<Gradient>(1000481, "GRADIENT"));
    add(new HostType<SplineData>(1009060, "SPLINE"));
    add(new HostType<InExcludeData>(InExcludeData::ID, "IN_EXCLUDE"));
    add(new HostType<UnitScaleData>(200000275, "UNITSCALE"));
    add(new HostType<PriorityData>(1009369, "PRIORITY"));
    add(new HostType<DateTimeData>(1009398, "DATETIME"));
    add(new HostType<DescIDData>(1000486, nullptr));
    add(new HostType<MaterialAssignData>(200000027, nullptr));
  }
};

CustomTypes& GetCustomTypes() {
  static auto* const types = new CustomTypes;  // outlives every value that a static object still holds
  return *types;
}

}  // namespace

// The lock covers the search, not the use of the answer. Whoever holds the pointer must be done
// with it before RemoveCustomDataType is called for this id.
CustomDataTypeClass* FindCustomDataType(Int32 id) {
  CustomTypes& types = GetCustomTypes();
  std::shared_lock const guard(types.lock);
  auto const found = types.byId.find(id);
  return found == types.byId.end() ? nullptr : found->second.type.get();
}

// Owns the type from here on, also when it refuses it. If the id is taken, the first type stays,
// and the new one is deleted together with the unused record; after false the caller must not
// touch it.
Bool AddCustomDataType(CustomDataTypeClass* type, String const&, Int32, Int32 diskLevel) {
  if (!type) return false;
  std::unique_ptr<CustomDataTypeClass> owned(type);
  Int32 const id = type->GetId();
  CustomTypes& types = GetCustomTypes();
  std::lock_guard const guard(types.lock);
  return types.byId.try_emplace(id, CustomTypes::Record{std::move(owned), diskLevel}).second;
}

void RemoveCustomDataType(Int32 id) {
  CustomTypes& types = GetCustomTypes();
  std::lock_guard const guard(types.lock);
  // Deletes the type object as well. An unknown id changes nothing.
  types.byId.erase(id);
}

Int32 GetCustomDiskLevel(Int32 type) {
  CustomTypes& types = GetCustomTypes();
  std::shared_lock const guard(types.lock);
  auto const found = types.byId.find(type);
  // An unknown type gives 0 like those of the host, so the answer does not tell whether a type
  // exists.
  return found == types.byId.end() ? 0 : found->second.diskLevel;
}

// Looks through all types, for the table is ordered by id only. If two share a symbol, it is not
// fixed which one is found.
CustomDataTypeClass* FindCustomDataType(char const* symbol) {
  CustomTypes& types = GetCustomTypes();
  std::shared_lock const guard(types.lock);
  for (auto const& [id, record] : types.byId) {
    char const* const name = record.type->GetResourceSym();
    if (name && std::string_view(name) == symbol) return record.type.get();
  }
  return nullptr;
}
