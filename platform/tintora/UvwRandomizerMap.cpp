/*
 * Evaluates an input map at texture coordinates that are shifted, turned and scaled by repeatable
 * random values. The color, mono and bump queries share blendTiles, which differs for them only in
 * the evaluator method it calls. It reads its settings from mPrepared, so prepareForRendering has
 * to run before any query and again after a change of data. One random number per object, part or
 * material, or one per tile, becomes five values through choose; arrange applies them to the
 * coordinates, and the input sees the result through a UvwShadeContext. With stochastic tiling,
 * tiles are mixed near their borders by the shares from findSides.
 */
#include "tintora/UvwRandomizerMap.h"

#include "tintora/MapMath.h"
#include "tintora/UvwShadeContext.h"

namespace Kestal {

namespace {

// Indexes both the ranges filled in prepareForRendering and the values drawn in blendTiles, so all
// of them must keep this order. The index also goes into the hash: reordering changes the look of
// existing scenes.
enum Part { OffsetU, OffsetV, Rotation, ScaleU, ScaleV };

// With a step, each stop from one end to the other is equally likely: from 0 to 1 by 0.25 gives 4
// steps and 5 stops, and a place of 0.5 picks floor(0.5 * 5) = 2, which is 0.5.
float choose(UvwRandomizerMap::RandomizedParam const& range, uint32_t random) {
  float const place = MapMath::toUnit(random), length = range.to - range.from;
  // The factor saves the last stop when rounding leaves the quotient just short: 2.9999 still
  // counts as 3 steps.
  float const steps = range.step != 0 ? std::floor(std::abs(length / range.step) * 1.0001f) : 0;
  if (range.step == 0) return range.from + length * place;
  // The direction comes from the range and not from the sign of the step, so 1 to 0 counts down. A
  // range that is no multiple of the step ends early: 0 to 1 by 0.4 stops at 0.8.
  return range.from + std::copysign(range.step, length) * std::floor(place * (steps + 1));
}

// Zero stays zero instead of becoming infinite. A scale of 0 thus shows a single point of the
// texture along that axis, and a tile count of 0 gives a tile size of 0, which blendTiles takes as
// no tiling.
float invert(float size) { return size != 0 ? 1 / size : 0; }

// The texture as it lies in one tile around the middle given.
TexturePlace arrange(TexturePlace const& all, Vector2 middle, StaticArray<float, 5> const& values) {
  float const angle = values[Rotation] * MapMath::PI / 180, c = std::cos(angle), s = std::sin(angle);
  float const scaleU = values[ScaleU], scaleV = values[ScaleV], u = all.uvw.x - middle.x, v = all.uvw.y - middle.y;
  // Pixel width along a turned axis. The widths along u and v combine as lengths, so the result is
  // never negative whatever the angle.
  auto const getWidth = [&](float alongU, float alongV) {
    return std::hypot(alongU * all.width.x, alongV * all.width.y);
  };
  // Coordinates are divided by the scale to make the texture larger: at scale 2, with the middle
  // at 0.5, u = 1 becomes 0.5 / 2 + 0.5 = 0.75. Widths shrink likewise, without the sign of a
  // mirroring scale, while the tangents grow, as one unit of u now covers more of the world.
  return {{(c * u + s * v) * invert(scaleU) + middle.x - values[OffsetU],
           (c * v - s * u) * invert(scaleV) + middle.y - values[OffsetV], all.uvw.z},
          {getWidth(c, s) * std::abs(invert(scaleU)), getWidth(s, c) * std::abs(invert(scaleV)), 0},
          (all.tangentU * c + all.tangentV * s) * scaleU,
          (all.tangentV * c - all.tangentU * s) * scaleV};
}

// The tile that a place lies in, and the neighbour over whose border it blends.
struct Side {
  int tile;
  float share;
};
// The two shares add up to 1. With blend 0.25 and a place 0.9 into the tile, depth is 0.5 + 0.1 /
// 0.25 = 0.9 and the own share 0.972. On the border both tiles get 0.5, so the picture doesn't
// jump when the tile changes.
StaticArray<Side, 2> findSides(float place, float blend) {
  // Converting a float beyond the range of int is undefined; this limit leaves room for the
  // neighbour's index too.
  constexpr float FARTHEST = 1e9f;
  place = std::clamp(MapMath::finite(place), -FARTHEST, FARTHEST);
  float const tile = std::floor(place), inside = place - tile, toBorder = std::min(inside, 1 - inside);
  float const depth = blend > 0 ? std::min(0.5f + toBorder / blend, 1.f) : 1, own = depth * depth * (3 - 2 * depth);
  return {{{int(tile), own}, {int(tile) + (inside < 0.5f ? -1 : 1), 1 - own}}};
}

// How much a detail asserts itself where tiles blend.
float getStrength(RgbAlpha const& color) { return 0.4f + 0.6f * MapMath::clamp01(MapMath::luminance(color.getRgb())); }
float getStrength(MonoAlpha const& mono) { return 0.4f + 0.6f * MapMath::clamp01(mono.value); }
// Bumps have no brightness to compare, so keepContrast only sharpens their shares.
float getStrength(Dir const&) { return 1; }

}

void UvwRandomizerMap::prepareForRendering() const {
  mPrepared.input = ColorOrMap::Evaluator(data.input.get());
  mPrepared.mode = data.mode.get();
  mPrepared.seed = data.seed.get();
  mPrepared.channel = data.channel.get();
  mPrepared.ranges = {
      {data.offsetU.get(), data.offsetV.get(), data.rotation.get(), data.scaleU.get(), data.scaleV.get()}};
  mPrepared.uniformScale = data.uniformScale.get();
  mPrepared.stochasticTiling = data.stochasticTiling.get();
  mPrepared.keepContrast = data.keepContrast.get();
  // With a blend of at most 1 the neighbour's share is zero in the middle of a tile, just where
  // findSides switches from one neighbour to the other.
  mPrepared.blend = MapMath::clamp01(data.blend.get());
  float const size = data.tileSize.get();
  Vector2 const tiles = data.tiles.get();
  // For size 1, tiles of (4, 2) give cells of 0.25 by 0.5.
  mPrepared.tileSize = {size * invert(tiles.x), size * invert(tiles.y)};
}

template<class Value>
Value UvwRandomizerMap::blendTiles(IShadeContext const& context, MapCache* cache, Query<Value> query) const {
  Prepared const& p = mPrepared;
  if (context.getHitType() != HitType::Surface) return (p.input.*query)(context, cache);
  Matrix33 const base = context.getBumpBase(p.channel);
  TexturePlace const all{context.getUvw(p.channel), context.getDUvw(p.channel), base.getColumn(0), base.getColumn(1)};
  auto const evaluateTile = [&](Vector2 middle, uint32_t random) {
    StaticArray<float, 5> values;
    // Hashing with the index gives each parameter its own number from the same random value, and
    // the same number again for the next query.
    for (int i = 0; i < 5; ++i) values[i] = choose(p.ranges[i], MapMath::hashCell(int(random), i, 0));
    if (p.uniformScale) values[ScaleV] = values[ScaleU];
    return (p.input.*query)(UvwShadeContext(context, arrange(all, middle, values)), nullptr);
  };
  bool const hasTiles = p.stochasticTiling && p.tileSize.x != 0 && p.tileSize.y != 0;
  uint32_t const random = Randomizer::pick(p.mode, hasTiles ? 0 : p.seed, context);
  if (!hasTiles) return evaluateTile({0.5f, 0.5f}, random);

  // Borders that blend wander a little: straight ones would show.
  float const x = all.uvw.x / p.tileSize.x, y = all.uvw.y / p.tileSize.y, wander = 0.25f * p.blend;
  StaticArray<Side, 2> const columns = findSides(x + wander * std::sin(8.1f * y), p.blend),
                             rows = findSides(y + wander * std::sin(7.3f * x), p.blend);
  Value result{};
  float sum = 0;
  for (Side const& row : rows)
    for (Side const& column : columns) {
      float share = column.share * row.share;
      // Inside a tile this leaves a single evaluation of the input, near a corner up to four. It
      // also keeps a zero share out of the division below.
      if (share <= 0) continue;
      // The values depend on the tile's indices and not on the shade point, so a tile looks the
      // same from its own side of a border and from its neighbour's.
      Value const tile =
          evaluateTile({(float(column.tile) + 0.5f) * p.tileSize.x, (float(row.tile) + 0.5f) * p.tileSize.y},
                       MapMath::hashCell(column.tile, row.tile, int(random)));
      constexpr float SHARPNESS = 4;
      // Shares of 0.7 and 0.3 become 0.2401 and 0.0081, about 97 to 3 for equal strengths, which
      // narrows the zone where details mix.
      if (p.keepContrast) share = std::pow(share, SHARPNESS) * getStrength(tile);
      sum += share;
      // A running weighted mean: the first tile replaces the empty result, as its share is the
      // whole sum. The shares therefore needn't add up to 1, which they no longer do with
      // keepContrast.
      result = MapMath::mix(result, tile, share / sum);
    }
  return MapMath::finite(result);
}

RgbAlpha UvwRandomizerMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  return blendTiles(context, cache, &ColorOrMap::Evaluator::evalColor);
}
MonoAlpha UvwRandomizerMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return blendTiles(context, cache, &ColorOrMap::Evaluator::evalMono);
}
Dir UvwRandomizerMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  return blendTiles(context, cache, &ColorOrMap::Evaluator::evalBump);
}

void serializeValue(SerializationVisitor& visitor, UvwRandomizerMap::RandomizedParam& range) {
  visitor.value(L"from", range.from);
  visitor.value(L"to", range.to);
  visitor.value(L"step", range.step);
}

}
