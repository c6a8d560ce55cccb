/*
 * Connects the plug-in to Cinema 4D through the functions the host calls: start, end, messages and
 * idle time. PluginStart loads the core libraries, initializes the plug-in and then registers its
 * parts. gLibrariesInitialized records that the libraries are there, and both the message handling
 * and PluginEnd depend on it. PluginMessage does the work that has to wait for a later stage of
 * the host, such as menus, Python and the main window.
 */
#include "app/Plugin.h"
#include "app/PythonInterface.h"
#include "cinema/BasePlugin.h"
#include "cinema/GeResource.h"
#include "cinema/HostInfo.h"
#include "cinema/PluginEntry.h"
#include "dialogs/RareDialogs.h"
#include "kestal/LibWx.h"
#include "kestal/MainThread.h"
#include "plugin/HostVersion.h"
#include "plugin/PluginInitialization.h"
#include "renderer/RenderVP.h"
#include "renderer/tr/TeamRenderHandler.h"
#include "utils/LazyLoad.h"
#include "utils/Logging.h"
#include "utils/PictureViewer.h"
#include "utils/SystemHooks.h"

using Kestal::Nubrix::getNubrixPlugin;

namespace {

constexpr Int32 LOAD_PRIORITY = 41;

namespace HostMessage {
constexpr Int32 LoadPriority = 0, LoadResources = 1, ActivityStart = 1000, ActivityEnd = 1001, BuildMenus = 1001188,
                PythonStarted = 1027123, PythonEnds = 1026662, MainWindowChanged = 300002164,
                TeamRenderClient = 300002188, InterfaceReady = 450000215, ShowRareDialogs = 450000900;
}

bool gLibrariesInitialized = false;  // the core libraries are loaded; stays so to the end of the process

// The thousands of the API version tell the release: 25010 against a minimum of 25015 asks for an
// update of the host, 24111 for another build of the plug-in. A host that is new enough gets no
// message.
void reportTooOldHost() {
  int host = GetApiVersion(), minimum = getHostVersion().minimumApi;
  if (host >= minimum) return;
  bool sameRelease = host / 1000 == minimum / 1000;
  std::string text = "Plugin was built for higher version of Cinema 4D (" + std::to_string(minimum) + ")!\n" +
                     (sameRelease ? "Please update your Cinema 4D."
                                  : "Please install corresponding version of plugin from the installer.");
  Kestal::Nubrix::earlyCriticalError(text.c_str());
}

}

// The order matters: the libraries come before anything that uses the core, and the registrations
// after the check of the core's status. Returning false tells the host that the plug-in did not
// start.
Bool PluginStart() {
  // Older hosts load plug-ins on their main thread, which the foundation has noted by then.
  if (getHostVersion().getRelease() >= 24) Kestal::resetMainThreadId();
  // Comes before the libraries are loaded, so this exit has nothing to undo.
  if (FindPlugin(RenderVP::PLUGIN_ID, PluginType::VideoPost)) {
    Kestal::Nubrix::earlyCriticalError("Another version of plugin is already present!");
    return false;
  }
  if (!LazyLoad::loadApiLibraries()) {
    Kestal::Nubrix::earlyCriticalError(
        "Failed to load core libraries! Cinema should start, but Nubrix plugin won't be loaded.");
    // Loading may have stopped halfway, so what did load is released here; with the flag still
    // false, PluginEnd won't do it.
    LazyLoad::unloadApiLibraries();
    return false;
  }
  // Set before initialize(), so that PluginEnd still finalizes and unloads if the core fails
  // below.
  gLibrariesInitialized = true;

  getNubrixPlugin()->initialize();
  PluginInitialization::registerAbout();
  PluginInitialization::RegisterRenderer();
  if (getNubrixPlugin()->getStatus() == Kestal::Nubrix::PluginStatus::CoreFailed) {
    Kestal::Nubrix::earlyCriticalError("Failed to register core!");
    return false;
  }
  PluginInitialization::registerMenu();
  PluginInitialization::registerMenuHooks();
  PluginInitialization::RegisterGuiExtensions();
  PluginInitialization::RegisterMaterials();
  PluginInitialization::RegisterLights();
  PluginInitialization::RegisterTags();
  PluginInitialization::RegisterHooks();
  PluginInitialization::RegisterRendererClasses();
  PluginInitialization::RegisterPreferences();
  PluginInitialization::RegisterMultipassManager();
  PluginInitialization::RegisterExchangePlugins();
  PluginInitialization::registerLegacyPlugins();
  Kestal::Nubrix::showHeader();
  return true;
}

void PluginEnd() {
  // Without the libraries there is nothing to finalize, and an outdated host is a likely cause
  // worth telling the user.
  if (!gLibrariesInitialized) {
    reportTooOldHost();
    return;
  }
  // Has to precede the unloading, as the plug-in can't use the core afterwards.
  getNubrixPlugin()->finalize();
  LazyLoad::unloadApiLibraries();
}

// The result tells the host whether the message was handled. Without the libraries most known
// messages are accepted but do nothing; load priority and resources are answered all the same.
Bool PluginMessage(Int32 id, void* data) {
  switch (id) {
    // Here data points to an Int32 that takes the answer.
    case HostMessage::LoadPriority:
      *static_cast<Int32*>(data) = LOAD_PRIORITY;
      return true;
    case HostMessage::LoadResources:
      return g_resource.Init();
    case HostMessage::ActivityStart:
      if (gLibrariesInitialized) {
        PluginInitialization::initializeMenuHooks();
        getNubrixPlugin()->initializeTelemetry();
      }
      return true;
    case HostMessage::ActivityEnd:
      // The first part of the shutdown; finalize() follows in PluginEnd.
      if (gLibrariesInitialized) getNubrixPlugin()->finalizeEarly();
      return true;
    case HostMessage::BuildMenus:
      if (gLibrariesInitialized) PluginInitialization::enhanceMenu();
      return true;
    case HostMessage::PythonStarted:
      if (gLibrariesInitialized) PythonInterface::initialize();
      return true;
    case HostMessage::PythonEnds:
      if (gLibrariesInitialized) PythonInterface::release();
      return true;
    case HostMessage::MainWindowChanged:
      // The stored handle belongs to the former window, so it is reset before the plug-in's own
      // windows are restored.
      if (gLibrariesInitialized) {
        getNubrixPlugin()->resetMainWindowHandle();
        SystemHooks::restoreNubrixWindows();
      }
      return true;
    case HostMessage::TeamRenderClient: {
      auto* message = static_cast<BaseContainer*>(data);
      // Messages for other plug-ins can arrive here as well, so the container's id is compared
      // before the handler sees it. A null container, a foreign id or missing libraries give
      // false.
      return gLibrariesInitialized && message && message->GetId() == RenderVP::PLUGIN_ID &&
             Kestal::Nubrix::TeamRender::TeamRenderHandler::handleClientMessage(*message);
    }
    case HostMessage::ShowRareDialogs:
      if (gLibrariesInitialized && getNubrixPlugin()->isUiAllowed()) Kestal::Nubrix::openRareDialogs();
      return true;
    case HostMessage::InterfaceReady:
      if (gLibrariesInitialized) {
        getNubrixPlugin()->resetMainWindowHandle();
        // The window handle is reset in any case, but shortcuts and the picture viewer are set up
        // only where a user interface is allowed.
        if (getNubrixPlugin()->isUiAllowed()) {
          PluginInitialization::initializeMenuShortcuts();
          // Not inside the message: the host is still busy with its own start.
          Kestal::executeInMainThread(&Kestal::Nubrix::PictureViewerUtils::initializeSystem,
                                      Kestal::MainThreadFlag::Deferred);
        }
      }
      return true;
    default:
      return false;
  }
}

// The host runs the event loop, so events that wxWidgets has queued are worked off in its idle
// time.
void PluginIdle() { Kestal::LibWx::processWxWidgetsPendingEvents(); }
