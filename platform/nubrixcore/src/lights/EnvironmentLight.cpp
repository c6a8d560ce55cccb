/*
 * Tells how bright a sky is in a direction, and draws directions in which samples look for it. A
 * plain colour needs no preparation: its directions are spread evenly over the sphere. A map needs
 * buildTable() first, which fills a table through look(); divideSamples(), sample() and
 * getDensity() then ask that table, while getRadiance() evaluates the map itself. shows() decides
 * whether a finished table still serves, by looking at a few places of the map again.
 */
#include "nubrixcore/src/lights/EnvironmentLight.h"

#include "nubrixcore/src/basics/RunOnWorkers.h"
#include "nubrixcore/src/materials/Microfacet.h"
#include "nubrixcore/src/materials/ShadeContext.h"
#include "tintora/MapMath.h"

namespace Kestal::Nubrix {

using Microfacet::PI;

static int getTableWidth(FrozenScene const& scene) {
  return scene.settings.enviroLightType == EnviroLightType::Fast ? 256 : 512;
}

EnvironmentLight::EnvironmentLight(FrozenScene const& scene, ColorOrMap const& color)
    : mScene(scene), mSource(color), mColor(color) {
  if (!mColor.map) mMean = MapMath::luminance(color.color);
}

void EnvironmentLight::buildTable(Scheduler& scheduler, std::atomic<bool> const& cancelled) {
  if (!mColor.map) return;
  mTable.build(
      getTableWidth(mScene), [this](Dir const& direction, float width) { return look(direction, width); }, scheduler,
      cancelled);
  mMean = mTable.getMean();
  mGlimpses = lookAround(scheduler);
}

float EnvironmentLight::divideSamples(bool areRaysGood) {
  if (mColor.map) mTable.divideSamples(areRaysGood);
  // Infinity tells that rays are no help in finding this sky. Where they are, a plain colour
  // counts as perfectly even: 0.
  return !areRaysGood ? INFINITY : mColor.map ? mTable.getUnevenness() : 0;
}

bool EnvironmentLight::shows(ColorOrMap const& color, Scheduler& scheduler) {
  if (!(mSource == color)) return false;
  if (!mColor.map) return true;
  // The settings may ask for another table width than this one has. The 2048 looks at the map come
  // last, as they take the longest.
  if (mTable.getColumnCount() != getTableWidth(mScene)) return false;
  return lookAround(scheduler) == mGlimpses;
}

// A map that looks at the camera is another one at most places after a step of it, and one whose image was still being
// read is as soon as that has arrived.
std::vector<float> EnvironmentLight::lookAround(Scheduler& scheduler) const {
  constexpr int COLUMNS = 64, ROWS = 32;
  std::vector<float> found(COLUMNS * ROWS);
  runOnWorkers(scheduler, ROWS, 4, [&](int row) {
    for (int column = 0; column < COLUMNS; ++column)
      found[row * COLUMNS + column] =
          look(SkyTable::getDirection((float(column) + 0.5f) / COLUMNS, (float(row) + 0.5f) / ROWS), PI / ROWS);
  });
  return found;
}

float EnvironmentLight::look(Dir const& direction, float width) const {
  CameraSample camera;
  camera.spread = width;
  // The sampler starts alike at each look, so that an unchanged map can answer the very same
  // numbers, which shows() compares exactly.
  Sampler sampler(0, 1, {}, 0);
  Ray ray;
  ray.direction = direction;
  ShadeContext const context(mScene, camera, ray, HitType::Environment, RayType::normal, 1, sampler);
  return std::max(MapMath::luminance(MapMath::finite(mColor.evalColor(context, nullptr)).getRgb()), 0.f);
}

Rgb EnvironmentLight::getRadiance(CameraSample const& camera, Ray const& ray, RayType type, int depth,
                                  Sampler& sampler) const {
  if (!mColor.map) return mColor.constantColor.getRgb();
  CameraSample sharp = camera;
  sharp.spread = 0;  // the map itself, nothing wider: only this is what the table found
  ShadeContext context(mScene, sharp, ray, HitType::Environment, type, depth, sampler);
  RgbAlpha color = MapMath::finite(mColor.evalColor(context, nullptr));
  return {std::max(color.r, 0.f), std::max(color.g, 0.f), std::max(color.b, 0.f)};
}

Dir EnvironmentLight::sample(Pos const& numbers, float& density) const {
  if (mColor.map) return mTable.sample(numbers, density);
  density = 1 / (4 * PI);
  // Bands of equal height on a sphere have equal area, so an even y gives even directions:
  // numbers.y = 0.25 leads to y = 0.5 and across = 0.87.
  float y = 1 - 2 * numbers.y, across = std::sqrt(std::max(1 - y * y, 0.f)), angle = 2 * PI * numbers.x;
  return {across * std::cos(angle), y, across * std::sin(angle)};
}

float EnvironmentLight::getDensity(Dir const& direction) const {
  return mColor.map ? mTable.getDensity(direction) : 1 / (4 * PI);
}

}
