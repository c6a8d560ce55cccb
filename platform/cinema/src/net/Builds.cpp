/*
 * Lists the libraries loaded from the program's own installation, each with the build id in its
 * ELF notes, and compares two such lists. GetBuilds walks what is loaded and takes the ids through
 * GetId; AreSameBuilds needs the text alone, so one list may come from another machine.
 */
#include "cinema/src/net/Builds.h"

#include <link.h>

#include <filesystem>
#include <sstream>

namespace fs = std::filesystem;

namespace {

// The id that the linker gave the file; empty: none.
std::string GetId(dl_phdr_info const& library) {
  // Names and contents in a note are padded to 4 bytes: a name of 5 takes 8.
  constexpr auto Align = [](std::size_t size) { return (size + 3) & ~std::size_t(3); };
  std::string id;
  for (auto const* part = library.dlpi_phdr; part != library.dlpi_phdr + library.dlpi_phnum; ++part) {
    if (part->p_type != PT_NOTE || part->p_align > 4) continue;
    auto const* next = reinterpret_cast<char const*>(library.dlpi_addr + part->p_vaddr);
    for (char const* const end = next + part->p_memsz; next < end;) {
      auto const& note = *reinterpret_cast<ElfW(Nhdr) const*>(next);
      char const* const content = next + sizeof note + Align(note.n_namesz);
      next = content + Align(note.n_descsz);
      if (note.n_type != NT_GNU_BUILD_ID) continue;
      for (char const* byte = content; byte != content + note.n_descsz; ++byte) {
        // Two letters from a to p per byte: 0x1f becomes "bp".
        id += char('a' + (UChar(*byte) >> 4));
        id += char('a' + (*byte & 15));
      }
    }
  }
  return id;
}

}  // namespace

std::string GetBuilds() {
  struct Search {
    std::string folder, lines;
  } search;
  std::error_code error;
  // Two levels up: /opt/x/bin/host gives /opt/x/, and the slash at the end keeps /opt/x2 out.
  search.folder = fs::read_symlink("/proc/self/exe", error).parent_path().parent_path().string() + "/";
  ::dl_iterate_phdr(
      [](dl_phdr_info* library, std::size_t, void* user) {
        auto& [folder, lines] = *static_cast<Search*>(user);
        if (fs::path const file = library->dlpi_name; file.string().starts_with(folder))
          lines += file.filename().string() + " " + GetId(*library) + "\n";
        return 0;
      },
      &search);
  return search.lines;
}

Bool AreSameBuilds(std::string const& one, std::string const& other) {
  auto const otherHas = [&](std::string const& text) { return other.find(text) != std::string::npos; };
  std::istringstream lines(one);
  for (std::string line; std::getline(lines, line);)
    if (otherHas(line.substr(0, line.find(' ') + 1)) && !otherHas(line + "\n")) return false;
  return true;
}
