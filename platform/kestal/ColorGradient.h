#pragma once

#include "foundation/Stack.h"
#include "kestal/Color.h"

namespace Kestal {
// linear in h, s, v; ends held; no points: black
struct ColorGradient {
  struct alignas(16) ControlPoint {
    Hsv color;
    float position = 0;
    bool operator==(ControlPoint const&) const = default;
  };
  Stack<ControlPoint> points;
  void sort();
  Hsv getColorAt(float position) const;
};
}
