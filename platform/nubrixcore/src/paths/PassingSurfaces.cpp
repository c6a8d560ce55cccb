// Surfaces that a path goes through, and whether it goes on.
#include "nubrixcore/src/paths/PathTracer.h"

namespace Kestal::Nubrix {

// Where colours bend differently, the path keeps one of them.
void PathTracer::chooseColor(Path& path, MaterialPoint& point) {
  if (path.wavelength < 0) {
    int const kept = path.wavelength = std::min(int(mSampler.next() * 3), 2);
    path.throughput = path.throughput * Rgb(float(kept == 0), float(kept == 1), float(kept == 2)) * 3;
  }
  point.wavelength = path.wavelength;
}

// The ray goes on as if the surface were not there.
bool PathTracer::passThrough(Path& path, Surface const& surface) {
  RenderElementPropagation const propagation = surface.material.propagation;
  bool const showsWhatIsBehind =
      propagation == RenderElementPropagation::All || propagation == RenderElementPropagation::Opacity;
  if (!path.sight.isCaptured && !showsWhatIsBehind) {
    Bsdf bsdf;
    bsdf.begin(surface.point.outgoing, surface.point.normal);
    captureSurface(path, surface, bsdf);
  }
  return goStraightOn(path, surface);
}

// Rays that only look for light end at surfaces, but for the glass that samples have seen through.
bool PathTracer::passLastGlass(Path& path, Surface const& surface) const {
  if (!surface.point.passesStraight) return false;
  if (surface.material.hasSolidGlass && !surface.hit.backside) path.from.enterSolidGlass();
  path.throughput = path.throughput * surface.material.getGlassTransmission(surface.point);
  return !isBlack(path.throughput) && goStraightOn(path, surface);
}

bool PathTracer::goStraightOn(Path& path, Surface const& surface) const {
  if (surface.material.medium) crossSurface(path, surface, path.ray.direction);
  return path.goStraightOn(surface.hit, mSettings.maxTransparencyDepth);
}

void PathTracer::crossSurface(Path& path, Surface const& surface, Dir const& direction) {
  Hit const& hit = surface.hit;
  float const before = dot(path.ray.direction, hit.geometryNormal), after = dot(direction, hit.geometryNormal);
  if (before * after <= 0) return;  // reflected
  if (after > 0)
    path.media.leave(hit.instance);
  else if (!path.media.contains(hit.instance))
    path.media.enter(hit.instance, *surface.material.medium, surface.point);
}

// Weak paths end by chance, the others carry their light. The fourth root lets most of them go on: what the others must
// carry is noise that costs more time than their rays.
bool PathTracer::survives(Path& path) {
  if (path.depth < mSettings.rouletteStart) return true;
  float const chance = std::min(std::sqrt(std::sqrt(MapMath::largest(path.throughput) / path.share)), 0.95f);
  if (mSampler.next() >= chance) return false;
  path.throughput = path.throughput * (1 / chance);
  return true;
}

}
