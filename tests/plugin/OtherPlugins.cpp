// Plug-ins of other makers, beside the delivered one in the host program.
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

// The host loads the delivered plug-in and the watcher side by side, and the watcher reports each
// kind of render that it followed. The test knows only the exit code and these lines of the log.
TEST(OtherPlugins, StartWatchAndStopRendersOfEveryKind) {
  fs::path const folder = fs::temp_directory_path() / ("nubrix_others_" + std::to_string(getpid()));
  fs::create_directories(folder);
  // The raw string is interrupted for the absolute path of the saved picture, which lies in a
  // folder named after this process.
  std::ofstream(folder / "scene.json")
      << R"({ "cinema": 1, "objects": [
      { "type": 5159 }, { "type": 1032104, "pos": [300, 300, -400], "params": { "6125": 100 } } ],
      "render": [ { "params": { "5300": 1030480, "5008": 40, "5009": 30, "5033": 1106, "5077": 2, "5076": true, "5041": { "file": ")"
      << (folder / "saved.exr").string()
      << R"(" } }, "videoPosts": [ { "type": 1030480, "params": { "2501": 8 } } ] } ] })";
  std::string const command = "cd " + folder.string() +
                              " && " BINARY_DIR "/bin/cinemahost --kind full --api 24111 --write cache --plugins " +
                              BINARY_DIR "/plugins/S24 --plugins " BINARY_DIR "/bin/watcher --open scene.json" +
                              " --command 1000101 > log 2>&1";
  int const status = std::system(command.c_str());
  std::ifstream log(folder / "log");
  std::string const said{std::istreambuf_iterator<char>(log), {}};
  // The shell's status holds the exit code in its higher byte: a host that ends with 7 gives 1792,
  // from which the macro takes 7.
  EXPECT_EQ(WEXITSTATUS(status), 0) << said;
  for (char const* line : {"watcher: 7.2 for Cinema 4D", "watcher: window rendered, followed, as saved",
                           "watcher: picture viewer rendered, followed, as saved",
                           "watcher: interactive rendered and stopped", "watcher: view rendered and cancelled"})
    EXPECT_NE(said.find(line), std::string::npos) << line << "\n" << said;
  // Reached after failures too, since the checks above are expectations that do not leave the
  // test.
  fs::remove_all(folder);
}
