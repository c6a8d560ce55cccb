#include "tintora/RoundEdgesMap.h"

#include "tintora/MapMath.h"

namespace Kestal {
namespace {

// Most of what turns away on a round edge lies behind its outline, where a sharp one still shows the flat surface.
Dir turnToViewer(Dir const& rounded, Dir const& flat, Dir const& look) {
  constexpr float LEAST_SEEN = 0.7f;
  float const missing = LEAST_SEEN * -dot(flat, look) * getLength(rounded) + dot(rounded, look);
  return missing > 0 ? rounded - look * missing : rounded;
}

}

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

// The nearest edge in a direction from the point.
RoundEdgesMap::Edge RoundEdgesMap::findEdge(IShadeContext const& context, Dir const& direction, float reach,
                                            Dir const& normal) const {
  constexpr int MOST = 4;
  thread_local Stack<RayIntersection> met;
  met.clear();
  context.getRayIntersections({context.getWorldPosition(), direction}, reach, MOST, nullptr, met);
  for (RayIntersection const& surface : met) {
    bool const isOwn = surface.source.pointer == context.getSourceNode().pointer;
    if (mPrepared.sameMaterialOnly && !surface.hasSameMaterial) continue;
    bool const isEdge = makesEdges(surface, isOwn);
    if (!isEdge && !isOwn) continue;
    // An object that keeps its edges counts as flat.
    Dir const other = !isEdge ? normal : isOwn && context.isBacksideHit() ? surface.normal * -1 : surface.normal;
    constexpr float OPPOSITE = -0.95f;  // the other side of something thin is no edge
    if (dot(other, normal) >= OPPOSITE) return {surface.distance / reach, other};
  }
  return {1, normal};
}

// Mean normal of a disc around the point that is folded at the edges. How far away they are in a few even directions
// says nearly all; whether single lines meet this or that surface would need hundreds.
Dir RoundEdgesMap::getMeanNormal(IShadeContext const& context, Dir const& normal, float radius) const {
  // The rays lean a little, into the object for its own edges and away from it for those with others. So they pass
  // below or above a surface that is bent evenly, and on both sides of the point alike.
  constexpr float SLANT = 0.15f;
  float const reach = radius * std::sqrt(1 + SLANT * SLANT);
  MapMath::Frame const frame(context.getNormal(NormalType::Geometry) * (context.isBacksideHit() ? -1.f : 1.f));
  int const count = (mPrepared.samples + 1) / 2 * 2;
  float const start = context.generateRandom();
  Dir sum;
  for (int i = 0; i < count; ++i) {
    float const angle = 2 * MapMath::PI * (float(i) + start) / float(count);
    auto const find = [&](float slant) {
      Dir const direction = MapMath::normalized(frame.toWorld(std::cos(angle), std::sin(angle), slant));
      return findEdge(context, direction, reach, normal);
    };
    // Where something stands on this surface, what it hides lies at the same distance.
    constexpr float CLEARLY = 0.99f;
    Edge const outer = find(SLANT), inner = find(-SLANT);
    Edge const& edge = inner.distance < CLEARLY * outer.distance ? inner : outer;
    float const before = edge.distance * edge.distance;
    sum = sum + normal * before + edge.normal * (1 - before);
  }
  return sum * (1 / float(count));
}

Dir RoundEdgesMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  Dir bump = mPrepared.additional.evalBump(context, cache) * mPrepared.additionalStrength;
  // Nobody sees an edge in light that a rough surface has scattered.
  bool const isSeen = context.getHitType() == HitType::Surface && context.getRayType() != RayType::normal;
  if (!isSeen || context.isIsolatedMapRenderStrict()) return MapMath::finite(bump);
  float const radius = mPrepared.radius.evalMono(context, cache).value * mPrepared.radiusScale;
  if (!(radius > 0) || mPrepared.strength == 0) return MapMath::finite(bump);
  Dir const normal = context.getNormal(NormalType::Shading);
  Dir const rounded = turnToViewer(getMeanNormal(context, normal, radius), normal, context.getRay().direction);
  return MapMath::finite(bump + (rounded - normal) * mPrepared.strength);
}
RgbAlpha RoundEdgesMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  Dir const n = MapMath::normalized(context.getNormal(NormalType::Shading) + evalBumpImpl(context, cache));
  return {Rgb(n.x + 1, n.y + 1, n.z + 1) * 0.5f, 1};
}
MonoAlpha RoundEdgesMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return MapMath::meanOf(evalColorImpl(context, cache));
}

}
