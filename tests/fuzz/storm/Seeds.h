#pragma once

#include <malloc.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>

#include "Dice.h"
#include "cinema/Console.h"
#include "cinema/Host.h"

// The frame of the programs that live through random documents: PROGRAM SEED [COUNT]. They end at the first finding;
// the last line "seed …" tells which seed it was. `run` in fuzz does the rest.

[[noreturn]] inline void report(std::string const& finding) {
  for (String const& line : GetConsole()) std::printf("  | %s\n", line.ToUtf8().c_str());
  std::printf("%s\n", finding.c_str());
  std::fflush(stdout);
  std::_Exit(1);
}

// Files that documents may name: images, and what is none. Damaged volumes that promise terabytes stay with their fuzz
// target: the address sanitizer ends the process where a system refuses such memory.
inline std::vector<Filename> findFiles(std::string const& tests) {
  std::vector<Filename> files;
  for (char const* folder : {"/fuzz/seeds", "/pictures/fixtures", "/nubrixcore/fixtures"})
    for (auto const& entry : std::filesystem::recursive_directory_iterator(tests + folder))
      if (entry.is_regular_file() && entry.path().parent_path().filename() != "VdbFile")
        files.emplace_back(entry.path().c_str());
  std::ranges::sort(files, {}, [](Filename const& file) { return file.GetString().ToUtf8(); });
  return files;
}

struct SeedProgram {
  HostKind kind = HostKind::Full;
  Int32 renderer = 0;               // of documents that the user begins
  Int32 cpuCount = 0;               // 0: the machine's
  std::function<Bool(Host&)> load;  // the plug-in
  std::function<void(Host&, Dice&)> live;
};

inline int runSeeds(int argc, char** argv, SeedProgram const& program) {
  if (argc < 2) return std::fprintf(stderr, "usage: %s SEED [COUNT]\n", argv[0]), 2;
  UInt64 const first = std::strtoull(argv[1], nullptr, 10), count = argc > 2 ? std::strtoull(argv[2], nullptr, 10) : 1;

  // Under the address sanitizer nobody has used the system's own memory yet: the first call, which sets it up, must not
  // be made by two threads at once.
  malloc_trim(0);

  // What it saves goes to a folder of its own.
  namespace fs = std::filesystem;
  fs::path const folder = fs::temp_directory_path() / ("seeds_" + std::to_string(getpid()));
  fs::create_directories(folder);
  fs::current_path(folder);
  for (char const* const place : {"HOME", "XDG_CACHE_HOME", "XDG_CONFIG_HOME"}) setenv(place, folder.c_str(), 1);
  HostOptions options;
  options.kind = program.kind;
  options.renderer = program.renderer;
  options.cpuCount = program.cpuCount;
  options.writeFolder = Filename(folder.c_str());
  Host* const host = Host::Start(options);
  if (!host || !program.load(*host)) report("the plug-in cannot be loaded");
  host->Launch();

  constexpr unsigned LONGEST_LIFE = 180;  // seconds
  for (UInt64 seed = first; seed < first + count; ++seed) {
    std::printf("seed %llu\n", (unsigned long long)seed);
    std::fflush(stdout);
    alarm(LONGEST_LIFE);
    ClearConsole();
    Dice dice(seed);
    program.live(*host, dice);
  }
  alarm(0);
  host->Stop();
  fs::current_path("/");
  fs::remove_all(folder);
  std::puts("all done");  // what follows is the search for leaks
  std::fflush(stdout);
  return 0;
}
