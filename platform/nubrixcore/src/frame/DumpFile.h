#pragma once

#include "nubrixcore/src/frame/PixelRecord.h"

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
bool write(Io::SeekableBinaryOutputStream&, FrameStore::Layout&, FrameRegion const&, FileStats const&);

// What a dump on its way to another machine begins with, up to the places of its tiles. As long for any numbers.
std::vector<uint8_t> makeHead(FrameStore::Layout const&, FrameRegion const&, FileStats const&, PixelRecord const&,
                              std::string const& means);
uint64_t getMostPasses(float mostSamples);  // that a merge believes when a pixel has at most so many

Expected<Header> readHeader(Io::SeekableBinaryInputStream&);

// Adds the samples to the layout. Elements are found by type and name; what the file lacks makes the result incomplete,
// and so do samples that no render has. What this machine wrote itself counts as far as it is there, and sampling goes
// on as the file's render would; what comes from others is taken whole or refused. They cannot have rendered for more
// than so many seconds. `inMemory`: where the stream's bytes lie, if they do; else null.
Expected<MergeResult> merge(Io::SeekableBinaryInputStream&, FrameStore::Layout&, bool isOwn, double seconds = 0,
                            uint8_t const* inMemory = nullptr);

}

}
