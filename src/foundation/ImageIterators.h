#pragma once

#include "kestal/Image.h"

namespace Kestal {
class RgbImageIterator : public IImageIterator, public KestalAllocated {
 public:
  explicit RgbImageIterator(BitmapImpl<Rgb, false> const& b) : mBitmap(b) {}
  Pixel getSize() const override { return mBitmap.getSize(); }
  Rgb get(Pixel p, float& a) const override {
    a = 1;
    return mBitmap(p.x, p.y);
  }
  bool hasAlpha() const override { return false; }

 protected:
  BitmapImpl<Rgb, false> const& mBitmap;
};
class RgbaImageIterator : public RgbImageIterator {
 public:
  using RgbImageIterator::RgbImageIterator;
  Rgb get(Pixel p, float& a) const override {
    a = mBitmap(p.x, p.y).a;
    return mBitmap(p.x, p.y);
  }
  bool hasAlpha() const override { return true; }
};
}
