#include "menu/CommandHook.h"

#include <utility>

#include "cinema/BaseDocument.h"
#include "cinema/BasePlugin.h"
#include "foundation/Optional.h"
#include "foundation/Stack.h"
#include "menu/C4DCommandData.h"

namespace Kestal::Nubrix {

namespace {

struct RegisteredHook {
  AutoPtr<CommandHook> hook;
  Optional<CommandHook::ActiveCondition> condition;  // empty: the host has no such command
};
Stack<RegisteredHook> gHooks;

}

// Stands in the host's record in place of the host's command.
struct CommandHook::Takeover final : C4DCommandData {
  Takeover(CommandHook& owner, CommandRecord& hostRecord) : hook(owner), record(hostRecord) {}

  using C4DCommandData::Execute;
  using C4DCommandData::GetState;
  Bool Execute(BaseDocument* document, GeDialog* dialog) override { return hook.execute(document, dialog); }
  Int32 GetState(BaseDocument* document, GeDialog* dialog) override { return hook.getState(document, dialog); }

  Bool isActive() const { return original.instance; }
  CommandRecord makeRecord();

  CommandHook& hook;
  CommandRecord& record;   // the host's, live
  CommandRecord original;  // as it was; without an instance while the hook is not active
};

CommandRecord CommandHook::Takeover::makeRecord() {
  return {.instance = this,
          .destroy = &DestroyPlainData,
          .execute = static_cast<decltype(record.execute)>(&CommandData::Execute),
          .getState = static_cast<decltype(record.getState)>(&CommandData::GetState),
          .restoreLayout = static_cast<decltype(record.restoreLayout)>(&CommandData::RestoreLayout),
          .getScriptName = static_cast<decltype(record.getScriptName)>(&CommandData::GetScriptName),
          .getSubContainer = static_cast<decltype(record.getSubContainer)>(&CommandData::GetSubContainer),
          .executeSubID = static_cast<decltype(record.executeSubID)>(&CommandData::ExecuteSubID),
          .message = static_cast<decltype(record.message)>(&CommandData::Message),
          .executeOptionID = static_cast<decltype(record.executeOptionID)>(&CommandData::ExecuteOptionID)};
}

CommandHook::CommandHook(Int32 commandId) : mCommandId(commandId) {}
CommandHook::~CommandHook() { deactivateHook(); }

Bool CommandHook::initialize() {
  BasePlugin* const command = FindPlugin(mCommandId, PluginType::Command);
  auto* const record = command ? static_cast<CommandRecord*>(command->GetPluginStructure()) : nullptr;
  if (record && !mTakeover) mTakeover = makeAutoPtr<Takeover>(*this, *record);
  return record;
}

void CommandHook::activateHook() {
  if (mTakeover && !mTakeover->isActive())
    mTakeover->original = std::exchange(mTakeover->record, mTakeover->makeRecord());
}

void CommandHook::deactivateHook() {
  if (mTakeover && mTakeover->isActive()) mTakeover->record = std::exchange(mTakeover->original, {});
}

// The R20 host hands no dialog to its commands.
Bool CommandHook::executeOriginal(BaseDocument* document, [[maybe_unused]] GeDialog* dialog) {
  if (!mTakeover || !mTakeover->isActive() || !mTakeover->original.execute) return false;
  CommandRecord const& original = mTakeover->original;
#if CINEMA_API >= 21000
  return (original.instance->*original.execute)(document, dialog);
#else
  return (original.instance->*original.execute)(document);
#endif
}

Int32 CommandHook::getState(BaseDocument* document, [[maybe_unused]] GeDialog* dialog) {
  if (!mTakeover || !mTakeover->isActive() || !mTakeover->original.getState) return CommandEnabled;
  CommandRecord const& original = mTakeover->original;
#if CINEMA_API >= 21000
  return (original.instance->*original.getState)(document, dialog);
#else
  return (original.instance->*original.getState)(document);
#endif
}

// --- all hooks ---

void CommandHook::registerCommandHook(ActiveCondition condition, AutoPtr<CommandHook> hook) {
  if (hook) gHooks.push_back({std::move(hook), condition});
}

Bool CommandHook::initializeHooks() {
  Bool areAllBound = true;
  for (RegisteredHook& each : gHooks) {
    if (each.hook->initialize()) continue;
    each.condition = {};
    areAllBound = false;
  }
  activateHooks(ActiveCondition::Bound);
  return areAllBound;
}

void CommandHook::activateHooks(ActiveCondition condition) {
  for (RegisteredHook& each : gHooks)
    if (each.condition == condition) each.hook->activateHook();
}

void CommandHook::deactivateHooks(ActiveCondition condition) {
  for (RegisteredHook& each : gHooks)
    if (each.condition == condition) each.hook->deactivateHook();
}

Bool CommandHook::callOriginalCommand(Int32 id, BaseDocument* document) {
  for (RegisteredHook& each : gHooks)
    if (each.hook->mCommandId == id && each.hook->mTakeover && each.hook->mTakeover->isActive())
      return each.hook->executeOriginal(document ? document : GetActiveDocument(), nullptr);
  return CallCommand(id);
}

void CommandHook::releaseHooks() { gHooks = {}; }

}
