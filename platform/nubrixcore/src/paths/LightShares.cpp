#include "nubrixcore/src/paths/LightShares.h"

namespace Kestal::Nubrix {
namespace {

constexpr float BY_RAY = 1, BY_SAMPLES = 0, BY_NOBODY = 0;

}

// The first line that fits, as in the table.
float LightShares::getPartOfRay(Path const& path, LightHit const& light) const {
  LastRough const& from = path.from;
  if (path.roughDepth == 0) return BY_RAY;
  if (from.isLightKnown && asksForLights() && !light.isLeftToRays) return BY_SAMPLES;
  if (from.areLampsHidden && !light.isEnvironment) return BY_NOBODY;
  if (from.density == 0) {
    bool const isCaustic = from.isDiffuse && (!from.isLightKnown || from.isMirrored);
    return !isCaustic || showsCaustic(light, path.type) ? BY_RAY : BY_NOBODY;
  }
  if (light.density == 0 || !asksForLights()) return BY_RAY;
  if (mSettings.lightSamplingMode == LightSamplingMode::LightsOnly) return BY_SAMPLES;
  return getPart(light.isGlanced ? from.density : from.density * from.lightShare,
                 light.density * float(from.lightSamples));
}

bool LightShares::showsCaustic(LightHit const& light, RayType type) const {
  if (!mSettings.caustics || !light.makesCaustics) return false;
  if (light.isEnvironment && !mSettings.environmentCaustics) return false;
  return type != RayType::reflected || mSettings.causticsInReflections;
}

void LightShares::limitSamples(Path const& path, CompiledMaterial const& material, MaterialPoint const& point,
                               Vertex& vertex) const {
  vertex.ignoresRefraction = path.from.sawThroughGlass && material.hasStraightGlass;
  vertex.isSolidGlass = material.hasSolidGlass;
  // Sharp highlights of lamps that light up diffuse surfaces are caustics; the even light of the sky is none.
  if (mSettings.caustics || path.spread < 1) return;
  for (int i = 0; i < vertex.bsdf->getLobeCount(); ++i) {
    Lobe const& lobe = vertex.bsdf->getLobe(i);
    vertex.ignoresLamps |= lobe.kind == Lobe::Kind::Glossy && lobe.alphaX <= point.leastGlossyAlpha;
  }
}

// What samples see from inside of solid glass is not what the path sees: it bends where it enters, and from there it
// would be mirrored for good where shadow rays get out. Paths that end before they are out again go straight on, and
// meet what samples leave to them.
bool LightShares::goesStraight(Path& path, CompiledMaterial const& glass, bool isInside) const {
  if (!path.from.sawThroughGlass || !glass.hasStraightGlass) return false;
  bool const entersSolid = glass.hasSolidGlass && !isInside;
  if (entersSolid && path.depth - path.volumeDepth + 1 >= mSettings.maxRayDepth) path.seekOnlyLight();
  return path.purpose == Purpose::LastRay || !(path.from.isLightKnown || entersSolid);
}

void LastRough::leave(Vertex const& vertex, BsdfSample const& sample, int samples) {
  density = sample.density * float(vertex.raysOn);
  lightShare = sample.lightShare;
  if (!sample.isMirror) {
    origin = vertex.position;
    outlook = vertex.getOutlook();
    receiver = vertex.receiver;
    lightSamples = samples;
    isDiffuse = sample.isDiffuse();
    areLampsHidden = vertex.ignoresLamps && sample.component == BsdfComp::reflect;
    bool const staysInGlass = !isDiffuse && vertex.isInGlass(sample.direction);
    sawThroughGlass |= !staysInGlass;
    isLightKnown &= staysInGlass;
  }
  isMirrored = sample.isMirror && (isMirrored || (sample.component == BsdfComp::reflect && !isLightKnown));
  if (vertex.ignoresRefraction && sample.component == BsdfComp::refract) isLightKnown = true;
}

}
