#pragma once

#include <functional>
#include <vector>

#include "cinema/Filename.h"
#include "cinema/PluginEntry.h"

enum class HostKind : Int32 {
  Full,
  CommandLine,
  NetClient,
  NetServer,
  Lite,
  Benchmark,
  Updater,
  Exchange,
  Python,
  Python3
};

struct HostOptions {
  Int32 api = 24104;  // programming-interface version, 20000 … 25999
  HostKind kind = HostKind::Full;
  Bool noInterface = false;                // makes GeGetCinemaInfo(9) answer true
  Filename program, writeFolder;           // empty: the running program; $XDG_CACHE_HOME/cinemahost/<api / 1000>
  Int32 cpuCount = 0;                      // 0 = the machine's
  Int32 glslVersion = -1;                  // answer of GetMachineFeatures; -1: of the machine's OpenGL, 0 without one
  Bool python = true, preferences = true;  // preferences false: WorldPreferences is null
  Bool manualClock = false;                // dialog timers and GeGetTimer follow Host::Advance
  Int32 renderer = 0;                      // engine of documents that the user begins; 0: the host's own
  Bool desktop = false;                    // addresses and folders open in the user's desktop, not only in the record
};
// one loaded library, or the running program itself
struct PluginModule {
  Filename file, folder;  // folder: where the library lies, with res/ beside it
  Int32 initResult = 0;   // 0, or -3 = refused
  Int32 priority = 0;     // answer to message 0
  Bool started = false;   // result of PluginStart
};
// The host application of this process. Everything on the main thread, which is the one that called Start. Modules are
// loaded between Start and Launch.
class Host {
 public:
  static Host* Start(HostOptions const& options);  // null when one runs already
  static Host* Get();                              // null before Start and after Stop
  // RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE; null with a console line on failure, and for an R20 build in a later host or
  // the reverse
  PluginModule* Load(Filename const& library);
  Int32 LoadFolder(Filename const& folder);                                 // every *.so below it, by path; count
  PluginModule* Attach(PluginEntryFunction entry, Filename const& folder);  // plug-in code linked into a test program
  std::vector<PluginModule*> GetModules() const;                            // in the order of loading
  void Launch();                                                            // start-up sequence
  Bool Send(Int32 message, void* data = nullptr);  // to all modules; true when one answered true
  void Pump(Int32 waitMs = 0);                     // one turn of the main loop
  Bool PumpUntil(std::function<Bool()> const& done, Int32 timeoutMs);
  void Advance(Int32 ms);
  void Stop();  // shut-down sequence

 private:
  Host() = default;
};
// for the calling module (part of its entry code): true from its INIT, even one it refuses, until its END has returned
__attribute__((visibility("hidden"))) Bool IsHostConnected();
