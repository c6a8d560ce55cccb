/*
 * Supplies the default answers of command plug-ins and lets the host run a command, press its
 * option button or ask its state by id. Each such call looks the record up afresh, picks the
 * layout for the running host's API version and calls through the member pointers stored there.
 * State comes first: a command that isn't enabled is not executed.
 */
#include "cinema/CommandData.h"

#include "cinema/BaseDocument.h"
#include "cinema/BasePlugin.h"
#include "cinema/HostInfo.h"
#include "cinema/HostScript.h"
#include "cinema/src/PluginTable.h"

template<class... Parent> Bool CommandDataOf<Parent...>::Execute(BaseDocument*, Parent...) { return true; }
template<class... Parent> Bool CommandDataOf<Parent...>::ExecuteSubID(BaseDocument*, Int32, Parent...) { return false; }
template<class... Parent> Bool CommandDataOf<Parent...>::ExecuteOptionID(BaseDocument*, Int32, Int32, Parent...) {
  return false;
}
template<class... Parent> Int32 CommandDataOf<Parent...>::GetState(BaseDocument*, Parent...) { return CommandEnabled; }
template<class... Parent> Bool CommandDataOf<Parent...>::GetSubContainer(BaseDocument*, BaseContainer&, Parent...) {
  return false;
}
template<class... Parent> Bool CommandDataOf<Parent...>::RestoreLayout(void*) { return true; }
template<class... Parent> String CommandDataOf<Parent...>::GetScriptName() { return {}; }
template<class... Parent> Bool CommandDataOf<Parent...>::Message(Int32, void*) { return false; }
// These instantiations must stay below the member definitions, because they emit only the members
// defined up to here.
template class CommandDataOf<GeDialog*>;
template class CommandDataOf<>;

void DestroyPlainData(BaseData* data) { delete data; }

namespace {

// Hands the record of a command to `use`, in the form of the running host. The record is read at every call: plug-ins
// replace its entries and its instance while the host runs.
template<class Result, class Use> Result UseCommandRecord(Int32 id, Result unknown, Use use) {
  void* const record = PluginTable::FindStructure(id, PluginType::Command);
  if (!record) return unknown;
  // The two record layouts differ in their member pointer types, so the cast has to follow the
  // version of the running host. `use` is a generic callable that must accept both and return the
  // same type.
  return GetApiVersion() >= 21000 ? use(*static_cast<CommandRecordOf<GeDialog*>*>(record))
                                  : use(*static_cast<CommandRecordOf<>*>(record));
}

// `Parent{}` is the missing dialog of a call that comes from a menu or a script.
template<class... Parent> Int32 AskState(CommandRecordOf<Parent...> const& record, BaseDocument* document) {
  // A record without a state entry counts as enabled.
  return record.getState ? (record.instance->*record.getState)(document, Parent{}...) : CommandEnabled;
}

template<class... Parent>
Bool RunCommand(CommandRecordOf<Parent...> const& record, BaseDocument* document, Int32 subId) {
  // Tests the bit rather than the whole value, since CommandChecked, 0x7FFFFFFF, contains
  // 0x40000000 and a checked command must still run.
  if (!(AskState(record, document) & CommandEnabled)) return false;
  if (subId != 0) {
    // The result of the command is dropped: true means that it was known and enabled, even if its
    // entry is empty.
    if (record.executeSubID) (record.instance->*record.executeSubID)(document, subId, Parent{}...);
  } else if (record.execute) {
    (record.instance->*record.execute)(document, Parent{}...);
  }
  return true;
}

template<class... Parent> Bool RunOption(CommandRecordOf<Parent...> const& record, BaseDocument* document, Int32 id) {
  if (!(AskState(record, document) & CommandEnabled) || !record.executeOptionID) return false;
  // Unlike RunCommand, this passes on the command's own answer.
  return (record.instance->*record.executeOptionID)(document, id, 0, Parent{}...);
}

}  // namespace

Bool CallCommand(Int32 id, Int32 subId) {
  return UseCommandRecord(id, false, [&](auto& record) { return RunCommand(record, GetActiveDocument(), subId); });
}

Bool CallOption(Int32 id) {
  return UseCommandRecord(id, false, [&](auto& record) { return RunOption(record, GetActiveDocument(), id); });
}

Int32 CommandState(Int32 id) {
  return UseCommandRecord(id, 0, [&](auto& record) { return AskState(record, GetActiveDocument()); });
}

Bool HostScript::Restore(Int32 command) {
  return UseCommandRecord(command, false, [](auto& record) {
    // Does not ask for the state, so a disabled command can restore its layout as well. An empty
    // entry gives false.
    return record.restoreLayout && (record.instance->*record.restoreLayout)(nullptr);
  });
}

String CommandName(Int32 id) {
  BasePlugin* const command = FindPlugin(id, PluginType::Command);
  return command ? command->GetName() : String();
}
