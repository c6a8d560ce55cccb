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
      { "type": 5159 }, { "type": 1032104, "pos": [0, 0, -400], "params": { "6125": 100 } } ],
      "render": [ { "params": { "5300": 1030480, "5008": 16, "5009": 16 }, "videoPosts": [ { "type": 1030480 } ] } ] })";
  }
  ~CommandLine() override { fs::remove_all(folder); }

  // Runs a script in the folder; its exit code. `$render` renders the document into out.png.
  int run(std::string const& script) {
    std::ofstream(folder / "run.sh") << "cd " << folder.string()
                                     << "\nrender='" BINARY_DIR "/bin/cinemahost --api 24111 --write cache --plugins "
                                     << BINARY_DIR "/plugins/S24 --open endless.json --render out.png'\n"
                                     << script;
    int const status = std::system(("sh " + (folder / "run.sh").string()).c_str());
    std::ifstream log(folder / "log");
    said.assign(std::istreambuf_iterator<char>(log), {});
    return WEXITSTATUS(status);
  }

  fs::path const folder = fs::temp_directory_path() / ("nubrix_commandline_" + std::to_string(getpid()));
  std::string said;
};

TEST_F(CommandLine, CtrlCKeepsThePictureSoFar) {
  EXPECT_EQ(run(R"($render > log 2>&1 &
for i in $(seq 600); do grep -q '\] Rendering' log && break; sleep 0.1; done
sleep 1
kill -INT $!
wait $!
)"),
            0)
      << said;
  EXPECT_NE(said.find("out.png is the picture so far"), std::string::npos) << said;
  EXPECT_NE(said.find("No limit is set"), std::string::npos) << said;
  EXPECT_TRUE(fs::exists(folder / "out.png"));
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
