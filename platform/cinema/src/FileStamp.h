#pragma once

#include <sys/stat.h>

#include <cstdint>

#include "cinema/Filename.h"

// Tells whether somebody has written a file meanwhile.
struct FileStamp {
  FileStamp() = default;  // of no file
  explicit FileStamp(Filename const& file) {
    struct stat known;
    if (::stat(file.GetString().ToUtf8().c_str(), &known) != 0) return;
    node = known.st_ino;
    seconds = known.st_mtim.tv_sec;
    nanoseconds = known.st_mtim.tv_nsec;
  }
  bool operator==(FileStamp const&) const = default;

  std::uint64_t node = 0;
  std::int64_t seconds = 0, nanoseconds = 0;
};
