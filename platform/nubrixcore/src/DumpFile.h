#pragma once

#include "nubrixcore/src/PixelRecord.h"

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

// Samples on their way out of a layout. Unless they are kept out of it, they return at the end.
class TakenSamples : Noncopyable {
 public:
  TakenSamples(SharedPtr<FrameStore::Layout>, FrameRegion const&);
  ~TakenSamples();
  bool write(Io::SeekableBinaryOutputStream&, FileStats const&) const;
  void keepOut() { mAreKeptOut = true; }
  uint64_t limitPasses(uint64_t passes) const;  // to as many as a merge believes with these samples

 private:
  struct Part {
    FrameRegion region;
    std::unique_ptr<float[]> pixels;
  };
  SharedPtr<FrameStore::Layout> const mLayout;
  FrameRegion const mRegion;
  PixelRecord const mRecord;
  std::vector<Part> mParts;
  bool mAreKeptOut = false;
};

Expected<Header> readHeader(Io::SeekableBinaryInputStream&);

// Adds the samples to the layout. Elements are found by type and name; what the file lacks makes the result incomplete,
// and so do samples that no render has. What this machine wrote itself counts as far as it is there, and sampling goes
// on as the file's render would; what comes from others is taken whole or refused. They cannot have rendered for more
// than so many seconds.
Expected<MergeResult> merge(Io::SeekableBinaryInputStream&, FrameStore::Layout&, bool isOwn, double seconds = 0);

}

}
