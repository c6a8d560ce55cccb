#pragma once

#include <gtest/gtest.h>

#include <filesystem>

#include "cinema/Host.h"

// A host for the span of one test, with a folder of its own for what it writes.
class RunningHost : public testing::Test {
 protected:
  void SetUp() override { Start({}); }
  void TearDown() override {
    if (host) host->Stop();
    std::filesystem::remove_all(folder);
  }

  void Start(HostOptions options) {
    options.writeFolder = Filename(folder.c_str());
    host = Host::Start(options);
    ASSERT_TRUE(host);
  }
  void Restart(HostOptions const& options) {
    host->Stop();
    Start(options);
  }

  std::filesystem::path const folder =
      std::filesystem::temp_directory_path() / ("cinema_system_" + std::to_string(getpid()));
  Host* host = nullptr;
};
