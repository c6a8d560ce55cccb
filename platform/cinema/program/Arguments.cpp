/*
 * Turns the words of a command line into an Arguments record, driven by a table of options.
 * ReadArguments looks each word up in the table, takes the next word as its value if the entry
 * wants one, and lets the entry's function check and store it. Some functions append a step, so
 * steps keep the order they were typed in; others set a field, where a later option replaces an
 * earlier one. Reading stops at the first mistake, and the record then keeps what was stored until
 * there.
 */
#include "cinema/program/Arguments.h"

#include <charconv>
#include <cstdio>
#include <string_view>

namespace {

using Action = Arguments::Action;
// Inclusive: 64 passes, 65 is refused.
constexpr int MostClients = 64;

// One option: its name, whether a value follows, and what it does with it. False: the value makes no sense.
struct Option {
  std::string_view name;
  bool hasValue;
  // A plain function pointer, which keeps the table constexpr; lambdas fit in only as long as they
  // capture nothing.
  bool (*apply)(Arguments&, std::string const& value);
};

// The whole text must be one decimal number of at least the given least. "12x" fails because
// reading ends before the x, and empty text, a leading blank or plus sign, or a number too large
// for int fail as well. On failure value is unchanged.
bool ReadInt(std::string const& text, int& value, int least = 0) {
  int read = 0;
  auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), read);
  if (error != std::errc() || end != text.data() + text.size() || read < least) return false;
  value = read;
  return true;
}

bool ReadKind(Arguments& arguments, std::string const& value) {
  constexpr std::pair<std::string_view, HostKind> Kinds[] = {{"full", HostKind::Full},
                                                             {"commandline", HostKind::CommandLine},
                                                             {"netclient", HostKind::NetClient},
                                                             {"netserver", HostKind::NetServer}};
  for (auto const& [name, kind] : Kinds) {
    if (value != name) continue;
    arguments.host.kind = kind;
    return true;
  }
  // Names must match exactly, upper and lower case included.
  return false;
}

bool ReadSize(Arguments& arguments, std::string const& value) {
  constexpr int Largest = 32768;
  // Splits at the first x: "1920x1080" gives 1920 and 1080, while "10x20x30" fails because "20x30"
  // is not a number. Both sides must be at least 1, since 0 in the record means that the render
  // settings decide.
  std::size_t const cross = value.find('x');
  return cross != std::string::npos && ReadInt(value.substr(0, cross), arguments.width, 1) &&
         ReadInt(value.substr(cross + 1), arguments.height, 1) && arguments.width <= Largest &&
         arguments.height <= Largest;
}

// The action is a template argument so that each instance has the signature the table needs.
// Options without a value store an empty string.
template<Action A> bool AddStep(Arguments& arguments, std::string const& value) {
  arguments.steps.push_back({A, value});
  return true;
}

// Other kinds of hosts have no windows and draw no views.
template<Action A> bool AddWindowStep(Arguments& arguments, std::string const& value) {
  // Replaces the kind that an earlier --kind has set; a --kind further on replaces this one in
  // turn.
  arguments.host.kind = HostKind::Full;
  return AddStep<A>(arguments, value);
}

// "12", or "0-48" for one image each
bool ReadFrames(Arguments& arguments, std::string const& value) {
  // Without a dash, find returns the largest size_t and min turns it into the length, so the first
  // substr takes the whole text. "-5" has its dash at 0, leaving an empty first number, and is
  // refused.
  std::size_t const dash = std::min(value.find('-'), value.size());
  int first = 0;
  if (!ReadInt(value.substr(0, dash), first)) return false;
  arguments.frame = first;
  if (dash == value.size()) return true;
  // Creates the last frame and reads straight into it. The first frame is the least value allowed:
  // "0-48" and "5-5" pass, "5-3" does not.
  return ReadInt(value.substr(dash + 1), arguments.lastFrame.emplace(), first);
}

// The target is assigned only after a successful read, so an empty optional still means that the
// option was not given, which 0 could not tell.
template<class T> bool ReadOptional(std::optional<T>& target, std::string const& value) {
  int number = 0;
  if (!ReadInt(value, number)) return false;
  target = number;
  return true;
}

// The names are what FindOption compares with, dashes included. A function returns false to refuse
// its value, which ends the reading with an error. Numbers have their limits here: --api takes
// 20000 to 25999, for instance. The --engine entry stores its number twice, for the steps and for
// the start of the host.
constexpr Option Options[] = {
    {"--api", true,
     [](Arguments& a, std::string const& v) { return ReadInt(v, a.host.api, 20000) && a.host.api < 26000; }},
    {"--kind", true, ReadKind},
    {"--plugins", true,
     [](Arguments& a, std::string const& v) {
       a.pluginFolders.push_back(v);
       // An empty folder name is refused only after it was stored, which is enough because reading
       // ends there.
       return !v.empty();
     }},
    {"--write", true,
     [](Arguments& a, std::string const& v) {
       a.host.writeFolder = Filename(v.c_str());
       return !v.empty();
     }},
    {"--new", false, AddStep<Action::New>},
    {"--open", true, AddStep<Action::Open>},
    {"--set", true, AddStep<Action::Set>},
    {"--need", true, AddStep<Action::Need>},
    {"--command", true, AddStep<Action::Command>},
    {"--python", true, AddStep<Action::Python>},
    {"--eval", true, AddStep<Action::Eval>},
    {"--script", true, AddWindowStep<Action::Script>},
    {"--render", true, AddStep<Action::Render>},
    {"--view", true, AddWindowStep<Action::View>},
    {"--save", true, AddStep<Action::Save>},
    {"--show", false, AddWindowStep<Action::Show>},
    {"--copies", true, [](Arguments& a, std::string const& v) { return ReadInt(v, a.copySeconds, 1); }},
    {"--pictures", true, AddWindowStep<Action::Pictures>},
    {"--draw-icons", true, AddStep<Action::DrawIcons>},
    {"--list-plugins", false, AddStep<Action::ListPlugins>},
    {"--dump-menus", false, AddStep<Action::DumpMenus>},
    {"--dump-node", true, AddStep<Action::DumpNode>},
    {"--frame", true, ReadFrames},
    {"--engine", true,
     [](Arguments& a, std::string const& v) { return ReadOptional(a.engine, v) && ReadInt(v, a.host.renderer); }},
    {"--size", true, ReadSize},
    {"--timeout", true, [](Arguments& a, std::string const& v) { return ReadInt(v, a.timeoutSeconds, 1); }},
    {"--cpus", true, [](Arguments& a, std::string const& v) { return ReadInt(v, a.host.cpuCount, 1); }},
    {"--net-clients", true,
     [](Arguments& a, std::string const& v) { return ReadInt(v, a.clientCount, 1) && a.clientCount <= MostClients; }},
    {"--net-on", true,
     [](Arguments& a, std::string const& v) {
       a.machines.push_back(v.c_str());
       return !v.empty();
     }},
    {"--net-client", false,
     [](Arguments& a, std::string const&) {
       a.host.kind = HostKind::NetClient;
       // The assignment is also the result: it sets the flag and reports success. The other flags
       // below do the same.
       return a.isClient = true;
     }},
    {"--test-plugin", false, [](Arguments& a, std::string const&) { return a.hasTestPlugin = true; }},
    {"--desktop", false, [](Arguments& a, std::string const&) { return a.host.desktop = true; }},
    {"--help", false, [](Arguments& a, std::string const&) { return a.help = true; }},
};

// Compares whole names, so neither shortened options nor the form "--size=WxH" are found. The
// pointer leads into the constant table and stays valid.
Option const* FindOption(std::string_view name) {
  for (Option const& option : Options)
    if (option.name == name) return &option;
  return nullptr;
}

}  // namespace

bool ReadArguments(int count, char const* const* values, Arguments& result, std::string& error) {
  // Set before the loop, so that options can replace it. Without any option this kind remains, no
  // step is added and the result is true.
  result.host.kind = HostKind::CommandLine;
  // Starts at 1 because the first word is the name of the program.
  for (int i = 1; i < count; ++i) {
    std::string const name = values[i];
    Option const* const option = FindOption(name);
    if (!option) {
      error = "unknown option " + name;
      return false;
    }
    // Only asks whether a word follows, not what it looks like: after "--save", even "--show" is
    // taken as the file name.
    if (option->hasValue && i + 1 == count) {
      error = name + " needs a value";
      return false;
    }
    // Steps over the value as well, so the loop goes on with the word after it.
    std::string const value = option->hasValue ? values[++i] : "";
    if (!option->apply(result, value)) {
      error = name + " cannot be \"" + value + "\"";
      return false;
    }
  }
  return true;
}

char const* GetUsage() {
  // Nothing ties this text to the table: an option added there must be written here too, and the
  // 60 seconds repeat the default of copySeconds. Line breaks and blanks are printed as they
  // stand.
  return R"(cinemahost [--api 24104] [--kind full|commandline|netclient|netserver] [--plugins DIR]... [--write DIR]
           [--new | --open FILE] [--set PATH=VALUE]... [--need PATH,...=TEXT] [--command ID]...
           [--python FILE] [--eval CODE] [--script FILE]
           [--render IMAGE [--frame N|FIRST-LAST] [--size WxH] [--engine ID]] [--view IMAGE] [--save FILE]
           [--show [--copies SECONDS]] [--pictures FOLDER] [--draw-icons FILE]
           [--list-plugins] [--dump-menus] [--dump-node PATH] [--desktop] [--timeout SECONDS]
           [--net-clients N] [--net-on COMMAND]... [--cpus N] [--test-plugin]

Loads the plug-ins, then does the steps in the order given. PATH is render/ID, renderer/ID (settings of the render
engine), object/NAME/ID or material/NAME/ID; a node's path has no ID. --need ends with TEXT when all of its parameters are
0 or empty. --view takes a picture of what the active view shows, of --size, too.
--script tells what a user answers and does in the windows that later steps open.
--show opens the main window and goes on when it is closed; --pictures photographs every window that its menus reach.
--copies is how often --show copies changed documents, which the next start offers after a sudden end; 60 seconds.
--net-clients starts processes that --render gives the picture to, all at once; --cpus limits the threads of each.
--net-on starts one on another machine, through a command as "ssh node1", to which the client's own is appended.
--net-client is how this program starts them; it is not for users.
--test-plugin makes plug-ins offer scripts what only tests use.
In a film of several frames, digits at the end of IMAGE's name are those of frame 0; else four are added. What is there of
a frame that was not ended has "_unfinished" in its name.
Exit codes: 0 done, also when Ctrl+C has ended a single picture; 1 bad arguments, 2 plug-in refused or not started,
3 document, 4 render, 6 ended by the time limit or from outside, or a film that lacks frames, 7 exception in Python or a
step of --script that no user could do. However a render ends, the picture so far is kept.
)";
}
