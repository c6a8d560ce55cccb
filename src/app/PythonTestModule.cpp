/*
 * Gives test scripts functions that end the process, handle windows, drive renders and play the
 * user's input. Opening and closing windows and starting or stopping renders is handed to the main
 * thread, so the result tells a script only that the request was made; cancelling and input run on
 * the script's own thread. Render callbacks take the longest way: a shared list keeps them, the
 * render calls one common handler, and that starts a thread which enters Python. Python is paused
 * around calls that may have to wait for other threads.
 */
#include "app/PythonTestModule.h"

#include <cstdlib>
#include <future>
#include <list>
#include <thread>

#include "api/NubrixPluginInterface.h"
#include "app/Plugin.h"
#include "app/PluginApiImplementation.h"
#include "foundation/Guarded.h"
#include "kestal/MainThread.h"
#include "kestal/Thread.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderSession.h"
#include "utils/PictureViewer.h"
#include "utils/debugging/UiTesting.h"

namespace Kestal::Nubrix {

namespace {

constexpr char TEST_CODE[] =
#include "nubrixtest.py.inc"
    ;

PyObject* getNone() { return PythonLibrary::ToPython(GeData()); }

// Nobody waits for it.
PyObject* doInMainThread(Function<void()> const& work) {
  // The work may run after the script's function has returned, so it must hold copies of what it
  // needs, not references to locals.
  executeInMainThread(work);
  return getNone();
}

// --- the process ---

PyObject* killApp(PyObject*) { std::_Exit(1); }

PyObject* crashApp(PyObject*) {
  PythonPause const pause;
  // The abort comes from a thread that is not Python's. The join keeps the script from going on
  // until the process has ended.
  Thread crash([] { std::abort(); });
  crash.start();
  crash.join();
  std::abort();
}

// --- windows ---

PyObject* openVfb(PyObject*) {
  return doInMainThread([] { NubrixPluginInterface().showNubrixVfb(); });
}
PyObject* closeVfb(PyObject*) {
  return doInMainThread([] { NubrixPluginInterface().closeNubrixVfb(); });
}
PyObject* openPv(PyObject*) {
  return doInMainThread([] { PictureViewerUtils::open(); });
}
PyObject* closePv(PyObject*) {
  return doInMainThread([] {
    // Looked up only when the main thread gets here, as the window may have come or gone since the
    // script asked.
    Optional<WindowHandle> const window = UiTesting::getMainWindowHandle(UiTesting::StandardWindow::PictureViewer);
    if (window) UiTesting::closeWindow(*window);
  });
}
PyObject* clearPvRenders(PyObject*) {
  return doInMainThread([] { PictureViewerUtils::clearRenders(); });
}

// --- renders ---

PyObject* startRendering(PyObject*, PyObject* arguments, PyObject* keywords) {
  constexpr char const* NAMES[] = {"target", "interactive", nullptr};
  int target = 0, isInteractive = 0;
  // Both arguments are optional and keep their 0 if left out: the default target, not interactive.
  if (!PythonLibrary::Parse(arguments, keywords, "|ii", NAMES, &target, &isInteractive))
    return PythonLibrary::MakeBool(false);
  executeInMainThread([=] {
    NubrixPluginInterface const renderer;
    auto const window = NubrixPluginInterface::TargetWindow(target);
    isInteractive ? renderer.startInteractiveRendering(window) : renderer.startRendering(window);
  });
  // True means that the arguments were understood, not that a render has started.
  return PythonLibrary::MakeBool(true);
}

PyObject* stopRendering(PyObject*) {
  return doInMainThread([] { NubrixPluginInterface().stopRendering(); });
}

PyObject* cancelRendering(PyObject*) {
  {
    // The cancel may wait for the render, and the render for a script that needs Python. The inner
    // block ends the pause before the result is made, which needs Python again.
    PythonPause const pause;
    NubrixPluginInterface().cancelRendering();
  }
  return getNone();
}

BaseContainer getStatistics(float progress, NubrixPluginApi::RenderPhase phase) {
  constexpr Int32 PROGRESS = 0, PASSES = 1, SECONDS = 2, NOISE = 3, EPOCH = 4;
  constexpr int TIMINGS = 10;
  BaseContainer statistics;
  statistics.SetFloat(PROGRESS, progress);
  // A copy of the pointer, so the session stays alive while its numbers are read.
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  // At the start of a sequence, or without a core, the script gets the progress alone and must
  // expect the other keys to be missing.
  if (phase == NubrixPluginApi::RenderPhase::SequenceStarted || !session || !session->core) return statistics;

  IStats const& stats = session->core->getStats();
  int64_t milliseconds = 0;
  // The time is the sum of all ten timings: 1500 ms and 500 ms make 2.0 seconds.
  for (int i = 0; i < TIMINGS; ++i) milliseconds += stats.getTiming(i);
  int64_t const noise = stats.getValue(StatId::Noise);
  statistics.SetInt32(PASSES, Int32(stats.getPassCount()));
  statistics.SetFloat(SECONDS, Float(milliseconds) * 0.001);
  // A noise of -1 stands for no value, and its key is left out. Others count in steps of 0.00001,
  // so 2500 becomes 0.025.
  if (noise != -1) statistics.SetFloat(NOISE, Float(noise) * 0.00001);
  statistics.SetInt32(EPOCH, session->frameData.epoch);
  return statistics;
}

// What a script wants to hear of a render.
struct ScriptCallback {
  PyObject* function;  // a reference of its own
  // Links the calls of one script: a new call waits for this one before it enters Python. Not
  // valid before the first call.
  std::shared_future<void> lastCall;
};
// A list, because the handler gets the address of an element as its user data, and that must not
// move when others are added or removed.
Guarded<std::list<ScriptCallback>> gScriptCallbacks;  // until their render ends

// An exception is shown, and the render goes on.
void callScript(PyObject* function, NubrixPluginApi::RenderPhase phase, BaseContainer const& statistics) {
  constexpr Int32 STATEMENTS = 257;
  // Marks this thread, not that of the render, so that a cancel from within the script does not
  // wait for a render that waits for the script.
  CallbackCall const running;
  PythonLibrary python;
  if (!python) return;
  if (!python.SetVariable("callback", function) || !python.SetVariable("phase", GeData(Int32(phase))) ||
      !python.SetVariable("statistics", GeData(statistics)) ||
      !python.Run("callback(phase, statistics)", "GePython", STATEMENTS))
    python.PrintError();
  // The end of the sequence is the last call, so the reference taken in addRenderCallback is given
  // back here, while Python is still held.
  if (phase == NubrixPluginApi::RenderPhase::SequenceEnded) PythonLibrary::Release(function);
}

// The render waits for the script, which has a thread of its own: one that never answers, or needs the main thread
// while that waits for the render, must not hold up the host. What it then still has to hear reaches it in order.
void callbackHandler(float progress, NubrixPluginApi::RenderPhase phase, NubrixPluginApi::ImageInfo&, Int32,
                     void* data) {
  constexpr std::chrono::milliseconds STEP(50);
  auto* const script = static_cast<ScriptCallback*>(data);
  // The task owns all it uses. The statistics are gathered now, on the render's side, so a script
  // that lags behind still sees the numbers of the moment it is told about; the function is copied
  // because the list entry may be gone by then.
  std::packaged_task<void()> call(
      [function = script->function, before = script->lastCall, phase, statistics = getStatistics(progress, phase)] {
        if (before.valid()) before.wait();
        callScript(function, phase, statistics);
      });
  // Becomes the new end of the chain: if call B comes while A still runs, B waits for A, and a
  // later C for B.
  std::shared_future<void> const end = script->lastCall = call.get_future().share();
  // Detached, as the handler may stop waiting long before the script is done.
  std::thread(std::move(call)).detach();
  // Destroys the entry that `script` points to, so nothing below may use it; the wait goes by
  // `end`, a copy.
  if (phase == NubrixPluginApi::RenderPhase::SequenceEnded)
    gScriptCallbacks.access()->remove_if([script](ScriptCallback const& each) { return &each == script; });
  while (end.wait_for(STEP) != std::future_status::ready && !PythonLibrary::IsEnding() &&
         !GlobalRenderInterface::isMainThreadWaiting()) {}
}

PyObject* addRenderCallback(PyObject*, PyObject* arguments, PyObject* keywords) {
  constexpr char const* NAMES[] = {"callback", nullptr};
  PyObject* callback = nullptr;
  // Without a session nobody would ever call it.
  if (!PythonLibrary::Parse(arguments, keywords, "O", NAMES, &callback) || !getNubrixPlugin()->globalSession)
    return PythonLibrary::MakeBool(false);
  // Parsing only lends the function, so a reference is taken for the list. The lock ends with this
  // statement, but the address holds until the handler removes the entry at the end of the
  // sequence.
  ScriptCallback* const script =
      &gScriptCallbacks.access()->emplace_back(ScriptCallback{PythonLibrary::Keep(callback)});
  {
    PythonPause const pause;
    // All scripts share one handler; the entry's address as user data keeps their registrations
    // apart. One time fits the life of the entry, which also ends with the sequence.
    NubrixPluginInterface().addOnetimeRenderCallback(callbackHandler, script);
  }
  return PythonLibrary::MakeBool(true);
}

// --- input ---

using UiTesting::InputAction, UiTesting::StandardWindow;

InputAction toAction(int isDown) { return isDown ? InputAction::Press : InputAction::Release; }

// To the window that has the focus, or to a standard one, which may not be there.
template<class What>
PyObject* send(What what, int isDown, int scope, bool (*toFocus)(What, InputAction),
               bool (*toWindow)(WindowHandle, What, InputAction)) {
  if (scope < 0) return PythonLibrary::MakeBool(toFocus(what, toAction(isDown)));
  // From 0 on, the scope is the number of a standard window. If that window is missing, the script
  // gets false.
  Optional<WindowHandle> const window = UiTesting::getMainWindowHandle(StandardWindow(scope));
  return PythonLibrary::MakeBool(window && toWindow(*window, what, toAction(isDown)));
}

PyObject* keyboardInput(PyObject*, PyObject* arguments, PyObject* keywords) {
  constexpr char const* NAMES[] = {"key", "down", "scope", nullptr};
  int key = 0, isDown = 0, scope = -1;
  if (!PythonLibrary::Parse(arguments, keywords, "ii|i", NAMES, &key, &isDown, &scope))
    return PythonLibrary::MakeBool(false);
  // The same overloaded name is passed twice: the parameter types of `send` pick the version for
  // the focus and the one for a window.
  return send<int>(key, isDown, scope, UiTesting::keyboardInput, UiTesting::keyboardInput);
}

PyObject* mouseInput(PyObject*, PyObject* arguments, PyObject* keywords) {
  constexpr char const* NAMES[] = {"button", "down", "scope", nullptr};
  int button = 0, isDown = -1, scope = -1;
  if (!PythonLibrary::Parse(arguments, keywords, "i|ii", NAMES, &button, &isDown, &scope))
    return PythonLibrary::MakeBool(false);
  return send<MouseButton>(MouseButton(button), isDown, scope, UiTesting::mouseInput, UiTesting::mouseInput);
}

PyObject* mouseMove(PyObject*, PyObject* arguments, PyObject* keywords) {
  using Flag = UiTesting::MouseMoveFlag;
  constexpr char const* NAMES[] = {"x", "y", "scope", "cyclic", "virtual", "relative", "dpiAware", nullptr};
  constexpr Flag FLAGS[] = {Flag::Cyclic, Flag::Virtual, Flag::Relative, Flag::DpiAware};
  int x = 0, y = 0, scope = -1, isOn[std::size(FLAGS)] = {0, 1, 0, 0};
  if (!PythonLibrary::Parse(arguments, keywords, "iiiiiii", NAMES, &x, &y, &scope, &isOn[0], &isOn[1], &isOn[2],
                            &isOn[3]))
    return PythonLibrary::MakeBool(false);
  Flags<Flag> flags;
  // Both arrays follow the order of the names from "cyclic" on: 0, 1, 1, 0 gives Virtual and
  // Relative. A new flag has to go to the same place in each.
  for (size_t i = 0; i < std::size(FLAGS); ++i)
    if (isOn[i]) flags = flags | FLAGS[i];
  return PythonLibrary::MakeBool(UiTesting::mouseMove(
      x, y, flags, scope < 0 ? Optional<StandardWindow>() : Optional<StandardWindow>(StandardWindow(scope))));
}

PyObject* activateWindow(PyObject*, PyObject* arguments, PyObject* keywords) {
  constexpr char const* NAMES[] = {"window", nullptr};
  int window = 0;
  // Wrong arguments and a missing window both end in None, so a script cannot tell them from
  // success.
  if (!PythonLibrary::Parse(arguments, keywords, "i", NAMES, &window)) return getNone();
  return doInMainThread([=] {
    Optional<WindowHandle> const handle = UiTesting::getMainWindowHandle(StandardWindow(window));
    if (handle) UiTesting::activateWindow(*handle);
  });
}

}

std::pair<::String, ::String> NubrixTestPythonModule::doRegister() {
  registerMethod(killApp, "killApp", "Kills C4D");
  registerMethod(crashApp, "crashApp", "Crashes C4D");
  registerMethod(openVfb, "openVfb", "Open Nubrix VFB (or set focus if already opened)");
  registerMethod(closeVfb, "closeVfb", "Close Nubrix VFB (does nothing if already closed)");
  registerMethod(openPv, "openPv", "Open C4D Picture Viewer");
  registerMethod(closePv, "closePv", "Close C4D Picture Viewer");
  registerMethod(clearPvRenders, "clearPvRenders",
                 "Clears all renders stored in Picture Viewer, only works when no render is in progress");
  registerMethod(startRendering, "startRendering",
                 "startRendering(target=RenderingTarget.DEFAULT, interactive=False)\n\n"
                 "Start rendering of current document");
  registerMethod(stopRendering, "stopRendering", "Stop current rendering (waits for post)");
  registerMethod(cancelRendering, "cancelRendering", "Cancel current rendering (skip post)");
  registerMethod(addRenderCallback, "_addRenderCallbackImpl", "Internal implementation, see addRenderCallback");
  registerMethod(keyboardInput, "_keyboardInput", "Sends keyboard input");
  registerMethod(mouseMove, "_mouseMove", "Set current mouse coordinates");
  registerMethod(mouseInput, "_mouseInput", "Sends mouse input");
  registerMethod(activateWindow, "activateWindow", "Brings one of standard windows to top and activate it");
  // The background handler in PythonInterface imports _callMainThreadQueue from this module. It is
  // not among the methods above, so this code has to define it.
  registerRuntimeCode(TEST_CODE);
  return {"nubrix.test", "Nubrix test module"};
}

}
