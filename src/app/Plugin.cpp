/*
 * Starts and ends the plug-in and holds what lives as long as it does, in the single object behind
 * getNubrixPlugin(). The calls belong in the order initialize(), finalizeEarly(), finalize(): the
 * first brings up Qt, then the user interface, then the session and the frame buffer window; the
 * second ends rendering; the third takes the rest down, with Qt and the user interface after their
 * users. In between, it keeps track of the open windows, reports which parts failed to load, and
 * warns when memory runs low during a render.
 */
#include "app/Plugin.h"

#include "app/PluginApiImplementation.h"
#include "cinema/HostInfo.h"
#include "cinema/RenderDocument.h"
#include "dialogs/WxFrameBuffer.h"
#include "kestal/Image.h"
#include "kestal/LibQt.h"
#include "kestal/Scheduler.h"
#include "kestal/Str.h"
#include "plugin/PluginInfo.h"
#include "qt/QtSetup.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/utils/FrameBufferHandler.h"
#include "renderer/utils/RenderSettingSynchronizer.h"
#include "utils/Converter.h"
#include "utils/Logging.h"
#include "utils/Utils.h"
#include "utils/debugging/RayObjectLister.h"

namespace Kestal::Nubrix {

namespace {
constexpr int QT_ATTRIBUTES = 9;
constexpr int MEMORY_CHECK_PERIOD_MS = 10000;
constexpr int EDITOR_RENDER = 2;
}

Cinema4DApplicationContext::Cinema4DApplicationContext()
    : UiApplicationContext(LibWx::ApplicationType::HostPlugin, AppId::NubrixForC4D, getDataDirectory(),
                           AdditionalSettings::getAdditionalSettings()) {}

Io::Path Cinema4DApplicationContext::getDataDirectory() {
  Io::Path path;
  Converter::convertPath(GeGetStartupWritePath(), path);
  return path / Io::Path("nubrix");
}

void Cinema4DApplicationContext::topLevelWindowChanged(WindowHandle window, WindowEvent event) {
  // The windows are recorded in the plug-in object, where isNubrixWindow() finds them.
  getNubrixPlugin()->externalWindowCallback(window, event);
}

WindowHandle Cinema4DApplicationContext::getMainWindowHandle() { return getMainC4DWindowHandle(); }

NubrixPlugin* getNubrixPlugin() {
  // Constructed at the first call, wherever that comes from. The real start is left to
  // initialize(), so the object may be asked for before Qt runs.
  static NubrixPlugin plugin;
  return &plugin;
}

PluginRegister& getPluginRegister() { return *getNubrixPlugin(); }

void NubrixPlugin::initialize() {
  Io::Path resources;
  Converter::convertPath(GeGetPluginResourcePath(), resources);
  // Qt searches for its own plug-ins while it starts, so the path has to be known before.
  setupQtPluginsPath(resources);
  LibQt::startup("Nubrix for Cinema 4D", LibWx::ApplicationType::HostPlugin, QT_ATTRIBUTES);
  // Needs Qt running. The context supplies the data directory and the main window, and passes on
  // window events.
  Ui::startup(makeSharedPtr<Cinema4DApplicationContext>());
  setC4DApplicationStyleForQt();
  // The first of its phase, so the scheduler stops after everything else that ends with the host's activity.
  registerFinalizer([] { Scheduler::highPriorityInstance()->shutdown(); }, PluginFinalizerPhase::ActivityEnd);

  mUiAllowed = PluginInfo::getCinemaRuntimeInfo().isUiAllowed();
  // Made before the memory checker starts, whose callback reads the session for its statistics.
  globalSession = makeSharedPtr<RenderSession>(true);
  frameBuffer = WxFrameBuffer::constructInstance();
  registerPluginApi();
  mMemoryChecker.reset(new LowSystemMemoryChecker(MEMORY_CHECK_PERIOD_MS));
  mMemoryChecker->start(&lowSystemMemoryCallback);
  mThreadDeleter.reset(new ThreadDeleter);
  mRayObjectLister.reset(new RayObjectLister);
}

void NubrixPlugin::finalizeEarly() {
  GlobalRenderInterface::cancelRendering(GlobalRenderInterface::StopFlag::Wait);  // it still uses the session
  // The session is emptied but not released: globalSession still points to it until finalize().
  if (globalSession) globalSession->finalize(RenderSession::FinalizeFlag::ClearGlobalScene);
  // Comes after the render has been waited for, because these finalizers also shut down the
  // high-priority scheduler.
  runFinalizers(PluginFinalizerPhase::ActivityEnd);
}

void NubrixPlugin::finalize() {
  // Stopped before anything else goes, since its callback uses the session and the settings of the
  // plug-in.
  if (mMemoryChecker) mMemoryChecker->stop();
  mMemoryChecker.reset();
  mThreadDeleter.reset();
  mRayObjectLister.reset();
  mWindows.clear();
  runFinalizers(PluginFinalizerPhase::PluginEnd);

  // The window goes before the session, and both before the user interface and Qt, the reverse of
  // initialize().
  frameBuffer.reset();
  globalSession.reset();
  Ui::shutdown();
  LibQt::shutdown();
  shutdownOiioThreads();
  DataObjects::TypeDatabase::deleteStaticRegistrationCallbacks();
}

PluginStatus NubrixPlugin::getStatus() const {
  // The renderer's own registration counts as part of the core. With its id among the failed ones
  // the answer is CoreFailed; with only other ids there it is PartsFailed.
  if (!globalSession || !globalSession->core || mFailedIds.contains(RenderVP::PLUGIN_ID))
    return PluginStatus::CoreFailed;
  return mFailedIds.empty() ? PluginStatus::Loaded : PluginStatus::PartsFailed;
}

::String NubrixPlugin::getStatusMessage() const {
  switch (getStatus()) {
    case PluginStatus::CoreFailed:
      return "Core initialization failed";
    case PluginStatus::PartsFailed:
      return "Some parts of plugin failed to load";
    case PluginStatus::Loaded:
      return "Plugin successfully loaded";
  }
  // None of the values that getStatus() returns leads here, but the function needs a result on
  // every path.
  return "Unknown error";
}

WindowHandle NubrixPlugin::getMainWindow(bool stored) const {
  // Before resetMainWindowHandle() has stored a handle, even a caller who wants the stored one
  // gets the host's current window.
  return stored && mMainWindow ? mMainWindow : getMainC4DWindowHandle();
}

void NubrixPlugin::resetMainWindowHandle() { mMainWindow = getMainC4DWindowHandle(); }

void NubrixPlugin::externalWindowCallback(WindowHandle handle, UiApplicationContext::WindowEvent event) {
  if (event == UiApplicationContext::WindowEvent::Opened) {
    // What set() returns is kept beside the handle, because it is needed to undo the ordering when
    // the window closes.
    mWindows.push_back({handle, WindowOrderingModifier::set(handle)});
    return;
  }
  // Every event other than Opened is taken as the end of the window. A handle that was never
  // recorded is ignored, and of two entries for one handle only the first is removed.
  for (int i = 0; i < mWindows.size(); ++i) {
    if (!(mWindows[i].handle == handle)) continue;
    mWindows[i].ordering.unSet();
    mWindows.erase(i);
    // Erasing shifts the later entries, so the loop ends here rather than going on with the index.
    return;
  }
}

bool NubrixPlugin::isNubrixWindow(WindowHandle handle) const {
  for (Window const& window : mWindows)
    if (window.handle == handle) return true;
  return false;
}

String NubrixPlugin::getMemoryStatistics() {
  constexpr int BYTES_IN_USE = 1;
  int64_t frameBufferBytes = 0;
  // Without a core or a frame buffer the breakdown shows zero bytes.
  if (globalSession && globalSession->core && globalSession->frameBufferHandler.getFrameBuffer()) {
    FrameBufferMemory const memory = globalSession->core->getMemory();
    frameBufferBytes = memory.beauty + memory.elements;
  }
  return Str::getFormattedMemorySize(GeGetMemoryStat().GetInt64(BYTES_IN_USE)) +
         " of physical RAM used by Cinema 4D\n" + getFormattedMemoryStatistics("Cinema 4D") +
         "\nNubrix RAM usage breakdown:\n  " + Str::getFormattedMemorySize(frameBufferBytes) + " beauty/multi-pass\n";
}

void lowSystemMemoryCallback() {
  // Counts the plug-in's own renders of any kind as well as a render that the host runs in its
  // editor view. While neither runs, low memory is not reported.
  bool const isRendering =
      GlobalRenderInterface::isRunning(GlobalRenderInterface::RenderingCheckFlag::Any) || CheckIsRunning(EDITOR_RENDER);
  if (!isRendering) return;
  constexpr int LOW_MEMORY = 10004;
  reportWarning(
      "System is running low on RAM. You may experience excessive parsing times and/or crashes. You will probably have "
      "to simplify the scene.\n\n" +
          getNubrixPlugin()->getMemoryStatistics(),
      {.code = LOW_MEMORY, .flags = 1});
}

}
