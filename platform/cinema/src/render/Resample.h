#pragma once

#include "cinema/BaseBitmap.h"

struct PixelRect {
  Int32 x = 0, y = 0, width = 0, height = 0;
  Bool IsEmpty() const { return width < 1 || height < 1; }
};
enum class ResampleFilter { Nearest, Linear, Cubic };

// Scales a part of one bitmap into a part of another, alpha included; colours are multiplied by `intensity`. Both
// rectangles are cut where they leave their bitmap. When shrinking, every source pixel counts.
void Resample(BaseBitmap const& source, PixelRect from, BaseBitmap& target, PixelRect to, ResampleFilter filter,
              Float32 intensity);
