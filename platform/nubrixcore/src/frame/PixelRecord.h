#pragma once

#include "nubrixcore/src/frame/FrameStore.h"

namespace Kestal::Nubrix {

// What a dump holds of each pixel: floats in this order, pixel after pixel, rows from the top.
struct PixelRecord {
  enum : int { Red, Green, Blue, Coverage, Weight, Count, OddLuminance, OddWeight, Plan };
  int elementCount = 0;
  bool hasPlans = false;   // target, rate and passes of the pixel's tile
  bool hasGuides = false;  // what the denoiser wants to know
  // Files of former versions have another number where the odd samples' mix is now: the first one the samples' weight,
  // the second one a mix with the same signs in all pixels.
  static constexpr int GUIDES = 3;
  int guidesVersion = GUIDES;
  static PixelRecord of(FrameStore::Layout const&, bool hasPlans);
  std::vector<std::string> getNames() const;  // of the channels
  int getElement(int index) const { return Plan + (hasPlans ? 3 : 0) + 4 * index; }
  int getGuide(int index) const { return getElement(elementCount + index); }
  int getSize() const { return getGuide(hasGuides ? 2 : 0); }

  void copy(FrameStore::Layout&, FrameRegion const& part, float* to) const;
  void takeRow(FrameStore::Layout&, int left, int right, int y, float* to) const;  // its samples are gone afterwards

  // A render's numbers, as far as one can tell: the renderer counts on from them. Pixels without samples are possible.
  static bool isPossible(float const* pixel);
  static bool isCount(float number) { return number >= 0 && number <= 1e9f; }

  // Adds samples to the layout; `targets` tells where each element goes, -1: nowhere. False: impossible ones have been
  // left out.
  bool add(FrameStore::Layout&, FrameRegion const& part, float const* from, Stack<int> const& targets,
           bool takesPlans) const;
  // The same for pixels of a row. Their values lie so many floats apart, and the pixels themselves.
  struct Steps {
    int value, pixel;
  };
  bool addRow(FrameStore::Layout&, int left, int right, int y, float const* from, Steps,
              Stack<int> const& targets) const;

 private:
  float* copyPixel(FrameStore::Layout const&, int64_t pixel, int tile, float* to) const;
  bool addPixels(FrameStore::Layout&, int64_t first, int count, float const* from, Steps,
                 Stack<int> const& targets) const;
};

}
