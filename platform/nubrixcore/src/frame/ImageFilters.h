#pragma once

#include <functional>

#include "nubrixcore/src/frame/ImageBuffer.h"

namespace Kestal::Nubrix {

// Calls body(first, end) for parts of 0 … count - 1, beside each other on all processors.
void forParts(int count, int smallestPart, std::function<void(int first, int end)> const& body);

// A bell curve of that standard deviation; the borders are held.
void blur(ImageBuffer&, float radius);
int getBlurReach(float radius);  // pixels further away have no influence

// Halos and streaks around what is brighter than the threshold.
struct Glow {
  float threshold = 1, size = 8.5f;  // percent of the width
  float bloom = 1, glare = 1;        // intensities
  int streaks = 3;
  float rotation = 15, streakBlur = 0.2f;          // degrees; share of the size
  float colorIntensity = 0.3f, colorShift = 0.5f;  // of the spectrum along the streaks

  // What is brighter than the threshold is gathered part by part, for a quarter of the resolution. `image` holds at
  // least the rows `first` to `end` of the whole image, whose number is a multiple of 4 unless they are the last ones.
  static ImageBuffer makeBright(Pixel fullSize);
  void gather(ImageBuffer const& image, int first, int end, ImageBuffer& bright) const;

  ImageBuffer make(ImageBuffer const& bright) const;
  static void add(ImageBuffer& part, ImageBuffer const& glow);  // to a part of the image, or all of it
};

}
