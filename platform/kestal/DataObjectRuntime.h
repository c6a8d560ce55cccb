#pragma once

#include <limits>

#include "foundation/Any.h"
#include "foundation/ExtendedEnum.h"
#include "foundation/FlatMap.h"
#include "kestal/EntitySerialization.h"

namespace Kestal {

class DataObjectBase;
template<class T> class ListPropertyValue;

namespace DataObjects {

class BackingStore;
class GroupTypeDefinition;
class IPropertyValidator;
class PropertyDefinition;
class ValueStorage;

inline constexpr int64_t NO_OFFSET = std::numeric_limits<int64_t>::min();
enum class PropertyKind : int { Value = 0, List = 1 };

// shared, unchanged once registered
class TypeDefinition : public Polymorphic {
 public:
  enum Kind : int { Plain = 0, Enumeration = 1, Holder = 2, Group = 4 };
  TypeDefinition(Kind, String name, TypeIndex, int64_t size, int64_t alignment);
  int getKind() const { return mKind; }
  String const& getName() const { return mName; }
  TypeIndex getTypeIndex() const { return mTypeIndex; }
  int64_t getSize() const { return mSize; }
  int64_t getAlignment() const { return mAlignment; }
  // trivially copyable: stores copy whole lists as bytes, fill them from one default item and destroy nothing
  bool isTrivial() const { return mIsTrivial; }
  virtual bool conformsTo(SharedPtr<TypeDefinition> const&) const;  // the same definition
  virtual bool valuesEqual(void const*, void const*) const = 0;
  virtual void constructDefaultValue(void* at) const = 0;
  virtual void constructCopyValue(void* at, void const* from) const = 0;
  virtual void relocateValue(void* at, void* from) const = 0;  // moves it and ends the source
  virtual void destructValue(void* at) const = 0;
  virtual void serialize(SerializationVisitor&, void* value) const = 0;  // through serializeValue
  virtual ArrayView<GenericEnumItem const> getEnumItems() const { return {}; }
  virtual EntityClassInfo const* getEntityClass() const { return nullptr; }

 protected:
  friend class TypeDatabase;
  Kind mKind;
  String mName;
  TypeIndex mTypeIndex;  // of a group: known when it is registered
  int64_t mSize, mAlignment;
  bool mIsTrivial = false;
};

// traits of a definition
class UserData {
 public:
  template<class T> void setTrait(StringView key, T const&);  // the first value stays
  Any const* getTrait(StringView key) const;

 private:
  FlatMap<String, Any> mTraits;
};
class UserDataOwner {
 public:
  UserData& getMutableUserData() { return mUserData; }
  UserData const& getUserData() const { return mUserData; }

 private:
  UserData mUserData;
};

// One property of a group type; lives in the group's layout, unchanged once the group is registered.
class PropertyDefinition : public UserDataOwner {
 public:
  String name;
  SharedPtr<TypeDefinition> type;        // of a list: the items' type
  SharedPtr<TypeDefinition> storedType;  // what lies in the group's data: a value of the type, or the whole list
  int64_t dataOffset = NO_OFFSET, memberOffset = NO_OFFSET;
  PropertyKind kind = PropertyKind::Value;

  void setDefaultValue(void const*);  // copies; for a group value: the address of its data
  void const* getDefaultValue() const;
  void addValidator(SharedPtr<IPropertyValidator> const&);  // a second one goes through makeCompoundValidator
  bool hasValidator() const { return bool(mValidator); }
  // acceptable and its allowed form differs
  bool shouldStoreValidatedValue(void const* stored, void const* given) const;
  void storeValidatedValue(void* target, void const* given) const;
  bool validateValueInPlace(void*) const;  // true: changed

  // bodies in dataobjects/PropertyAccess.h and StoreValue.h; results: true when something was written
  template<class T, class Storage> bool setValue(Storage&, T&&) const;
  template<class T, class Storage> T getValue(Storage const&) const;
  template<class T, class Storage> bool setRegularValueImpl(Storage&, T&&) const;
  template<class T, class Storage> bool setGroupOrObjectValueImpl(Storage&, T const&) const;

 private:
  SharedPtr<BackingStore> mDefault;
  SharedPtr<IPropertyValidator> mValidator;
};
// bodies in dataobjects/ListProperty.h
class ListPropertyDefinition : public PropertyDefinition {
 public:
  template<class T> void setListItemsData(ValueStorage&, ListPropertyValue<T>&&) const;  // leaves what it stored
  template<class T> void setListItemsData(ValueStorage&, ListPropertyValue<T> const&) const;
  template<class T> void setListItems(ValueStorage&, ArrayView<T const>) const;
  template<class T> void appendListItem(ValueStorage&, T&&) const;
  template<class T> void setListItem(ValueStorage&, int64_t index, T&&) const;
};
// what a group's member is
struct PropertyLocator {
  PropertyDefinition const* definition = nullptr;
};

class IStorageObserver : public Polymorphic {
 public:
  virtual void propertyChanged(PropertyDefinition const&, ValueStorage const& before) {}
  virtual void objectChanged(ValueStorage const& before) {}
};
// Tells observers, which are not owned and never copied with the object, on the thread that changes it. An observer may
// add and remove observers while it is told.
class Observable {
 public:
  Observable() = default;
  Observable(Observable const&) {}
  Observable& operator=(Observable const&) { return *this; }
  void observeProperty(PropertyDefinition const&, ValueStorage const& before);
  void observeObject(ValueStorage const& before);
  bool isObserved() const { return !mObservers.empty(); }
  void addObserver(IStorageObserver*);
  void removeObserver(IStorageObserver*);

 private:
  template<class Call> void tell(Call const&);
  Stack<IStorageObserver*> mObservers;
};

// Values of one type side by side: the one value of a group, or the items of a list. Shared by all that show the same
// values; whoever writes takes one of its own first.
class BackingStore : public Noncopyable {
 public:
  explicit BackingStore(SharedPtr<TypeDefinition> type) : mType(std::move(type)) {}
  ~BackingStore();
  void* getData() const { return mData; }
  int64_t getCount() const { return mCount; }
  void* getValue(int64_t i) const { return static_cast<char*>(mData) + i * mType->getSize(); }
  void append(void const* values, int64_t count);  // copies of them
  void resize(int64_t count, void const* fill);    // null: default values
  void reserve(int64_t count);
  void moveOut(void* target);  // the last value

 private:
  void grow(int64_t count);
  SharedPtr<TypeDefinition> mType;
  void* mData = nullptr;
  int64_t mCount = 0, mCapacity = 0;
};

// base of every group object, at the same address
class ValueStorage : public Observable {
 public:
  ValueStorage() = default;
  ValueStorage(ValueStorage const&) = default;
  ValueStorage& operator=(ValueStorage const&) = default;  // shares definition and store, leaves observers alone
  SharedPtr<TypeDefinition> const& getType() const { return mType; }
  SharedPtr<BackingStore> const& getStore() const { return mStore; }
  void reset(SharedPtr<TypeDefinition> const&, void const* data);  // null: the defaults, in a store of its own
  void refer(SharedPtr<TypeDefinition> const&, SharedPtr<BackingStore> const&, int64_t dataOffset);
  void const* getData() const { return mData; }
  void* getMutableData() {
    if (mStore.getStrongCount() != 1) reset(SharedPtr<TypeDefinition>(mType), mData);
    return mData;
  }

 private:
  SharedPtr<TypeDefinition> mType;
  SharedPtr<BackingStore> mStore;
  int64_t mDataOffset = NO_OFFSET;
  void* mData = nullptr;  // the store's data at that offset: every read passes here
};

struct ListData {
  void* items = nullptr;
  int64_t count = 0;
};
// shared, copied when written
class ListValue {
 public:
  explicit ListValue(SharedPtr<TypeDefinition> item) : mItemType(std::move(item)) {}
  void resize(int64_t count, void const* fill = nullptr);
  void reserve(int64_t count);
  void appendValues(void const* values, int64_t count);
  ListData getListData() const { return mStore ? ListData{mStore->getData(), mStore->getCount()} : ListData(); }
  ListData getMutableListData();
  void const* getItemData(int64_t i) const { return mStore->getValue(i); }
  void* getMutableItemData(int64_t i) { return getOwnStore().getValue(i); }
  bool areValuesEqual(ListValue const&) const;
  SharedPtr<TypeDefinition> const& getItemType() const { return mItemType; }
  SharedPtr<BackingStore> const& getStore() const { return mStore; }

 private:
  BackingStore& getOwnStore();
  SharedPtr<TypeDefinition> mItemType;
  SharedPtr<BackingStore> mStore;  // empty: no items yet
};
struct MutableListItemValueStorageWrapper {
  ListValue& list;
  int64_t index;
};

// where a group type's members and values lie
struct GroupLayout {
  int64_t storageOffset = NO_OFFSET;
  Stack<SharedPtr<PropertyDefinition>> properties;  // in declaration order
  int64_t dataSize = 0, dataAlignment = 1;
  void setupPropertyLocator(ValueStorage& group, PropertyLocator& member) const;  // by position
  void setupGroupStub(SharedPtr<TypeDefinition> const&, SharedPtr<BackingStore> const&, void* location, void* stub,
                      int64_t stubSize) const;
};
// Notes the layout of a group while its constructor runs on a scratch object; current on its thread while it exists.
class GroupLayoutRegistrar : public Noncopyable {
 public:
  GroupLayoutRegistrar(GroupLayout&, void* scratch, int64_t size);
  ~GroupLayoutRegistrar();
  void registerGroup(ValueStorage&, Optional<TypeIndex>);
  void registerProperty(String const& name, SharedPtr<TypeDefinition> const&, TypeIndex, PropertyKind,
                        PropertyLocator& member);
  void finalizeRegistration();

 private:
  int64_t getOffset(void const* member) const;
  GroupLayout& mLayout;
  char const* mScratch;
  int64_t mSize;
  GroupLayoutRegistrar* mOuter;
};

class GroupTypeDefinition : public TypeDefinition {
 public:
  GroupTypeDefinition(String name, int version, GroupLayout&&);
  GroupLayout const& getLayout() const { return mLayout; }
  bool valuesEqual(void const*, void const*) const override;
  void constructDefaultValue(void*) const override;
  void constructCopyValue(void*, void const*) const override;
  void relocateValue(void*, void*) const override;
  void destructValue(void*) const override;
  void serialize(SerializationVisitor&, void*) const override;  // every property by name

 private:
  template<class Construct> void constructAll(void* at, Construct const&) const;
  GroupLayout mLayout;
};

// All type definitions of the process, under one recursive lock. A group's callback runs before its first look-up.
class TypeDatabase {
 public:
  enum class RegistrationType : int { Group = 1 };
  struct ThreadContext {
    GroupLayoutRegistrar* registrar = nullptr;
    ValueStorage* groupStorage = nullptr;
    static ThreadContext& get();
  };
  static bool addDelayedRegistrationCallback(Function<bool()> const&, TypeIndex, RegistrationType);
  static bool registerNativeType(SharedPtr<TypeDefinition> const&, TypeIndex);
  static SharedPtr<TypeDefinition> lookupNativeTypeDefinition(TypeIndex);  // this and the next: empty when absent
  static SharedPtr<GroupTypeDefinition> lookupNativeGroupDefinition(TypeIndex);
  // this and the next throw StopException
  static void checkGroupDefinition(SharedPtr<GroupTypeDefinition> const&, TypeIndex);
  static void checkGroupProperty(PropertyLocator const&, TypeIndex, PropertyKind);
  static void deleteStaticRegistrationCallbacks();
  static int countDelayedCallbacks();
  // bodies in dataobjects/GroupRegistration.h and PropertyDeclaration.h
  template<class T> static void registerGroup(DataObjectBase*);
  // true: new, the options are to be applied
  template<class T> static bool registerProperty(PropertyLocator&, PropertyKind, char const* name);
};

namespace Detail {
enum class TypeNameFormat : int { Full = 1 };
String getTypeNameFromTypeIndex(TypeIndex, TypeNameFormat);  // "Kestal::Nubrix::BumpData"
// version 1 everywhere
SharedPtr<GroupTypeDefinition> createGroupDefinition(String const& name, int version, GroupLayout&&);
// this and the next: true when an equal type is there already
bool autoRegisterExtendedEnum(TypeIndex, int width, int alignment, bool isUnsigned, ArrayView<GenericEnumItem const>);
bool autoRegisterEntityHolder(TypeIndex, EntityClassInfo const&, bool);
}

}

// any group object seen without its type
class GenericDataObject : public DataObjects::ValueStorage {
 public:
  void assign(GenericDataObject const&);  // of the same type; shares its values
  SharedPtr<DataObjects::GroupTypeDefinition> getTypeDefinition() const;
  bool areStoredValuesEqual(GenericDataObject const&) const;
  DataObjects::PropertyDefinition const* findProperty(StringView name) const;
  void const* getValueData(DataObjects::PropertyDefinition const&) const;
  // empty: no such name or another type; bodies in dataobjects/PropertyAccess.h
  template<class T> Optional<T> getValue(StringView name) const;
  template<class T> bool setValue(StringView name, T const&);  // false likewise
  void serialize(SerializationVisitor&);
};

}
