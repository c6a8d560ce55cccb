#pragma once

#include "foundation/Expected.h"
#include "kestal/Bitmap.h"
#include "kestal/Streams.h"
#include "nubrixcore/RenderElements.h"
#include "nubrixcore/Stats.h"

namespace Kestal::Nubrix {

// core coordinates
struct FrameRegion {
  Pixel min, max;
  bool operator==(FrameRegion const&) const = default;
};
// four floats per pixel, rows from the top; free with kestalFree; rowLength in pixels
struct PixelBlock {
  float* pixels = nullptr;
  int rowLength = 0;
};
// fields in this order
template<class P> struct RegionPreview {
  Array<P> pixels;
  int64_t count = 0;
  int width = 0, height = 0, fullWidth = 0, fullHeight = 0;
  RegionPreview getFullResolution() &&;  // for Rgb, in FrameBuffer.cpp
};
struct MergeResult {
  FileStats stats;
  bool incomplete = false;
  FrameRegion region;  // that the file is about
};

// What is done to a channel's samples before they are handed out.
namespace ReadFlag {
enum : int {
  Weighted = 1,    // the mean of the samples; else their sum
  ToneMapped = 2,  // exposure, curves, LUT: what a display or file shows
  Effects = 4,     // bloom, glare, sharpening and what else needs a pixel's surroundings
  Alpha = 8,       // else every pixel is opaque
  Denoised = 0x10,
  Stamp = 0x20,   // drawn into the beauty channel
  Linear = 0x40,  // without the last encoding, for the screen
  Final = 0x100,  // for a picture that is kept; the core makes no difference
  Picture = Weighted | ToneMapped | Effects | Denoised | Stamp,
};
}

class IFrameBuffer {
 public:
  virtual Pixel getSize() const = 0;  // (0, 0) before the first use
  virtual FrameRegion getRegion() const = 0;
  virtual void setSizeAndRegion(Pixel size, FrameRegion const& region) = 0;  // an unchanged size keeps the samples
  virtual int addElement(RenderElementData const&) = 0;                      // -> its channel, from 0
  virtual void clearElements() = 0;
  virtual int getElementCount() const = 0;                    // without the beauty channel
  virtual String getElementName(int index) const = 0;         // -1 "Beauty", -2 "Alpha"
  virtual RenderElementData getElement(int index) const = 0;  // as it was added; from 0
  // rectangle the display shows; keepImage false clears outside the region
  virtual void setFullFrame(Optional<FrameRegion> const&, bool keepImage) = 0;
  virtual bool hasImage() const = 0;            // a whole pass
  virtual bool hasFirstImpression() const = 0;  // at least a coarse image

  // outside the image: zeros; unknown channel: Exception
  virtual PixelBlock readRegion(int channel, int flags, FrameRegion const&) const = 0;
  // step 1: the finest level that is complete
  virtual RegionPreview<Rgb> readPreview(int channel, int step, int flags, FrameRegion const&) const = 0;
  virtual BitmapImpl<Rgb, false> getImage(int channel, FrameRegion const&, int flags) const = 0;

  virtual bool dump(FrameRegion const&, Io::Path const&) const = 0;
  virtual bool dump(FrameRegion const&, Io::SeekableBinaryOutputStream&) const = 0;
  // A dump whose samples leave the frame buffer in the same step, and whose passes the statistics no longer report.
  // False: they are all still there. `getRoom` gives a block of memory for so many bytes, or null.
  virtual bool take(FrameRegion const&, Function<uint8_t*(int64_t size)> const& getRoom) = 0;
  // Adds samples, from whomever they come: a file that no render can have written is refused and changes nothing.
  virtual Expected<MergeResult> merge(Io::Path const&) = 0;
  virtual Expected<MergeResult> merge(Io::SeekableBinaryInputStream&) = 0;
  virtual Expected<MergeResult> merge(void const* dump, int64_t size) = 0;  // in memory: the fastest way
  virtual void clear(Optional<FrameRegion> const& region) = 0;  // samples of all channels; empty: everywhere
  virtual bool sizeToImage(Io::Path const&) = 0;  // size, region and elements from a dump, without samples
  virtual bool loadImage(Io::Path const&) = 0;    // samples from a dump; then render with setClearImage(false) resumes
 protected:
  ~IFrameBuffer() = default;
};

}
