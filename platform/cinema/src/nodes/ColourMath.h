#pragma once

#include "cinema/Vector.h"

// Adjustments that the filter shader and the layer shader share.
Vector RgbToHsl(Vector const&);  // hue, saturation, lightness, all 0..1 for colours inside 0..1
Vector HslToRgb(Vector const&);
Vector ShiftHsl(Vector const& colour, Float hue, Float saturation, Float lightness, Bool greyFirst);  // hue in radians
Float ContrastFactor(Float contrast);
Vector AdjustContrast(Vector const& colour, Float brightness, Float contrast);
Float Lightness(Vector const&);
Vector Clamp01(Vector const&);
