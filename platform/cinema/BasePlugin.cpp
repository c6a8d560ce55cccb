/*
 * Keeps the table of registered plug-ins, where each entry pairs an owned record with the tree
 * node that callers see. PluginTable::Add takes the write lock, makes the module's top node if it
 * is missing, then hangs the plug-in's node below it through Insert. Lookups walk the table in
 * registration order under a shared lock and hand out plain node pointers. RemovePlugins takes the
 * table apart from the newest entry to the oldest, so plug-ins go before the module node they hang
 * from.
 */
#include "cinema/BasePlugin.h"

#include <memory>
#include <mutex>
#include <set>
#include <shared_mutex>
#include <utility>

#include "cinema/BitmapFilters.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "cinema/Registration.h"
#include "cinema/src/HostState.h"
#include "cinema/src/PluginTable.h"

namespace {

// Node types of the plug-in nodes themselves.
constexpr Int32 PluginNode = 9000101, SaverNode = 9000102;

struct TableEntry {
  std::unique_ptr<PluginRecord> record;
  BasePlugin* node = nullptr;
  // Null for the host's own plug-ins, which are grouped under a node named "Host".
  ModuleRecord* module = nullptr;
};

std::shared_mutex gTableLock;
std::vector<TableEntry> gEntries;  // module nodes included, in the order of registration
std::set<Int32> gRefusedIds;       // ids that a test wants refused

// The caller holds gTableLock. Module nodes are passed over even when type is 0, which matches any
// other type.
BasePlugin* FindEntry(Int32 id, Int32 type) {
  for (TableEntry const& entry : gEntries) {
    PluginRecord const& record = *entry.record;
    if (record.id == id && record.type != PluginType::Module && (type == 0 || record.type == type)) return entry.node;
  }
  return nullptr;
}

BasePlugin* FindModuleNode(ModuleRecord const* module) {
  for (TableEntry const& entry : gEntries)
    if (entry.module == module && entry.record->type == PluginType::Module) return entry.node;
  return nullptr;
}

// Needs a table with at least one entry. The first entry is a module node, so its siblings are the
// other module nodes.
BasePlugin* LastModuleNode() {
  BasePlugin* last = gEntries.front().node;
  while (last->GetNext()) last = last->GetNext();
  return last;
}

}  // namespace

// A node has no record until Insert links it, so these getters answer with neutral values before
// that.
Int32 BasePlugin::GetID() const { return mRecord ? mRecord->id : 0; }
Int32 BasePlugin::GetPluginType() const { return mRecord ? mRecord->type : PluginType::Module; }
Int32 BasePlugin::GetInfo() const { return mRecord ? mRecord->info : 0; }
Filename BasePlugin::GetFilename() const { return mRecord ? mRecord->file : Filename(); }
void* BasePlugin::GetPluginStructure() { return mRecord ? mRecord->structure : nullptr; }

BasePlugin::~BasePlugin() { BaseList2D::Free(mSaverSettings); }

Bool BasePlugin::ClassMessage(Int32 type, void* data) {
  if (type != NodeMessage::PrivateData || GetPluginType() != PluginType::SceneSaver || !data) return true;
  // Made at the first request, with the plug-in's id as node type, and kept until the destructor,
  // so later requests get the same settings.
  if (!mSaverSettings) mSaverSettings = BaseList2D::Alloc(GetID());
  static_cast<RetrievePrivateData*>(data)->data = mSaverSettings;
  return mSaverSettings != nullptr;
}

BasePlugin* FindPlugin(Int32 id, Int32 type) {
  std::shared_lock guard(gTableLock);
  return FindEntry(id, type);
}

BasePlugin* GetFirstPlugin() {
  std::shared_lock guard(gTableLock);
  return gEntries.empty() ? nullptr : gEntries.front().node;
}

// The earliest registered match wins. A name without a suffix gives 0 instead of matching entries
// that have none either.
Int32 FindSaverOf(Filename const& name) {
  String const suffix = name.GetSuffix();
  std::shared_lock guard(gTableLock);
  for (TableEntry const& entry : gEntries)
    if (!suffix.IsEmpty() && entry.record->suffix == suffix) return entry.record->id;
  return 0;
}

void FailRegistration(Int32 id) { gRefusedIds.insert(id); }

BasePlugin* PluginTable::Insert(PluginRecord record, ModuleRecord* module) {
  auto* const node =
      static_cast<BasePlugin*>(BaseList2D::Alloc(record.type == PluginType::BitmapSaver ? SaverNode : PluginNode));
  if (!node) return nullptr;
  node->SetName(record.name);
  if (record.type != PluginType::Module)
    node->InsertAsLastChild(FindModuleNode(module));
  else if (!gEntries.empty())
    node->InsertAfter(LastModuleNode());

  record.file = module ? module->file : Filename();
  gEntries.push_back({std::make_unique<PluginRecord>(std::move(record)), node, module});
  // The record sits on the heap, so this pointer stays valid when the vector grows and moves its
  // entries.
  node->mRecord = gEntries.back().record.get();
  return node;
}

Bool PluginTable::IsFree(Int32 id, Int32 type) {
  // A write lock although this is a query, because asking uses up a refusal set by
  // FailRegistration.
  std::unique_lock guard(gTableLock);
  return gRefusedIds.erase(id) == 0 && !FindEntry(id, type);
}

BasePlugin* PluginTable::Add(PluginRecord record) {
  ModuleRecord* const module = GetActiveModule();
  // Copied now because the record may be moved away before the failure path needs it.
  auto const destroy = record.destroy;
  BasePlugin* node = nullptr;
  {
    std::unique_lock guard(gTableLock);
    Bool const refused = gRefusedIds.erase(record.id) > 0 || FindEntry(record.id, record.type);
    if (!refused && !FindModuleNode(module)) Insert({.name = module ? module->file.GetFileString() : "Host"}, module);
    // Looked up again because allocating the module node may have failed, and then the plug-in is
    // not added.
    if (!refused && FindModuleNode(module)) node = Insert(std::move(record), module);
  }
  // A failed registration still disposes of what the caller passed in. This runs after the lock is
  // released, so destroy may look up plug-ins.
  if (!node && destroy) destroy();
  return node;
}

// Returns a copy of the matches, so callers can loop over it without holding the lock.
std::vector<BasePlugin*> PluginTable::OfType(Int32 type) {
  std::shared_lock guard(gTableLock);
  std::vector<BasePlugin*> found;
  for (TableEntry const& entry : gEntries)
    if (entry.record->type == type) found.push_back(entry.node);
  return found;
}

void* PluginTable::FindStructure(Int32 id, Int32 type) {
  BasePlugin* const plugin = FindPlugin(id, type);
  return plugin ? plugin->GetPluginStructure() : nullptr;
}

// Insert allocates its nodes by these two types.
void AddHostPlugins() {
  RegisterNodeType(
      {.type = PluginNode, .base = NodeType::ListNode, .create = []() -> BaseList2D* { return new BasePlugin; }});
  RegisterNodeType(
      {.type = SaverNode, .base = NodeType::ListNode, .create = []() -> BaseList2D* { return new BitmapSaverPlugin; }});
}

void RemovePlugins() {
  // An object may look up others while it dies, so each one leaves the table only after its end.
  while (!gEntries.empty()) {
    TableEntry& newest = gEntries.back();
    // Called without the lock, since a lookup from inside destroy takes it. The exchange clears
    // the pointer first, so destroy runs once.
    if (newest.record->destroy) std::exchange(newest.record->destroy, nullptr)();
    std::unique_lock guard(gTableLock);
    // Keeps the record alive to the end of this pass, because the node still points to it while it
    // is being freed.
    TableEntry const removed = std::move(gEntries.back());
    gEntries.pop_back();
    guard.unlock();
    removed.node->Remove();
    BasePlugin* node = removed.node;
    BaseList2D::Free(node);
  }
}
