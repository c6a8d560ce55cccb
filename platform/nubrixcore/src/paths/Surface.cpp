/*
 * Prepares what a material needs to know about a hit of the path, and answers the questions that
 * maps and light shaders ask back while they run. The constructor fills the material point and
 * builds a view only if maps or light shaders can use it. The view leads back to the shadow rays
 * and, while its vertex is set, to that vertex's reflection.
 */
#include "nubrixcore/src/paths/Surface.h"

#include "nubrixcore/src/scene/Relief.h"

namespace Kestal::Nubrix {

Surface::Surface(ShadowRays const& shadowRays, Path const& path, Hit const& hit, CompiledMaterial const& material)
    : hit(hit),
      material(material),
      point{hit, -path.ray.direction, hit.backside ? -hit.normal : hit.normal, path.type} {
  FrozenScene const& scene = shadowRays.getScene();
  RenderSettings const& settings = scene.settings;
  // The setting is a roughness; its square is the alpha that the point holds.
  if (path.from.isDiffuse) point.leastAlpha = settings.roughenAfterDiffuse * settings.roughenAfterDiffuse;
  point.wavelength = std::max(path.wavelength, 0);
  // A blurred view of a sharp highlight is noise for long: without caustics it is no sharper than the view.
  if (!settings.caustics) point.leastGlossyAlpha = std::min(path.spread, 0.3f);

  constexpr float WIDENING = 0.1f;  // light that rough surfaces have spread brings no details of textures
  // A hit 5 away with a spread of 0.2 gives a width of 0.1 after a rough bounce, and 0 before one.
  float const width = path.roughDepth > 0 ? hit.distance * path.spread * WIDENING : 0;
  if (material.displacement && settings.autoBump) {
    Dir const relief = getFineRelief(scene, *material.displacement, hit, width);
    // The relief turns with the normal, which is also flipped on the back side.
    point.relief = hit.backside ? -relief : relief;
  }

  if (material.usesMaps || !scene.lightShaders.empty()) {
    // The view keeps a pointer to this surface, and the point gets pointers into the view and the
    // cache below, so the surface must not move afterwards.
    view.emplace(shadowRays, path, path.ray, hit, this);
    view->context.setWeight({{path.throughput.r, path.throughput.g, path.throughput.b, 1}});
    view->context.setWidth(width);
    point.context = &view->context;
    point.cache = &cache;
  }
}

BsdfComponents ShaderView::forwardBsdfCos(Dir const& towardsLight) const {
  BsdfComponents wide;
  if (!vertex) return wide;
  BsdfValue const value = vertex->evaluate(towardsLight);
  for (int i = 0; i < 4; ++i) wide.component[i] = reflectanceToWide(value.component[i]);
  return wide;
}
Float4 ShaderView::getShadowTransmission(Pos const& from, Pos const& to, float, bool) const {
  if (ignoresShadows) return {{1, 1, 1, 1}};
  Dir const way = vectorCast<Dir>(to - (vertex ? vertex->position : from));
  float const distance = getLength(way);
  // No way between the two places means nothing can be in between, and there is no direction to
  // divide out.
  if (!(distance > 0)) return {{1, 1, 1, 1}};
  Dir const direction = way * (1 / distance);
  // With a vertex the way was measured from its position, as toLamp expects, and the given start
  // is not used.
  ShadowRays::Passage const passage = vertex ? mShadowRays.toLamp(mPath, *vertex, direction, distance)
                                             : mShadowRays.along(mPath, from, direction, distance);
  isShadowInGlass = passage.isThroughGlass && vertex && vertex->isInGlass(direction);
  Rgb const& passed = passage.transmission;
  return {{passed.r, passed.g, passed.b, 1}};
}
float ShaderView::getRefractionIor() const {
  return mSurface ? mSurface->material.getRefractionIor(mSurface->point) : 1;
}

}
