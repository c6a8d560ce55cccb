#pragma once

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>

#include "cinema/Console.h"

// From now on, also in processes that this one begins, the host's console shows only what is wrong: on the standard
// error output, where it does not mix with the table.
inline void quietenConsole() {
  constexpr auto show = [](void*, char const* text, size_t size) {
    constexpr std::string_view COURSE[] = {"Plugin successfully loaded",
                                           "No limit is set",
                                           "Parsing scene",
                                           "Preparing geometry",
                                           "] Rendering",
                                           "] Rendered ",
                                           "] Denoising",
                                           "Nearly all of the picture is "};
    auto const isSaid = [&](std::string_view part) {
      return std::string_view(text, size).find(part) != std::string_view::npos;
    };
    if (std::ranges::none_of(COURSE, isSaid)) std::fwrite(text, 1, size, stderr);
    return ssize_t(size);
  };
  SetConsoleStream(fopencookie(nullptr, "w", {.read = nullptr, .write = show, .seek = nullptr, .close = nullptr}));

  // Qt complains without this folder.
  std::string const folder = "/tmp/runtime-" + std::to_string(getuid());
  if (!std::getenv("XDG_RUNTIME_DIR") && (mkdir(folder.c_str(), 0700) == 0 || errno == EEXIST))
    setenv("XDG_RUNTIME_DIR", folder.c_str(), 1);
}
