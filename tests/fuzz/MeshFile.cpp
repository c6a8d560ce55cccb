// Any bytes are a mesh or are refused with a reason; a mesh can be loaded, blended, looked at and written again.
#include "nubrixcore/MeshFile.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  using namespace Kestal;
  // The process id keeps fuzzers that run side by side apart, and each input overwrites the one
  // before it.
  static std::string const name =
      (std::filesystem::temp_directory_path() / ("mesh_fuzz_" + std::to_string(getpid()))).string();
  std::ofstream(name, std::ios::binary).write(reinterpret_cast<char const*>(data), std::streamsize(size));
  auto const file = Nubrix::Io::IMeshFile::create(Io::Path(String::fromUtf8(name)));
  if (!file->isUsable()) {
    if (file->getErrorText().empty()) std::abort();
    return 0;
  }

  int const last = std::min(file->getAnimationSnapshotCount(), 4) - 1;
  // Only up to three snapshots count as whole: with four or more, last is 3 and nothing is
  // written. A file without snapshots leaves last at -1, skips the loop and must still be
  // writable.
  bool isWhole = last < 3;
  for (int sample = 0; sample <= last; ++sample) {
    Nubrix::IMeshToIGeometryGroupLoader loader(1);
    if (!loader.loadTimeStep(*file, sample, 0, 2)) {
      if (file->getErrorText().empty()) std::abort();
      isWhole = false;
      continue;
    }
    loader.loadTimeStepWithBlending(*file, sample, last, 1, 0.3f, 1);
    loader.outputIntoObject();
    Nubrix::Io::IMeshSnapshot& snapshot = loader.asSnapshot(0);
    auto const vertices = snapshot.getVertices(), normals = snapshot.getNormals();
    auto const triangles = snapshot.getTriangles();
    // The casts turn a negative index into a huge one, so a single comparison catches both ends.
    // An index of -1 among 8 vertices becomes 4294967295, which is not below 8, and ends the run.
    for (int t = 0; t < triangles.count; ++t)
      for (int i = 0; i < 3; ++i)
        if (unsigned(triangles[t].vertex[i]) >= unsigned(vertices.count) ||
            unsigned(triangles[t].normal[i]) >= unsigned(normals.count))
          std::abort();
  }
  if (isWhole && !file->write(*file)) std::abort();
  return 0;
}
