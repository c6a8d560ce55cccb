#include "cinema/Description.h"

#include "cinema/AtomArray.h"
#include "cinema/CustomData.h"
#include "cinema/GuiTypes.h"
#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/Resources.h"

namespace {

constexpr Int32 kRoot = 1000491;
constexpr Int32 kBasicGroup = 110050, kName = 900;

char const* GroupName(Int32 group) {
  switch (group) {
    case 802:
      return "Object";
    case 803:
      return "Tag";
    case 804:
      return "Material";
    case 805:
      return "Shader";
    case 806:
      return "Render Settings";
  }
  return "Basic";
}

}  // namespace

Description* Description::Alloc() { return new Description; }

void Description::Free(Description*& description) {
  delete description;
  description = nullptr;
}

Description::Description() { Clear(); }

void Description::Clear() {
  mById.clear();
  mItems.clear();
  mBrowsed = nullptr;
  Item& root = *mItems.emplace_back(std::make_unique<Item>());
  root.id = DescID({kRoot, DataType::Group});
  root.settings = &root.data;
  mById[kRoot] = &root;
}

Description::Item* Description::Find(Int32 id) const {
  auto const found = mById.find(id);
  return found == mById.end() ? nullptr : found->second;
}

// --- loading ---

Bool Description::LoadDescription(String const& name) {
  Clear();
  SharedDescription const file = FindDescription(name);
  if (!file) return false;
  Merge(*file);
  return true;
}

// A node has the parameters of every node, those of its family, and its own.
Bool Description::LoadDescription(Int32 id) {
  Clear();
  SharedDescription const own = FindDescription(id);
  if (!own) return false;
  NodeTypeInfo const* const type = FindNodeType(id);
  if (!type) {
    Merge(*own, id);
    return true;
  }

  auto const addGroup = [&](Int32 group) {
    BaseContainer settings = GetDefaults(DataType::Group);
    settings.SetString(DescKey::Name, GroupName(group));
    DescID const groupId({group, DataType::Group, NodeType::ListNode});
    if (!Find(group)) AddParameter(groupId, settings, {});
    return groupId;
  };
  if (!mSingle || (*mSingle)[0].id == kName) {
    BaseContainer name = GetDefaults(DataType::String);
    name.SetString(DescKey::Name, "Name");
    AddParameter(DescID({kName, DataType::String, NodeType::ListNode}), name, addGroup(kBasicGroup));
  }
  if (SharedDescription const family = type->base == id ? nullptr : FindDescription(type->base))
    Merge(*family, type->base);
  if (Item* const basic = Find(kBasicGroup)) {
    basic->data.SetString(DescKey::Name, GroupName(kBasicGroup));
    basic->data.SetBool(DescKey::Last, true);
  }
  Int32 const group = GroupOfFamily(type->base);
  Merge(*own, id, mSingle && !own->Find((*mSingle)[0].id) ? DescID() : addGroup(group));
  return true;
}

Bool Description::LoadNodes(AtomArray const& nodes, DESCFLAGS_DESC flags) {
  Clear();
  Int32 loaded = 0;
  for (Int32 i = 0; i < nodes.GetCount(); ++i) {
    if (!nodes.At(i)) continue;
    if (loaded++ == 0) {
      if (!nodes.At(i)->GetDescription(this, flags)) return false;
      continue;
    }
    // several nodes show what they have in common
    Description other;
    if (mSingle) other.SetSingleId(*mSingle);
    if (!nodes.At(i)->GetDescription(&other, flags)) return false;
    Description common;
    for (Item const* item = mItems[0]->down; item; item = NextOf(item)) {
      Item const* const match = other.Find(item->id[0].id);
      if (match && match->id[0].dataType == item->id[0].dataType)
        common.AddParameter(item->id, item->data, item->up->id);
    }
    common.mItems[0]->data = mItems[0]->data;
    mItems.swap(common.mItems);
    mById.swap(common.mById);
  }
  return loaded > 0;
}

void Description::Merge(Description const& other, Int32 creator, DescID const& group) {
  mItems[0]->data.Merge(other.mItems[0]->data);
  if (!mSingle) {
    for (Item const* item = other.mItems[0]->down; item; item = other.NextOf(item)) MergeItem(*item, creator, group);
    return;
  }
  // the single parameter with the groups around it
  std::vector<Item const*> path;
  for (Item const* item = other.Find((*mSingle)[0].id); item && item->up; item = item->up) path.push_back(item);
  for (auto item = path.rbegin(); item != path.rend(); ++item) MergeItem(**item, creator, group);
}

void Description::MergeItem(Item const& item, Int32 creator, DescID const& group) {
  IdLevel level = item.id[0];
  if (level.creator == 0) level.creator = creator;
  Bool const top = !item.up->up && level.dataType != DataType::Group;
  AddParameter(level, item.data, top ? group : item.up->id);
}

void Description::SetSingleId(DescID const& id) {
  mSingle = id.GetDepth() > 0 ? std::make_unique<DescID>(id) : nullptr;
}
DescID const* Description::GetSingleId() const { return mSingle.get(); }

// --- entries ---

BaseContainer* Description::GetParameterI(DescID const& id, AtomArray*) {
  Item* const item = Find(id[0].id);
  return item ? item->settings : nullptr;
}

Bool Description::CompleteId(DescID& id) const {
  Item const* const item = Find(id[0].id);
  if (!item || id.GetDepth() == 0) return false;
  id.SetLevel(0, item->id[0]);
  return true;
}

Bool Description::AddParameter(DescID const& id, BaseContainer const& entry, DescID const& group) {
  if (id.GetDepth() == 0 || id[0].id == kRoot) return false;
  Item* item = Find(id[0].id);
  if (!item) {
    item = mItems.emplace_back(std::make_unique<Item>()).get();
    mById[id[0].id] = item;
    item->settings = &item->data;
    item->up = group.GetDepth() > 0 ? Find(group[0].id) : nullptr;
    if (!item->up) item->up = mItems[0].get();
    (item->up->last ? item->up->last->next : item->up->down) = item;
    item->up->last = item;
  }
  item->id = id;
  item->data = entry;
  if (entry.GetType(DescKey::Gui) == DataType::None && id[0].dataType != DataType::Group)
    item->data.SetInt32(DescKey::Gui, GetDefaults(id[0].dataType).GetInt32(DescKey::Gui));
  return true;
}

BaseContainer Description::GetDefaults(Int32 dataType) {
  BaseContainer entry;
  if (dataType == DataType::Group) return entry;
  entry.SetBool(DescKey::Animate, true);
  Int32 gui = dataType;
  switch (dataType) {
    case DataType::Vector:
      gui = GuiId::Vector;
      break;
    case DataType::Colour:
      gui = GuiId::Colour;
      break;
    case DataType::Filename:
      gui = GuiId::FileName;
      break;
    case DataType::Link:
      gui = GuiId::Link;
      break;
    case 1009398:
      gui = GuiId::Date;
      break;
  }
  entry.SetInt32(DescKey::Gui, gui);
  if (CustomDataTypeClass* const type = FindCustomDataType(dataType)) type->GetDefaultProperties(entry);
  return entry;
}

// --- browsing ---

Description::Item* Description::NextOf(Item const* item) const {
  if (item->down) return item->down;
  while (item->up && !item->next) item = item->up;
  return item->next;
}

Bool Description::BrowseInit() {
  mBrowsed = mItems[0].get();
  return true;
}

Bool Description::GetNext(BaseContainer** entry, DescID& id, DescID& group) {
  Item const* const next = mBrowsed ? NextOf(mBrowsed) : nullptr;
  mBrowsed = next;
  if (!next) return false;
  if (entry) *entry = next->settings;
  id = next->id;
  group = next->up->up ? next->up->id : DescID();
  return true;
}

void Description::BrowseEnd() { mBrowsed = nullptr; }

Description::Entry* Description::GetFirstEntry() { return mItems[0]->down; }
Description::Entry* Description::Entry::GetNext() { return static_cast<Item*>(this)->next; }
Description::Entry* Description::Entry::GetDown() { return static_cast<Item*>(this)->down; }
