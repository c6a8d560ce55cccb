#pragma once

#include <array>

#include "cinema/Vector.h"

// Noise functions over space and time; types are those of the noise shader. Reading serves any number of threads.
class C4DNoise {
 public:
  static C4DNoise* Alloc(Int32 seed);
  static C4DNoise* Alloc2(Int32 seed);  // other lattice
  static void Free(C4DNoise*& noise);
  Bool InitFbm(Int32 octaves, Float lacunarity, Float gain);  // 1.92, 0.5
  Float Noise(Int32 type, Bool twoDimensional, Vector const& point, Float time, Float octaves, Bool absolute,
              Float sampleRadius, Float detail, Int32 repeat) const;  // 0.25, noise shader parameter 1006, 0 = endless

 private:
  C4DNoise(UInt32 seed);
  // Carries the number of a cell's corner on by one axis, slice first, then z, y and x; cells repeat after `repeat`.
  UInt32 Hash(UInt32 hash, Int32 cell, Int32 repeat) const;
  Float Gradient(Vector const& point, Int32 slice, Int32 repeat) const;                          // -1..1
  Float Smooth(Vector const& point, Float time, Int32 repeat) const;                             // -1..1
  Float Fractal(Vector const& point, Float time, Float octaves, Int32 repeat) const;             // -1..1
  void Cells(Vector const& point, Float time, Int32 repeat, Float& first, Float& second) const;  // nearest distances

  std::array<UChar, 256> mTable;
  Float mLacunarity = 2, mGain = 0.5;
};
