#pragma once

#include "foundation/Stack.h"
#include "kestal/Geometry.h"

namespace Kestal::Nubrix {

// An image on its way to the display: linear colours and coverage, rows from the bottom.
struct ImageBuffer {
  int width = 0, height = 0;
  Pixel origin, fullSize;  // its place in the whole image
  Stack<Float4> pixels;
  ImageBuffer() = default;
  ImageBuffer(int width, int height) : width(width), height(height), fullSize(width, height) {
    pixels.resize(width * height);
  }
  Float4& at(int x, int y) { return pixels[y * width + x]; }
  Float4 const& at(int x, int y) const { return pixels[y * width + x]; }
  ImageBuffer cut(Pixel min, Pixel max) const;  // coordinates of the whole image
  void encode(bool alphaToo);                   // for displays of gamma 2.2
};

}
