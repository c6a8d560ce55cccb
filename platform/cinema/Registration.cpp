/*
 * Enters plug-ins of all kinds into one table, each under its id and kind, with an action that
 * undoes the registration where there is something to undo. The node kinds share one helper that
 * also adds a type to the node registry; commands, custom GUIs and data types bring objects of
 * their own, which the host takes over. Help delegates are entered the same way, and a help
 * request later walks through them until one answers.
 */
#include "cinema/Registration.h"

#include <utility>

#include "cinema/BaseBitmap.h"
#include "cinema/CustomGui.h"
#include "cinema/Description.h"
#include "cinema/GeResource.h"
#include "cinema/HostInfo.h"
#include "cinema/Icons.h"
#include "cinema/Library.h"
#include "cinema/MessageData.h"
#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/CustomTypes.h"
#include "cinema/src/HostCommands.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/PluginTable.h"

namespace {

// The icon is copied: the plug-in frees its bitmap after the call.
void KeepIcon(Int32 id, BaseBitmap* icon) {
  if (icon) RegisterIconCopy(id, *icon);
}

// Every kind of node is a type in the registry and a plug-in in the table.
Bool AddNodePlugin(Int32 pluginType, NodeTypeInfo const& info, BaseBitmap* icon = nullptr, String const& suffix = {}) {
  // The checks run from left to right: a missing allocator or an id already taken in the table
  // ends here, before the node registry is touched.
  if (!info.alloc || !PluginTable::IsFree(info.type, pluginType) || !RegisterNodeType(info)) return false;
  // Captures the type number alone, because the info is a reference to a temporary of the caller
  // and is gone when this action runs.
  auto const destroy = [type = info.type] { NodeCore::UnregisterNodeType(type); };
  if (!PluginTable::Add({.id = info.type,
                         .type = pluginType,
                         .info = info.info,
                         .name = info.name,
                         .destroy = destroy,
                         .suffix = suffix}))
    return false;
  // Reached after both registrations have succeeded, so a refused plug-in leaves no icon behind.
  KeepIcon(info.type, icon);
  return true;
}

// The live record of a command with every operation filled in from its class.
template<class... Parent> CommandRecordOf<Parent...>* MakeCommandRecord(CommandDataOf<Parent...>* data) {
  using Data = CommandDataOf<Parent...>;
  // The parameter pack decides the form of the record: an empty pack and GeDialog* give two
  // different layouts, each paired with the command class of the same pack.
  auto* const record = new CommandRecordOf<Parent...>;
  record->instance = data;
  record->destroy = DestroyPlainData;
  // The casts turn pointers to members of the command class into the types that the record
  // declares. A pointer to a virtual member still calls the override of the actual object, so
  // plug-in classes need no table of their own. An operation added to the record needs a line here
  // too, or it stays unfilled.
  record->execute = static_cast<decltype(record->execute)>(&Data::Execute);
  record->getState = static_cast<decltype(record->getState)>(&Data::GetState);
  record->restoreLayout = static_cast<decltype(record->restoreLayout)>(&Data::RestoreLayout);
  record->getScriptName = static_cast<decltype(record->getScriptName)>(&Data::GetScriptName);
  record->getSubContainer = static_cast<decltype(record->getSubContainer)>(&Data::GetSubContainer);
  record->executeSubID = static_cast<decltype(record->executeSubID)>(&Data::ExecuteSubID);
  record->message = static_cast<decltype(record->message)>(&Data::Message);
  record->executeOptionID = static_cast<decltype(record->executeOptionID)>(&Data::ExecuteOptionID);
  return record;
}

template<class... Parent>
Bool AddCommandPlugin(Int32 id, String const& name, Int32 info, BaseBitmap* icon, CommandDataOf<Parent...>* data) {
  // The empty pack belongs to plug-ins built for an API below 21000, GeDialog* to those from 21000
  // on. At API 20000 the right side of the test below is true, so the form without a parent is
  // accepted and the other refused; at 21000 it is the reverse.
  constexpr Bool NeedsR20 = sizeof...(Parent) == 0;
  if (!data || NeedsR20 != (GetApiVersion() < 21000)) {
    // The host owns the command from the moment of the call, so a refused one is deleted here; the
    // caller must not touch it after a failure. For null the delete does nothing.
    delete data;
    return false;
  }
  // The record is made after the checks, so a refusal has just the command to clean up.
  auto* const live = MakeCommandRecord(data);
  // Whatever the record points to by then, the host ends the object that it was given.
  auto const destroy = [live, data] {
    delete data;
    delete live;
  };
  if (!PluginTable::Add(
          {.id = id, .type = PluginType::Command, .info = info, .name = name, .structure = live, .destroy = destroy}))
    return false;
  KeepIcon(id, icon);
  return true;
}

}  // namespace

Bool RegisterObjectPlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc, String const& description,
                          BaseBitmap* icon, Int32 diskLevel) {
  if (!AddNodePlugin(PluginType::Object,
                     {.type = id,
                      .base = NodeType::Object,
                      .name = name,
                      .info = info,
                      .alloc = std::move(alloc),
                      .description = description,
                      .diskLevel = diskLevel},
                     icon))
    return false;
  // Objects also get a command, and only once the type is registered, so a refused id leaves none
  // behind.
  AddObjectCommand(id);
  return true;
}

Bool RegisterTagPlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc, String const& description,
                       BaseBitmap* icon, Int32 diskLevel) {
  return AddNodePlugin(PluginType::Tag,
                       {.type = id,
                        .base = NodeType::Tag,
                        .name = name,
                        .info = info,
                        .alloc = std::move(alloc),
                        .description = description,
                        .diskLevel = diskLevel},
                       icon);
}

// The allocator may be empty if a fallback is given. When both are empty the shared helper refuses
// the plug-in. The type derives from the general list node, as it has no more specific base.
Bool RegisterNodePlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc, BaseBitmap* icon,
                        Int32 diskLevel, NodeAllocator fallback) {
  if (!alloc) alloc = std::move(fallback);
  return AddNodePlugin(PluginType::Node,
                       {.type = id,
                        .base = NodeType::ListNode,
                        .name = name,
                        .info = info,
                        .alloc = std::move(alloc),
                        .diskLevel = diskLevel},
                       icon);
}

// Takes no icon, so the helper's default of null applies and nothing is stored for the id.
Bool RegisterMaterialPlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc, String const& description,
                            Int32 diskLevel) {
  return AddNodePlugin(PluginType::Material, {.type = id,
                                              .base = NodeType::Material,
                                              .name = name,
                                              .info = info,
                                              .alloc = std::move(alloc),
                                              .description = description,
                                              .diskLevel = diskLevel});
}

Bool RegisterShaderPlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc, String const& description,
                          Int32 diskLevel) {
  return AddNodePlugin(PluginType::Shader, {.type = id,
                                            .base = NodeType::Shader,
                                            .name = name,
                                            .info = info,
                                            .alloc = std::move(alloc),
                                            .description = description,
                                            .diskLevel = diskLevel});
}

// The priority travels with the type info into the node registry; the table entry does not carry
// it.
Bool RegisterVideoPostPlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc, String const& description,
                             Int32 diskLevel, Int32 priority) {
  return AddNodePlugin(PluginType::VideoPost, {.type = id,
                                               .base = NodeType::VideoPost,
                                               .name = name,
                                               .info = info,
                                               .alloc = std::move(alloc),
                                               .description = description,
                                               .diskLevel = diskLevel,
                                               .priority = priority});
}

Bool RegisterSceneHookPlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc, Int32 priority,
                             Int32 diskLevel) {
  return AddNodePlugin(PluginType::SceneHook, {.type = id,
                                               .base = NodeType::SceneHook,
                                               .name = name,
                                               .info = info,
                                               .alloc = std::move(alloc),
                                               .diskLevel = diskLevel,
                                               .priority = priority});
}

// Loaders and savers have no base type of their own and derive from the list node; the plug-in
// kind in the table is what tells them apart.
Bool RegisterSceneLoaderPlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc,
                               String const& description) {
  return AddNodePlugin(PluginType::SceneLoader, {.type = id,
                                                 .base = NodeType::ListNode,
                                                 .name = name,
                                                 .info = info,
                                                 .alloc = std::move(alloc),
                                                 .description = description});
}

Bool RegisterSceneSaverPlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc, String const& description,
                              String const& suffix) {
  // The icon is passed as null to reach the suffix behind it. The suffix goes into the table entry
  // and not into the type info.
  return AddNodePlugin(PluginType::SceneSaver,
                       {.type = id,
                        .base = NodeType::ListNode,
                        .name = name,
                        .info = info,
                        .alloc = std::move(alloc),
                        .description = description},
                       nullptr, suffix);
}

// The table entry points straight at the plug-in's object, with no record in between, and its
// destroy action deletes that object.
Bool RegisterMessagePlugin(Int32 id, String const& name, Int32 info, MessageData* data) {
  if (!data) return false;
  auto const destroy = [data] { delete data; };
  return PluginTable::Add({.id = id,
                           .type = PluginType::Message,
                           .info = info,
                           .name = name,
                           .structure = data,
                           .destroy = destroy}) != nullptr;
}

// The two overloads differ in the command class alone. The template argument is deduced from it,
// and with it the API range for which the command is accepted.
Bool RegisterCommandPlugin(Int32 id, String const& name, Int32 info, BaseBitmap* icon, String const&,
                           CommandDataOf<GeDialog*>* data) {
  return AddCommandPlugin(id, name, info, icon, data);
}

Bool RegisterCommandPlugin(Int32 id, String const& name, Int32 info, BaseBitmap* icon, String const&,
                           CommandDataOf<>* data) {
  return AddCommandPlugin(id, name, info, icon, data);
}

Bool RegisterCustomGuiPlugin(String const& name, Int32 info, CustomGuiData* data) {
  if (!data) return false;
  // The id of the GUI must pass the library check before anything is built around it. On failure
  // the object is deleted here, since the host took it over with the call.
  if (!CheckLib(data->GetId(), 0, nullptr)) {
    delete data;
    return false;
  }
  auto* const plugin = new CustomGuiPlugin{data, data->GetId(), info};
  // Both pointers are captured by value, so the action does not depend on what the plug-in record
  // holds by the time it runs.
  auto const destroy = [plugin, data] {
    delete data;
    delete plugin;
  };
  if (!PluginTable::Add({.id = plugin->id,
                         .type = PluginType::CustomGui,
                         .info = info,
                         .name = name,
                         .structure = plugin,
                         .destroy = destroy}))
    return false;
  // The link back is set last, so it appears only on a GUI that the table has accepted.
  data->mPlugin = plugin;
  return true;
}

Bool RegisterCustomDataTypePlugin(String const& name, Int32 info, CustomDataTypeClass* data, Int32 diskLevel) {
  if (!data) return false;
  // The id is read once, up front: the destroy action below needs the number and not the object,
  // which the type registry looks after from then on.
  Int32 const id = data->GetId();
  // Checked before the type is added, so that an id taken in the table does not leave a data type
  // without an entry.
  if (!PluginTable::IsFree(id, PluginType::CustomData)) {
    delete data;
    return false;
  }
  if (!AddCustomDataType(data, name, info, diskLevel)) return false;
  return PluginTable::Add(
             {.id = id, .type = PluginType::CustomData, .info = info, .name = name, .structure = data, .destroy = [id] {
                RemoveCustomDataType(id);
              }}) != nullptr;
}

Bool RegisterDescription(Int32 id, String const& resource, GeResource*) { return AddDescription(id, resource); }

// A manager is an entry with id, name and info; it has no structure and nothing to destroy.
Bool RegisterManagerInformation(Int32 id, String const& name, Int32 info) {
  return PluginTable::Add({.id = id, .type = PluginType::Manager, .info = info, .name = name}) != nullptr;
}

Bool RegisterPluginHelpDelegate(Int32 id, PluginHelpDelegate delegate) {
  if (!delegate) return false;
  // The function pointer itself is stored as the structure, and RequestHelp casts it back to the
  // same type. Nothing was allocated, so there is no destroy action.
  return PluginTable::Add({.id = id, .type = PluginType::Help, .structure = reinterpret_cast<void*>(delegate)}) !=
         nullptr;
}

// Help pages are found by names in capitals; what has no symbol goes by its number.
static String GetHelpName(BaseContainer const& entry, DescID const& id = {}) {
  std::string name = entry.GetString(DescKey::Symbol).ToUtf8();
  // The number is that of the first level: an id of levels 1000 and 2 gives "1000". The call for
  // the root entry passes no id, so its name stays empty if it has no symbol.
  if (name.empty() && id.GetDepth() > 0) name = std::to_string(id[0].id);
  // Changes the letters a to z and leaves other bytes alone, so multi-byte UTF-8 characters stay
  // whole: "mode_a1" becomes "MODE_A1".
  for (char& letter : name)
    if (letter >= 'a' && letter <= 'z') letter -= 'a' - 'A';
  return name.c_str();
}

Bool RequestHelp(BaseList2D* node, DescID const& id) {
  if (!node) return false;
  // These stay empty when the node has no description or the id is not found in it; the delegates
  // are asked all the same and must cope with empty names.
  String type, group, property;
  AutoAlloc<Description> description;
  if (description && node->GetDescription(description)) {
    constexpr Int32 Root = 1000491;
    if (BaseContainer const* root = description->GetParameterI(DescID(Root))) type = GetHelpName(*root);
    BaseContainer* entry = nullptr;
    DescID entryId, groupId;
    for (Bool more = description->BrowseInit(); more && description->GetNext(&entry, entryId, groupId);) {
      // The first entry with exactly this id wins. Its group comes from the parent that the browse
      // reports along with it, so an entry whose parent has no container keeps an empty group.
      if (!(entryId == id)) continue;
      property = GetHelpName(*entry, entryId);
      if (BaseContainer const* parent = description->GetParameterI(groupId)) group = GetHelpName(*parent, groupId);
      break;
    }
    // Placed behind the loop, so the browse is ended after an early break as well.
    description->BrowseEnd();
  }
  // The delegates are asked in the order of the table, and the first to return true ends the
  // search. The second argument is an empty string for all of them.
  for (BasePlugin* plugin : PluginTable::OfType(PluginType::Help))
    if (reinterpret_cast<PluginHelpDelegate>(plugin->GetPluginStructure())(type, {}, group, property)) return true;
  return false;
}
