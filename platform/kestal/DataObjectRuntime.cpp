/*
 * Handles values whose type and layout are known only at run time. A registrar measures where the
 * members of a scratch object lie and gives each property a place in a packed data block;
 * finalizeRegistration must run before a GroupTypeDefinition takes the layout, because the block's
 * size and alignment come from it. BackingStore keeps runs of such values and leaves construction,
 * copying and destruction to their TypeDefinition, while ValueStorage refers to a place inside a
 * store. GenericDataObject compares, assigns and serializes whole groups on top of this and tells
 * observers about changes.
 */
#include "kestal/DataObjectRuntime.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "dataobjects/Validators.h"

namespace Kestal::DataObjects {

TypeDefinition::TypeDefinition(Kind kind, String name, TypeIndex type, int64_t size, int64_t alignment)
    : mKind(kind), mName(std::move(name)), mTypeIndex(type), mSize(size), mAlignment(alignment) {}
// Identity decides: two definitions with the same name and size do not conform to each other.
bool TypeDefinition::conformsTo(SharedPtr<TypeDefinition> const& other) const { return other.get() == this; }

// Null when there is no such trait; otherwise the result points into mTraits and is not a copy.
Any const* UserData::getTrait(StringView key) const {
  auto* trait = mTraits.find(key);
  return trait == mTraits.end() ? nullptr : &trait->value;
}

// Properties: defaults and validators

void PropertyDefinition::setDefaultValue(void const* value) {
  // `type` must be set by now. A store of one element lets the type itself copy the value and
  // later destruct it.
  auto store = makeSharedPtr<BackingStore>(type);
  store->append(value, 1);
  mDefault = std::move(store);
}
void const* PropertyDefinition::getDefaultValue() const { return mDefault ? mDefault->getData() : nullptr; }
void PropertyDefinition::addValidator(SharedPtr<IPropertyValidator> const& validator) {
  // The first validator is used as it is; each further one is combined with what is already there.
  mValidator = mValidator ? mValidator->makeCompoundValidator(validator) : validator;
}
// Needs a validator. False for a refused value, and also for one that would equal the stored value
// once validated, as storing it would change nothing.
bool PropertyDefinition::shouldStoreValidatedValue(void const* stored, void const* given) const {
  return mValidator->isValueAcceptable(given) && !mValidator->isValidatedValueEqualTo(given, stored);
}
void PropertyDefinition::storeValidatedValue(void* target, void const* given) const {
  mValidator->copyValidatedValue(target, given);
}
// Returns whether the value was written. A refused value gives way to the property's default or,
// where there is none, to the default of the type.
bool PropertyDefinition::validateValueInPlace(void* value) const {
  BackingStore fallback(type);
  void const* given = value;
  if (!mValidator->isValueAcceptable(value)) {
    fallback.resize(1, getDefaultValue());
    given = fallback.getData();
  }
  // Comparing the value with itself asks whether validation would alter it. The fallback skips
  // this test and is always copied, passing through the validator like any other value.
  if (given == value && mValidator->isValidatedValueEqualTo(value, value)) return false;
  mValidator->copyValidatedValue(value, given);
  return true;
}

// Observers

// The list may change while it is told: whoever has left by then hears nothing more.
template<class Call> void Observable::tell(Call const& call) {
  // The loop runs over a copy, so an observer may add or remove others during its call. One added
  // meanwhile is not in the copy and first hears of the next change.
  for (IStorageObserver* observer : Stack<IStorageObserver*>(mObservers))
    if (std::find(mObservers.begin(), mObservers.end(), observer) != mObservers.end()) call(*observer);
}
void Observable::observeProperty(PropertyDefinition const& property, ValueStorage const& before) {
  tell([&](IStorageObserver& observer) { observer.propertyChanged(property, before); });
}
void Observable::observeObject(ValueStorage const& before) {
  tell([&](IStorageObserver& observer) { observer.objectChanged(before); });
}
void Observable::addObserver(IStorageObserver* observer) { mObservers.push_back(observer); }
// Takes out one entry, so an observer added twice must be removed twice. An unknown observer is
// ignored.
void Observable::removeObserver(IStorageObserver* observer) {
  auto* found = std::find(mObservers.begin(), mObservers.end(), observer);
  if (found != mObservers.end()) mObservers.erase(int(found - mObservers.begin()));
}

// Stores

BackingStore::~BackingStore() {
  // The elements must be destructed through their type before the block goes; kestalFree only
  // returns the memory.
  resize(0, nullptr);
  kestalFree(mData);
}
void BackingStore::reserve(int64_t count) {
  if (count <= mCapacity) return;
  // Refuses a count whose size in bytes would overflow. The maximum with 1 avoids a division by
  // zero for a type without data, such as a group that has no properties.
  if (count > std::numeric_limits<int64_t>::max() / std::max<int64_t>(mType->getSize(), 1))
    throw OutOfMemoryException();
  void* data = kestalMalloc(count * mType->getSize(), mType->getAlignment());
  // mData changes first because getValue, used below as the target, must already address the new
  // block.
  void* old = std::exchange(mData, data);
  mCapacity = count;
  if (mType->isTrivial()) {
    if (mCount) std::memcpy(data, old, mCount * mType->getSize());
  } else
    for (int64_t i = 0; i < mCount; ++i)
      mType->relocateValue(getValue(i), static_cast<char*>(old) + i * mType->getSize());
  kestalFree(old);
}
void BackingStore::grow(int64_t count) {
  // Growing by half keeps repeated appends cheap. A full store of 100 asked for 101 reserves 150;
  // asked for 400 it reserves 400.
  if (count > mCapacity) reserve(std::max(count, mCapacity + mCapacity / 2));
}
void BackingStore::append(void const* values, int64_t count) {
  // Values of this very store move along with it.
  int64_t offset = static_cast<char const*>(values) - static_cast<char*>(mData);
  // This must be settled before grow, which may free the block that `values` points into. With
  // three 4-byte elements, offset 4 is the store's own second element, while offset 12 is already
  // outside.
  bool isOwn = offset >= 0 && offset < mCount * mType->getSize();
  grow(mCount + count);
  if (isOwn) values = static_cast<char*>(mData) + offset;
  if (mType->isTrivial()) {
    // Without the test an empty append could hand memcpy null pointers.
    if (count) std::memcpy(getValue(mCount), values, count * mType->getSize());
    mCount += count;
    return;
  }
  // mCount advances with each finished element, so if a copy throws, the destructor meets only
  // elements that were really built.
  for (int64_t i = 0; i < count; ++i, ++mCount)
    mType->constructCopyValue(getValue(mCount), static_cast<char const*>(values) + i * mType->getSize());
}
// New elements are copies of `fill`, or default values when it is null. A negative count stops the
// program, and capacity is kept when shrinking.
void BackingStore::resize(int64_t count, void const* fill) {
  if (count < 0) KESTAL_STOP();
  grow(count);
  if (mType->isTrivial())
    mCount = std::min(mCount, count);
  else
    while (mCount > count) mType->destructValue(getValue(--mCount));
  // Ten new plain elements come about as one constructed and then appends of 1, 2, 4 and 2. These
  // do not move the block they copy from, because grow has already made room for the full count.
  while (mCount < count) {
    int64_t first = mCount;
    fill ? mType->constructCopyValue(getValue(first), fill) : mType->constructDefaultValue(getValue(first));
    ++mCount;
    // Plain values: copies of the first, in blocks that double up to the size of a cache.
    if (mType->isTrivial())
      while (mCount < count) append(getValue(first), std::min({count - mCount, mCount - first, int64_t(4096)}));
  }
}

// Takes the last element, so the store must not be empty. Relocation also ends the life of the
// source, which is why lowering the count is enough; `target` must be raw memory.
void BackingStore::moveOut(void* target) { mType->relocateValue(target, getValue(--mCount)); }

void ValueStorage::reset(SharedPtr<TypeDefinition> const& type, void const* data) {
  auto store = makeSharedPtr<BackingStore>(type);
  // Null data gives the type's default value.
  store->resize(1, data);
  refer(type, store, 0);
}
// dataOffset is in bytes. The address is taken from the block as it stands now, and a store that
// later moves its block does not update it here.
void ValueStorage::refer(SharedPtr<TypeDefinition> const& type, SharedPtr<BackingStore> const& store,
                         int64_t dataOffset) {
  mType = type;
  mStore = store;
  mDataOffset = dataOffset;
  mData = static_cast<char*>(store->getData()) + dataOffset;
}

// Lists

BackingStore& ListValue::getOwnStore() {
  // Copy on write: a list that shares its store gets its own copy before it is changed, and the
  // others keep the old one. A list without a store comes through here too and receives an empty
  // one.
  if (mStore.getStrongCount() != 1) {
    auto store = makeSharedPtr<BackingStore>(mItemType);
    if (mStore) store->append(mStore->getData(), mStore->getCount());
    mStore = std::move(store);
  }
  return *mStore;
}
void ListValue::resize(int64_t count, void const* fill) { getOwnStore().resize(count, fill); }
void ListValue::reserve(int64_t count) { getOwnStore().reserve(count); }
void ListValue::appendValues(void const* values, int64_t count) { getOwnStore().append(values, count); }
ListData ListValue::getMutableListData() {
  // Must come before the pointer is taken, or writes through it would show in other lists that
  // share the store.
  getOwnStore();
  return getListData();
}
bool ListValue::areValuesEqual(ListValue const& other) const {
  // Lists that share a store are equal without looking at an item.
  if (mStore == other.mStore) return true;
  int64_t count = getListData().count;
  if (count != other.getListData().count) return false;
  for (int64_t i = 0; i < count; ++i)
    if (!mItemType->valuesEqual(getItemData(i), other.getItemData(i))) return false;
  return true;
}

// A value known by its definition, as SerializationVisitor::value takes it.
struct TypedValue {
  TypeDefinition const& type;
  void* value;
};
static void serializeValue(SerializationVisitor& visitor, TypedValue& typed) {
  typed.type.serialize(visitor, typed.value);
}

// what a list property keeps in its group's data
class ListDefinition : public TypeDefinition {
 public:
  // Describes the ListValue that lies in the group's block, not its items: size and alignment are
  // those of ListValue, and only the name comes from the item type.
  explicit ListDefinition(SharedPtr<TypeDefinition> item)
      : TypeDefinition(Plain, item->getName(), TypeIndex::of<ListValue>(), sizeof(ListValue), alignof(ListValue)),
        mItem(std::move(item)) {}
  bool valuesEqual(void const* a, void const* b) const override {
    return static_cast<ListValue const*>(a)->areValuesEqual(*static_cast<ListValue const*>(b));
  }
  void constructDefaultValue(void* at) const override { ::new (at) ListValue(mItem); }
  void constructCopyValue(void* at, void const* from) const override {
    ::new (at) ListValue(*static_cast<ListValue const*>(from));
  }
  void relocateValue(void* at, void* from) const override {
    ::new (at) ListValue(std::move(*static_cast<ListValue*>(from)));
    // After the move the source is destructed as well, so callers must treat it as raw memory and
    // not destruct it again.
    destructValue(from);
  }
  void destructValue(void* at) const override { static_cast<ListValue*>(at)->~ListValue(); }
  void serialize(SerializationVisitor& visitor, void* value) const override {
    auto& list = *static_cast<ListValue*>(value);
    int64_t count = list.getListData().count;
    if (ISerializer* serializer = visitor.getSerializer())
      serializer->writeInt(count, 8);
    else
      count = visitor.getDeserializer()->readInt(8);
    // Reading starts from an empty list, because exchangeBytes appends to what is there and counts
    // it.
    if (visitor.getDeserializer()) list = ListValue(mItem);
    // Up to 64 items are written singly even if they are plain; from 65 on they go as blocks. When
    // reading, false leads on to the loop below, so long lists stored item by item can be read
    // too.
    if (hasPlainBytes() && count > MOST_SINGLE_ITEMS && exchangeBytes(visitor, list, count)) return;
    for (int64_t i = 0; i < count; ++i) {
      // Grows with what is really there: the count comes from a file.
      if (visitor.getDeserializer()) list.resize(i + 1);
      TypedValue item{*mItem,
                      visitor.getDeserializer() ? list.getMutableItemData(i) : const_cast<void*>(list.getItemData(i))};
      if (!visitor.value({}, item)) throw Exception("The list is shorter than its count says");
    }
  }

 private:
  static constexpr int64_t MOST_SINGLE_ITEMS = 64, BLOCK = 64 << 20;

  // Handles of nodes are written by name.
  bool hasPlainBytes() const {
    // Groups go item by item even when trivial, since their kind is not Plain.
    return mItem->isTrivial() && mItem->getKind() == Plain && !(mItem->getTypeIndex() == TypeIndex::of<OpaqueHandle>());
  }

  // Long lists are blocks of bytes. False: the input has the items one by one.
  bool exchangeBytes(SerializationVisitor& visitor, ListValue& list, int64_t count) const {
    // Blocks hold whole items: 12-byte items go 5592405 to a block of 64 MiB. The maximum with 1
    // lets an item larger than a block still be written.
    int64_t const size = mItem->getSize(), most = std::max<int64_t>(BLOCK / size, 1);
    if (ISerializer* serializer = visitor.getSerializer()) {
      serializer->open(L"items");
      for (int64_t i = 0; i < count; i += most)
        serializer->writeBytes(list.getItemData(i), std::min(most, count - i) * size);
      serializer->close();
      return true;
    }
    IDeserializer& deserializer = *visitor.getDeserializer();
    if (!deserializer.open(L"items")) return false;
    while (list.getListData().count < count) {
      // A block must bring whole items and no more than are still missing. An empty one is refused
      // as well, since the loop would make no progress on it.
      Stack<uint8_t> const bytes = deserializer.readBytes();
      bool const fits =
          !bytes.empty() && bytes.size() % size == 0 && bytes.size() / size <= count - list.getListData().count;
      if (!fits) throw Exception("A stored list is damaged");
      list.appendValues(bytes.data(), bytes.size() / size);
    }
    deserializer.close();
    return true;
  }

  SharedPtr<TypeDefinition> mItem;
};

// Registration of a group's layout

GroupLayoutRegistrar::GroupLayoutRegistrar(GroupLayout& layout, void* scratch, int64_t size)
    : mLayout(layout),
      mScratch(static_cast<char const*>(scratch)),
      mSize(size),
      mOuter(std::exchange(TypeDatabase::ThreadContext::get().registrar, this)) {}
// Registrars can nest: the constructor made this one current and kept the former, so they must end
// in the reverse order of their creation.
GroupLayoutRegistrar::~GroupLayoutRegistrar() { TypeDatabase::ThreadContext::get().registrar = mOuter; }
int64_t GroupLayoutRegistrar::getOffset(void const* member) const {
  int64_t offset = static_cast<char const*>(member) - mScratch;
  if (offset < 0 || offset >= mSize) KESTAL_STOP();  // another object than the one under registration
  return offset;
}
// The storage need not lie at the start of the object; setupPropertyLocator and setupGroupStub use
// this offset to allow for that.
void GroupLayoutRegistrar::registerGroup(ValueStorage& storage, Optional<TypeIndex>) {
  mLayout.storageOffset = getOffset(&storage);
}
void GroupLayoutRegistrar::registerProperty(String const& name, SharedPtr<TypeDefinition> const& type, TypeIndex,
                                            PropertyKind kind, PropertyLocator& member) {
  if (!type) KESTAL_STOP();
  // Names must be unique within a group, because findProperty returns the first match.
  for (auto const& other : mLayout.properties)
    if (other->name == name) KESTAL_STOP();

  auto property = kind == PropertyKind::List ? SharedPtr<PropertyDefinition>(makeSharedPtr<ListPropertyDefinition>())
                                             : makeSharedPtr<PropertyDefinition>();
  property->name = name;
  property->type = type;
  // For a list, `type` stays that of one item, while storedType describes the ListValue kept in
  // the group's data.
  property->storedType = kind == PropertyKind::List ? makeSharedPtr<ListDefinition>(type) : type;
  property->kind = kind;
  property->memberOffset = getOffset(&member);
  // The raw pointer stays good when the property list grows or the layout moves, because the
  // definition itself is held by a shared pointer and stays where it is.
  member.definition = property.get();
  mLayout.properties.push_back(std::move(property));
}
void GroupLayoutRegistrar::finalizeRegistration() {
  // Rounds up to a multiple of the alignment. A 1-byte property followed by one of 8 bytes aligned
  // to 8 get offsets 0 and 8; a 4-byte one after them lands at 16 and ends at 20.
  auto alignTo = [](int64_t offset, int64_t alignment) { return (offset + alignment - 1) / alignment * alignment; };
  for (auto const& property : mLayout.properties) {
    TypeDefinition const& stored = *property->storedType;
    property->dataOffset = alignTo(mLayout.dataSize, stored.getAlignment());
    mLayout.dataSize = property->dataOffset + stored.getSize();
    mLayout.dataAlignment = std::max(mLayout.dataAlignment, stored.getAlignment());
  }
  // Padding at the end, 20 to 24 in that example, keeps each group aligned when several lie one
  // after another in a store.
  mLayout.dataSize = alignTo(mLayout.dataSize, mLayout.dataAlignment);
}

void GroupLayout::setupPropertyLocator(ValueStorage& group, PropertyLocator& member) const {
  // Turns the distance from the storage into an offset from the start of the object: a member 24
  // bytes behind a storage at offset 16 was registered at 40.
  int64_t offset = reinterpret_cast<char*>(&member) - reinterpret_cast<char*>(&group) + storageOffset;
  // Members are declared in the order of their addresses.
  auto* found = std::lower_bound(properties.begin(), properties.end(), offset,
                                 [](auto const& property, int64_t at) { return property->memberOffset < at; });
  if (found == properties.end() || (*found)->memberOffset != offset) KESTAL_STOP();
  member.definition = found->get();
}
void GroupLayout::setupGroupStub(SharedPtr<TypeDefinition> const& type, SharedPtr<BackingStore> const& store,
                                 void* location, void* stub, int64_t stubSize) const {
  // Clearing comes first, as it would wipe what is constructed next. The stub is no fully
  // constructed object: it holds a ValueStorage and the locators at their registered offsets, and
  // zeros elsewhere.
  std::memset(stub, 0, stubSize);
  auto* storage = ::new (static_cast<char*>(stub) + storageOffset) ValueStorage;
  // `location` must lie in the store's block, since just its distance from the start is kept.
  storage->refer(type, store, static_cast<char*>(location) - static_cast<char*>(store->getData()));
  for (auto const& property : properties)
    ::new (static_cast<char*>(stub) + property->memberOffset) PropertyLocator{property.get()};
}

// Groups

GroupTypeDefinition::GroupTypeDefinition(String name, int, GroupLayout&& layout)
    : TypeDefinition(Group, std::move(name), {}, layout.dataSize, layout.dataAlignment), mLayout(std::move(layout)) {
  // One non-trivial property makes the whole group non-trivial, and BackingStore then goes through
  // the type instead of copying bytes.
  mIsTrivial = std::all_of(mLayout.properties.begin(), mLayout.properties.end(),
                           [](auto const& property) { return property->storedType->isTrivial(); });
}
static void* getPlace(void* group, PropertyDefinition const& property) {
  return static_cast<char*>(group) + property.dataOffset;
}
static void const* getPlace(void const* group, PropertyDefinition const& property) {
  return static_cast<char const*>(group) + property.dataOffset;
}
// Compares property by property, so padding between them has no influence.
bool GroupTypeDefinition::valuesEqual(void const* a, void const* b) const {
  return std::all_of(mLayout.properties.begin(), mLayout.properties.end(), [&](auto const& property) {
    return property->storedType->valuesEqual(getPlace(a, *property), getPlace(b, *property));
  });
}
// If constructing a property throws, those already built are destructed in reverse order before
// the exception goes on. When the third fails, `done` is 2 and properties 1 and 0 are undone; the
// failed one is not touched.
template<class Construct> void GroupTypeDefinition::constructAll(void* at, Construct const& construct) const {
  int done = 0;
  try {
    for (; done < mLayout.properties.size(); ++done) construct(*mLayout.properties[done]);
  } catch (...) {
    while (done-- > 0) {
      PropertyDefinition const& property = *mLayout.properties[done];
      property.storedType->destructValue(getPlace(at, property));
    }
    throw;
  }
}
void GroupTypeDefinition::constructDefaultValue(void* at) const {
  constructAll(at, [&](PropertyDefinition const& property) {
    // A property's own default goes before the default of its type.
    if (void const* value = property.getDefaultValue())
      property.storedType->constructCopyValue(getPlace(at, property), value);
    else
      property.storedType->constructDefaultValue(getPlace(at, property));
  });
}
void GroupTypeDefinition::constructCopyValue(void* at, void const* from) const {
  constructAll(at, [&](PropertyDefinition const& property) {
    property.storedType->constructCopyValue(getPlace(at, property), getPlace(from, property));
  });
}
// Leaves `from` as raw memory. Nothing is rolled back here as it is in constructAll, so relocating
// a property must not throw.
void GroupTypeDefinition::relocateValue(void* at, void* from) const {
  for (auto const& property : mLayout.properties)
    property->storedType->relocateValue(getPlace(at, *property), getPlace(from, *property));
}
void GroupTypeDefinition::destructValue(void* at) const {
  for (auto const& property : mLayout.properties) property->storedType->destructValue(getPlace(at, *property));
}
void GroupTypeDefinition::serialize(SerializationVisitor& visitor, void* group) const {
  for (auto const& property : mLayout.properties) {
    void* value = getPlace(group, *property);
    TypedValue typed{*property->storedType, value};
    // The result is not looked at: a missing property is no error here, unlike a missing item in a
    // list.
    visitor.value(property->name, typed);
    // Files may hold what no setter would have let in.
    bool isSingle = property->kind == PropertyKind::Value;
    // Validators judge a single value of `type`, whereas a list property stores a ListValue, so
    // lists are left out.
    if (visitor.getDeserializer() && isSingle && property->hasValidator()) property->validateValueInPlace(value);
  }
}

}

namespace Kestal {

using namespace DataObjects;

SharedPtr<GroupTypeDefinition> GenericDataObject::getTypeDefinition() const {
  // The cast is unchecked; the type of the object must be a group definition.
  return staticPointerCast<GroupTypeDefinition>(getType());
}
bool GenericDataObject::areStoredValuesEqual(GenericDataObject const& other) const {
  // Objects of different types are never equal, even with the same layout; two objects without a
  // type are.
  if (getType() != other.getType()) return false;
  return !getType() || getTypeDefinition()->valuesEqual(getData(), other.getData());
}
void GenericDataObject::assign(GenericDataObject const& other) {
  if (getType() != other.getType()) KESTAL_STOP();
  // Without observers nobody needs the old state, which saves the comparison.
  if (!isObserved()) {
    ValueStorage::operator=(other);
    return;
  }
  ValueStorage before = *this;
  // The comparison must come before the assignment overwrites the old values. Equal values are
  // still assigned, but nobody is told.
  bool isEqual = areStoredValuesEqual(other);
  ValueStorage::operator=(other);
  if (!isEqual) observeObject(before);
}
// Null when the object has no type or no property has this name.
PropertyDefinition const* GenericDataObject::findProperty(StringView name) const {
  if (!getType()) return nullptr;
  for (auto const& property : static_cast<GroupTypeDefinition const&>(*getType()).getLayout().properties)
    if (property->name == name) return property.get();
  return nullptr;
}
void const* GenericDataObject::getValueData(PropertyDefinition const& property) const {
  return static_cast<char const*>(getData()) + property.dataOffset;
}
void GenericDataObject::serialize(SerializationVisitor& visitor) {
  if (visitor.getSerializer()) return getType()->serialize(visitor, const_cast<void*>(getData()));
  // Reading fills a copy and hands it to assign, so observers hear of one change to the whole
  // object, and of none if the values are the same. An exception during reading means assign is
  // not reached.
  GenericDataObject read = *this;
  getType()->serialize(visitor, read.getMutableData());
  assign(read);
}

}
