#pragma once

#include "cinema/Vector.h"

class C4DNoise {
 public:
  static C4DNoise* Alloc(Int32 seed);
  static C4DNoise* Alloc2(Int32 seed);  // other lattice
  static void Free(C4DNoise*& noise);
  Bool InitFbm(Int32 octaves, Float lacunarity, Float gain);  // 1.92, 0.5
  Float Noise(Int32 type, Bool twoDimensional, const Vector& point, Float time, Float octaves, Bool absolute,
              Float sampleRadius, Float detail, Int32 repeat) const;  // 0.25, noise shader parameter 1006, 0 = endless
};
