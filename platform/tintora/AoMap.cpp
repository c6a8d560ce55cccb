/*
 * Computes how much nearby geometry covers a shaded point and blends two colour inputs by it.
 * prepareForRendering() copies the properties into mPrepared, which the evaluation reads.
 * getOcclusion() answers from the cache where it can and otherwise lets castRays() average the
 * hits of random rays; colour and bump then mix their inputs with that value.
 */
#include "tintora/AoMap.h"

#include "tintora/MapMath.h"

namespace Kestal {

using MapMath::Frame;

void AoMap::prepareForRendering() const {
  mPrepared = {ColorOrMap::Evaluator(data.occludedColor.get()),
               ColorOrMap::Evaluator(data.unoccludedColor.get()),
               ColorOrMap::Evaluator(data.distanceMap.get()),
               std::max(data.samples.get(), 1),
               std::max(data.falloff.get(), 0.f),
               MapMath::clamp01(data.spread.get()),
               data.maxDistance.get(),
               data.normalMode.get(),
               data.direction.get(),
               data.excludeMode.get(),
               data.excluded.get()};
}

float AoMap::getOcclusion(IShadeContext const& context, MapCache* cache) const {
  if (context.getHitType() != HitType::Surface || context.isIsolatedMapRenderStrict()) return 0;
  // Several slots of a material may ask for the same point.
  uint64_t const key = reinterpret_cast<uintptr_t>(this);
  // The address of this map is the key, so two AoMaps in one material keep separate entries.
  if (Float4 const* const known = cache ? cache->find(key) : nullptr) return (*known)[0];
  // The map scales the reach, so a black spot in it gives 0 and no rays are cast there.
  float const reach = mPrepared.maxDistance * mPrepared.distance.evalMono(context, cache).value;
  float const occlusion = reach > 0 ? castRays(context, reach) : 0;
  if (cache) cache->add(key, {{occlusion}});
  return occlusion;
}

float AoMap::castRays(IShadeContext const& context, float reach) const {
  Prepared const& p = mPrepared;
  // The passes of a render average what single rays find. Chance decides about the part of a ray that is left.
  constexpr int PASSES = 50;
  int count = p.samples;
  if (!context.isIsolatedMapRender()) {
    // With 70 samples a pass casts 1 ray and has 20 left, so a second one comes with a chance of
    // 20 / 50: 1.4 rays on average, 70 in 50 passes. Below 50 samples a pass still casts one.
    count = std::max(p.samples / PASSES, 1);
    int const rest = p.samples - count * PASSES;
    if (rest > 0 && context.generateRandom() * PASSES < float(rest)) ++count;
  }

  // Whom the rays meet.
  ExcludedNodes ownObject;
  bool const isList = p.excludeMode == ExcludeMode::List;
  if (!isList) ownObject.insert(context.getSourceNode());
  ownObject.inclusive = p.excludeMode == ExcludeMode::SameObject;
  ExcludedNodes const& accepted = isList ? p.excluded : ownObject;

  // The viewer's side of the surface is outside.
  Dir const normal = context.getNormal(NormalType::Shading);
  Dir geometryNormal = context.getNormal(NormalType::Geometry);
  if (dot(geometryNormal, normal) < 0) geometryNormal = -geometryNormal;

  thread_local Stack<RayIntersection> met;
  Vector2 const start = context.generateRandom2();
  float sum = 0;
  for (int i = 0; i < count; ++i) {
    // Evenly spread over the disc below the half sphere, which makes the directions cosine-weighted.
    float x = start.x + float(i) * 0.7548777f, y = start.y + float(i) * 0.5698403f;
    // y needs no wrapping, as whole turns do not change its angle.
    x -= std::floor(x);
    float side = p.normalMode == NormalMode::Inside ? -1 : 1;
    if (p.normalMode == NormalMode::Both) {
      // One number picks the side and is then stretched again: 0.3 means inside with x = 0.6, 0.8
      // means outside with x = 0.6.
      side = x < 0.5f ? -1 : 1;
      x = x < 0.5f ? x * 2 : x * 2 - 1;
    }
    float const radius = std::sqrt(x) * p.spread, angle = 2 * MapMath::PI * y;
    Dir direction = Frame(MapMath::normalized(normal * side + p.direction))
                        .toWorld(radius * std::cos(angle), radius * std::sin(angle), std::sqrt(1 - radius * radius));
    // Those that would go through the surface come back from it.
    float const height = dot(direction, geometryNormal) * side;
    // Mirrored at the geometric surface: a height of -0.2 becomes 0.2.
    if (height < 0) direction = direction - geometryNormal * (2 * height * side);

    met.clear();
    // With a reach of 100 and a falloff of 2, a hit at 25 adds 0.75 * 0.75 = 0.5625; a miss adds
    // nothing. With falloff 0 a hit adds 1 at whatever distance.
    if (context.getRayIntersections({context.getWorldPosition(), direction}, reach, 1, &accepted, met) > 0)
      sum += std::pow(MapMath::clamp01(1 - met[0].distance / reach), p.falloff);
  }
  return sum / float(count);
}

RgbAlpha AoMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  float const occlusion = getOcclusion(context, cache);
  if (occlusion <= 0) return MapMath::finite(mPrepared.unoccluded.evalColor(context, cache));
  if (occlusion >= 1) return MapMath::finite(mPrepared.occluded.evalColor(context, cache));
  return MapMath::finite(MapMath::mix(mPrepared.unoccluded.evalColor(context, cache),
                                      mPrepared.occluded.evalColor(context, cache), occlusion));
}
MonoAlpha AoMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return MapMath::meanOf(evalColorImpl(context, cache));
}
Dir AoMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  // Two constant colours have no slope, so the rays are saved.
  if (!mPrepared.unoccluded.map && !mPrepared.occluded.map) return {};
  return MapMath::finite(MapMath::mix(mPrepared.unoccluded.evalBump(context, cache),
                                      mPrepared.occluded.evalBump(context, cache), getOcclusion(context, cache)));
}

}
