#pragma once

#include "cinema/NodeMessages.h"
#include "foundation/SharedPtr.h"
#include "kestal/Path.h"
#include "nubrix/Forward.h"
#include "plugin/BasePlugin.h"

class MultipassBitmap;

namespace Kestal::Nubrix {

// The one way to start, stop, resume and watch renders: for the frame-buffer window's buttons, commands, other plug-ins
// and scripts. It renders a copy of the active document on its own thread, or hands the start to the host's command.
// At most one of its renders runs at a time.
//
// Starts and stops belong on the main thread; the state may be asked from any.
class GlobalRenderInterface : public CustomNubrixPlugin {
 public:
  enum class StartFlag : int {  // none: in the window or the picture viewer, as the preferences say
    PictureViewer = 1,
    FrameBufferWindow = 2,
    Viewport = 4,
    Interactive = 8,
    Takes = 16,  // the marked ones
    AllTakes = 32,
    TeamRender = 64,
    Restart = 128  // ends what is running first
  };
  enum class StopFlag : int {
    Wait = 1,                // until the render has ended
    StopHostRender = 2,      // also one that was not started here
    StopDialog = 4,          // shown while the core denoises and cannot stop at once
    Ask = 8,                 // the user first, where there is one
    CancelWhenStopped = 16,  // a second stop cancels
  };
  enum class RenderingCheckFlag : int {
    FinalRender = 1,
    Interactive = 2,
    InteractiveViewport = 4,
    TeamRender = 8,
    HostRender = 16,  // not started here
    Any = 31
  };
  enum class CloneBitmapFlag : int { IncludeViewport = 1, CloneRunning = 2 };

  static bool registerPlugin();
  static void unregisterPlugin();  // ends the render

  // True when a render was started, or the host's command took it over. What prevents it is reported.
  static bool startRendering(Flags<StartFlag>);
  static bool resumeLastRender(Flags<StartFlag>);
  static bool resumeRenderFromFile(Flags<StartFlag>, Io::Path const&);
  static bool resumeRenderFromFile(Flags<StartFlag>);  // asks for the file

  // True when nothing renders any more.
  static bool cancelRendering(Flags<StopFlag>);
  static bool tryStopRendering(Flags<StopFlag>);  // after the running pass, with denoising
  static bool startAgain();                       // the running one, with what the document says now
  static bool askForTermination();                // may the running render be stopped? True without a user
  // For the end of a render, which then must not wait for what may need the main thread; any thread.
  static bool isMainThreadWaiting();

  static int getRunningState();   // one of the flags, 0 while nothing renders
  static bool isStartedByUser();  // what runs, by a command or in the window; not by another plug-in
  static bool isRunning(Flags<RenderingCheckFlag> kinds) {
    return bool(Flags<RenderingCheckFlag>(getRunningState()) & kinds);
  }
  static SharedPtr<RenderSession> getSession();             // of the running render, else the window's
  static SharedPtr<RenderSession> getInteractiveSession();  // null: no interactive render runs

  static MultipassBitmap* cloneRunningPicture();  // of the render that runs here; the caller's, null: none
  static MultipassBitmap* cloneMultipassBitmap(BaseThread*, Flags<CloneBitmapFlag>);  // the caller's; null: none

  // From the host's messages
  static void notifyDocumentClone(BaseDocument*);  // a command made a copy to work on
  static void notifyRenderingState(RenderNotificationData const&);
};

}
