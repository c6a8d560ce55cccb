/*
 * Makes a cell pattern from one random point per grid cell and colours it with three inputs. The
 * uv mapper gives the position, computeNoise() turns the distances to the nearest points into a
 * value from 0 to 1, and blendCells() mixes the inputs by it. Colour, mono and bump differ only in
 * how they evaluate an input; all three need prepareForRendering() first.
 */
#include "tintora/CellularMap.h"

#include "tintora/MapMath.h"

namespace Kestal {

CellularMap::CellularMap() {
  auto mapper = makeEntity<UvMapper>();
  mapper->data.mode = UvMapper::Mode::local;
  data.uvMapper = mapper;
}

void CellularMap::prepareForRendering() const {
  mPrepared.mapper = data.uvMapper.get();
  // computeNoise() uses the mapper without a null check, so an empty property gets a default one.
  if (!mPrepared.mapper) mPrepared.mapper = makeEntity<UvMapper>();
  mPrepared.high = ColorOrMap::Evaluator(data.highColor.get());
  mPrepared.mid = ColorOrMap::Evaluator(data.midColor.get());
  mPrepared.low = ColorOrMap::Evaluator(data.lowColor.get());
  mPrepared.scale = 1 / data.size.get();
  bool isChips = data.shape.get() == CellShape::CHIPS;
  // CIRCULAR gives the distance to the nearest point; CHIPS gives the second distance minus the
  // first, which is 0 on the border between two cells.
  mPrepared.first = isChips ? -1 : 1;
  mPrepared.second = isChips ? 1 : 0;
  mPrepared.mapper->prepareForRendering();
}

float CellularMap::computeNoise(IShadeContext const& context, MapCache*) const {
  Pos p = mPrepared.mapper->map(context).uvw * mPrepared.scale;
  // Written as a negation so that NaN is caught too; the limit also keeps the conversion to int in
  // range.
  if (!(std::abs(p.x) + std::abs(p.y) + std::abs(p.z) < 1e8f)) return 0;

  // Distances to the two nearest points, one point in every cell of the grid.
  int x = int(std::floor(p.x)), y = int(std::floor(p.y)), z = int(std::floor(p.z));
  float nearest = 1e10f, next = 1e10f;
  for (int i = x - 1; i <= x + 1; ++i)
    for (int j = y - 1; j <= y + 1; ++j)
      for (int k = z - 1; k <= z + 1; ++k) {
        Pos point(float(i) + MapMath::toUnit(MapMath::hashCell(i, j, k, 1)),
                  float(j) + MapMath::toUnit(MapMath::hashCell(i, j, k, 2)),
                  float(k) + MapMath::toUnit(MapMath::hashCell(i, j, k, 3)));
        float distance = getLength(point - p);
        // next goes first because it needs the old nearest: with 0.3 and 0.5 known, a distance of
        // 0.2 makes next 0.3, then nearest 0.2.
        next = std::min(next, std::max(nearest, distance));
        nearest = std::min(nearest, distance);
      }
  return MapMath::clamp01(mPrepared.first * nearest + mPrepared.second * next);
}

namespace {
// Low to middle below half, middle to high above.
template<class T, class Eval>
T blendCells(float n, Eval const& eval, ColorOrMap::Evaluator const& low, ColorOrMap::Evaluator const& mid,
             ColorOrMap::Evaluator const& high) {
  T middle = eval(mid);
  // 0.25 lies halfway between low and mid, 0.75 halfway between mid and high.
  if (n >= 0 && n < 0.5f) return MapMath::mix(eval(low), middle, 2 * n);
  return MapMath::mix(middle, eval(high), 2 * (n - 0.5f));
}
}

RgbAlpha CellularMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  auto eval = [&](ColorOrMap::Evaluator const& input) { return input.evalColor(context, cache); };
  return blendCells<RgbAlpha>(computeNoise(context, cache), eval, mPrepared.low, mPrepared.mid, mPrepared.high);
}
MonoAlpha CellularMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  auto eval = [&](ColorOrMap::Evaluator const& input) { return input.evalMono(context, cache); };
  return blendCells<MonoAlpha>(computeNoise(context, cache), eval, mPrepared.low, mPrepared.mid, mPrepared.high);
}
Dir CellularMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  auto eval = [&](ColorOrMap::Evaluator const& input) { return input.evalBump(context, cache); };
  return blendCells<Dir>(computeNoise(context, cache), eval, mPrepared.low, mPrepared.mid, mPrepared.high);
}

}
