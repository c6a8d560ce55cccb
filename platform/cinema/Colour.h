#pragma once

#include "cinema/Vector.h"

enum COLORSPACETRANSFORMATION : Int32 { LinearToSrgb = 1, SrgbToLinear = 2, LinearToView = 10, SrgbToView = 11 };
Vector TransformColor(Vector const& c, Int32 kind);  // a COLORSPACETRANSFORMATION; other kinds: unchanged
Vector RgbToHsv(Vector const&);
Vector HsvToRgb(Vector const&);  // hue, saturation, value, all 0..1
