/*
 * Maps ids to values in two parallel vectors that keep the order of insertion and are searched
 * from the front. The setters go through Store, and a change of entries ends in Touched, which
 * raises the dirty count here and in the containers around this one and informs the node, if there
 * is one. For that to work an inner container has to know its outer one, so code that brings
 * values in sets mOuter or calls Adopt. Both vectors must change together, as an index into one is
 * used for the other.
 */
#include "cinema/BaseContainer.h"

#include <algorithm>

#include "cinema/BaseLink.h"
#include "cinema/BaseList2D.h"
#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"

namespace {

// The preset stands in only for an absent id, which Find reports as -1. An entry of another type
// is left to the getter of GeData.
template<class T> T ReadAt(std::vector<GeData> const& values, Int32 index, T (GeData::*read)() const, T const& preset) {
  return index < 0 ? preset : (values[index].*read)();
}

}  // namespace

// The outer container, node and dirty count are not taken from the source, since the copy has a
// place of its own. Its inner containers have to be pointed at it.
BaseContainer::BaseContainer(BaseContainer const& other) : mId(other.mId), mIds(other.mIds), mValues(other.mValues) {
  Adopt();
}

BaseContainer::BaseContainer(BaseContainer&& other) noexcept : mId(other.mId) {
  mIds.swap(other.mIds);
  mValues.swap(other.mValues);
  Adopt();
  // After the swap, entries here mean that the source has lost them, which is a change for whoever
  // watches it.
  if (!mIds.empty()) other.Touched();
}

BaseContainer& BaseContainer::operator=(BaseContainer const& other) {
  // The temporary is finished before the old values go, so a container may be assigned from one
  // that lies inside it.
  return this == &other ? *this : *this = BaseContainer(other);
}

BaseContainer& BaseContainer::operator=(BaseContainer&& other) {
  if (this == &other) return *this;
  // Compared before the swap, so that equal content raises no change here. The comparison leaves
  // out mId, so a new id alone is not reported.
  Bool const same = *this == other;
  mId = other.mId;
  mIds.swap(other.mIds);
  mValues.swap(other.mValues);
  Adopt();
  // The swap gave the former values to the source; they are released here instead of living on
  // there.
  other.Clear();
  if (!same) Touched();
  return *this;
}

Int32 BaseContainer::GetId() const { return mId; }
void BaseContainer::SetId(Int32 id) { mId = id; }

Int32 BaseContainer::Find(Int32 id) const {
  // Append and InsertAfter may add an id twice; reading, Store and Remove then meet the first one.
  auto const found = std::find(mIds.begin(), mIds.end(), id);
  return found == mIds.end() ? -1 : Int32(found - mIds.begin());
}

void BaseContainer::Adopt() {
  for (GeData& value : mValues)
    if (BaseContainer* const inner = value.FindContainer()) inner->mOuter = this;
}

void BaseContainer::Touched() {
  // Relaxed order is enough for the count itself; it does not order access to the values between
  // threads.
  mDirty.fetch_add(1, std::memory_order_relaxed);
  // Climbs to the outermost container, so a change two levels down is counted at three levels, and
  // a node at any of them hears of it.
  if (mOuter) mOuter->Touched();
  if (mNode) NodeCore::RaiseData(*mNode);
}

void BaseContainer::Store(Int32 id, GeData&& value) {
  Int32 const index = Find(id);
  // Storing an equal value is no change: nothing is marked dirty, and the old value stays where it
  // is.
  if (index >= 0 && mValues[index] == value) return;
  if (BaseContainer* const inner = value.FindContainer()) inner->mOuter = this;
  if (index >= 0) {
    mValues[index] = std::move(value);
  } else {
    mIds.push_back(id);
    mValues.push_back(std::move(value));
  }
  Touched();
}

// --- reading ---

GeData const& BaseContainer::GetData(Int32 id) const {
  // A reference is returned, so an absent id needs an empty value that outlives the call.
  static GeData const kNone;
  Int32 const index = Find(id);
  return index < 0 ? kNone : mValues[index];
}

Bool BaseContainer::GetBool(Int32 id, Bool preset) const { return ReadAt(mValues, Find(id), &GeData::GetBool, preset); }

Int32 BaseContainer::GetInt32(Int32 id, Int32 preset) const {
  return ReadAt(mValues, Find(id), &GeData::GetInt32, preset);
}

Int64 BaseContainer::GetInt64(Int32 id, Int64 preset) const {
  return ReadAt(mValues, Find(id), &GeData::GetInt64, preset);
}

// The preset passes through Int64 and back without losing bits: 2^64 - 1 goes in as -1 and comes
// out unchanged.
UInt64 BaseContainer::GetUInt64(Int32 id, UInt64 preset) const { return UInt64(GetInt64(id, Int64(preset))); }

Float BaseContainer::GetFloat(Int32 id, Float preset) const {
  return ReadAt(mValues, Find(id), &GeData::GetFloat, preset);
}

Vector BaseContainer::GetVector(Int32 id, Vector const& preset) const {
  return ReadAt(mValues, Find(id), &GeData::GetVector, preset);
}

String BaseContainer::GetString(Int32 id, String const& preset) const {
  return ReadAt(mValues, Find(id), &GeData::GetString, preset);
}

Filename BaseContainer::GetFilename(Int32 id, Filename const& preset) const {
  return ReadAt(mValues, Find(id), &GeData::GetFilename, preset);
}

BaseTime BaseContainer::GetTime(Int32 id, BaseTime const& preset) const {
  return ReadAt(mValues, Find(id), &GeData::GetTime, preset);
}

void* BaseContainer::GetPointer(Int32 id, void* preset) const {
  return ReadAt(mValues, Find(id), &GeData::GetPointer, preset);
}

Int32 BaseContainer::GetType(Int32 id) const { return GetData(id).GetType(); }

BaseContainer BaseContainer::GetContainer(Int32 id) const {
  // The result is a copy, so changes to it do not reach this container; FindContainer gives access
  // in place. An absent id yields an empty container.
  BaseContainer const* const inner = FindContainer(id);
  return inner ? *inner : BaseContainer();
}

BaseContainer* BaseContainer::FindContainer(Int32 id) {
  Int32 const index = Find(id);
  return index < 0 ? nullptr : mValues[index].FindContainer();
}

BaseContainer const* BaseContainer::FindContainer(Int32 id) const {
  return const_cast<BaseContainer*>(this)->FindContainer(id);
}

CustomDataType* BaseContainer::FindCustomData(Int32 id, Int32 customType) const {
  return GetData(id).GetCustomData(customType);
}

BaseLink* BaseContainer::GetBaseLink(Int32 id) const { return GetData(id).GetBaseLink(); }

BaseList2D* BaseContainer::GetLink(Int32 id, BaseDocument const* doc, Int32 instanceOf) const {
  return GetData(id).GetLink(doc, instanceOf);
}

BaseObject* BaseContainer::GetObjectLink(Int32 id, BaseDocument const* doc) const {
  // The cast holds because GetLink is asked for instances of Object only.
  return static_cast<BaseObject*>(GetLink(id, doc, NodeType::Object));
}

// --- writing ---

void BaseContainer::SetBool(Int32 id, Bool value) { Store(id, value); }
void BaseContainer::SetInt32(Int32 id, Int32 value) { Store(id, value); }
void BaseContainer::SetInt64(Int32 id, Int64 value) { Store(id, value); }
void BaseContainer::SetUInt64(Int32 id, UInt64 value) { Store(id, value); }
void BaseContainer::SetFloat(Int32 id, Float value) { Store(id, value); }
void BaseContainer::SetVector(Int32 id, Vector const& value) { Store(id, value); }
void BaseContainer::SetString(Int32 id, String const& value) { Store(id, value); }
void BaseContainer::SetFilename(Int32 id, Filename const& value) { Store(id, value); }
void BaseContainer::SetTime(Int32 id, BaseTime const& value) { Store(id, value); }
void BaseContainer::SetPointer(Int32 id, void* value) { Store(id, GeData::FromPointer(value)); }
void BaseContainer::SetContainer(Int32 id, BaseContainer const& value) { Store(id, value); }
void BaseContainer::SetLink(Int32 id, C4DAtom* target) { Store(id, target); }
void BaseContainer::SetData(Int32 id, GeData const& value) { Store(id, GeData(value)); }

GeData* BaseContainer::Append(Int32 id, GeData const& value) {
  // With no values yet the position is null, which InsertAfter takes as the front.
  return InsertAfter(id, value, mValues.empty() ? nullptr : &mValues.back());
}

GeData* BaseContainer::InsertAfter(Int32 id, GeData const& value, GeData const* after) {
  GeData copy(value);  // first: `value` may lie in this container
  // Null puts the entry in front. Otherwise after must point into mValues: behind the third value
  // the index is 2 + 1 = 3.
  auto const index = after ? after - mValues.data() + 1 : 0;
  if (index < 0 || index > Int64(mValues.size())) return nullptr;
  mIds.insert(mIds.begin() + index, id);
  GeData& stored = *mValues.insert(mValues.begin() + index, std::move(copy));
  if (BaseContainer* const inner = stored.FindContainer()) inner->mOuter = this;
  Touched();
  // Points into the vector, so a later insertion or removal can make it void.
  return &stored;
}

// An absent id gives -1, which RemoveAt refuses with false.
Bool BaseContainer::Remove(Int32 id) { return RemoveAt(Find(id)); }

Bool BaseContainer::RemoveAt(Int32 index) {
  if (index < 0 || index >= Int32(mIds.size())) return false;
  mIds.erase(mIds.begin() + index);
  mValues.erase(mValues.begin() + index);
  Touched();
  return true;
}

void BaseContainer::Clear() {
  // Clearing an empty container is no change and must not mark the node dirty.
  if (mIds.empty()) return;
  mIds.clear();
  mValues.clear();
  Touched();
}

Int32 BaseContainer::IdAt(Int32 index) const { return index >= 0 && index < Int32(mIds.size()) ? mIds[index] : -1; }

GeData* BaseContainer::DataAt(Int32 index) {
  return index >= 0 && index < Int32(mIds.size()) ? &mValues[index] : nullptr;
}

GeData const* BaseContainer::DataAt(Int32 index) const { return const_cast<BaseContainer*>(this)->DataAt(index); }

void BaseContainer::Merge(BaseContainer const& from) {
  if (this == &from) return;
  if (mIds.empty()) {  // mostly the presets of a new node: there are many, and few get more entries
    mIds.reserve(from.mIds.size());
    mValues.reserve(from.mValues.size());
  }
  // Entries of from replace those with the same id, others stay, and equal values raise no change
  // because Store filters them out.
  for (std::size_t i = 0; i < from.mIds.size(); ++i) SetData(from.mIds[i], from.mValues[i]);
}

Bool BaseContainer::CopyTo(BaseContainer* dest, COPYFLAGS flags, AliasTrans* translation) const {
  if (!dest) return false;
  if (dest == this) return true;
  // Copied aside first: dest may be the container around this one, and replacing its values would
  // destroy the source while it is read.
  std::vector<GeData> values(mValues.size());
  for (std::size_t i = 0; i < values.size(); ++i) values[i].CopyFrom(mValues[i], flags, translation);
  dest->mId = mId;
  dest->mIds = mIds;
  dest->mValues = std::move(values);
  dest->Adopt();
  // Reported without a comparison, so unlike assignment an equal copy also counts as a change.
  dest->Touched();
  return true;
}

UInt32 BaseContainer::GetDirty() const { return mDirty.load(std::memory_order_relaxed); }

Bool BaseContainer::operator==(BaseContainer const& other) const {
  return mIds == other.mIds && mValues == other.mValues;
}

BrowseContainer::BrowseContainer(BaseContainer* container) : mContainer(container) {}
BrowseContainer::BrowseContainer(BaseContainer const* container) : mContainer(const_cast<BaseContainer*>(container)) {}

Bool BrowseContainer::GetNext(Int32* id, GeData** value) {
  // mNext is a position, not a pointer, so entries appended during the walk are still reached,
  // while removing the one just given makes the walk skip its successor. A null container ends at
  // once.
  GeData* const data = mContainer ? mContainer->DataAt(mNext) : nullptr;
  if (!data) return false;
  if (id) *id = mContainer->IdAt(mNext);
  if (value) *value = data;
  ++mNext;
  return true;
}
