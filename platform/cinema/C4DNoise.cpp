/*
 * Computes noise over space and time from a shuffled table of 256 bytes; the same seed gives the
 * same pattern. Noise chooses the way by type: two types measure distances to scattered points in
 * Cells, one adds up octaves in Fractal, and the rest take one value from Smooth. Smooth mixes the
 * Gradient lattices of two time slices, and the lattices rest on Hash. InitFbm writes members that
 * Fractal reads, so call it before threads share the object.
 */
#include "cinema/C4DNoise.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <numeric>
#include <random>

namespace {
enum NoiseType : Int32 { FractalSum = 2021, RoundCells = 2027, Chips = 2029 };

// Slope and curvature are zero at 0 and 1, so neighbouring cells join without a crease; 0.5 stays
// 0.5.
Float Fade(Float t) { return t * t * t * (t * (t * 6 - 15) + 10); }
Float Mix(Float a, Float b, Float t) { return a + (b - a) * t; }

// Points far out keep a lattice cell: a conversion beyond the integers is undefined.
Int32 Cell(Float x) { return Int32(std::clamp(std::floor(x), -1e9, 1e9)); }

// Towards the edges of a cube: twelve, four of them twice.
constexpr Float SLOPES[16][3] = {{1, 1, 0},  {-1, 1, 0},  {1, -1, 0}, {-1, -1, 0}, {1, 0, 1},  {-1, 0, 1},
                                 {1, 0, -1}, {-1, 0, -1}, {0, 1, 1},  {0, -1, 1},  {0, 1, -1}, {0, -1, -1},
                                 {1, 1, 0},  {0, -1, 1},  {-1, 1, 0}, {0, -1, -1}};

Float Slope(UInt32 hash, Float x, Float y, Float z) {
  Float const* const slope = SLOPES[hash & 15];
  return slope[0] * x + slope[1] * y + slope[2] * z;
}
}

C4DNoise::C4DNoise(UInt32 seed) {
  std::iota(mTable.begin(), mTable.end(), UChar(0));
  std::mt19937 random(seed);
  // Swapping keeps the table a permutation, with each byte in it once. The plain remainder gives
  // the same order with every standard library, which a library distribution would not promise.
  for (UInt32 i = 255; i > 0; i--) std::swap(mTable[i], mTable[random() % (i + 1)]);
}

C4DNoise* C4DNoise::Alloc(Int32 seed) { return new (std::nothrow) C4DNoise(UInt32(seed)); }
C4DNoise* C4DNoise::Alloc2(Int32 seed) { return new (std::nothrow) C4DNoise(~UInt32(seed)); }

void C4DNoise::Free(C4DNoise*& noise) {
  delete noise;
  noise = nullptr;
}

Bool C4DNoise::InitFbm(Int32, Float lacunarity, Float gain) {
  // Written as negations so that NaN is refused too; the earlier settings then stay.
  if (!(lacunarity > 0) || !(gain > 0)) return false;
  mLacunarity = lacunarity;
  mGain = gain;
  return true;
}

UInt32 C4DNoise::Hash(UInt32 hash, Int32 cell, Int32 repeat) const {
  // The second remainder brings negative cells into range: with repeat 4, cell -1 becomes 3 and
  // joins cell 0 seamlessly.
  const UInt32 bits = UInt32(repeat > 0 ? (cell % repeat + repeat) % repeat : cell);
  // The upper bytes count too: the pattern does not repeat every 256 cells.
  return mTable[(hash + bits + mTable[(bits >> 8) & 255] * (bits > 255)) & 255];
}

Float C4DNoise::Gradient(Vector const& point, Int32 slice, Int32 repeat) const {
  const Int32 x = Cell(point.x), y = Cell(point.y), z = Cell(point.z);
  const Vector in(point.x - x, point.y - y, point.z - z);
  const Float acrossX = Fade(in.x), acrossY = Fade(in.y);
  Float planes[2];
  // Eight corners are mixed along x, then y, then z. Each slope is measured from its own corner,
  // hence in.y - dy, and the value at a lattice point is 0.
  for (Int32 dz = 0; dz < 2; dz++) {
    const UInt32 plane = Hash(UChar(slice), z + dz, repeat);
    Float rows[2];
    for (Int32 dy = 0; dy < 2; dy++) {
      const UInt32 row = Hash(plane, y + dy, repeat);
      const Float left = Slope(Hash(row, x, repeat), in.x, in.y - dy, in.z - dz);
      const Float right = Slope(Hash(row, x + 1, repeat), in.x - 1, in.y - dy, in.z - dz);
      rows[dy] = Mix(left, right, acrossX);
    }
    planes[dz] = Mix(rows[0], rows[1], acrossY);
  }
  return Mix(planes[0], planes[1], Fade(in.z));
}

// Between whole times two patterns are mixed.
Float C4DNoise::Smooth(Vector const& point, Float time, Int32 repeat) const {
  const Int32 slice = Cell(time);
  const Float now = Gradient(point, slice, repeat);
  // At whole times the second lattice would have no share and is not computed. At time 2.25, slice
  // 3 has a share of about 0.10.
  return time == slice ? now : Mix(now, Gradient(point, slice + 1, repeat), Fade(time - slice));
}

Float C4DNoise::Fractal(Vector const& point, Float time, Float octaves, Int32 repeat) const {
  Float sum = 0, weight = 1, total = 0, scale = 1;
  // The last octave fades in by its fraction, so the picture does not jump as the count grows.
  // With 2.5 octaves and gain 0.5 the shares are 1, 0.5 and 0.125, and the sum is divided by
  // 1.125.
  for (Float left = std::clamp(octaves, 1.0, 20.0); left > 0; left -= 1) {
    const Float share = weight * std::min(1.0, left);
    // The period grows with the scale so that all octaves repeat over the same distance: 4 cells
    // become 8 at scale 2. Zero stays zero, which means endless.
    sum += share * Smooth(point * scale, time, Int32(std::lround(repeat * scale)));
    total += share * share;
    weight *= mGain;
    scale *= mLacunarity;
  }
  return sum / std::sqrt(total);  // as much contrast as a single octave has
}

void C4DNoise::Cells(Vector const& point, Float time, Int32 repeat, Float& first, Float& second) const {
  first = second = 8;
  const Int32 x = Cell(point.x), y = Cell(point.y), z = Cell(point.z), slice = Cell(time);
  for (Int32 i = 0; i < 27; i++) {
    // Counts through the cell and its 26 neighbours: i = 13 is the cell itself, i = 14 the next
    // one in x.
    const Int32 cx = x + i % 3 - 1, cy = y + i / 3 % 3 - 1, cz = z + i / 9 - 1;
    // b and c follow from a, so there are 256 different positions of a point within its cell.
    const UInt32 a = Hash(Hash(Hash(UChar(slice), cz, repeat), cy, repeat), cx, repeat), b = mTable[a ^ 85],
                 c = mTable[b ^ 170];
    const Vector feature(cx + a / 255.0, cy + b / 255.0, cz + c / 255.0);
    const Float distance = (feature - point).GetSquaredLength();
    if (distance < first) {
      // The former nearest distance becomes the second one.
      second = std::exchange(first, distance);
    } else {
      second = std::min(second, distance);
    }
  }
  first = std::sqrt(first);
  second = std::sqrt(second);
}

Float C4DNoise::Noise(Int32 type, Bool twoDimensional, Vector const& point, Float time, Float octaves, Bool absolute,
                      Float, Float, Int32 repeat) const {
  const Vector p(point.x, point.y, twoDimensional ? 0 : point.z);
  // One NaN or infinite coordinate spoils the sum, so a single test covers all four.
  if (!std::isfinite(p.x + p.y + p.z + time)) return 0;
  if (type == RoundCells || type == Chips) {
    Float first, second;
    Cells(p, time, repeat, first, second);
    // Chips falls to 0 where two points are equally near; the other type is 1 at a point and 0
    // from distance 1 on.
    return std::clamp(type == Chips ? second - first : 1 - first, 0.0, 1.0);
  }
  const Float value = type == FractalSum ? Fractal(p, time, octaves, repeat) : Smooth(p, time, repeat);
  // A value of -0.5 gives 0.5 when absolute, else 0.25.
  return std::clamp(absolute ? std::abs(value) : (value + 1) / 2, 0.0, 1.0);
}
