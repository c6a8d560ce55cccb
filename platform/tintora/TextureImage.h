#pragma once

#include <Imath/half.h>

#include <vector>

#include "kestal/Color.h"
#include "kestal/DataSource.h"

namespace Kestal {

// An image in memory with all its smaller levels, ready for fast look-ups: 8-bit images keep their bytes, others become
// half floats. Row 0 is the image's bottom row. Loaded once per source and gamma in the process, shared by the maps
// that use it and freed with the last of them.
class TextureImage : public Polymorphic {
 public:
  static SharedPtr<TextureImage> load(IDataSource const&, Optional<float> gamma);

  String error;  // empty: loaded
  int width = 0, height = 0;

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
  void read(IDataSource const&, Optional<float> gamma);
  void buildLevels(Optional<float> gamma);
  Level const& getLevel(float size) const;
  RgbAlpha fetch(Level const&, int x, int y) const;
  RgbAlpha sampleLevel(Level const&, float u, float v, Wrap) const;

  std::vector<Level> mLevels;
  std::vector<Texel8> mBytes;  // one of the two is filled
  std::vector<Texel16> mHalves;
  float mDecode[256];  // bytes to linear
};

}
