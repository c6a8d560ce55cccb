#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <vector>

#include "cinema/BaseContainer.h"
#include "cinema/Host.h"

// What the host's own services share about the running host. Everything here belongs to the main thread, except where
// a line says otherwise.

// A module with its entry point. The library itself stays mapped until the process ends.
struct ModuleRecord : PluginModule {
  PluginEntryFunction entry = nullptr;
  void const* base = nullptr;  // address that the library, or the program, is mapped to
  Bool ended = false;

  Int32 Call(EntryAction action, Int32 id = 0, void* data = nullptr);
};

struct HostState {
  HostOptions options;
  std::vector<std::unique_ptr<ModuleRecord>> modules;  // in the order of loading
  std::vector<ModuleRecord*> started;                  // in the order of PluginStart
  std::map<String, BaseContainer> menus;               // live menu resources by name
  std::atomic<Int64> advancedMs{0};
  std::atomic<Bool> stopping{false};
};

HostState* GetHostState();  // any thread; null before Start and after Stop
Bool IsHostStopping();      // any thread
Bool HasInterface();        // any thread; false: dialogs don't open, boxes go to the console
ModuleRecord* GetCallingModule(void const* returnAddress);  // any thread; null: the host itself
ModuleRecord* GetActiveModule();                            // whose callback is running; null: none
Int64 GetHostClock();  // any thread; ms, moved by Host::Advance when the clock is manual

void MarkMainThread();  // the caller is the main thread from now on

// The steps of a turn of the main loop, in Host::Pump's order.
void WaitForMainThreadWork(Int32 ms);
void RunPostedTasks();
void RunMessageTimers();
void DeliverCoreMessages();
void RunRequestedUpdate();
void RedrawViews();
void RunBackgroundHandlers();
void LoadWorldPreferences();
void SaveWorldPreferences();
void ForgetLibraries();
void ForgetIcons();
void ForgetMainThreadWork();  // at the end: tasks and handlers of code that is about to shut down
