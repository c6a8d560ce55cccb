/*
 * Checks which files autosaving leaves in a folder after several renders. The fixture makes a
 * folder of its own for the process and deletes it afterwards; prepare() gives a core a scene and
 * points its autosaves there. The tests then compare directory listings taken before and after
 * rendering.
 */
#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <thread>

#include "CoreFixture.h"
#include "nubrixcore/SettingIds.h"

namespace fs = std::filesystem;

namespace Kestal::Nubrix {

namespace {

class Autosaves : public CoreTest {
 protected:
  Autosaves() { fs::create_directories(folder); }
  ~Autosaves() override { fs::remove_all(folder); }

  void prepare(IRenderingCore& target, int kept) {
    addFloorAndLight(target);
    target.getSettings().set(Setting::AutosaveOn, true);
    target.getSettings().set(Setting::AutosaveFolder, String::fromUtf8(folder.string()));
    target.getSettings().set(Setting::AutosaveOldRenders, kept);
  }
  std::vector<std::string> listFiles() const {
    std::vector<std::string> names;
    for (auto const& entry : fs::directory_iterator(folder)) names.push_back(entry.path().filename().string());
    // set_difference below needs both lists sorted.
    std::ranges::sort(names);
    return names;
  }

  fs::path const folder = fs::path(testing::TempDir()) / ("nubrix_autosaves_" + std::to_string(getpid()));
};

}

TEST_F(Autosaves, MakeRoomForTheNewestAndLeaveTheUsersFilesAlone) {
  std::vector<std::string> const own = {"render-0001.exr", "render-20260101-120000.exr", "render-final.exr"};
  for (std::string const& name : own) std::ofstream(folder / name) << "the user's film";

  // After three renders the clocks go back an hour.
  prepare(*core, 2);
  std::vector<std::string> former = listFiles();
  std::string last;
  // In this notation SUMMER-2 is two hours ahead of UTC and WINTER-1 one hour, so the fourth
  // render has an earlier local time than the third. Age judged by local time would delete the
  // wrong file.
  for (char const* zone : {"SUMMER-2", "SUMMER-2", "SUMMER-2", "WINTER-1", "WINTER-1"}) {
    setenv("TZ", zone, 1);
    tzset();
    core->render();
    // The previous autosave must survive, as two are kept. In the first round last is empty and
    // the path is the folder itself.
    EXPECT_TRUE(fs::exists(folder / last)) << "an older one should have gone";
    std::vector<std::string> const files = listFiles();
    std::vector<std::string> fresh;
    std::ranges::set_difference(files, former, std::back_inserter(fresh));
    ASSERT_EQ(fresh.size(), 1u);
    last = fresh[0];
    former = files;
  }
  unsetenv("TZ");
  tzset();
  EXPECT_EQ(former.size(), own.size() + 2);
  for (std::string const& name : own) EXPECT_TRUE(fs::exists(folder / name)) << name;
}

TEST_F(Autosaves, OfSeveralHostsDoNotReplaceEachOther) {
  constexpr int HOSTS = 6;
  std::vector<std::thread> hosts;
  for (int i = 0; i < HOSTS; ++i)
    hosts.emplace_back([this] {
      auto const host = createCore();
      // 100 is more than HOSTS, so no file is cleared away and a missing one can only have been
      // overwritten.
      prepare(*host, 100);
      host->render();
    });
  for (std::thread& host : hosts) host.join();
  EXPECT_EQ(listFiles().size(), size_t(HOSTS));
}

}
