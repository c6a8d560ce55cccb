#include "tintora/RoundEdgesMap.h"

#include "tintora/MapMath.h"

namespace Kestal {

void RoundEdgesMap::prepareForRendering() const {
  constexpr int MESH_SAMPLES = 10;
  bool const isMeshOnly = data.algorithm.get() == Algorithm::Mesh;
  mPrepared = {ColorOrMap::Evaluator(data.radius.get()),
               ColorOrMap::Evaluator(data.additionalInput.get()),
               data.strength.get(),
               data.radiusScale.get(),
               data.additionalStrength.get(),
               isMeshOnly ? ExcludeMode::SameObject : data.excludeMode.get(),
               data.excluded.get(),
               isMeshOnly ? MESH_SAMPLES : std::max(data.samples.get(), 1),
               !isMeshOnly && data.sameMaterialOnly.get()};
}

bool RoundEdgesMap::makesEdges(RayIntersection const& surface, bool isOwn) const {
  switch (mPrepared.excludeMode) {
    case ExcludeMode::SameObject:
      return isOwn;
    case ExcludeMode::OtherObjects:
      return !isOwn;
    case ExcludeMode::List:
      return mPrepared.excluded.accepts(surface.source.pointer);
    default:
      return true;
  }
}

// Mean normal of all surfaces inside a sphere around the point. Straight lines of all directions and places meet every
// piece of them as often as its area demands.
Dir RoundEdgesMap::getMeanNormal(IShadeContext const& context, Dir const& normal, float radius) const {
  Prepared const& p = mPrepared;
  void const* const ownObject = context.getSourceNode().pointer;
  int const material = context.getMaterialGBufferId();
  WorldPos const centre = context.getWorldPosition();
  float const side = context.isBacksideHit() ? -1 : 1;

  thread_local Stack<RayIntersection> met;
  Vector2 const start = context.generateRandom2(), otherStart = context.generateRandom2();
  auto spread = [](float start, int i, float step) {
    float const place = start + float(i) * step;
    return place - std::floor(place);
  };
  Dir sum;
  int count = 0;
  for (int i = 0; i < (p.samples + 1) / 2; ++i) {
    // A direction, and a place in the disc across it.
    float const z = 1 - 2 * spread(start.x, i, 0.8566749f), across = std::sqrt(1 - z * z);
    float const angle = 2 * MapMath::PI * spread(start.y, i, 0.7338919f);
    MapMath::Frame const frame({across * std::cos(angle), across * std::sin(angle), z});
    float const square = spread(otherStart.x, i, 0.6287067f), place = std::sqrt(square) * radius;
    float const turn = 2 * MapMath::PI * spread(otherStart.y, i, 0.5385973f), half = std::sqrt(1 - square) * radius;

    // Lines on both sides of the point: the even bend of a curved surface cancels out.
    for (float mirror : {1.f, -1.f}) {
      Dir const first = frame.toWorld(mirror * place * std::cos(turn), mirror * place * std::sin(turn), -half);
      met.clear();
      constexpr int MOST = 4;
      context.getRayIntersections({centre + vectorCast<WorldPos>(first), frame.axis}, 2 * half, MOST, nullptr, met);
      for (RayIntersection const& surface : met) {
        bool const isOwn = surface.source.pointer == ownObject;
        if (p.sameMaterialOnly && surface.materialGBufferId != material) continue;
        bool const isEdge = makesEdges(surface, isOwn);
        if (!isEdge && !isOwn) continue;
        // An object that keeps its edges counts as flat.
        Dir const other = !isEdge ? normal : isOwn ? surface.normal * side : surface.normal;
        constexpr float OPPOSITE = -0.95f;  // the other side of something thin is no edge
        if (dot(other, normal) < OPPOSITE) continue;
        sum = sum + other;
        ++count;
      }
    }
  }
  return count > 0 ? sum * (1 / float(count)) : normal;
}

Dir RoundEdgesMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  Dir bump = mPrepared.additional.evalBump(context, cache) * mPrepared.additionalStrength;
  // Nobody sees an edge in light that a rough surface has scattered.
  bool const isSeen = context.getHitType() == HitType::Surface && context.getRayType() != RayType::normal;
  if (!isSeen || context.isIsolatedMapRenderStrict()) return MapMath::finite(bump);
  float const radius = mPrepared.radius.evalMono(context, cache).value * mPrepared.radiusScale;
  if (!(radius > 0) || mPrepared.strength == 0) return MapMath::finite(bump);
  Dir const normal = context.getNormal(NormalType::Shading);
  return MapMath::finite(bump + (getMeanNormal(context, normal, radius) - normal) * mPrepared.strength);
}
RgbAlpha RoundEdgesMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  Dir const n = MapMath::normalized(context.getNormal(NormalType::Shading) + evalBumpImpl(context, cache));
  return {Rgb(n.x + 1, n.y + 1, n.z + 1) * 0.5f, 1};
}
MonoAlpha RoundEdgesMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return MapMath::meanOf(evalColorImpl(context, cache));
}

}
