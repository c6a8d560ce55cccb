/*
 * Runs the host from start to stop and drives its plug-in modules. Start creates the shared state
 * and registers what the host itself offers; Load or Attach then add modules, and Launch takes
 * them through their start-up messages. From then on Pump does one round of main thread work and
 * PumpUntil repeats it, until Stop ends the modules and deletes both state and host. Calls into a
 * module go through ModuleRecord::Call, which notes the module that is running; the version query
 * in Load is the exception, as no record exists yet.
 */
#include "cinema/Host.h"

#include <dlfcn.h>

#include <algorithm>
#include <chrono>
#include <filesystem>

#include "cinema/BaseDocument.h"
#include "cinema/BitmapFilters.h"
#include "cinema/C4DThread.h"
#include "cinema/Console.h"
#include "cinema/GeResource.h"
#include "cinema/HostInfo.h"
#include "cinema/HostScript.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderDocument.h"
#include "cinema/Shortcuts.h"
#include "cinema/src/HostCommands.h"
#include "cinema/src/HostState.h"
#include "cinema/src/PluginTable.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/python/Interpreter.h"
#include "cinema/src/views/MaterialDrawing.h"

namespace fs = std::filesystem;

namespace {

// Messages of the host to its modules.
namespace HostMessage {
constexpr Int32 Priority = 0, LoadResources = 1, ActivityStarts = 1000, ActivityEnds = 1001, BuildMenus = 1001188,
                MainWindowChanged = 300002164, InterfaceReady = 450000215;
}

constexpr Int32 LongestWait = 5;  // ms; Qt events and foundation tasks are served by the idle calls

std::atomic<Host*> gHost{nullptr};
std::atomic<HostState*> gState{nullptr};
// Not atomic, unlike the two above: GetCallingModule reads it only once it knows that it is on the
// main thread, so modules must be called from there.
ModuleRecord* gActiveModule = nullptr;

std::string PathText(Filename const& name) { return name.GetString().ToUtf8(); }
Filename NameOf(fs::path const& path) { return Filename(path.c_str()); }

Filename RunningProgram() {
  std::error_code error;
  return NameOf(fs::read_symlink("/proc/self/exe", error));
}

Filename DefaultWriteFolder(Int32 api) {
  char const* const cache = std::getenv("XDG_CACHE_HOME");
  char const* const home = std::getenv("HOME");
  // A variable that is set but empty counts as unset. For API 21026 and a plain HOME the result is
  // .cache/cinemahost/21 below it.
  fs::path const root = cache && *cache ? fs::path(cache) : home && *home ? fs::path(home) / ".cache" : "/var/tmp";
  return NameOf(root / "cinemahost" / std::to_string(api / 1000));
}

// Library or program that holds an address.
void const* BaseOf(void const* address, Filename* file = nullptr) {
  Dl_info info;
  if (!address || !dladdr(address, &info)) return nullptr;
  if (file && info.dli_fname) *file = Filename(info.dli_fname);
  return info.dli_fbase;
}

// Command classes have another form for hosts before 21000, so neither side can use the other's.
Bool HasR20Commands(Int32 api) { return api < 21000; }

void AnnounceResources(ModuleRecord const& module) {
  Filename const resources = module.folder + Filename("res");
  if (fs::is_directory(PathText(resources))) AddResourceFolder(resources);
}

}  // namespace

HostState* GetHostState() { return gState; }
Bool IsHostStopping() {
  HostState const* const state = gState;
  return state && state->stopping;
}
ModuleRecord* GetActiveModule() { return gActiveModule; }

ModuleRecord* GetCallingModule(void const* returnAddress) {
  HostState const* const state = gState;
  void const* const base = BaseOf(returnAddress);
  if (!state || !base) return nullptr;
  // Several plug-ins of a test program share its address range: then the one that runs is meant, else the newest.
  if (GeIsMainThread() && gActiveModule && gActiveModule->base == base) return gActiveModule;
  // Searched from the back, so that the module added last wins.
  for (auto module = state->modules.rbegin(); module != state->modules.rend(); ++module)
    if ((*module)->base == base) return module->get();
  return nullptr;
}

Int64 GetHostClock() {
  HostState const* const state = gState;
  // With the manual clock, time moves by Advance alone. Otherwise it counts from an arbitrary
  // point, so only differences mean something.
  if (state && state->options.manualClock) return state->advancedMs;
  using namespace std::chrono;
  return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

Int32 ModuleRecord::Call(EntryAction action, Int32 id, void* data) {
  // Puts the outer module back however the call ends. Calls can nest: if module A causes a call
  // into B, A is the active one again once B returns.
  struct Restore {
    ModuleRecord* outer;
    ~Restore() { gActiveModule = outer; }
  } const restore{std::exchange(gActiveModule, this)};
  PluginCall const call;  // it may open a dialog and wait for it: what it stands in must not be freed below it
  return entry(action, id, data);
}

// Returns null if a host is already running. The calling thread becomes the main thread.
Host* Host::Start(HostOptions const& options) {
  if (gHost) return nullptr;
  MarkMainThread();

  auto state = std::make_unique<HostState>();
  state->options = options;
  if (!options.program.IsSet()) state->options.program = RunningProgram();
  if (!options.writeFolder.IsSet()) state->options.writeFolder = DefaultWriteFolder(options.api);
  std::error_code error;
  fs::create_directories(PathText(state->options.writeFolder), error);
  if (error) GePrint(String(("The folder for the host's own files cannot be made: " + error.message()).c_str()));

  // GetHostState answers null up to here, so whatever needs the state has to follow. The raw
  // pointer owns it until Stop deletes it.
  gState = state.release();
  gHost = new Host;
  HostScript::Get().Reset();
  RegisterHostNodeTypes();
  AddHostPlugins();
  RegisterHostBitmapFilters();
  RegisterHostRenderCommands();
  AddHostCommands();
  LoadWorldPreferences();
  ShortcutCount();  // makes their list: later, renders read the preferences on other threads
  StartInterface();
  return gHost;
}

Host* Host::Get() { return gHost; }

PluginModule* Host::Load(Filename const& library) {
  std::error_code error;
  // Links are resolved first, so a library reached by two paths is recognised below and its
  // existing module returned.
  fs::path const path = fs::canonical(PathText(library), error);
  if (error) {
    GePrint(String("Plug-in not found: ") + library.GetString());
    return nullptr;
  }
  for (auto const& module : GetHostState()->modules)
    if (PathText(module->file) == path) return module.get();

  // Missing symbols fail here and not in the middle of a later call. RTLD_LOCAL keeps the symbols
  // of one plug-in from serving another, and RTLD_NODELETE keeps the code mapped even if the
  // handle is closed.
  void* const handle = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
  void* const entry = handle ? dlsym(handle, "CinemaPluginEntry") : nullptr;
  if (!entry) {
    // Covers both failures, a library that does not open and one without the entry function.
    // dlerror clears its text when read, so it is asked once.
    char const* const reason = dlerror();
    GePrint(String("Plug-in not loaded: ") + String(reason ? reason : path.c_str()));
    return nullptr;
  }
  auto const call = reinterpret_cast<PluginEntryFunction>(entry);
  Int32 const builtFor = call(EntryAction::Api, 0, nullptr);
  // Both must lie on the same side of 21000: a plug-in built for 20059 is refused by a 21000 host,
  // while one built for 21000 loads in a 23000 host.
  if (HasR20Commands(builtFor) != HasR20Commands(GetApiVersion())) {
    GePrint(String("Plug-in not loaded, it is built for host version ") + IntToString(builtFor) + ": " +
            library.GetString());
    return nullptr;
  }

  PluginModule* const module = Attach(call, NameOf(path.parent_path()));
  // Replaces the name that Attach got from the dynamic linker with the canonical one, which the
  // search for loaded modules compares.
  module->file = NameOf(path);
  return module;
}

Int32 Host::LoadFolder(Filename const& folder) {
  std::vector<fs::path> libraries;
  std::error_code error;
  for (fs::recursive_directory_iterator entry(PathText(folder), error), end; !error && entry != end;
       entry.increment(error))
    if (entry->path().extension() == ".so") libraries.push_back(entry->path());
  // Directory order is unspecified; sorting gives the same load order each time. An error during
  // the walk ends it, and the libraries found so far are still loaded.
  std::sort(libraries.begin(), libraries.end());
  return Int32(std::count_if(libraries.begin(), libraries.end(), [this](auto& path) { return Load(NameOf(path)); }));
}

PluginModule* Host::Attach(PluginEntryFunction entry, Filename const& folder) {
  auto module = std::make_unique<ModuleRecord>();
  module->entry = entry;
  module->folder = folder;
  module->base = BaseOf(reinterpret_cast<void const*>(entry), &module->file);
  // The state owns the record through a unique_ptr, so the returned pointer stays valid when the
  // vector grows.
  return GetHostState()->modules.emplace_back(std::move(module)).get();
}

std::vector<PluginModule*> Host::GetModules() const {
  std::vector<PluginModule*> modules;
  for (auto const& module : GetHostState()->modules) modules.push_back(module.get());
  return modules;
}

// Each step is finished for all modules before the next begins: resource folders, Init,
// priorities, resource loading, Start, and then the messages about the interface.
void Host::Launch() {
  HostState& state = *GetHostState();
  auto const& modules = state.modules;

  for (auto const& module : modules) AnnounceResources(*module);
  for (auto const& module : modules) {
    module->initResult = module->Call(EntryAction::Init, 0, &module->folder);
    // Any other result is a refusal. The module is marked as ended before its END runs, so a Send
    // from in there passes it over.
    if (module->initResult == 0) continue;
    // The plug-in tells the user why in its END, so that must not wait for the end of the day.
    module->ended = true;
    module->Call(EntryAction::End);
  }
  for (auto const& module : modules)
    if (!module->ended) module->Call(EntryAction::Message, HostMessage::Priority, &module->priority);
  Send(HostMessage::LoadResources);

  for (auto const& module : modules)
    if (!module->ended) state.started.push_back(module.get());
  // Higher priority starts first and equal ones go by path, so the order in which they were loaded
  // does not matter.
  std::stable_sort(state.started.begin(), state.started.end(), [](auto* a, auto* b) {
    return a->priority != b->priority ? a->priority > b->priority : PathText(a->file) < PathText(b->file);
  });
  // A module that does not answer 1 stays in the list: it still gets messages, and its End when
  // the host stops.
  for (ModuleRecord* module : state.started) module->started = module->Call(EntryAction::Start) == 1;

  Send(HostMessage::ActivityStarts);
  Send(HostMessage::BuildMenus);
  Send(HostMessage::MainWindowChanged);
  Send(HostMessage::InterfaceReady);
  AskCommandManagers();
  SaveWorldPreferences();  // defaults, and what plug-ins have made of older ones: the user's choices begin here
}

Bool Host::Send(Int32 message, void* data) {
  Bool answered = false;
  // All modules that have not ended are called, even after one has answered.
  for (auto const& module : GetHostState()->modules)
    if (!module->ended && module->Call(EntryAction::Message, message, data) == 1) answered = true;
  return answered;
}

void Host::Pump(Int32 waitMs) {
  // Pump(100) still waits 5 ms at most, and a negative wait counts as 0.
  WaitForMainThreadWork(std::clamp(waitMs, 0, LongestWait));
  RunPostedTasks();
  RunMessageTimers();
  RunRequestedUpdate();
  DeliverCoreMessages();
  RedrawViews();
  RunBackgroundHandlers();
  ServeInterface();
  for (auto const& module : GetHostState()->modules)
    if (!module->ended) module->Call(EntryAction::Idle);
}

Bool Host::PumpUntil(std::function<Bool()> const& done, Int32 timeoutMs) {
  using Clock = std::chrono::steady_clock;
  auto const end = Clock::now() + std::chrono::milliseconds(timeoutMs);
  // The condition is tested before the time, so a timeout of 0 still succeeds if it already holds.
  // The real clock is used even when the host's clock is manual.
  while (!done()) {
    if (Clock::now() >= end) return false;
    Pump(LongestWait);
  }
  return true;
}

void Host::Advance(Int32 ms) { GetHostState()->advancedMs += ms; }

void Host::Stop() {
  HostState& state = *GetHostState();
  CloseWindows();
  state.stopping = true;
  StopAllThreads();
  EndPythonScripts();

  // Plug-ins still ask for the active document while they end, so an empty one outlives the others.
  BaseDocument* last = BaseDocument::Alloc();
  if (last) {
    InsertDocument(last);
    SetActiveDocument(last);
  }
  for (BaseDocument* document = GetFirstDocument(); document;) {
    BaseDocument* closing = document;
    // The next document is fetched before this one is killed, since it could not be asked for it
    // afterwards.
    document = document->GetNext();
    if (closing != last) KillDocument(closing);
  }
  Send(HostMessage::ActivityEnds);
  if (last) KillDocument(last);

  EndMaterialPrograms();
  RemovePlugins();
  // The reverse of the start order: what started last ends first.
  for (auto module = state.started.rbegin(); module != state.started.rend(); ++module) {
    (*module)->Call(EntryAction::End);
    (*module)->ended = true;
  }
  ForgetMainThreadWork();
  ForgetLibraries();
  ForgetIcons();
  SaveWorldPreferences();
  EndInterface();
  EndPython();

  // This deletes the object the method runs on, so no member may be used after it. Both pointers
  // become null before the deletion, which lets Start run again; the state goes last because the
  // steps above still need it.
  delete gHost.exchange(nullptr);
  delete gState.exchange(nullptr);
}
