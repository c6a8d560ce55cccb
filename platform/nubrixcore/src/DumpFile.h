#pragma once

#include "nubrixcore/src/FrameStore.h"

namespace Kestal::Nubrix {

// The accumulated samples as an OpenEXR file: raw sums of every channel, the tiles' sampling plans, the region's place
// in the full frame, elements and statistics. A render that loads it goes on as if it had never stopped.
namespace DumpFile {

struct Element {
  RenderElementType type = RenderElementType::Alpha;
  String name;
  bool filter = true, switches[4] = {};
};
struct Header {
  Pixel size;
  FrameRegion region;
  Stack<Element> elements;
  bool hasGuides = false;  // what the denoiser wants to know
  FileStats stats;
};

// False: could not be written.
bool write(Io::SeekableBinaryOutputStream&, FrameStore::Layout const&, FrameRegion const&, FileStats const&);

Expected<Header> readHeader(Io::SeekableBinaryInputStream&);

// Adds the samples to the layout. Elements are found by type and name; what the file or the layout lacks, and tiles
// that a truncated file lost, make the result incomplete. With `takesPlans`, sampling goes on as the file's render
// would.
Expected<MergeResult> merge(Io::SeekableBinaryInputStream&, FrameStore::Layout&, bool takesPlans);

}

}
