#pragma once

#include "foundation/AutoPtr.h"
#include "foundation/Optional.h"
#include "kestal/Memory.h"
#include "nubrix/Forward.h"
#include "nubrixui/Ui.h"
#include "plugin/PluginRegister.h"
#include "pulsaro/Protocol.h"
#include "utils/SystemHooks.h"
#include "utils/ThreadDeleter.h"

namespace Kestal::Nubrix {

class RayObjectLister;

enum class PluginStatus : int { CoreFailed = 0, PartsFailed = 1, Loaded = 2 };

// What the UI framework asks of the application it runs in.
class Cinema4DApplicationContext : public UiApplicationContext {
 public:
  Cinema4DApplicationContext();
  static Io::Path getDataDirectory();
  void topLevelWindowChanged(WindowHandle, WindowEvent) override;
  void textEditFocusGained() override {}
  void textEditFocusLost() override {}
  WindowHandle getMainWindowHandle() override;
};

// The one object of the process that owns the plug-in's services. Main thread, except the read access.
class NubrixPlugin : public PluginRegister {
 public:
  struct Window {
    WindowHandle handle;
    WindowOrderingModifier ordering;
  };

  void initialize();
  void initializeTelemetry();  // usage data: kept for the user to see, sent only with their consent
  void finalizeEarly();        // end of the host's activity
  void finalize();             // plug-in end

  bool isUiAllowed() const { return mUiAllowed; }
  PluginStatus getStatus() const;
  ::String getStatusMessage() const;
  WindowHandle getMainWindow(bool stored) const;
  void resetMainWindowHandle();
  void externalWindowCallback(WindowHandle, UiApplicationContext::WindowEvent);
  bool isNubrixWindow(WindowHandle) const;
  Stack<Window> const& getNubrixWindows() const { return mWindows; }
  String getMemoryStatistics();
  // null before `initialize` and after `finalize`
  ThreadDeleter* getThreadDeleter() const { return mThreadDeleter.get(); }
  RayObjectLister* getRayObjectLister() const { return mRayObjectLister.get(); }

  SharedPtr<WxFrameBuffer> frameBuffer;
  SharedPtr<RenderSession> globalSession;
  Optional<Telemetry::RenderAppSessionProtocol> telemetryProtocol;
  SharedPtr<Telemetry::PreviewBackend> telemetryPreview;  // what was reported, for the user to see

 private:
  WindowHandle mMainWindow;
  Stack<Window> mWindows;
  AutoPtr<LowSystemMemoryChecker> mMemoryChecker;
  AutoPtr<ThreadDeleter> mThreadDeleter;
  AutoPtr<RayObjectLister> mRayObjectLister;
  bool mUiAllowed = false;
};
NubrixPlugin* getNubrixPlugin();  // never null

void lowSystemMemoryCallback();

}
