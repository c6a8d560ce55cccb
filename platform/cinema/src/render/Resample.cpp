/*
 * Scales a rectangle of pixels in two passes, since the weights along x and y are independent:
 * each source row is first brought to the target's width, then whole narrowed rows are mixed into
 * target rows. Both passes take their weights from tables made once per axis, so the filter is not
 * evaluated per pixel. Everything between reading and writing is Float32 with four channels per
 * pixel. Nothing is written when a rectangle is empty or the source one leaves its bitmap.
 */
#include "cinema/src/render/Resample.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace {
// The source pixels that make up one target pixel.
struct Taps {
  Int32 first = 0;
  std::vector<Float32> weights;
};

Float FilterWeight(ResampleFilter filter, Float distance) {
  const Float x = std::abs(distance);
  if (filter == ResampleFilter::Linear) return std::max(0.0, 1 - x);
  // Catmull-Rom
  if (x < 1) return (1.5 * x - 2.5) * x * x + 1;
  return x < 2 ? ((-0.5 * x + 2.5) * x - 4) * x + 2 : 0;
}

// One entry per target pixel of an axis; source pixels beyond the rectangle repeat its border.
std::vector<Taps> MakeTaps(ResampleFilter filter, Int32 sourceSize, Int32 targetSize) {
  const Float ratio = Float(sourceSize) / targetSize;
  const Float scale = std::max(1.0, ratio);  // a filter wide enough to miss no pixel when shrinking
  const Float radius = filter == ResampleFilter::Cubic ? 2 * scale : scale;

  std::vector<Taps> taps(targetSize);
  for (Int32 i = 0; i < targetSize; i++) {
    // The two halves convert between pixel numbers and pixel centres.
    const Float centre = (i + 0.5) * ratio - 0.5;
    if (filter == ResampleFilter::Nearest) {
      taps[i] = {std::clamp(Int32((i + 0.5) * ratio), 0, sourceSize - 1), {1}};
      continue;
    }
    const Int32 low = Int32(std::ceil(centre - radius)), high = Int32(std::floor(centre + radius));
    taps[i].first = std::clamp(low, 0, sourceSize - 1);
    taps[i].weights.resize(std::clamp(high, 0, sourceSize - 1) - taps[i].first + 1);
    Float sum = 0;
    for (Int32 k = low; k <= high; k++) sum += FilterWeight(filter, (k - centre) / scale);
    // Dividing by the sum keeps flat colours flat. Shrinking 4 pixels to 2 linearly, target 0 has
    // centre 0.5, radius 2 and k from -1 to 2 with filter values 0.25, 0.75, 0.75, 0.25; pixel -1
    // is folded onto pixel 0, so the weights are 0.5, 0.375 and 0.125.
    for (Int32 k = low; k <= high; k++) {
      const Int32 pixel = std::clamp(k, 0, sourceSize - 1) - taps[i].first;
      taps[i].weights[pixel] += Float32(FilterWeight(filter, (k - centre) / scale) / sum);
    }
  }
  return taps;
}
}

void Resample(BaseBitmap const& source, PixelRect from, BaseBitmap& target, PixelRect to, ResampleFilter filter,
              Float32 intensity) {
  if (from.x < 0 || from.y < 0 || from.IsEmpty() || to.IsEmpty()) return;
  // Written as a subtraction, the test cannot overflow for a huge width, as from.x + from.width
  // could.
  if (from.width > source.GetWidth() - from.x || from.height > source.GetHeight() - from.y) return;
  const std::vector<Taps> columns = MakeTaps(filter, from.width, to.width);
  const std::vector<Taps> rows = MakeTaps(filter, from.height, to.height);

  // First every source row is brought to the target's width …
  const std::size_t rowSize = std::size_t(to.width) * 4;
  std::vector<Float32> narrowed(rowSize * from.height, 0.0f), line(std::size_t(from.width) * 4);
  for (Int32 y = 0; y < from.height; y++) {
    source.ReadRow(from.x, from.y + y, from.width, line.data());
    Float32* out = &narrowed[y * rowSize];
    for (Taps const& tap : columns) {
      Float32 const* in = &line[std::size_t(tap.first) * 4];
      for (Float32 weight : tap.weights) {
        for (Int32 k = 0; k < 4; k++) out[k] += weight * *in++;
      }
      out += 4;
    }
  }

  // … then the rows are mixed. Rows of float pixels are written as alpha, red, green, blue.
  std::vector<Float32> mixed(rowSize), argb(rowSize);
  for (Int32 y = 0; y < to.height; y++) {
    std::fill(mixed.begin(), mixed.end(), 0.0f);
    for (std::size_t i = 0; i < rows[y].weights.size(); i++) {
      Float32 const* in = &narrowed[(rows[y].first + i) * rowSize];
      for (std::size_t k = 0; k < rowSize; k++) mixed[k] += rows[y].weights[i] * in[k];
    }
    for (std::size_t k = 0; k < rowSize; k += 4) {
      // Alpha keeps its value; only colours are scaled by the intensity.
      argb[k] = mixed[k + 3];
      for (Int32 c = 0; c < 3; c++) argb[k + 1 + c] = mixed[k + c] * intensity;
    }
    target.WriteRow(to.x, to.y + y, to.width, argb.data(), 16, ColourMode::RgbaFloat);
  }
}
