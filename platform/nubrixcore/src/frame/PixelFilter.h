#pragma once

#include <array>
#include <numbers>

#include "kestal/Geometry.h"

namespace Kestal::Nubrix {

// How camera samples count for pixels. Under a wide filter they lie evenly in their pixels, and each counts for all
// pixels that the filter reaches, with its height there. Narrow filters would waste such samples: they draw places
// around a pixel's centre, more often where the filter is high, so that every sample belongs to one pixel and all count
// alike; where the filter is negative they count negatively.
class PixelFilter {
 public:
  // Kinds of setting 139: 0 none, 1 box, 2 tent, 3 gaussian, 4 cubic, 5 windowed sinc, 6 wide gaussian, 7 high quality.
  PixelFilter(int kind, float width) : mKind(kind), mRadius(kind == 0 ? 0.5f : kind == 7 ? 0.75f : width / 2) {
    // Running sum of the filter's size, then the places where it passes equal shares.
    constexpr int STEPS = 4096;
    double sums[STEPS + 1] = {}, total = 0;
    for (int i = 0; i < STEPS; ++i) {
      float value = evaluate((float(i) + 0.5f) / STEPS * 2 - 1);
      sums[i + 1] = sums[i] + std::abs(value);
      total += value;
    }
    for (int place = 0, i = 0; place <= SHARES; ++place) {
      double wanted = sums[STEPS] * place / SHARES;
      while (i < STEPS - 1 && sums[i + 1] < wanted) ++i;
      double inside = sums[i + 1] > sums[i] ? (wanted - sums[i]) / (sums[i + 1] - sums[i]) : 0;
      mPlaces[place] = float((i + inside) / STEPS * 2 - 1);
    }
    mMeanSign = float(total / sums[STEPS] * total / sums[STEPS]);

    // The noise of a pixel that weighs all samples in its reach, against that of one that draws its own.
    double squares = 0;
    for (int i = 0; i < STEPS; ++i) squares += std::pow(evaluate((float(i) + 0.5f) / STEPS * 2 - 1), 2);
    double const weighed = squares * STEPS / (total * total) / (2 * mRadius), drawn = 1 / mMeanSign;
    if (weighed * weighed < 0.9 * drawn) mReach = int(std::ceil(mRadius - 0.5f));
  }

  // Pixels on each side of its own that a sample may count for.
  int getReach() const { return mReach; }

  struct Offset {
    float x, y;  // pixels from the centre
    float sign;
  };
  Offset draw(Vector2 const& random) const {
    if (mReach) return {random.x - 0.5f, random.y - 0.5f, 1};
    float x = getPlace(random.x), y = getPlace(random.y);
    bool isNegative = mMeanSign < 1 && (evaluate(x) < 0) != (evaluate(y) < 0);
    return {x * mRadius, y * mRadius, isNegative ? -1.f : 1.f};
  }
  // What a sample counts for a pixel: its light, and its part of the whole weight.
  struct Share {
    float light, weight;
  };
  // By the factors for its column and for its row.
  Share getShare(Offset const& offset, float column, float row) const {
    if (!mReach) return {offset.sign, mMeanSign};  // what it counts on average: less than 1 with negative parts
    return {column * row, column * row};
  }
  // Of the column or row so many pixels away.
  float getFactor(float offset, int away) const { return mReach ? getHeight(offset - float(away)) : 1; }

 private:
  static constexpr int SHARES = 256;

  float getPlace(float random) const {
    float place = random * SHARES;
    int i = std::min(int(place), SHARES - 1);
    return mPlaces[i] + (mPlaces[i + 1] - mPlaces[i]) * (place - float(i));
  }
  float getHeight(float away) const {  // in pixels, one axis
    float const x = away / mRadius;
    return std::abs(x) < 1 ? evaluate(x) : 0;
  }
  // The filter over -1 … 1, one axis.
  float evaluate(float x) const {
    constexpr float PI = std::numbers::pi_v<float>;
    float away = std::abs(x);
    switch (mKind) {
      case 2:
        return 1 - away;
      case 3:
        return std::exp(-4.5f * x * x) - std::exp(-4.5f);
      case 4: {  // cubic with a small negative rim
        float t = away * 2;
        return t < 1 ? (1.5f * t - 2.5f) * t * t + 1 : ((-0.5f * t + 2.5f) * t - 4) * t + 2;
      }
      case 5: {
        float t = PI * away;
        return t < 1e-4f ? 1 : std::sin(2 * t) / (2 * t) * std::sin(t) / t;
      }
      case 6:
        return std::exp(-2 * x * x) - std::exp(-2.f);
      case 7:
        return 0.35875f + 0.48829f * std::cos(PI * x) + 0.14128f * std::cos(2 * PI * x) +
               0.01168f * std::cos(3 * PI * x);
      default:
        return 1;
    }
  }

  int mKind;
  float mRadius, mMeanSign = 1;
  int mReach = 0;
  std::array<float, SHARES + 1> mPlaces;
};

}
