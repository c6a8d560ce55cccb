#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "kestal/Geometry.h"

// How samples are divided between lights, and where they fall on one.
namespace Kestal::Nubrix {

// The left one's share when a sample chooses between two sides by how much light they promise. Of an even sequence the
// samples below one, two or three quarters are even themselves, those below any other number are not. Where few lights
// share the samples that brings more than exact shares.
inline float getEvenShare(float left, float right, bool areFew) {
  if (!(left > 0)) return right > 0 ? 0.f : 0.5f;
  float const exact = left / (left + right);
  return !areFew || !(right > 0) ? exact : std::clamp(std::round(exact * 4), 1.f, 3.f) / 4;
}

// A sun's share beside a sky. Where the sky is hardly `uneven`, the rays that go on from surfaces find it better than
// samples do: all of those are for the sun. A single one that misses it would be most of the noise.
inline float getSunShare(float sun, float sky, float uneven) {
  constexpr float LITTLE = 0.3f;
  return uneven < sun * LITTLE ? 1 : getEvenShare(sun, sky, true);
}

// A square whose light changes evenly between its corners (0, 0), (1, 0), (0, 1) and (1, 1). Moves two even numbers to
// where they fall as often as it is bright there, and answers how bright.
inline float drawBetween(std::array<float, 4> const& corners, Vector2& random) {
  auto const draw = [](float& number, float from, float to) {
    number *= (from + to) / (from + std::sqrt(from * from + number * (to * to - from * from)));
    number = std::min(number, 0.999999f);
    return from + (to - from) * number;
  };
  draw(random.y, corners[0] + corners[1], corners[2] + corners[3]);
  return draw(random.x, corners[0] + (corners[2] - corners[0]) * random.y,
              corners[1] + (corners[3] - corners[1]) * random.y);
}

}
