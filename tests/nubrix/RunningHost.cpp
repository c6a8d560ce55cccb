/*
 * Starts the cinema host before the first test and stops it after the last. The host writes to a
 * temporary folder named by process id, deleted only once the host has stopped.
 */
#include <gtest/gtest.h>

#include <filesystem>

#include "cinema/Host.h"

// The host runs during all tests of this program.
namespace {
class RunningHost final : public testing::Environment {
 public:
  void SetUp() override {
    HostOptions options;
    options.writeFolder = Filename(mFolder.c_str());
    ASSERT_TRUE(Host::Start(options));
    Host::Get()->Launch();
  }
  void TearDown() override {
    Host::Get()->Stop();
    std::filesystem::remove_all(mFolder);
  }

 private:
  std::filesystem::path const mFolder =
      std::filesystem::temp_directory_path() / ("nubrix_tests_" + std::to_string(getpid()));
};
// GoogleTest owns and deletes the environment.
auto* const runningHost = testing::AddGlobalTestEnvironment(new RunningHost);
}
