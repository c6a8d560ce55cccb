// The host without a screen: loads plug-ins, opens a document, edits, renders and saves it as the command line says.
#include <malloc.h>
#include <pthread.h>
#include <sys/mman.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <thread>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BasePlugin.h"
#include "cinema/BitmapFilters.h"
#include "cinema/CommandData.h"
#include "cinema/Console.h"
#include "cinema/Desktop.h"
#include "cinema/DocumentFile.h"
#include "cinema/HostInfo.h"
#include "cinema/HostScript.h"
#include "cinema/MaterialPreview.h"
#include "cinema/Menus.h"
#include "cinema/MessageData.h"
#include "cinema/NetLoopback.h"
#include "cinema/Registration.h"
#include "cinema/RenderDocument.h"
#include "cinema/program/Arguments.h"
#include "cinema/program/DeskGuard.h"
#include "cinema/program/NodePath.h"
#include "cinema/program/RenderStep.h"
#include "cinema/program/ScriptStep.h"
#include "cinema/src/AssetNames.h"
#include "cinema/src/gui/IconDrawing.h"
#include "cinema/src/gui/desk/Rescue.h"
#include "cinema/src/net/ClientFolder.h"
#include "cinema/src/net/ClientHost.h"
#include "cinema/src/views/MaterialDrawing.h"

namespace {

// All plug-ins loaded, accepted and started?
int StartPlugins(Host& host, Arguments const& arguments) {
  constexpr Int32 TestPlugin = 1036983;
  if (arguments.hasTestPlugin) RegisterMessagePlugin(TestPlugin, "Test", PluginInfo::Hidden, new MessageData);
  for (std::string const& folder : arguments.pluginFolders)
    if (host.LoadFolder(Filename(folder.c_str())) == 0)
      return Fail(PluginFailed, "no plug-in was loaded from " + folder);
  host.Launch();
  for (PluginModule const* module : host.GetModules())
    if (module->initResult != 0 || !module->started)
      return Fail(PluginFailed, module->file.GetString().ToUtf8() + " did not start");
  return Done;
}

// Renders build the objects of a copy: where nothing else is asked for, those of the open document are not needed.
bool IsOnlyRendered(Arguments const& arguments) {
  using Action = Arguments::Action;
  return std::ranges::all_of(arguments.steps, [](Arguments::Step const& step) {
    return step.action == Action::Open || step.action == Action::Set || step.action == Action::Need ||
           step.action == Action::Render;
  });
}

void ActivateDocument(BaseDocument* document, Arguments const& arguments) {
  InsertDocument(document);
  SetActiveDocument(document);
  if (IsOnlyRendered(arguments))
    document->ExecutePasses(nullptr, true, true, false, BUILDFLAGS(0));
  else
    EventAdd();
  Host::Get()->Pump();
}

void ListPlugins() {
  for (BasePlugin* module = GetFirstPlugin(); module; module = module->GetNext()) {
    Filename const file = module->GetFilename();
    std::printf("%s\n", file.IsSet() ? file.GetString().ToUtf8().c_str() : "(host)");
    for (BasePlugin* plugin = module->GetDown(); plugin; plugin = plugin->GetNext())
      std::printf("  %2d %10d %08x %s\n", plugin->GetPluginType(), plugin->GetID(), UInt32(plugin->GetInfo()),
                  plugin->GetName().ToUtf8().c_str());
  }
}

void DumpMenus() {
  for (char const* name : {"M_EDITOR", "M_EDITOR_BP", "M_EDITOR_USER1", "M_MATERIAL_MANAGER", "M_PV"})
    if (BaseContainer const* menu = GetMenuResource(name))
      std::printf("%s\n%s", name, DumpMenu(*menu).ToUtf8().c_str());
}

int SaveTo(BaseDocument* document, std::string const& file) {
  if (!document) return Fail(DocumentFailed, "there is no document to save");
  Filename const name(file.c_str());
  Int32 const saver = FindSaverOf(name);
  String const suffix = name.GetSuffix();
  Int32 const format = saver              ? saver
                       : suffix == "json" ? DocumentFormat::Json
                       : suffix == "c4d"  ? DocumentFormat::Binary
                                          : 0;
  if (format == 0)
    return Fail(DocumentFailed,
                "documents cannot be saved as " + file + "; there are .json, .c4d and those of plug-ins");
  // Plug-ins look for the files themselves, from where the document is.
  Filename const folder(std::filesystem::absolute(file).parent_path().c_str());
  AssetNames const names(*document, saver ? document->GetDocumentPath() : folder);
  if (SaveDocument(document, name, 0, format)) return Done;
  return Fail(DocumentFailed, file + " could not be written");
}

int SaveView(BaseDocument* document, std::string const& image, Arguments const& arguments) {
  if (!document) return Fail(DocumentFailed, "there is no document to look at");
  Filename const file(image.c_str());
  BaseDraw* const view = document->GetActiveView();
  constexpr Int32 LongestWait = 60000;
  if (arguments.width > 0) view->Resize(arguments.width, arguments.height);
  EventAdd();  // steps before may have edited the document
  Host::Get()->Pump();
  for (Int32 round = 0; round < 2; ++round) {
    view->GetImage();  // asks for the materials' textures, then for previews of those that have no colour
    if (WaitForPreviews(LongestWait) && WaitForProgramTextures(*view, LongestWait)) DrawViews(0, view);
  }
  BaseBitmap const* const picture = view->GetImage();
  if (picture && picture->Save(file, FindFormatOf(file), nullptr, {}) == 1) return Done;
  return Fail(RenderFailed, image + " could not be written");
}

// Until the user closes the main window.
int ShowWindows(Arguments const& arguments, Watchdog& watchdog) {
  constexpr Int32 Wait = 5;
  ShowDesktop();
  DeskGuard const guard(arguments.copySeconds);
  // The program may be built anew while the desk is open. Libraries of ours that come late would no longer fit the ones
  // that are here, so the desk takes all of them at once, beside the user's first steps.
  std::jthread const loading(FindMissingLibrary);
  Rescue::ShowSaved();
  while (IsDesktopOpen() && !watchdog.IsTimeOver()) Host::Get()->Pump(Wait);
  return Done;
}

int SavePictures(std::string const& folder) {
  Int32 const count = PictureEveryWindow(Filename(folder.c_str()));
  std::printf("%d pictures of windows in %s\n", count, folder.c_str());
  return count > 0 ? Done : Fail(RenderFailed, "no picture could be written to " + folder);
}

// Did the user of the script find everything?
int CheckScript() {
  for (UiEvent const& event : HostScript::Get().GetTranscript())
    if (event.kind == "fault") return Fail(ScriptFailed, event.text.ToUtf8());
  return Done;
}

int RunStep(Arguments::Step const& step, Arguments const& arguments, Watchdog& watchdog) {
  using Action = Arguments::Action;
  BaseDocument* const document = GetActiveDocument();
  Int32 const engine = arguments.engine.value_or(0);
  std::string error;

  switch (step.action) {
    case Action::New:
      if (BaseDocument* const fresh = BaseDocument::Alloc()) {
        ActivateDocument(fresh, arguments);
        return Done;
      }
      return Fail(DocumentFailed, "no new document could be made");
    case Action::Open: {
      String reason;
      Filename const file(std::filesystem::absolute(step.value).c_str());  // textures are looked for beside it
      BaseDocument* const opened = LoadDocument(file, SCENEFILTER(0), nullptr, &reason);
      if (!opened) return Fail(DocumentFailed, step.value + ": " + reason.ToUtf8());
      ActivateDocument(opened, arguments);
      return Done;
    }
    case Action::Set:
      return SetParameter(document, step.value, engine, error) ? Done : Fail(DocumentFailed, error);
    case Action::Need:
      return HasOneOf(document, step.value, engine, error) ? Done : Fail(BadArguments, error);
    case Action::Command:
      if (!CallCommand(std::atoi(step.value.c_str())))
        return Fail(DocumentFailed, "command " + step.value + " is unknown or disabled");
      while ((CheckIsRunning(2) || CheckIsRunning(3)) && !watchdog.IsTimeOver()) Host::Get()->Pump(5);
      return watchdog.IsTimeOver() ? Fail(Unfinished, "the command did not end in time") : Done;
    case Action::Python:
      return RunScriptFile(step.value, watchdog);
    case Action::Eval:
      return RunScript(step.value, "<eval>", watchdog);
    case Action::Script: {
      String reason;
      return HostScript::Get().Load(Filename(step.value.c_str()), &reason)
                 ? Done
                 : Fail(BadArguments, step.value + ": " + reason.ToUtf8());
    }
    case Action::Render: {
      ExitCode const result = RenderFrames(document, step.value, arguments, watchdog, error);
      return result == Done ? Done : Fail(result, error);
    }
    case Action::View:
      return SaveView(document, step.value, arguments);
    case Action::Save:
      return SaveTo(document, step.value);
    case Action::Show:
      return ShowWindows(arguments, watchdog);
    case Action::Pictures:
      return SavePictures(step.value);
    case Action::DrawIcons:
      return DrawIconFile(step.value) ? Done : Fail(BadArguments, "the icons of " + step.value + " were not drawn");
    case Action::ListPlugins:
      ListPlugins();
      return Done;
    case Action::DumpMenus:
      DumpMenus();
      return Done;
    case Action::DumpNode: {
      BaseList2D* const node = FindNode(document, step.value, engine, error);
      if (!node) return Fail(DocumentFailed, error);
      std::fputs(DumpNode(*node).c_str(), stdout);
      return Done;
    }
  }
  return Done;
}

int Fail(std::exception const& failure) {
  if (dynamic_cast<std::bad_alloc const*>(&failure)) return Fail(DocumentFailed, "there is not enough memory to go on");
  return Fail(DocumentFailed, std::string("the system refuses to go on: ") + failure.what());
}

int AddClients(Arguments const& arguments) {
  std::vector<String> names;
  int const count = arguments.clientCount;
  for (int i = 1; i <= count; ++i) names.push_back("Client " + IntToString(i));
  if (int(NetLoopback::Get().AddProcesses(names).size()) != count)
    return Fail(RenderFailed, "not all clients could be started");
  if (count > 0) std::printf("Clients that render: %d, each with threads: %d\n", count, GetCpuCount());
  NetLoopback::Get().CallMachines(arguments.machines);
  return Done;  // without any of them this one renders
}

// What plug-ins say at the start stands on the server's console already, unless one fails.
int RunClient(Host& host, Arguments const& arguments) {
  SetConsoleStream(nullptr);
  int const result = StartPlugins(host, arguments);
  SetConsoleStream(stdout);
  if (result != Done)
    for (String const& line : GetConsole()) std::puts(line.ToUtf8().c_str());
  else
    RunClientHost();
  return result;
}

int RunSteps(Host& host, Arguments const& arguments, Watchdog& watchdog) try {
  if (arguments.isClient) return RunClient(host, arguments);
  int result = StartPlugins(host, arguments);
  if (result == Done) result = AddClients(arguments);
  for (Arguments::Step const& step : arguments.steps) {
    if (result != Done) break;
    result = RunStep(step, arguments, watchdog);
    host.Pump();
    if (result == Done) result = CheckScript();
  }
  return result;
} catch (std::exception const& failure) { return Fail(failure); }

// Libraries start threads for all processors, and end the process when one does not fit into the memory that the user
// allows (ulimit -v): better not to begin then.
bool HasRoomForThreads() {
  constexpr std::size_t PerProcessor = 4, Heap = 64 << 20, Rest = 256 << 20;
  auto const fits = [](std::size_t bytes) {
    void* const trial = mmap(nullptr, bytes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    return trial != MAP_FAILED && munmap(trial, bytes) == 0;
  };
  std::size_t const threads = PerProcessor * std::max(std::thread::hardware_concurrency(), 1u);
  std::size_t stack = 0;
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_getstacksize(&attributes, &stack);
  if (fits(threads * (stack + Heap) + Rest)) return true;
  mallopt(M_ARENA_MAX, 1);  // one heap for all threads: slower, and enough for most pictures
  return fits(threads * stack + Rest);
}

// Qt can serve its windows itself, but lets the whole network in, without a password and with all of the user's rights.
bool IsOpenToAll(Arguments const& arguments) {
  char const* const platform = std::getenv("QT_QPA_PLATFORM");
  return platform && arguments.host.kind == HostKind::Full && strcasestr(platform, "vnc");
}

// Its standard input and output are the line to the server. One that another machine has started makes a folder for its
// files itself.
int PrepareClient(Arguments& arguments) {
  Filename& folder = arguments.host.writeFolder;
  Bool const isFromElsewhere = !folder.IsSet();
  if (isFromElsewhere ? ::isatty(STDIN_FILENO) : !IsClientOfHost(folder))
    return Fail(BadArguments, "--net-client is how this program starts its own clients; --net-clients 2 starts two");
  TakeClientLine(isFromElsewhere);
  if (std::string const reason = FindMissingLibrary(); !reason.empty()) return Fail(PluginFailed, reason);
  if (!isFromElsewhere) return Done;
  folder = MakeClientFolder();
  if (!folder.IsSet()) return Fail(PluginFailed, "there is no room for the files of a client");
  setenv("XDG_RUNTIME_DIR", folder.GetString().ToUtf8().c_str(), false);  // nobody has logged in
  return Done;
}

int Run(Arguments const& arguments) try {
  Watchdog watchdog(arguments.timeoutSeconds);
  Host* const host = Host::Start(arguments.host);
  int const result = RunSteps(*host, arguments, watchdog);
  NetLoopback::Get().RemoveAll();
  host->Stop();
  std::error_code error;  // the server may be gone and leave it to its client
  if (arguments.isClient) std::filesystem::remove_all(arguments.host.writeFolder.GetString().ToUtf8(), error);
  return result;
} catch (std::exception const& failure) {
  std::_Exit(Fail(failure));  // half a host cannot be stopped
}

}  // namespace

int main(int count, char** values) {
  Arguments arguments;
  std::string error;
  if (!ReadArguments(count, values, arguments, error)) return Fail(BadArguments, error + "; see --help");
  if (arguments.help) {
    std::fputs(GetUsage(), stdout);
    return Done;
  }
  if (IsOpenToAll(arguments))
    return Fail(BadArguments,
                "QT_QPA_PLATFORM=vnc would let everybody in who reaches this machine; ./desk --vnc does not");
  if (int const result = arguments.isClient ? PrepareClient(arguments) : Done; result != Done) return result;
  std::signal(SIGXFSZ, SIG_IGN);  // a file over the user's limit is one that cannot be written, not the end
  std::signal(SIGPIPE, SIG_IGN);  // nor is it the end that nobody reads what it says any more
  if (!HasRoomForThreads()) return Fail(DocumentFailed, "there is not enough memory to start");
  return Run(arguments);
}
