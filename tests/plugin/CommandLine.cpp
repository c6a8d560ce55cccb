// The host program with the delivered plug-in, as a user starts it.
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

class CommandLine : public testing::Test {
 protected:
  CommandLine() {
    fs::create_directories(folder);
    std::ofstream(folder / "endless.json") << R"({ "cinema": 1, "objects": [
      { "type": 5159, "id": "Cube" }, { "type": 1032104, "pos": [0, 0, -400], "params": { "6125": 100 } } ],
      "render": [ { "params": { "5300": 1030480, "5008": 16, "5009": 16 }, "videoPosts": [ { "type": 1030480 } ] } ] })";
  }
  ~CommandLine() override { fs::remove_all(folder); }

  // Runs a script in the folder; its exit code. `$host` opens the document, `$render` also renders it into out.png,
  // `await_render` reads in the log that it has begun.
  int run(std::string const& script) {
    fs::remove(folder / "log");  // scripts wait for what the new one says
    std::ofstream(folder / "run.sh") << "cd " << folder.string()
                                     << "\nhost='" BINARY_DIR "/bin/cinemahost --api 24111 --write cache --plugins "
                                     << BINARY_DIR
        "/plugins/S24 --open endless.json'\nrender=\"$host --render out.png\"\n"
        "await_render() { for i in $(seq 600); do grep -q '\\] Rendering' log && break; sleep 0.1; done; }\n"
                                     << script;
    int const status = std::system(("sh " + (folder / "run.sh").string()).c_str());
    std::ifstream log(folder / "log");
    said.assign(std::istreambuf_iterator<char>(log), {});
    return WEXITSTATUS(status);
  }

  fs::path const folder = fs::temp_directory_path() / ("nubrix_commandline_" + std::to_string(getpid()));
  std::string said;
};

TEST_F(CommandLine, WhoeverEndsItGetsThePictureSoFar) {
  constexpr int ENDED_EARLY = 6;
  struct {
    char const* signal;
    int code;  // the user knows that the render is not done, others may not
  } constexpr CASES[] = {{"INT", 0}, {"TERM", ENDED_EARLY}, {"HUP", ENDED_EARLY}};
  for (auto const& [signal, code] : CASES) {
    SCOPED_TRACE(signal);
    fs::remove(folder / "out.png");
    // Shells and `timeout` send their signal twice. A busy machine needs a while until there is a picture.
    EXPECT_EQ(run(std::string("signal=") + signal + R"(
for seconds in 1 2 4 8 16 32; do
  rm -f log
  $render > log 2>&1 &
  await_render
  sleep $seconds
  kill -$signal $!
  kill -$signal $!
  wait $!
  result=$?
  [ -e out.png ] && break
done
exit $result
)"),
              code)
        << said;
    EXPECT_NE(said.find("out.png is the picture so far"), std::string::npos) << said;
    EXPECT_NE(said.find("No limit is set"), std::string::npos) << said;
    EXPECT_TRUE(fs::exists(folder / "out.png"));
  }
}

// Or else it would pass for a whole one. What it names renders the rest under the same names, also the last frame
// alone.
TEST_F(CommandLine, AFilmThatWasStoppedNamesTheFramesThatItLacks) {
  constexpr int LACKS_FRAMES = 6;
  for (std::string const frames : {"7-9", "7-7"}) {
    SCOPED_TRACE(frames);
    fs::remove(folder / "film0007_unfinished.png");
    EXPECT_EQ(run("frames=" + frames + R"(
for seconds in 1 2 4 8 16 32; do
  rm -f log
  $host --render film.png --frame $frames > log 2>&1 &
  await_render
  sleep $seconds
  kill -INT $!
  wait $!
  result=$?
  [ -e film0007_unfinished.png ] && break
done
exit $result
)"),
              LACKS_FRAMES)
        << said;
    EXPECT_NE(said.find("which --frame " + frames + " renders"), std::string::npos) << said;
    EXPECT_FALSE(fs::exists(folder / "film0007.png"));
    EXPECT_TRUE(fs::exists(folder / "film0007_unfinished.png"));
  }
}

TEST_F(CommandLine, TheFormerPictureStaysUntilThereIsAnother) {
  constexpr int ENDED_EARLY = 6;
  // Nothing is seen in this document, as in a render that has just begun.
  EXPECT_EQ(run(R"(sed -i 's/1032104/5140/; s/5159/5140/' endless.json
echo former > out.png
$render > log 2>&1 &
await_render
kill $!
wait $!
result=$?
grep -q former out.png && exit $result
)"),
            ENDED_EARLY)
      << said;
}

// Only the volume knows the names of its files.
TEST_F(CommandLine, ADocumentSavedToAnotherFolderFindsItsVolumesFromThere) {
  std::ofstream(folder / "volume.json") << R"({ "cinema": 1, "objects": [
    { "type": 1055637, "set": { "17033": { "container": { "0": 1, "2": { "file": "smoke.vdb" } } } } } ] })";
  EXPECT_EQ(run(R"(mkdir moved
echo smoke > smoke.vdb
$host --open volume.json --save moved/volume.c4d --save same.c4d > log 2>&1
grep -aqF ../smoke.vdb moved/volume.c4d && grep -aq smoke.vdb same.c4d && ! grep -aqF /smoke.vdb same.c4d
)"),
            0)
      << said;
}

// As `nohup` starts it.
TEST_F(CommandLine, OutlivesTheTerminalWhenToldSo) {
  EXPECT_EQ(run(R"(trap '' HUP
$host --set renderer/2502=3 --render out.png > log 2>&1 &
await_render
kill -HUP $!
wait $!
)"),
            0)
      << said;
  EXPECT_NE(said.find("\nRendered "), std::string::npos) << said;
}

// Those of rare files take longer to load than a small render. Here they are missing: whoever finds a library of ours
// in this folder looks for the others there, too.
TEST_F(CommandLine, SmallRendersNeedNoLibrariesOfRareFiles) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "their own libraries look for others";
#endif
  EXPECT_EQ(run(R"(mkdir few
cp "${host%/bin/*}/lib/libimages.so" "${host%/bin/*}/lib/libnubrixcore.so" few
export LD_LIBRARY_PATH=$PWD/few
$host --set renderer/2501=1 --render out.png > log 2>&1 || exit 10
$host --set renderer/2501=1 --render out.exr >> log 2>&1
result=$?
[ $(grep -c ^Rendering log) = 1 ] || exit 11  # the second would be lost
exit $result
)"),
            4)
      << said;
  EXPECT_NE(said.find("few/libimagelibrary.so: cannot open"), std::string::npos) << said;

  // Nor may they come in another way.
  EXPECT_EQ(
      run(R"(for file in "${host%% *}" ")" BINARY_DIR R"(/plugins/S24/nubrix4dS24_Release.so"; do ldd $file; done > log
grep -q libimages log && ! grep -iE 'openimageio|openvdb' log
)"),
      0)
      << said;
}

// Libraries that are built anew while it is open fit each other, but not those that it has.
TEST_F(CommandLine, AnOpenDeskTakesAllLibrariesWhileTheyFit) {
  EXPECT_EQ(run(R"($host --show > log 2>&1 &
for i in $(seq 300); do
  [ $(grep -oE 'lib(imagelibrary|volumes).so' /proc/$!/maps | sort -u | wc -l) = 2 ] && break
  sleep 0.1
done
kill $!
wait $!
[ $i -lt 300 ]
)"),
            0)
      << said;
}

// It would find out when it has rendered for nothing.
TEST_F(CommandLine, AMachineThatLacksALibraryRefusesToHelp) {
  constexpr int NOT_STARTED = 2;
  EXPECT_EQ(run(R"(mkdir few
cp "${host%/bin/*}/lib/libcinema.so" few
echo broken > few/libimagelibrary.so
LD_LIBRARY_PATH=$PWD/few ${host%% *} --net-client < /dev/null > log 2>&1
)"),
            NOT_STARTED)
      << said;
  EXPECT_NE(said.find("few/libimagelibrary.so"), std::string::npos) << said;
}

TEST_F(CommandLine, NobodyNeedsToReadWhatItSays) {
  EXPECT_EQ(run(R"({ $host --set renderer/2501=2 --render out.png 2>&1; echo $? > code; } | head -n 1 > log
exit $(cat code)
)"),
            0)
      << said;
  EXPECT_TRUE(fs::exists(folder / "out.png"));
}

TEST_F(CommandLine, NamesThePlaceOfThePicture) {
  EXPECT_EQ(run("$host --set renderer/2501=1 --render 'shot$frame/out.png' --frame 3 > log 2>&1"), 0) << said;
  EXPECT_NE(said.find((folder / "shot0003/out.png").string()), std::string::npos) << said;
  EXPECT_TRUE(fs::exists(folder / "shot0003/out.png"));
}

// A render that the user leaves little memory succeeds, or says that it has too little.
TEST_F(CommandLine, EndsInOrderWithLittleMemory) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "sanitizers need more";
#endif
  constexpr int NO_MEMORY = 3;
  for (int kilobytes = 600'000; kilobytes <= 1'400'000; kilobytes += 100'000) {
    SCOPED_TRACE(kilobytes);
    fs::remove(folder / "out.png");
    int const code = run("ulimit -v " + std::to_string(kilobytes) +
                         "\ntimeout 200 $host --set renderer/2501=1 --render out.png > log 2>&1");
    EXPECT_EQ(code, fs::exists(folder / "out.png") ? 0 : NO_MEMORY) << said;
    EXPECT_EQ(code == NO_MEMORY, said.find("not enough memory to start") != said.npos) << said;
  }
}

TEST_F(CommandLine, TheTimeLimitKeepsThePictureSoFar) {
  // A busy machine needs a while until there is a picture.
  constexpr int TIME_LIMIT = 6;
  EXPECT_EQ(run(R"(for seconds in 4 8 16 32 64; do
  $render --timeout $seconds > log 2>&1
  result=$?
  [ -e out.png ] && break
done
exit $result
)"),
            TIME_LIMIT)
      << said;
  EXPECT_NE(said.find("out.png is the picture so far"), std::string::npos) << said;
  EXPECT_TRUE(fs::exists(folder / "out.png"));
}

TEST_F(CommandLine, MenusReachAllWindowsInEveryHost) {
  constexpr std::pair<char const*, int> HOSTS[] = {{"R20", 20059}, {"R21", 21207}, {"S22", 22118},
                                                   {"R23", 23110}, {"S24", 24111}, {"R25", 25117}};
  constexpr char const* WINDOWS[] = {"endless_json", "Render Settings",   "Picture Viewer",  "Preferences",
                                     "Help",         "Nubrix Multi-Pass", "Scene converter", "Colour mapping"};
  // Beside each other: each waits for most of its time until its windows are drawn.
  std::string all;
  for (auto const& [name, api] : HOSTS)
    all += "QT_QPA_PLATFORM=offscreen " BINARY_DIR "/bin/cinemahost --write cache" + std::string(name) + " --api " +
           std::to_string(api) + " --plugins " BINARY_DIR "/plugins/" + name + " --open endless.json --pictures " +
           name + " >> log 2>&1 || touch " + name + "/failed &\n";
  run(all + "wait");
  for (auto const& [name, api] : HOSTS) {
    SCOPED_TRACE(name);
    EXPECT_FALSE(fs::exists(folder / name / "failed")) << said;
    for (char const* const window : WINDOWS)
      EXPECT_TRUE(fs::exists(folder / name / (std::string(window) + ".png"))) << window << "\n" << said;
  }
}

TEST_F(CommandLine, AViewShowsWhatTheStepsBeforeItChanged) {
  EXPECT_EQ(
      run(R"($host --size 64x48 --view before.png --set object/Cube/1100=20,20,20 --view after.png > log 2>&1 || exit
cmp -s before.png after.png && exit 20
exit 0
)"),
      0)
      << said;
}

// Scripts end with an exception, and so with another exit code, where something is not as they say.
TEST_F(CommandLine, ScriptsOfTestersDriveRenders) {
  EXPECT_EQ(run("$host --kind full --test-plugin --timeout 200 --python " FIXTURES "/driving.py > log 2>&1"), 0)
      << said;
  EXPECT_EQ(run("$host --eval 'import nubrix.test' > log 2>&1"), 7) << "only testers have it";
}

TEST_F(CommandLine, ManyScriptsAtOnceHoldNobodyUp) {
  EXPECT_EQ(run("$host --kind full --test-plugin --timeout 200 --python " FIXTURES "/threads.py > log 2>&1"), 0)
      << said;
}

TEST_F(CommandLine, TheLightMixExampleSaysTheSameInEveryHost) {
  EXPECT_EQ(run(R"(
for host in R20:20059 R21:21207 S22:22118 R23:23110 S24:24111 R25:25117; do
  )" BINARY_DIR "/bin/cinemahost --api ${host#*:} --write cache --plugins " BINARY_DIR "/plugins/${host%:*} "
                "--kind full --test-plugin --timeout 200 --open " SOURCE_DIR "/examples/lightmix.json "
                "--set render/5008=64 --set render/5009=36 --set renderer/2501=4 "
                "--python " SOURCE_DIR R"(/examples/lightmix.py > $host 2>&1 || { cat $host > log; exit 1; }
  grep lamp $host > log
  [ -e first ] || cp log first
  cmp log first || exit 2
done
)"),
            0)
      << said;
  EXPECT_NE(said.find("all 2304 pixels"), said.npos) << said;
}
