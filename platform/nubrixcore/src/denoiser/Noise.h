#pragma once

#include "nubrixcore/src/frame/FrameStore.h"

namespace Kestal::Nubrix {

// Half of the samples against all of them: the sums of a tile or of several.
struct Noise {
  double error = 0, brightness = 0;
  static Noise measure(FrameStore::Layout const&, int tile, RegionMask const* = nullptr);  // null: everywhere
  static Noise measure(FrameStore::Layout const&);                                         // of the whole image
  Noise& operator+=(Noise const& other) {
    error += other.error;
    brightness += other.brightness;
    return *this;
  }
  bool isKnown() const { return brightness > 0; }
  double getFraction() const { return isKnown() ? error / brightness : 0; }
};

}
