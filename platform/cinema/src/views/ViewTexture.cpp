/*
 * Turns a bitmap into a chain of square pictures, each half as wide as the one before, down to a
 * single texel, and samples it. The constructor fills the table of linear values and the largest
 * size, reduces a picture of one colour to one texel, and lets AddSmaller() build the rest. After
 * that nothing changes, and Look() only reads.
 */
#include "cinema/src/views/ViewTexture.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "cinema/Colour.h"
#include "cinema/src/render/SceneColour.h"

ViewTexture::ViewTexture(BaseBitmap const& bitmap, BaseDocument const* document) {
  for (Int32 i = 0; i < 256; ++i) {
    Vector const color(i / 255.0, 0, 0);
    mLinear[i] = Float32((document ? ToSceneColour(document, color) : TransformColor(color, SrgbToLinear)).x);
  }

  // Every n-th texel is enough of very large pictures.
  constexpr Int32 LargestSide = 2048;
  // The step is rounded up so that no side exceeds 2048: 5000 gives step 3 and side 1666. Of an
  // oblong bitmap only a square from column 0 and row 0 is taken.
  Int32 const full = std::min(bitmap.GetWidth(), bitmap.GetHeight()), step = (full + LargestSide - 1) / LargestSide;
  Level& level = mLevels.emplace_back(Level{full / step, {}});
  level.texels.resize(std::size_t(level.side) * level.side * 4);
  std::vector<Float32> row(std::size_t(full) * 4);
  UChar* texel = level.texels.data();
  for (Int32 y = 0; y < level.side; ++y) {
    bitmap.ReadRow(0, y * step, full, row.data());
    for (Int32 x = 0; x < level.side; ++x)
      for (Int32 k = 0; k < 4; ++k)
        *texel++ = UChar(std::clamp(row[std::size_t(x) * step * 4 + k], 0.f, 1.f) * 255 + 0.5f);
  }

  auto const& all = level.texels;
  for (std::size_t i = 3; mIsClosed && i < all.size(); i += 4) mIsClosed = all[i] == 255;
  // Each byte is compared with the one four places before it, so this holds only if every texel
  // equals the first. A single texel leaves nothing to compare and is plain.
  mIsPlain = std::equal(all.begin() + 4, all.end(), all.begin());
  // The new level is complete before it replaces the one that it copies from. AddSmaller() may
  // move the levels, so `level` and `all` must not be used after it.
  if (mIsPlain) level = {1, {all.begin(), all.begin() + 4}};
  while (mLevels.back().side > 1) AddSmaller();
}

Bool ViewTexture::IsBlack() const {
  auto const& first = mLevels.front().texels;
  return mIsPlain && std::all_of(first.begin(), first.begin() + 3, [](UChar part) { return part == 0; });
}

void ViewTexture::AddSmaller() {
  Level const& large = mLevels.back();
  // Halving rounds down, so an odd side loses its last row and column: 5 gives 2.
  Level small{large.side / 2, {}};
  small.texels.reserve(std::size_t(small.side) * small.side * 4);
  std::size_t const row = std::size_t(large.side) * 4;
  for (Int32 y = 0; y < small.side; ++y)
    for (Int32 x = 0; x < small.side; ++x) {
      UChar const* const from = &large.texels[2 * y * row + std::size_t(x) * 8];
      for (Int32 k = 0; k < 4; ++k)
        small.texels.push_back(UChar((from[k] + from[k + 4] + from[row + k] + from[row + k + 4] + 2) / 4));
    }
  mLevels.push_back(std::move(small));
}

Vector ViewTexture::Look(Float u, Float v, Float reach, Float& alpha) const {
  if (mIsPlain) {
    UChar const* const texel = mLevels.front().texels.data();
    alpha = texel[3] / 255.0;
    return {mLinear[texel[0]], mLinear[texel[1]], mLinear[texel[2]]};
  }
  Float const covered = std::clamp(reach * mLevels.front().side, 1.0, 65535.0);
  // A factor of 0.7 moves the change of size: 1.4 covered texels still use the largest level, 2
  // the next, 3 the one after.
  std::size_t const smaller = std::bit_width(UInt32(covered * 0.7)), last = mLevels.size() - 1;
  Level const& level = mLevels[std::min(smaller, last)];

  // Between the four nearest texels.
  Float const x = (u - std::floor(u)) * level.side - 0.5, y = (v - std::floor(v)) * level.side - 0.5;
  // Texel centres lie at halves, so these run from -1, and one more may reach the side. With side
  // 4, u = 0 gives x = -0.5: texels 3 and 0 count half each.
  Int32 const left = Int32(std::floor(x)), top = Int32(std::floor(y));
  Float32 const right = Float32(x - left), low = Float32(y - top);
  auto const wrap = [&](Int32 at) { return at < 0 ? level.side - 1 : at >= level.side ? 0 : at; };
  Float32 sum[4] = {};
  for (auto const& [column, row, weight] :
       {std::tuple(left, top, (1 - right) * (1 - low)), std::tuple(left + 1, top, right * (1 - low)),
        std::tuple(left, top + 1, (1 - right) * low), std::tuple(left + 1, top + 1, right * low)}) {
    UChar const* const texel = &level.texels[(std::size_t(wrap(row)) * level.side + wrap(column)) * 4];
    for (Int32 k = 0; k < 3; ++k) sum[k] += mLinear[texel[k]] * weight;
    sum[3] += texel[3] * weight;
  }
  alpha = sum[3] / 255;
  return {sum[0], sum[1], sum[2]};
}
