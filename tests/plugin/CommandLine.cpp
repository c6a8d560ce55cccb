// The host program with the delivered plug-in, as a user starts it.
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

TEST(CommandLine, CtrlCKeepsThePictureSoFar) {
  fs::path const folder = fs::temp_directory_path() / ("nubrix_commandline_" + std::to_string(getpid()));
  fs::create_directories(folder);
  std::ofstream(folder / "endless.json") << R"({ "cinema": 1, "objects": [
      { "type": 5159 }, { "type": 1032104, "pos": [0, 0, -400], "params": { "6125": 100 } } ],
      "render": [ { "params": { "5300": 1030480, "5008": 16, "5009": 16 }, "videoPosts": [ { "type": 1030480 } ] } ] })";
  std::ofstream(folder / "run.sh") << "cd " << folder.string()
                                   << "\n" BINARY_DIR "/bin/cinemahost --api 24111 --write cache --plugins "
                                   << BINARY_DIR << R"(/plugins/S24 --open endless.json --render out.png > log 2>&1 &
for i in $(seq 600); do grep -q '\] Rendering' log && break; sleep 0.1; done
sleep 1
kill -INT $!
wait $!
)";
  int const status = std::system(("sh " + (folder / "run.sh").string()).c_str());
  std::ifstream log(folder / "log");
  std::string const said{std::istreambuf_iterator<char>(log), {}};
  EXPECT_EQ(WEXITSTATUS(status), 0) << said;
  EXPECT_NE(said.find("out.png is the picture so far"), std::string::npos) << said;
  EXPECT_NE(said.find("No limit is set"), std::string::npos) << said;
  EXPECT_TRUE(fs::exists(folder / "out.png"));
  fs::remove_all(folder);
}
