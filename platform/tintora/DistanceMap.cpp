/*
 * Blends a near and a far colour by the distance from the shaded point to a geometry held in a
 * tree, with a third colour for points inside. Preparation builds the tree and copies the
 * settings. Evaluation first reduces the point to one number, the farness, and shares it through
 * the cache; colour, mono and bump all start from that number.
 */
#include "tintora/DistanceMap.h"

#include <limits>

#include "tintora/MapMath.h"
#include "tintora/SurfaceTree.h"

namespace Kestal {

void DistanceMap::prepareForRendering() const {
  auto const& geometry = data.geometry.get();
  // The values follow the order of the fields in Prepared, so both lists must change together. The
  // tree is built here once and then only read.
  mPrepared = {geometry.empty() ? nullptr
                                : SharedPtr<SurfaceTree const>(makeSharedPtr<SurfaceTree>(
                                      ArrayView<TriangleGeometry const>(geometry.begin(), int(geometry.size())))),
               ColorOrMap::Evaluator(data.modulation.get()),
               ColorOrMap::Evaluator(data.nearColor.get()),
               ColorOrMap::Evaluator(data.farColor.get()),
               ColorOrMap::Evaluator(data.insideColor.get()),
               data.nearDistance.get(),
               data.farDistance.get(),
               data.useInside.get(),
               data.insideMode.get()};
}

float DistanceMap::getFarness(IShadeContext const& context, MapCache* cache) const {
  bool const isInWorld = context.getHitType() != HitType::Environment && !context.isIsolatedMapRenderStrict();
  // Farness 1 selects the far colour without touching the modulation or the cache.
  if (!mPrepared.surfaces || !isInWorld) return 1;
  // Several slots of a material may ask for the same point.
  uint64_t const key = reinterpret_cast<uintptr_t>(this);
  // The address in the key keeps several distance maps at one point apart. A full cache drops the
  // entry, and the next call just computes it again.
  if (Float4 const* const known = cache ? cache->find(key) : nullptr) return (*known)[0];
  // A modulation that is not finite becomes 0. Both distances are then 0, and a point that is not
  // inside gets the far colour.
  float const scale = MapMath::finite(mPrepared.modulation.evalMono(context, cache).value);
  float const farness = findFarness(vectorCast<Pos>(context.getWorldPosition()), scale);
  if (cache) cache->add(key, {{farness}});
  return farness;
}

float DistanceMap::findFarness(Pos const& point, float scale) const {
  Prepared const& p = mPrepared;
  // Parity is settled before the search for the nearest surface, so an inside point needs no
  // distance.
  if (p.useInside && p.insideMode == InsideDetectionMode::RayParity && p.surfaces->isAround(point)) return INSIDE;

  // What is farther away than both distances need not be found, unless its side is asked for.
  bool const needsSide = p.useInside && p.insideMode == InsideDetectionMode::NearestFacing;
  float const nearDistance = p.nearDistance * scale, farDistance = p.farDistance * scale;
  float const reach = std::max({nearDistance, farDistance, 0.f});
  auto const [distance, height] = p.surfaces->find(point, needsSide ? std::numeric_limits<float>::infinity() : reach);
  if (needsSide && height < 0) return INSIDE;
  // Equal distances would divide by zero below; this makes them a hard step, with the border
  // itself on the far side.
  if (nearDistance == farDistance) return distance < nearDistance ? 0 : 1;
  // With distances 0 and 100 and scale 0.5, a point 25 away gives 25 / 50 = 0.5. A near distance
  // above the far one also works: 100 and 0 at scale 1 give -75 / -100 = 0.75.
  return MapMath::clamp01((distance - nearDistance) / (farDistance - nearDistance));
}

RgbAlpha DistanceMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  float const farness = getFarness(context, cache);
  auto const eval = [&](ColorOrMap::Evaluator const& color) { return color.evalColor(context, cache); };
  // Exact comparison is sound here: INSIDE is -1, while other results lie in 0 to 1. At both ends
  // only one colour is evaluated, which spares the other map.
  if (farness == INSIDE) return MapMath::finite(eval(mPrepared.insideColor));
  if (farness == 0) return MapMath::finite(eval(mPrepared.nearColor));
  if (farness == 1) return MapMath::finite(eval(mPrepared.farColor));
  return MapMath::finite(MapMath::mix(eval(mPrepared.nearColor), eval(mPrepared.farColor), farness));
}
MonoAlpha DistanceMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return MapMath::meanOf(evalColorImpl(context, cache));
}
Dir DistanceMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  // Plain colours have no bump, so the distance search is skipped.
  if (!mPrepared.nearColor.map && !mPrepared.farColor.map && !mPrepared.insideColor.map) return {};
  float const farness = getFarness(context, cache);
  auto const eval = [&](ColorOrMap::Evaluator const& color) { return color.evalBump(context, cache); };
  if (farness == INSIDE) return MapMath::finite(eval(mPrepared.insideColor));
  return MapMath::finite(MapMath::mix(eval(mPrepared.nearColor), eval(mPrepared.farColor), farness));
}

}
