#pragma once

#include <functional>
#include <vector>

#include "cinema/String.h"

class Filename;
class QWidget;

// The host's interface as a whole: one application of Qt, served by the main loop. No loop of Qt's own ever runs, so
// `deleteLater` and FreeLater take effect in the outermost turn, where no callback is on the stack. Main thread.
void StartInterface();  // in hosts that have one
void ServeInterface();  // a turn's part: events, timers, the script's steps, then what waits to be freed
void CloseWindows();    // all of them, before plug-ins end; modal ones answer false
void EndInterface();
// When the screen is gone Qt ends the process, and this is the last that is called. Nothing touches the windows any
// more.
void OnScreenLost(void (*act)());
Bool IsScreenLost();
Bool IsInterfaceRunning();
Bool IsSomebodyThere();  // false where nobody can see the screen: then only the script answers
Bool IsMouseHeld();      // any of its buttons

void FreeLater(std::function<void()> free);  // at once without an interface
// While one lives, the plug-in's code runs and nothing is freed.
struct PluginCall {
  PluginCall();
  PluginCall(PluginCall const&) = delete;
  ~PluginCall();
};

// Calls in turns of the main loop, by the host's clock.
class HostTimer {
 public:
  explicit HostTimer(std::function<void()> run);
  HostTimer(HostTimer const&) = delete;
  ~HostTimer();
  void Start(Int32 ms);  // 0 stops
  Bool IsRunning() const { return mInterval > 0; }
  static void RunAll();

 private:
  std::function<void()> const mRun;
  Int32 mInterval = 0;
  Int64 mLast = 0;
};

// The desk's. The others stand before it, also after a click into it.
void SetMainWindow(QWidget&);
QWidget* GetMainWindow();                     // null: there is none
void StandBeforeMainWindow(QWidget& window);  // before it is shown
// As the frame buffer does, which would hide part of it. On a small screen that makes room. `isPlaced`: the user has
// put the window where it is.
void StandBesideWhatStaysOnTop(QWidget& window, bool isPlaced = false);

// Windows of the host itself, in one row with the plug-in's dialogs. 0: the size that the content asks for; they keep
// the one that the user gives them. The caller owns the widget; it closes and opens again as it likes.
void ShowWindow(QWidget& window, String const& title, Int32 width = 0, Int32 height = 0);
std::vector<QWidget*> GetWindows();                                                  // open ones, oldest first
Int32 PictureWindows(Filename const& folder, std::vector<QWidget*> const& without);  // as that of Desktop.h
void Describe(QWidget const& window, HostWindow& record);                            // as the plug-in knows windows
Bool IsReachable(QWidget const& widget);  // shown, enabled, and no modal dialog in the way
