// The host's own commands that start and stop renders: they start and stop ours as well.
#include "app/Plugin.h"
#include "cinema/CommandData.h"
#include "menu/CommandHook.h"
#include "plugin/PluginInitialization.h"
#include "renderer/GlobalRenderInterface.h"
#include "utils/PictureViewer.h"

namespace Kestal::Nubrix {

namespace {

using StartFlag = GlobalRenderInterface::StartFlag;
using StopFlag = GlobalRenderInterface::StopFlag;

// When another renderer is chosen, the render interface calls the host's command.
class StartRenderMenuHook final : public CommandHook {
 public:
  // Adds Restart to the flags of each row, so the table in registerMenuHooks leaves it out.
  StartRenderMenuHook(Int32 command, Flags<StartFlag> flags)
      : CommandHook(command), mFlags(flags | StartFlag::Restart) {}
  Bool execute(BaseDocument* document, GeDialog* dialog) override {
    // Without a document there is nothing for our renderer to start on, so the host's own command
    // runs instead.
    return document ? GlobalRenderInterface::startRendering(mFlags) : executeOriginal(nullptr, dialog);
  }

 private:
  Flags<StartFlag> const mFlags;
};

// Takes over the host's stop command while one of our renders runs and leaves it to the host
// otherwise. Both methods ask isOurs, so the command is enabled in just those cases in which it
// would stop a render of ours.
class StopRenderMenuHook final : public CommandHook {
 public:
  StopRenderMenuHook() : CommandHook(HostCommand::StopRendering) {}

  // What other renderers do is for the host to stop.
  Bool execute(BaseDocument* document, GeDialog* dialog) override {
    if (!isOurs()) return executeOriginal(document, dialog);
    // The host's render is stopped along with ours, as the running state can hold both at once.
    GlobalRenderInterface::tryStopRendering(Flags(StopFlag::CancelWhenStopped) | StopFlag::StopDialog |
                                            StopFlag::StopHostRender);
    return true;
  }
  Int32 getState(BaseDocument* document, GeDialog* dialog) override {
    return isOurs() ? CommandEnabled : CommandHook::getState(document, dialog);
  }

 private:
  static Bool isOurs() {
    constexpr int OTHERS = int(GlobalRenderInterface::RenderingCheckFlag::HostRender);
    int const state = GlobalRenderInterface::getRunningState();
    // Compares the whole state and doesn't mask it. If the host's flag were 4, then 0 (nothing
    // runs) and 4 (only the host) would give false, but 1 and 5 true, since a render of ours is
    // among them.
    return state && state != OTHERS;
  }
};

}

}

using namespace Kestal;
using namespace Kestal::Nubrix;

void PluginInitialization::registerMenuHooks() {
  // Where no user interface is allowed there are no menu commands to take over.
  if (!getNubrixPlugin()->isUiAllowed()) return;
  struct Row {
    Int32 command;
    Flags<StartFlag> flags;
  };
  // Each set contains the one before it: ALL_TAKES holds the picture viewer, Takes and AllTakes.
  // The last row adds TEAM to these, and the hook adds Restart, which makes five flags.
  constexpr Flags<StartFlag> VIEWER = StartFlag::PictureViewer, TAKES = VIEWER | StartFlag::Takes,
                             ALL_TAKES = TAKES | StartFlag::AllTakes, TEAM = StartFlag::TeamRender;
  constexpr Row ROWS[] = {
      {HostCommand::RenderToPictureViewer, {}},           {HostCommand::RenderMarkedTakes, TAKES},
      {HostCommand::RenderAllTakes, ALL_TAKES},           {HostCommand::TeamRender, VIEWER | TEAM},
      {HostCommand::TeamRenderMarkedTakes, TAKES | TEAM}, {HostCommand::TeamRenderAllTakes, ALL_TAKES | TEAM}};

  // The hooks are handed over as owning pointers; nothing here keeps one.
  CommandHook::registerCommandHook(CommandHook::ActiveCondition::FirstRender, makeAutoPtr<StopRenderMenuHook>());
  for (Row const& row : ROWS)
    CommandHook::registerCommandHook(CommandHook::ActiveCondition::Bound,
                                     makeAutoPtr<StartRenderMenuHook>(row.command, row.flags));
}

void PluginInitialization::initializeMenuHooks() {
  // The release is booked together with the start, so hooks that were initialized are let go when
  // the plug-in's activity ends.
  CommandHook::initializeHooks();
  getPluginRegister().registerFinalizer(&CommandHook::releaseHooks, PluginFinalizerPhase::ActivityEnd);
}
