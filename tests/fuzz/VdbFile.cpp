// Any bytes are a volume file whose grids can be read and asked, or are refused.
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <new>

#include "nubrixcore/src/LoadedGrid.h"

// Files may promise any size, and the library believes them: the memory is refused, as systems do it. The sanitizer
// would end the process.
void* operator new(std::size_t size) {
  constexpr std::size_t MOST = std::size_t(1) << 30;
  void* const block = size < MOST ? std::malloc(size) : nullptr;
  if (!block) throw std::bad_alloc();
  return block;
}
void* operator new[](std::size_t size) { return operator new(size); }
void operator delete(void* block) noexcept { std::free(block); }
void operator delete[](void* block) noexcept { std::free(block); }
void operator delete(void* block, std::size_t) noexcept { std::free(block); }
void operator delete[](void* block, std::size_t) noexcept { std::free(block); }

extern "C" char const* __asan_default_options() { return "alloc_dealloc_mismatch=0"; }

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  using namespace Kestal;
  using namespace Kestal::Nubrix;
  static std::string const name =
      (std::filesystem::temp_directory_path() / ("vdb_fuzz_" + std::to_string(getpid()))).string();
  std::ofstream(name, std::ios::binary).write(reinterpret_cast<char const*>(data), std::streamsize(size));
  Kestal::Io::Path const path(String::fromUtf8(name));
  try {
    // The panel lists the grids, then the render loads them.
    for (OpenVdbGridInfo const& info : getOpenVdbGridsInfo(path)) {
      if (info.kind == 2) continue;
      SharedPtr<LoadedGrid const> const grid = LoadedGrid::load(path, info.name);
      if (!grid) continue;
      BoundingBox<Pos> const box = grid->getBox();
      Pos const middle((box.min.x + box.max.x) / 2, (box.min.y + box.max.y) / 2, (box.min.z + box.max.z) / 2);
      using Interpolation = OpenVdbFile::InterpolationType;
      for (auto interpolation : {Interpolation::Nearest, Interpolation::Linear, Interpolation::Cubic}) {
        for (Pos const& place : {box.min, middle, box.max}) (void)grid->getValue(place, interpolation);
        (void)grid->pickValue(middle, interpolation, 12345);
      }
      float at = 0;
      for (int i = 0; i < 100 && at < 1e30f; ++i) at = grid->getStretch(box.min, Dir(1, 0.5f, 0.25f), at).end;
    }
  } catch (OpenVdbException const&) {}
  OpenVdbFile::invalidateCachedGrids(path);
  return 0;
}
