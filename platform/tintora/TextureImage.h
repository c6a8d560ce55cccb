#pragma once

#include <Imath/half.h>

#include <vector>

#include "kestal/Color.h"
#include "kestal/DataSource.h"
#include "kestal/Scheduler.h"

namespace Kestal {

class ImageReader;

// An image in memory with all its smaller levels, ready for fast look-ups: 8-bit images keep their bytes, others become
// half floats. Row 0 is the image's bottom row. Read once per source and gamma in the process, shared by the maps that
// use it and freed with the last of them.
class TextureImage : public Polymorphic {
 public:
  // Knows the size at once, from the file's header; the pixels are read meanwhile, those of many images side by side.
  static SharedPtr<TextureImage> load(EntityHolder<IDataSource> const&, Optional<float> gamma);

  static SharedPtr<TextureImage> const& getStandIn();  // a grey texel

  int width = 0, height = 0;  // 0: this is no image
  // Before the first look-up. False: there are no pixels, and getError says why.
  bool wait() const;
  bool waitFor(int64_t ms) const;  // false: it is still being read
  String const& getError() const;  // names the file and the reason; empty: none so far

  struct Wrap {
    bool u = true, v = true;  // neighbours across an edge come from the other side
  };
  // Linear colour and alpha at (u, v) in 0 … 1; `size` is the filter's width as a share of the image.
  RgbAlpha sample(float u, float v, float size, Wrap) const;
  RgbAlpha sampleNearest(float u, float v) const;
  RgbAlpha sampleCubic(float u, float v, Wrap) const;
  int getLevelWidth(float size) const;  // texels across the level that a filter of this width reads

 private:
  struct Level {
    int width, height;
    int64_t start;  // in texels
  };
  struct Texel8 {
    uint8_t v[4];
  };
  struct Texel16 {
    Imath::half v[4];
  };
  struct Reading;
  void read(IDataSource const&, Optional<float> gamma);
  void readBytes(ImageReader&, Optional<float> gamma);
  void readHalves(ImageReader&, Optional<float> gamma);
  void setError(IDataSource const&, char const* reason);
  int64_t planLevels();  // how many texels all have
  void buildLevels(Optional<float> gamma);
  void buildRow(int level, int row, ArrayView<uint8_t const> encode);
  Level const& getLevel(float size) const;
  RgbAlpha fetch(Level const&, int x, int y) const;
  RgbAlpha sampleLevel(Level const&, float u, float v, Wrap) const;

  std::vector<Level> mLevels;
  std::unique_ptr<Texel8[]> mBytes;  // one of the two is there
  std::unique_ptr<Texel16[]> mHalves;
  float mFactor = 1;   // of the colours in half floats
  float mDecode[256];  // bytes to linear
  String mError;
  SharedPtr<Task> mReading;  // empty: it has ended
};

}
