#pragma once

#include "cinema/Console.h"
#include "support/RunningHost.h"

// A host with the plug-in that this program holds.
class RunningPlugin : public RunningHost {
 protected:
  void SetUp() override {
    Start({});
    host->Attach(CinemaPluginEntry, SOURCE_DIR);
    host->Launch();
    ClearConsole();
  }

  // Console lines without their time and tag.
  static std::vector<std::string> takeLines() {
    std::vector<std::string> lines;
    for (String const& line : GetConsole()) {
      std::string const text = line.ToUtf8(), tag = "[Nubrix4D] ";
      size_t const found = text.find(tag);
      lines.push_back(found == text.npos ? text : text.substr(found + tag.size()));
    }
    ClearConsole();
    return lines;
  }
};
