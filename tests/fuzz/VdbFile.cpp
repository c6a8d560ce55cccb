// Any bytes are a volume file whose grids can be read and asked, or are refused.
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "Memory.h"
#include "nubrixcore/src/media/LoadedGrid.h"

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  using namespace Kestal;
  using namespace Kestal::Nubrix;
  static std::string const name =
      (std::filesystem::temp_directory_path() / ("vdb_fuzz_" + std::to_string(getpid()))).string();
  std::ofstream(name, std::ios::binary).write(reinterpret_cast<char const*>(data), std::streamsize(size));
  Kestal::Io::Path const path(String::fromUtf8(name));
  // An OpenVdbException is a refusal and ends the reading quietly; anything else that is thrown
  // leaves the function and counts as a finding.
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
      // Each stretch begins where the last one ended. The cap of 100 rounds ends the walk when the
      // end does not move on, and an end that is not a number fails the comparison and ends it
      // too.
      for (int i = 0; i < 100 && at < 1e30f; ++i) at = grid->getStretch(box.min, Dir(1, 0.5f, 0.25f), at).end;
    }
  } catch (OpenVdbException const&) {}
  // The inputs of a process share one file name, so grids cached for this one could otherwise
  // answer for the next.
  OpenVdbFile::invalidateCachedGrids(path);
  return 0;
}
