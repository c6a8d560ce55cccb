/*
 * Blends two inputs by gradient noise in the space of a UvMapper. computeNoise maps the point,
 * scales it and sums octaves; getBlend stretches the result between the thresholds, and the
 * colour, number and bump methods use that as their weight. prepareForRendering must come first,
 * because it also prepares the mapper.
 */
#include "tintora/NoiseMap.h"

#include "tintora/MapMath.h"

namespace Kestal {
namespace {

// Gradient noise, about -1 … 1, zero at whole numbers.
float getGradientNoise(Pos const& p) {
  float fx = std::floor(p.x), fy = std::floor(p.y), fz = std::floor(p.z);
  int x = int(fx), y = int(fy), z = int(fz);
  Pos f(p.x - fx, p.y - fy, p.z - fz);
  // A smooth step with zero slope at both ends, so neighbouring cells join without a visible
  // crease.
  auto fade = [](float t) { return t * t * t * (t * (t * 6 - 15) + 10); };
  auto corner = [&](int i, int j, int k) {
    // Four bits of the hash choose a gradient for this lattice corner, so neighbouring cells agree
    // on the corners they share.
    uint32_t h = MapMath::hashCell(x + i, y + j, z + k) & 15;
    float dx = f.x - float(i), dy = f.y - float(j), dz = f.z - float(k);
    float u = h < 8 ? dx : dy, v = h < 4 ? dy : h == 12 || h == 14 ? dx : dz;
    // Bits 0 and 1 set the signs: h = 0 gives dx + dy, and h = 3 gives -dx - dy.
    return (h & 1 ? -u : u) + (h & 2 ? -v : v);
  };
  float u = fade(f.x), v = fade(f.y), w = fade(f.z);
  auto row = [&](int j, int k) { return MapMath::mix(corner(0, j, k), corner(1, j, k), u); };
  auto plane = [&](int k) { return MapMath::mix(row(0, k), row(1, k), v); };
  return MapMath::mix(plane(0), plane(1), w);
}

}

NoiseMap::NoiseMap() {
  auto mapper = makeEntity<UvMapper>();
  // A new map starts in local mode, with a mapper of its own.
  mapper->data.mode = UvMapper::Mode::local;
  data.uvMapper = mapper;
}

void NoiseMap::prepareForRendering() const {
  mPrepared.color1 = ColorOrMap::Evaluator(data.color1.get());
  mPrepared.color2 = ColorOrMap::Evaluator(data.color2.get());
  mPrepared.mapper = data.uvMapper.get();
  // The mapper property can be empty; computeNoise uses the pointer without a check, so a default
  // one steps in.
  if (!mPrepared.mapper) mPrepared.mapper = makeEntity<UvMapper>();
  // One level is plain noise, whatever the levels property says.
  mPrepared.levels = data.type.get() == Type::FRACTAL ? data.levels.get() : 1;
  mPrepared.size = data.size.get();
  mPrepared.low = data.minThreshold.get();
  mPrepared.high = data.maxThreshold.get();
  mPrepared.mapper->prepareForRendering();
}

float NoiseMap::computeNoise(IShadeContext const& context, MapCache*) const {
  UvMapper::Result place = mPrepared.mapper->map(context);
  Pos p = place.uvw * (1 / mPrepared.size);
  // Written as a negated comparison so that NaN is caught as well as huge values: a size of 0
  // makes the scale infinite, and the result is then 0.
  if (!(std::abs(p.x) + std::abs(p.y) + std::abs(p.z) < 1e8f)) return 0;

  // Octaves of half the size and half the strength; the last one counts by its fraction.
  float sum = 0, weight = 1, total = 0;
  // With 2.5 levels the shares are 1, 0.5 and 0.125 (a quarter, halved), so changing levels fades
  // an octave in instead of switching it on.
  for (float left = mPrepared.levels; left > 0; --left) {
    float share = weight * std::min(left, 1.f);
    sum += getGradientNoise(p) * share;
    total += share;
    weight /= 2;
    // The shift keeps the octaves from lining up: doubling alone would leave whole numbers whole,
    // and all octaves would be zero there together.
    p = p * 2 + Pos(0.37f, 0.71f, 0.13f);
  }
  // Dividing by total keeps the strength alike for different levels. An average of 0 gives 0.5 and
  // one of 0.5 gives 0.8; the extremes are cut.
  return MapMath::clamp01(0.5f + 0.6f * sum / total);
}

float NoiseMap::getBlend(IShadeContext const& context, MapCache* cache) const {
  // Equal thresholds give a tiny width instead of a division by zero, and so a hard edge between
  // the two inputs.
  float width = std::max(std::abs(mPrepared.high - mPrepared.low), 1e-6f);
  // With thresholds 0.3 and 0.7, noise of 0.5 gives 0.5, and noise up to 0.3 shows the first input
  // alone.
  return MapMath::clamp01((computeNoise(context, cache) - mPrepared.low) / width);
}
RgbAlpha NoiseMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  float t = getBlend(context, cache);
  return MapMath::mix(mPrepared.color1.evalColor(context, cache), mPrepared.color2.evalColor(context, cache), t);
}
MonoAlpha NoiseMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  float t = getBlend(context, cache);
  return MapMath::mix(mPrepared.color1.evalMono(context, cache), mPrepared.color2.evalMono(context, cache), t);
}
Dir NoiseMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  float t = getBlend(context, cache);
  return MapMath::mix(mPrepared.color1.evalBump(context, cache), mPrepared.color2.evalBump(context, cache), t);
}

}
