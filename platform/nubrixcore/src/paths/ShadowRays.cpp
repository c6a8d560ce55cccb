/*
 * Finds how much light survives on a straight line from a place to a lamp. For a vertex, the start
 * is first chosen to clear the surface and the lamp is aimed at again from there; then the general
 * case takes over. It traces one ray, gives up if something solid is in the way, and otherwise
 * walks over the see-through hits, which must come from near to far, multiplying what is left by
 * surfaces and by the media between them.
 */
#include "nubrixcore/src/paths/ShadowRays.h"

#include "nubrixcore/src/materials/CutOuts.h"
#include "nubrixcore/src/media/MediumWalk.h"

namespace Kestal::Nubrix {
namespace {

Rgb const WHITE(1, 1, 1);

}

ShadowRays::Passage ShadowRays::toLamp(Path const& path, Vertex const& vertex, Dir const& direction,
                                       float distance) const {
  Pos origin = vertex.getOrigin(direction);
  if (vertex.hit && vertex.bsdf) {
    // Light that reaches the round surface would not leave its flat polygon.
    Dir const &flat = vertex.bsdf->getGeometryNormal(), &round = vertex.bsdf->getHorizon();
    if (dot(direction, flat) <= 0 && dot(direction, round) > 0)
      origin =
          vertex.position + vectorCast<Pos>(mState.scene.geometry.getBulge(*vertex.hit) + flat * vertex.hit->epsilon);
  }
  // A lamp at infinity looks the same from the shifted origin, so direction and distance stay as
  // they are.
  if (!(distance < Ray::farAway)) return along(path, origin, direction, distance);

  // The ray starts above the surface: it aims anew, or else it would pass a close lamp by or end in it.
  Pos const lamp = vertex.position + vectorCast<Pos>(direction) * distance;
  Dir const way = vectorCast<Dir>(lamp - origin);
  return along(path, origin, toUnit(way), getLength(way));
}

ShadowRays::Passage ShadowRays::along(Path const& path, Pos const& origin, Dir const& direction, float distance) const {
  FrozenScene const& scene = mState.scene;
  Ray ray{origin, 0, direction, Ray::infinity, path.ray.time};
  if (distance < Ray::farAway) {
    float const extent = std::abs(origin.x) + std::abs(origin.y) + std::abs(origin.z) + distance;
    // The gap before the lamp grows with the distance and with the size of the coordinates, since
    // their rounding error grows too. At a distance of 10 it is at least 0.002.
    ray.maxDistance = distance - std::max(distance * 2e-4f, extent * Hit::ROUNDING);
  }
  ++mRays;
  CutOutShadow leaves(scene, mCamera, ray, RayType::normal, path.depth + 1, mSampler);
  if (scene.geometry.isOccluded(ray, leaves)) return {};
  Passage passage{WHITE * leaves.getTransmission()};
  std::vector<Hit> const& transparent = leaves.getTransparent();
  bool hasMedia = !path.media.isEmpty();
  if (!hasMedia && transparent.empty()) return passage;
  // The walk enters and leaves media on this copy; the path's own stack must stay as it is for its
  // next step.
  MediumStack media;
  if (hasMedia) media = path.media;
  float start = 0;
  auto attenuate = [&](float end) {
    MediumVisitor const visitor{scene,
                                mCamera,
                                RayType::normal,
                                path.depth + 1,
                                mSampler,
                                path.roughDepth + path.volumeDepth > 0,
                                !path.mayScatter(scene.settings),
                                mState.isStopped};
    if (hasMedia && !media.isEmpty()) {
      Rgb const passed = MediumWalk(visitor, media, ray, start, std::min(end, Ray::farAway) - start).getTransmittance();
      passage.transmission = passage.transmission * passed;
      passage.bent = passage.bent * passed;
    }
    // Moves on even where no medium was, so that a medium entered later is measured from its own
    // surface.
    start = end;
  };

  // Glass and media let light pass by their opacity or straight on.
  for (Hit const& hit : transparent) {
    CompiledMaterial const* material =
        scene.instances[hit.instance].getMaterial(hit.material).forRay[int(RayType::normal)];
    if (!material) continue;
    if (material->blocksLight) return {};
    MaterialPoint point{hit, -direction, hit.backside ? -hit.normal : hit.normal, RayType::normal};
    MapCache cache;
    alignas(ShadeContext) unsigned char room[sizeof(ShadeContext)];
    if (material->usesMaps) {
      point.context = new (room) ShadeContext(getContext(ray, hit, RayType::normal, path.depth + 1));
      point.cache = &cache;
    }
    float opacity = material->isOpaque ? 1 : material->getOpacity(point);
    Rgb glass = material->hasStraightGlass ? material->getGlassTransmission(point) * opacity : Rgb();
    passage.isThroughGlass |= !isBlack(glass);
    if (material->medium) {
      // The stretch up to this hit belongs to the media before it, so it is settled before the
      // stack changes.
      attenuate(hit.distance);
      if (hit.backside) {
        media.leave(hit.instance);
      } else if (!media.contains(hit.instance)) {
        media.enter(hit.instance, *material->medium, point);
        hasMedia = true;
      }
    }
    // With opacity 0.25 and glass that passes 0.8, glass is 0.2 and the open part 0.75, so 0.95
    // passes.
    Rgb const passed = glass + WHITE * (1 - opacity);
    bool const isBent = material->hasSolidGlass && !hit.backside;
    // Needs the transmission from before this hit. Light already bent stays so; of the straight
    // rest, only what passes the glass joins it. From 1 and 0 with the numbers above, bent becomes
    // 0.2 and transmission 0.95.
    passage.bent = passage.bent * passed + (isBent ? (passage.transmission - passage.bent) * glass : Rgb());
    passage.transmission = passage.transmission * passed;
    if (isBlack(passage.transmission)) return {};
  }
  attenuate(distance);
  return passage;
}

}
