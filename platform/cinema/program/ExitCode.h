#pragma once

#include <cstdio>
#include <string_view>

// What the program tells its caller; GetUsage explains them.
enum ExitCode {
  Done = 0,
  BadArguments = 1,
  PluginFailed = 2,
  DocumentFailed = 3,
  RenderFailed = 4,
  Unfinished = 6,
  ScriptFailed = 7
};

// Needs no memory for a plain text: there may be none left.
inline int Fail(ExitCode code, std::string_view text) {
  std::fprintf(stderr, "cinemahost: %.*s\n", int(text.size()), text.data());
  return code;
}
