// Light that samples find: at every place they choose lamps, and shadow rays tell whether these are in sight.
#include "nubrixcore/src/paths/PathTracer.h"

namespace Kestal::Nubrix {
namespace {

Rgb const WHITE(1, 1, 1);

}

// In a medium the phase function is both the value and the density, so a direction drawn by it
// weighs exactly 1. The whole value sits in component 0, and callers that take the sum need not
// know which kind of place this is.
BsdfValue Vertex::evaluate(Dir const& direction) const {
  if (!bsdf) {
    BsdfValue value;
    value.density = value.drawn = Volumes::getPhase(dot(travel, direction), meanCosine);
    value.component[0] = WHITE * value.density;
    return value;
  }
  BsdfValue value = bsdf->evaluate(direction);
  // Only the value is cleared, the densities stay: shadow rays from an earlier surface have
  // counted the light behind this glass.
  if (ignoresRefraction) value.component[int(BsdfComp::refract)] = {};
  return value;
}

void PathTracer::gatherLight(Path& path, Vertex const& vertex, ShaderView* view) {
  // No chosen lamp direction can hit a perfect mirror's, so such surfaces leave lamps to the
  // path's own ray. Points in a medium have no bsdf and go on.
  if (vertex.bsdf && (vertex.bsdf->isEmpty() || vertex.bsdf->hasOnlyMirrors())) return;
  gatherLamps(path, vertex);
  if (view && !mScene.lightShaders.empty()) gatherLightShaders(path, vertex, *view);
}

void PathTracer::gatherLamps(Path& path, Vertex const& vertex) {
  uint32_t const question = mSampler.open();
  if (!mShares.asksForLights() || !mState.lights.hasSampledLights()) return;
  // leaveSurface() asks for this number again before path.leave() raises roughDepth, so the ray
  // remembers the same count.
  int const count = getLightSamples(path);
  Outlook const outlook = vertex.getOutlook();
  for (int i = 0; i < count; ++i) {
    LightSample const light = mState.lights.sample(vertex.position, vertex.receiver, mCamera, path.ray.time,
                                                   mSampler.answer(question, i, count), mSampler, outlook);
    // Written so that a NaN density is skipped too, before anything is divided by it.
    if (!(light.density > 0) || isBlack(light.radiance)) continue;
    BsdfValue value = vertex.evaluate(light.direction);
    if (vertex.ignoresLamps && !light.isEnvironment) value.component[int(BsdfComp::reflect)] = {};
    if (isBlack(value.getSum())) continue;

    ShadowRays::Passage passage{WHITE};
    if (!light.isShadowless) passage = mShadowRays.toLamp(path, vertex, light.direction, light.distance);
    if (passage.isThroughGlass && vertex.isInGlass(light.direction)) value.dropGlossy();

    // Rays may meet the same light, but never what is bent: that is all of this sample.
    float const weight = mShares.getPartOfSample(vertex, light, value, count);
    Rgb const asked = mShares.isShared(light) ? light.radiance - light.evenPart : light.radiance;
    // With transmission 0.8, of which 0.3 is bent, weight 0.5 and nothing taken off for the even
    // part, 0.5 * 0.5 + 0.3 = 0.55 of the radiance counts.
    Rgb const counted = asked * (passage.transmission - passage.bent) * weight + light.radiance * passage.bent;
    Rgb const share = path.throughput * (1 / (light.density * light.factor * float(count)));
    if (path.depth == 0 && !mState.elements.isEmpty())
      path.parts.blocked =
          path.parts.blocked + value.getSum() * light.radiance * share * (WHITE - passage.transmission) * weight;
    if (!isBlack(counted)) addByComponent(path, value, share * counted, light.groups);
  }
}

void PathTracer::gatherLightShaders(Path& path, Vertex const& vertex, ShaderView& view) {
  constexpr int MOST = 16;
  view.vertex = &vertex;
  int count = mScene.lightShaders.size(), used = std::min(count, MOST);
  // With 40 shaders, i = 3 and a random 0.5 give 3.5 * 40 / 16 = 8.75, so index 8. Each light is
  // then scaled by 40 / 16 = 2.5. The outer min guards against rounding up to count.
  for (int i = 0; i < used; ++i) {
    // Too many for every point: evenly spread ones stand for all.
    int index = count > MOST ? std::min(int((float(i) + mSampler.next()) * float(count) / MOST), count - 1) : i;
    ILightShader const& shader = *mScene.lightShaders[index].shader;
    WideRGB transport;
    BsdfComponents light = shader.getIllumination(view.context, transport);
    BsdfValue value;
    for (int c = 0; c < 4; ++c) {
      WideRGB& wide = light.component[c];
      for (int j = 0; j < 3; ++j) wide.v[j] *= transport.v[j];
      value.component[c] = wideToLight(wide);
    }
    if (vertex.ignoresLamps) value.component[int(BsdfComp::reflect)] = {};
    // Reset at once, or the next shader would lose its glossy light as well.
    if (std::exchange(view.isShadowInGlass, false)) value.dropGlossy();
    if (value.getSum() == Rgb()) continue;
    addByComponent(path, value, path.throughput * (float(count) / float(used)),
                   mState.elements.getGroups(shader.getSource(), false));
  }
  // The vertex belongs to the caller, so the view must not keep its address.
  view.vertex = nullptr;
}

void PathTracer::addByComponent(Path& path, BsdfValue const& value, Rgb const& scale, LightGroups groups) {
  if (!mState.elements.isEmpty() && path.depth == 0 && !path.startsInMedium) {
    // The same limit for the whole, so that the parts keep adding up.
    Rgb sum = value.getSum() * scale;
    // A largest channel of 20 under a limit of 10 gives factor 0.5 for all four components.
    float largest = MapMath::largest(sum), factor = largest > mState.clampDirect ? mState.clampDirect / largest : 1;
    // Leaves before anything is added: a single NaN would stay in the radiance sum.
    if (!std::isfinite(sum.getMean())) return;
    for (int c = 0; c < 4; ++c) {
      Rgb light = value.component[c] * scale * factor;
      mResult.radiance = mResult.radiance + light;
      path.parts.direct[c] = path.parts.direct[c] + light;
      mState.elements.addLight(groups, light, mResult.elements);
    }
    return;
  }
  // Without render elements, light at the first surface comes here too; roughDepth 0 still marks
  // it as direct.
  Rgb& part = path.startsInMedium ? path.parts.getPartOfMedia(path.depth) : path.parts.reflectedIndirect;
  add(path, value.getSum() * scale, groups, part, path.roughDepth > 0);
}

}
