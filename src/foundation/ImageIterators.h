#pragma once

#include "kestal/Image.h"

namespace Kestal {

// What saveImage reads. The images are borrowed and must not change meanwhile.
class RgbImageIterator : public IImageIterator, public KestalAllocated {
 public:
  explicit RgbImageIterator(BitmapImpl<Rgb, false> const& image, BitmapImpl<float, false> const* alpha = nullptr)
      : mImage(image), mAlpha(alpha) {}
  Pixel getSize() const override { return mImage.getSize(); }
  Rgb get(Pixel pixel, float& alpha) const override {
    alpha = mAlpha ? (*mAlpha)(pixel.x, pixel.y) : 1;
    return mImage(pixel.x, pixel.y);
  }
  bool hasAlpha() const override { return mAlpha != nullptr; }

 private:
  BitmapImpl<Rgb, false> const& mImage;
  BitmapImpl<float, false> const* mAlpha;  // of the same size, or null
};

// the alpha is the fourth component of each pixel
class RgbaImageIterator : public IImageIterator, public KestalAllocated {
 public:
  explicit RgbaImageIterator(BitmapImpl<Rgb, false> const& image) : mImage(image) {}
  Pixel getSize() const override { return mImage.getSize(); }
  Rgb get(Pixel pixel, float& alpha) const override {
    Rgb const& colour = mImage(pixel.x, pixel.y);
    alpha = colour.a;
    return colour;
  }
  bool hasAlpha() const override { return true; }

 private:
  BitmapImpl<Rgb, false> const& mImage;
};

}
