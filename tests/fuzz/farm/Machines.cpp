/*
 * Starts client processes, does harm to them and to the lines that lead to them, and clears them
 * away. Clients started here are children of this process; those behind a line are not, and are
 * found by reading /proc and matching their environment. No list of processes is kept: they are
 * looked up when needed, as they may end or come back meanwhile. A storm calls add(), then
 * strike() again and again, calm() if the job outlives it, and remove() at the end, which returns
 * what was left behind.
 */
#include "fuzz/farm/Machines.h"

#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "cinema/C4DThread.h"
#include "cinema/Host.h"
#include "cinema/HostInfo.h"
#include "cinema/NetLoopback.h"
#include "fuzz/storm/Dice.h"

namespace fs = std::filesystem;

namespace {

// strike() goes by the count it took at its start: with five clients, two more lines may make
// seven.
constexpr std::size_t MOST_CLIENTS = 6;
constexpr char CLIENT[] = "cinemahost", LINE[] = "cat";

fs::path getFolder() { return GeGetStartupWritePath().GetString().ToUtf8(); }
fs::path getElsewhere() { return getFolder() / "elsewhere"; }  // where the others have their files

std::string readFile(fs::path const& file) {
  std::ostringstream text;
  text << std::ifstream(file).rdbuf();  // a process may end meanwhile
  return text.str();
}

// Processes behind or in a line, by what they run; they are no children of this one.
std::vector<pid_t> findElsewhere(std::string const& program) {
  std::vector<pid_t> found;
  std::error_code error;
  std::string const mark = "TMPDIR=" + getElsewhere().string();
  // Names that are no number give 0 and are passed over. The file comm ends with a line break,
  // hence the added one. An error ends the walk instead of throwing, since processes come and go
  // meanwhile.
  for (fs::directory_iterator each("/proc", error), end; !error && each != end; each.increment(error))
    if (pid_t const process = std::atoi(each->path().filename().c_str());
        process > 0 && readFile(each->path() / "comm") == program + "\n" &&
        readFile(each->path() / "environ").find(mark) != std::string::npos)
      found.push_back(process);
  return found;
}

// Killed ones stay children until they are removed.
std::vector<pid_t> findHere() {
  // Lists the children that the main thread started. A killed one has no readable exe link any
  // more, so it is not counted among the living.
  std::ifstream children("/proc/self/task/" + std::to_string(getpid()) + "/children");
  std::vector<pid_t> clients;
  for (pid_t client = 0; children >> client;) {
    std::error_code isDead;
    fs::path const program = fs::read_symlink("/proc/" + std::to_string(client) + "/exe", isDead);
    if (!isDead && program.filename() == CLIENT) clients.push_back(client);
  }
  return clients;
}

void signal(std::vector<pid_t> const& processes, int signal) {
  for (pid_t process : processes) kill(process, signal);
}
void signalOne(std::vector<pid_t> const& processes, int signal, Dice& dice) {
  if (!processes.empty()) kill(dice.pick(processes), signal);
}

// Those whose line is broken come back so.
void callElsewhere(int count) {
  fs::create_directories(getElsewhere());
  std::vector<String> commands;
  for (int i = 1; i <= count; ++i) commands.push_back(SOURCE_DIR "/tests/fuzz/farm/line " + IntToString(i));
  NetLoopback::Get().CallMachines(commands);
}

Bool waitUntil(auto const& isTrue, int seconds) { return Host::Get()->PumpUntil(isTrue, seconds * 1000); }

std::string findRemains() {
  std::string remains;
  // Only -1 says that there is no child at all: 0 is one that still runs, a positive number one
  // that had ended and is collected just now. Both count as remains.
  if (waitpid(-1, nullptr, WNOHANG) != -1) remains += " a process";
  for (auto const& file : fs::directory_iterator("/proc/self/fd")) {
    std::error_code error;
    if (fs::read_symlink(file, error).string().starts_with("socket:")) remains += " a socket";
  }
  for (auto const& file : fs::recursive_directory_iterator(getFolder())) {
    std::string const name = file.path().filename();
    if (name.starts_with("client-") || name.ends_with(".tmp") || file.path().parent_path() == getElsewhere())
      remains += " " + file.path().string();
  }
  return remains;
}

}

std::vector<pid_t> Machines::find() {
  std::vector<pid_t> clients = findHere();
  for (pid_t client : findElsewhere(CLIENT)) clients.push_back(client);
  return clients;
}

void Machines::add(int count, Dice& dice) {
  static int number = 0;
  // 0 to count: of three, a throw of 1 starts one here and calls two through lines. The names go
  // on counting from call to call, so none repeats within the process.
  int const here = dice.roll(count + 1);
  std::vector<String> names;
  for (int i = 0; i < here; ++i) names.push_back("Client " + IntToString(++number));
  NetLoopback::Get().AddProcesses(names);
  callElsewhere(count - here);
}

void Machines::strike(Dice& dice) {
  std::vector<pid_t> const clients = find(), lines = findElsewhere(LINE);
  std::vector<LoopbackMachine*> const machines = NetLoopback::Get().GetMachines();
  // Done at each strike, so that machines that joined since the last one are included.
  for (LoopbackMachine* each : machines) each->FailSends(NetResult::NetworkFailure, -1, 10);
  LoopbackMachine* const machine = machines.empty() ? nullptr : dice.pick(machines);
  // Freezing has two cases of twelve and hits one process, waking has one case and reaches all;
  // that holds for clients and lines alike.
  switch (dice.roll(12)) {
    case 0:
      return signalOne(clients, SIGKILL, dice);
    case 1:
    case 2:
      return signalOne(clients, SIGSTOP, dice);
    case 3:
      return signal(clients, SIGCONT);
    case 4:
      if (machine) machine->Delay(dice.roll(2000));
      return;
    case 5:
      if (machine) machine->Disconnect();
      return;
    case 6:
      for (LoopbackMachine* each : machines) each->Reconnect();
      return;
    case 7:
      if (clients.size() < MOST_CLIENTS) add(1, dice);
      return;
    case 8:
    case 9:
      return signalOne(lines, SIGSTOP, dice);
    case 10:
      return signalOne(lines, SIGKILL, dice);
    case 11:
      signal(lines, SIGCONT);
      if (clients.size() < MOST_CLIENTS) callElsewhere(2);
  }
}

void Machines::calm(Dice& dice) {
  // Frozen ones wake first, or they could not answer when their machine reconnects. The new client
  // at the end is there in case all others were killed. The failing sends stay on.
  signal(find(), SIGCONT);
  signal(findElsewhere(LINE), SIGCONT);
  for (LoopbackMachine* machine : NetLoopback::Get().GetMachines()) {
    machine->Delay(0);
    machine->Reconnect();
  }
  add(1, dice);
}

std::string Machines::remove() {
  constexpr int LONGEST_END = 90;  // seconds; a minute of silence tells a machine that its server has gone
  auto const endAll = [] {
    // A frozen process cannot end by itself, so it is woken before its machine is removed.
    signal(findElsewhere(CLIENT), SIGCONT);
    NetLoopback::Get().RemoveAll();
    return waitUntil([] { return findElsewhere(CLIENT).empty(); }, LONGEST_END);
  };
  if (!endAll()) return " a process elsewhere";
  // The next one there takes away what the killed have left.
  if (fs::exists(getElsewhere()) && !fs::is_empty(getElsewhere())) {
    callElsewhere(1);
    waitUntil([] { return !NetLoopback::Get().GetMachines().empty(); }, LONGEST_END);
    if (!endAll()) return " a process elsewhere";
  }
  return findRemains();
}
