#pragma once

#include <array>
#include <vector>

#include "cinema/BaseBitmap.h"
#include "cinema/Vector.h"

// The square picture that stands for a material in views, in ever smaller sizes, so that what is far away stays calm.
class ViewTexture {
 public:
  ViewTexture(BaseBitmap const& bitmap, BaseDocument const* document);  // null: as the screen shows it
  // Linear; the picture repeats without end. `reach` is how much of it a pixel covers, as a part of its side.
  Vector Look(Float u, Float v, Float reach, Float& alpha) const;
  Bool IsPlain() const { return mIsPlain; }
  Bool IsBlack() const;                        // whatever its alpha
  Bool IsClosed() const { return mIsClosed; }  // nothing shines through

 private:
  struct Level {
    Int32 side;
    std::vector<UChar> texels;  // red, green, blue, alpha, as the document stores colours
  };
  void AddSmaller();

  std::vector<Level> mLevels;
  std::array<Float32, 256> mLinear;
  Bool mIsPlain, mIsClosed = true;
};
