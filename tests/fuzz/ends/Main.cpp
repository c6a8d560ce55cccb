// ends KILLS SECONDS [SEED]: somebody edits, saves and renders three documents at the desk, which is killed at a moment
// of that time and started again, KILLS times. Each start must offer what was done, but for the last interval.
#include <fcntl.h>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <csignal>
#include <fstream>

#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/CommandData.h"
#include "cinema/Desktop.h"
#include "cinema/DocumentFile.h"
#include "cinema/HostScript.h"
#include "cinema/MainLoop.h"
#include "cinema/RenderDocument.h"
#include "cinema/program/DeskGuard.h"
#include "cinema/src/gui/desk/Rescue.h"
#include "fuzz/storm/Seeds.h"
#include "plugin/PluginIds.h"

using namespace Kestal::Nubrix;
namespace fs = std::filesystem;

namespace {

constexpr int DOCUMENTS = 3;
constexpr Int64 INTERVAL = 2, GRACE = 4000;  // seconds between copies; ms that a busy disk needs for three of them
constexpr char const* DIARY = "diary";       // all that happened, a line each

Int64 now() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

// What is in the file outlives whoever wrote it.
void note(std::string const& line) {
  int const file = open(DIARY, O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0666);
  std::string const whole = line + ' ' + std::to_string(now()) + '\n';
  if (write(file, whole.data(), whole.size()) != ssize_t(whole.size())) report("the diary cannot be written");
  close(file);
}

struct Diary {
  struct Edit {
    int document = 0;
    Int64 number = 0, time = 0;
  };
  std::array<Int64, DOCUMENTS> last{}, safe{};  // the numbers of the last edits, and of those that must have survived
  std::vector<Edit> life;                       // of the desk that was killed last
  Int64 end = 0;                                // when it was
  int starts = 0;

  Diary() {
    std::vector<Edit> edits;
    std::ifstream file(DIARY);
    for (std::string word; file >> word;) {
      Edit edit;
      if (word == "edit" || word == "open") file >> edit.document >> edit.number;
      file >> edit.time;
      if (word == "edit") edits.push_back(edit);
      if (word == "open") last[edit.document] = safe[edit.document] = edit.number;
      starts += word == "started";
      if (word != "killed") continue;
      end = edit.time;
      life = std::exchange(edits, {});
      for (Edit const& each : life) {
        last[each.document] = each.number;
        if (each.time < end - 1000 * INTERVAL - GRACE) safe[each.document] = each.number;
      }
    }
  }
  // How long before the end the first edit was made that is gone, when the document came back with this one.
  Int64 getLost(int document, Int64 number) const {
    auto const first =
        std::ranges::find_if(life, [&](Edit const& each) { return each.document == document && each.number > number; });
    return first == life.end() ? 0 : end - first->time;
  }
};

// --- the desk ---

std::string nameOf(int document) { return std::string(1, char('a' + document)) + ".json"; }

BaseDocument* findDocument(int number) {
  BaseDocument* document = GetFirstDocument();
  while (document && !(document->GetDocumentName() == Filename(nameOf(number).c_str()))) document = document->GetNext();
  return document;
}

bool hasQuestion() {
  return std::ranges::any_of(HostScript::Get().GetTranscript(), [](UiEvent const& event) {
    return event.kind == "question" && event.text.Find("before everything was saved", nullptr);
  });
}

// The number of the last edit is where the ball lies.
class Desk {
 public:
  Desk(Host& host, UInt64 seed) : mHost(host), mDice(seed) {}

  // What the former one has left, and the files of what it had saved.
  void open() {
    Diary const diary;
    HostScript::Get().Always(Ask::Question, "Open Documents", "before everything was saved");
    HostScript::Get().Always(Ask::Question, "Replace");
    Rescue::ShowSaved();
    Int64 lost = 0;
    for (int i = 0; i < DOCUMENTS; ++i) {
      if (!findDocument(i)) {
        BaseDocument* const document = LoadDocument(Filename(fs::absolute(nameOf(i)).c_str()), SCENEFILTER(0));
        if (!document) report(nameOf(i) + " cannot be opened");
        InsertDocument(document);
        SetActiveDocument(document);
      }
      Int64 const number = getNumber(i);
      if (number < diary.safe[i] || number > diary.last[i] + 1)
        report(nameOf(i) + " came back with edit " + std::to_string(number) + " of " + std::to_string(diary.last[i]) +
               "; " + std::to_string(diary.safe[i]) + " was older than a copy");
      note("open " + std::to_string(i) + ' ' + std::to_string(number));
      mLast[i] = number;
      lost = std::max(lost, diary.getLost(i, number));
    }
    note("started");
    std::printf("lost ms: %lld\n", (long long)lost);
    std::fflush(stdout);
  }

  void edit() {
    while (true) {
      int const i = mDice.roll(DOCUMENTS);
      BaseDocument& document = *findDocument(i);
      BaseObject* const ball = document.FindObject("Ball");
      document.StartUndo();
      document.AddUndo(UNDOTYPE::CHANGE_SMALL, ball);
      if (mDice.chance(0.2)) mHost.PumpUntil([] { return false; }, mDice.roll(300));  // a drag
      ball->SetRelPos(Vector(Float(++mLast[i]), 0, 0));
      document.EndUndo();
      EventAdd();
      note("edit " + std::to_string(i) + ' ' + std::to_string(mLast[i]));
      SetActiveDocument(&document);
      if (mDice.chance(0.03)) CallCommand(HostCommand::SaveDocument);
      if (mDice.chance(0.03) && !CheckIsRunning(3)) CallCommand(HostCommand::RenderToPictureViewer);
      mHost.PumpUntil([] { return false; }, mDice.roll(100));
    }
  }

  // The user saves everything: then nothing is left to offer.
  void leave() {
    for (int i = 0; i < DOCUMENTS; ++i) {
      SetActiveDocument(findDocument(i));
      CallCommand(HostCommand::SaveDocument);
    }
    CallCommand(HostCommand::Quit);
  }

 private:
  static Int64 getNumber(int document) { return Int64(findDocument(document)->FindObject("Ball")->GetRelPos().x); }
  Host& mHost;
  Dice mDice;
  std::array<Int64, DOCUMENTS> mLast{};
};

int live(std::string const& role, UInt64 seed) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);  // nobody else would end it
  HostOptions options;
  options.renderer = VideoPostType::Renderer;
  options.cpuCount = 1;
  options.writeFolder = Filename(fs::absolute("settings").c_str());
  Host* const host = Host::Start(options);
  if (!host || !host->Load(Filename(PLUGIN))) report("the plug-in cannot be loaded");
  host->Launch();
  if (role == "visitor") {
    Rescue::ShowSaved();
    if (hasQuestion()) report("a second desk offers what the first one has open");
  } else {
    ShowDesktop();
    DeskGuard const guard(INTERVAL);
    Desk desk(*host, seed);
    desk.open();
    if (role == "desk") desk.edit();
    desk.leave();
    if (IsDesktopOpen()) report("the desk does not close");
  }
  host->Stop();
  return 0;
}

// --- whoever kills it ---

pid_t start(std::string role, UInt64 seed) {
  std::string program = "/proc/self/exe", number = std::to_string(seed);
  char* arguments[] = {program.data(), role.data(), number.data(), nullptr};
  pid_t process = 0;
  if (posix_spawn(&process, program.c_str(), nullptr, nullptr, arguments, environ) != 0) report("no process to be had");
  return process;
}

void expectEnd(pid_t process) {
  int status = 0;
  waitpid(process, &status, 0);
  if (status != 0) std::exit(1);  // it has said why
}

void kill(int times, int seconds, UInt64 seed) {
  for (int i = 0; i < DOCUMENTS; ++i)
    std::ofstream(nameOf(i)) << R"({"cinema": 1, "objects": [{"type": 5160, "name": "Ball", "id": "ball"}],
      "render": [{"active": true, "params": {"5008": 32, "5009": 24}}]})";
  Dice dice(seed);
  for (int i = 0; i < times; ++i) {
    pid_t const desk = start("desk", seed + UInt64(i));
    for (int status = 0; Diary().starts <= i; usleep(10000))
      if (waitpid(desk, &status, WNOHANG) != 0) std::exit(1);
    Int64 const moment = now() + dice.roll(1000 * seconds);
    if (dice.chance(0.3)) expectEnd(start("visitor", 0));
    while (now() < moment) usleep(1000);
    ::kill(desk, SIGKILL);
    note("killed");
    waitpid(desk, nullptr, 0);
  }
  // Some hours later nobody can be writing any more.
  fs::path const copies = "settings/nubrix/backups";
  for (auto const& left : fs::directory_iterator(copies))
    fs::last_write_time(left, fs::file_time_type::clock::now() - std::chrono::hours(2));
  expectEnd(start("last", 0));
  for (auto const& left : fs::directory_iterator(copies)) report("left behind: " + left.path().string());
}

}

int main(int argc, char** argv) {
  setenv("QT_QPA_PLATFORM", "offscreen", 1);
  if (argc == 3 && !std::isdigit(*argv[1])) return live(argv[1], std::strtoull(argv[2], nullptr, 10));
  if (argc < 3) return std::fprintf(stderr, "usage: %s KILLS SECONDS [SEED]\n", argv[0]), 2;
  fs::path const folder = fs::temp_directory_path() / ("ends_" + std::to_string(getpid()));
  fs::create_directories(folder);
  fs::current_path(folder);
  kill(std::atoi(argv[1]), std::atoi(argv[2]), argc > 3 ? std::strtoull(argv[3], nullptr, 10) : 1);
  fs::current_path("/");
  fs::remove_all(folder);
  std::puts("all done");
  return 0;
}
