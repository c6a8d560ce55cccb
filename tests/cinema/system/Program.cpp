/*
 * Runs the built cinemahost program through a shell and judges it from outside, by exit code,
 * printed text and the files it leaves. Each test gets a fresh folder with a small cube.json; Run
 * starts the program there and stores its output, which Said searches until the next Run replaces
 * it. Across the tests the exit codes read as 0 for success, 1 for refused arguments or an unmet
 * need, 2 for plug-ins, 3 for documents, 4 for pictures that cannot be made, 6 for an end by
 * timeout or signal and 7 for a failed script.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

namespace fs = std::filesystem;

namespace {

class Program : public testing::Test {
 protected:
  void SetUp() override {
    fs::create_directories(folder);
    // The object's name contains a slash, so a path such as object/Big/Cube/1100 has to be matched
    // against names that hold the separator themselves.
    std::ofstream(folder / "cube.json") << R"({"cinema": 1, "fps": 25,
      "objects": [{"type": 5159, "name": "Big/Cube", "keys": {"903": [[0, [0, 0, 0]], [10, [0, 100, 0]]]}}],
      "render": [{"active": true, "params": {"5008": 32, "5009": 24}}]})";
  }
  void TearDown() override { fs::remove_all(folder); }

  // Runs the program in the test's folder; its exit code, and what it said in `output`.
  int Run(std::string const& arguments, std::string const& before = "") {
    // The text in `before` stands directly in front of the program, so it can carry an environment
    // setting or a shell command, but has to bring its own space or semicolon.
    std::string const command =
        "cd " + folder.string() + " && " + before + BINARY_DIR "/bin/cinemahost --write cache " + arguments;
    output.clear();
    // The redirection covers only the last command in the string; a caller that chains more
    // commands behind the program has to redirect its output itself.
    FILE* const pipe = popen((command + " 2>&1").c_str(), "r");
    char buffer[4096];
    while (std::size_t const count = std::fread(buffer, 1, sizeof buffer, pipe)) output.append(buffer, count);
    return WEXITSTATUS(pclose(pipe));
  }
  bool Said(char const* text) const { return output.find(text) != std::string::npos; }

  fs::path const folder = fs::temp_directory_path() / ("cinemahost_" + std::to_string(getpid()));
  std::string output;
};

}  // namespace

TEST_F(Program, RendersAndSavesWhatWasSet) {
  ASSERT_EQ(
      Run("--open cube.json --set object/Big/Cube/1100=1.5,2,3 --set object/Big/Cube/906=off --set render/5009=20 "
          "--render out.png --size 40x30 --frame 5 --save out.json"),
      0)
      << output;
  EXPECT_TRUE(fs::exists(folder / "out.png"));
  ASSERT_EQ(Run("--open out.json --dump-node object/Big/Cube --dump-node render"), 0) << output;
  // The line break belongs to the match: without it, 5009 = 20 would also be found in 5009 = 200.
  EXPECT_TRUE(Said("1100 = 1.5,2,3\n"));
  EXPECT_TRUE(Said("906 = 0\n"));
  EXPECT_TRUE(Said("5009 = 20\n")) << "the size of one render is no edit";
}

TEST_F(Program, RendersARangeOfFramesIntoNumberedImages) {
  ASSERT_EQ(Run("--open cube.json --render out.png --frame 9-10"), 0) << output;
  for (char const* file : {"out0009.png", "out0010.png"}) EXPECT_TRUE(fs::exists(folder / file)) << file;
  EXPECT_FALSE(fs::exists(folder / "out.png"));
  EXPECT_EQ(Run("--open cube.json --render out.png --frame 3-1"), 1);
  // Digits in the name are those of frame 0.
  ASSERT_EQ(Run("--open cube.json --render shot.1001.png --frame 8-9"), 0) << output;
  // 1001 plus frame 8 gives 1009, plus frame 9 gives 1010: the number in the name is an offset,
  // not a fixed part.
  for (char const* file : {"shot.1009.png", "shot.1010.png"}) EXPECT_TRUE(fs::exists(folder / file)) << file;
}

TEST_F(Program, ADocumentFindsItsTexturesFromWhereItIsSaved) {
  std::ofstream(folder / "dressed.json") << R"({"cinema": 1, "materials": [{"type": 5703, "name": "wall", "shaders": [
      {"type": 5833, "params": {"1000": {"file": "wall.png"}}}, {"type": 5833, "params": {"1000": {"file": "none.png"}}},
      {"type": 5833, "params": {"1000": {"file": "tiles_<udim>.png"}}},
      {"type": 5833, "params": {"1000": {"file": "none_<udim>.png"}}},
      {"type": 5833, "keys": {"1000": [[0, {"file": "none.png"}], [9, {"file": "./wall.png"}]]}}
    ]}]})";
  std::ofstream(folder / "tiles_1001.png") << "a tile";
  // The render makes wall.png, while none.png stays missing; whether a file exists decides below
  // whether its path is rewritten.
  ASSERT_EQ(Run("--open cube.json --render wall.png --size 8x8"), 0) << output;
  fs::create_directories(folder / "a/b");
  // Both saves come from one run, so writing into a/b must not leave its changed paths in the
  // document that same.json is then written from.
  ASSERT_EQ(Run("--open dressed.json --save a/b/moved.json --save same.json"), 0) << output;
  ASSERT_EQ(Run("--open a/b/moved.json --save a/again.json"), 0) << output;
  auto const names = [&](char const* document, char const* texture) {
    std::ifstream file(folder / document);
    std::string const text(std::istreambuf_iterator<char>(file), {});
    // With the quotes a name matches only as a whole, so wall.png is not found within
    // ../../wall.png.
    return text.find('"' + std::string(texture) + '"') != text.npos;
  };
  EXPECT_TRUE(names("a/b/moved.json", "../../wall.png"));
  EXPECT_TRUE(names("a/b/moved.json", "none.png")) << "nobody knows where it was";
  EXPECT_TRUE(names("a/b/moved.json", "../../tiles_<udim>.png"));
  EXPECT_TRUE(names("a/b/moved.json", "none_<udim>.png"));
  EXPECT_FALSE(names("a/b/moved.json", "./wall.png")) << "a key";
  EXPECT_TRUE(names("same.json", "./wall.png"));
  EXPECT_TRUE(names("same.json", "wall.png"));
  EXPECT_TRUE(names("a/again.json", "../wall.png"));
}

TEST_F(Program, WritesNoOtherFileThanTheOneAskedFor) {
  for (char const* file : {"victim.exr", "out.png"}) std::ofstream(folder / file) << "precious";
  // The passes lie beside the picture, whether the document names a place for them or not.
  for (char const* place : {"", R"(, "5206": {"file": "victim.exr"})"}) {
    std::ofstream(folder / "passes.json")
        << R"({"cinema": 1, "render": [{"active": true, "params": {"5008": 32, "5009": 24,
        "5200": true, "5201": true, "5202": true, "5203": 1106)"
        << place << "}}]}";
    ASSERT_EQ(Run("--open passes.json --render out.PNG"), 0) << output;
    // The call returns true only if the file was there, and clearing both makes the next round
    // write its own.
    EXPECT_TRUE(fs::remove(folder / "out.PNG"));
    EXPECT_TRUE(fs::remove(folder / "out_passes.exr"));
  }
  // The word precious has 8 letters; another size means that the file was overwritten, be it by
  // the passes or by taking out.PNG for out.png.
  EXPECT_EQ(fs::file_size(folder / "victim.exr"), 8u);
  EXPECT_EQ(fs::file_size(folder / "out.png"), 8u);

  // Where nothing can be written, it says so before the render.
  EXPECT_EQ(Run("--open passes.json --render out.png", "ulimit -f 0; "), 4);
  EXPECT_TRUE(Said("out.png cannot be written")) << output;
  EXPECT_FALSE(Said("Rendering")) << output;
  EXPECT_EQ(fs::file_size(folder / "out.png"), 8u);
}

TEST_F(Program, TellsByItsExitCodeWhatFailed) {
  std::ofstream(folder / "broken.json") << "{\"cinema\": 1, \"objects\": [";
  std::ofstream(folder / "broken.c4d") << "cnbd and no more";
  struct Row {
    char const* arguments;
    int code;
    char const* text;
  };
  // The two --need rows differ only in the second path: cube.json sets 5008 but not 5041, so one
  // set path of the list is enough. /proc serves as a folder where even root cannot create files.
  // With two --view options, one failure is enough for code 4.
  constexpr Row Rows[] = {
      {"--list-plugins", 0, "New Material"},
      {"--colour", 1, "--colour"},
      {"--plugins " BINARY_DIR "/bin/probe25004", 2, "did not start"},
      {"--open broken.json", 3, "broken.json: line 1"},
      {"--open broken.c4d", 3, "broken.c4d: The document is damaged"},
      {"--open cube.json --set object/Ball/906=1", 3, "object/Ball"},
      {"--open cube.json --set render/5009=tall", 3, "tall"},
      {"--open cube.json --need render/5076,render/5041=Unsaved", 1, "Unsaved"},
      {"--open cube.json --need render/5076,render/5008=Unsaved", 0, ""},
      {"--render out.png", 4, "nothing to render"},
      {"--open cube.json --render /proc/out.png", 4, "/proc/out.png cannot be written"},
      {"--open cube.json --render out.xyz", 4, ".jpg, .tif"},
      {"--open cube.json --save cube.obj", 3, ".json, .c4d"},
      {"--open cube.json --view view.png --view /proc/view.png", 4, "/proc/view.png could not be written"},
  };
  for (Row const& row : Rows) {
    EXPECT_EQ(Run(row.arguments), row.code) << row.arguments << "\n" << output;
    EXPECT_TRUE(Said(row.text)) << row.arguments << "\n" << output;
  }
}

TEST_F(Program, FoldersOfTheUserStayWhateverIsTriedWithThem) {
  EXPECT_EQ(Run("--write . --net-client"), 1);
  EXPECT_TRUE(Said("--net-clients 2")) << output;
  EXPECT_TRUE(fs::exists(folder / "cube.json"));
  // An empty folder is tried as well, because a plain remove would succeed on it but not on one
  // with files.
  fs::create_directories(folder / "empty");
  EXPECT_EQ(Run("--write empty --net-client"), 1);
  EXPECT_TRUE(fs::exists(folder / "empty"));
}

TEST_F(Program, ItsClientsEndFirstWhenMemoryRunsOut) {
  // Runs inside the host, so os.getpid() is the host and its children are the clients. Cutting
  // stat after the last bracket keeps a process name with spaces or brackets from shifting the
  // fields; the parent is then the second one. 1000 is the highest oom_score_adj, so Linux picks
  // these processes first.
  std::ofstream(folder / "scores.py") << R"python(
import os
scores = []
for process in filter(str.isdigit, os.listdir("/proc")):
    try:
        parent = open(f"/proc/{process}/stat").read().rsplit(")", 1)[1].split()[1]
        if parent == str(os.getpid()): scores.append(int(open(f"/proc/{process}/oom_score_adj").read()))
    except OSError: pass  # it has ended meanwhile
print("scores", scores))python";
  EXPECT_EQ(Run("--net-clients 2 --python scores.py"), 0) << output;
  EXPECT_TRUE(Said("scores [1000, 1000]")) << output;
}

TEST_F(Program, RunsPythonAndTellsHowItEnded) {
  std::ofstream(folder / "good.py") << "import threading\nprint(__file__, threading.current_thread() is "
                                       "threading.main_thread())\n";
  std::ofstream(folder / "bad.py") << "\nraise ValueError('wrong')\n";
  EXPECT_EQ(Run("--python good.py --eval 'import sys; sys.exit(0)'"), 0) << output;
  EXPECT_TRUE(Said("good.py False")) << output;
  // The error in the first script also keeps the --eval behind it from running.
  EXPECT_EQ(Run("--python bad.py --eval 'print(\"next\")'"), 7);
  EXPECT_TRUE(Said("bad.py\", line 2")) << output;
  EXPECT_FALSE(Said("next\n")) << output;
  // A script's own code is not passed on: 3 becomes 7, as with an exception, while sys.exit(0)
  // above counts as success.
  EXPECT_EQ(Run("--eval 'import sys; sys.exit(3)'"), 7);
  EXPECT_EQ(Run("--python missing.py"), 1);
  EXPECT_EQ(Run("--timeout 1 --eval 'while True: pass'"), 6);
}

TEST_F(Program, ScriptsReachTheHostFromTheirOwnThread) {
  // Each of the five functions gets wrong arguments and must answer with a TypeError. The log line
  // comes last, so it proves that no assertion stopped the script.
  std::ofstream(folder / "host.py") << R"(import c4d
assert c4d.CallCommand(1) is False and c4d.CallCommand(id=1, subid=2) is False
c4d.StopAllThreads()
c4d.EventAdd(flags=0)
assert c4d.library(1) is None
for function in (c4d.CallCommand, c4d.StopAllThreads, c4d.EventAdd, c4d.log, c4d.library):
    try: function("wrong", [])
    except TypeError: continue
    raise AssertionError(function)
c4d.log("all was said")
)";
  EXPECT_EQ(Run("--new --python host.py"), 0) << output;
  EXPECT_TRUE(Said("all was said\n")) << output;
}

TEST_F(Program, ScriptsEditTheDocument) {
  // A node is inserted in front of the others, so cube and then ball read back as Ball, Cube.
  // Reading ball after clear() has to raise, and only then is the last word printed; a silent
  // success would still end with code 0, which is why the test looks for that word too.
  std::ofstream(folder / "edit.py") << R"(import c4d
document = c4d.documents.GetActiveDocument()
cube, ball, clay = c4d.new_object(5159), c4d.new_object(5160), c4d.new_material(5703)
ball.name = "Ball"
for node in (cube, ball, clay): document.insert(node)
assert [node.name for node in document.objects()] == ["Ball", "Cube"] and document.find_material(clay.name).type == 5703
assert ball.next.name == "Cube" and ball.up is ball.down is None and document.find_object("Cone") is None
cube[1100] = c4d.vector(1, 2, 3)
cube.params[77] = 8
assert cube[1100].y == 2 and dict(cube.params)[77] == cube.params[77] == 8
settings = document.render_data()
settings[5020] = 12  # a real number
assert isinstance(settings[5020], float)
left, top, right, bottom = document.active_view().frame()
assert right > left and bottom > top
for mistake in (lambda: document.insert(ball), lambda: cube.objects(), lambda: c4d.new_object(5703), lambda: cube.list("No")):
    try: mistake()
    except ValueError: continue
    raise AssertionError
for mistake in ("cube[1100] = 5", "cube[1100] = 'big'", "settings[5020] = 'wide'", "cube.pos = 5"):
    try: exec(mistake)
    except (TypeError, AttributeError): continue
    raise AssertionError(mistake)
document.clear()
assert document.objects() == [] and document.render_data() and document.active_view()
try: ball.name
except ValueError: print("deleted")
)";
  EXPECT_EQ(Run("--new --python edit.py"), 0) << output;
  EXPECT_TRUE(Said("deleted\n")) << output;
}

// As logging out does, `kill`, Ctrl+C in its terminal, or a terminal that closes.
TEST_F(Program, TheDeskSavesCopiesWhenItIsEndedFromOutside) {
  // Waits until the program catches SIGTERM, as an earlier signal would simply kill it. SigCgt is
  // a hex mask in which signal n is bit n - 1: SIGTERM, 15, is bit 14, worth 4 in the fourth digit
  // from the right, and the digits that contain this 4 are 4 to 7 and c to f.
  std::string const untilItWatches =
      " & host=$!; until grep -qE 'SigCgt:.*[4-7c-f][0-9a-f]{3}$' /proc/$host/status; do sleep 0.05; done; ";
  for (std::string const signal : {"TERM", "HUP", "INT"}) {
    std::string const clients = signal == "TERM" ? "--net-clients 1 " : "";  // somebody always reads what they say
    EXPECT_EQ(Run(clients + "--open cube.json --command 5160 --show 2>&1" + untilItWatches + "sleep 1; kill -" +
                  signal + " $host; wait $host"),
              6)
        << output;
    fs::path const copies = folder / "cache/nubrix/backups";
    EXPECT_EQ(Run("--open " + (copies / "cube.json").string() + " --dump-node object/Sphere"), 0) << output;
    // Without this the next signal could pass on the copy left by the one before.
    fs::remove_all(copies);
  }
  // It has one already when nobody asks.
  constexpr int Killed = 128 + SIGKILL;
  // The cd that Run puts in front goes into a subshell with the background part, so the waiting
  // shell needs a cd of its own.
  EXPECT_EQ(Run("--open cube.json --command 5160 --show 2>&1 & host=$!; cd " + folder.string() +
                "; until [ -s cache/nubrix/backups/cube.json ]; do sleep 0.05; done; kill -KILL $host; wait $host"),
            Killed);
  EXPECT_EQ(Run("--open cache/nubrix/backups/cube.json --dump-node object/Sphere"), 0) << output;
}

// Qt's own server would let the whole network in.
TEST_F(Program, ServesItsWindowsToNobody) {
  // The platform is named bare, in capitals with options, and second in a list of fallbacks. The
  // single quotes keep the shell from ending the command at the semicolon.
  for (char const* const platform : {"vnc", "VNC:port=5999", "'xcb;vnc'"}) {
    EXPECT_EQ(Run("--new --show", "QT_QPA_PLATFORM=" + std::string(platform) + " "), 1) << output;
    EXPECT_TRUE(Said("./desk --vnc")) << output;
  }
}
