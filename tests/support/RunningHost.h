#pragma once

#include <gtest/gtest.h>

#include <filesystem>

#include "cinema/Host.h"

// Starts a host, with a folder of its own for what it writes.
class HostStarter {
 public:
  ~HostStarter() { Stop(); }

 protected:
  void Start(HostOptions options) {
    std::filesystem::create_directories(folder);
    options.writeFolder = Filename(folder.c_str());
    host = Host::Start(options);
    ASSERT_TRUE(host);
  }
  void Restart(HostOptions const& options) {
    host->Stop();
    Start(options);
  }
  void Stop() {
    if (host) host->Stop();
    host = nullptr;
    std::filesystem::remove_all(folder);
  }

  std::filesystem::path const folder =
      std::filesystem::temp_directory_path() / ("nubrix_test_" + std::to_string(getpid()));
  Host* host = nullptr;
};

// A host for the span of one test.
class RunningHost : public testing::Test, protected HostStarter {
 protected:
  void SetUp() override { Start({}); }
  void TearDown() override { Stop(); }
};

// One host for all tests of a program. Its file registers it:
// auto* const environment = testing::AddGlobalTestEnvironment(new HostForAllTests);
class HostForAllTests : public testing::Environment, protected HostStarter {
 protected:
  void SetUp() override {
    Start({});
    prepare();
    host->Launch();
  }
  void TearDown() override { Stop(); }
  virtual void prepare() {}  // registers what the tests need
};
