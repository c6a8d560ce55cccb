/*
 * Scatters points in a box by rejection: places are drawn evenly, and each is kept with a chance
 * in proportion to the density there. Two grid mappings are built first, one for density and one
 * for colour; the loop then evaluates them at the same place until enough points are found or the
 * tries run out.
 */
#include "nubrixcore/VolumeGridPreviewPointSampler.h"

#include "nubrixcore/src/basics/Sampler.h"
#include "nubrixcore/src/media/GridMedium.h"
#include "tintora/MapMath.h"

namespace Kestal::Nubrix {

VolumeGridPreviewPointSampler::VolumeGridPreviewPointSampler() = default;
VolumeGridPreviewPointSampler::~VolumeGridPreviewPointSampler() = default;
void VolumeGridPreviewPointSampler::reset() { mGrids.clear(); }

void VolumeGridPreviewPointSampler::samplePoints(EntityHolder<VolumeGridMediumParams> const& medium,
                                                 VolumeGridMediumParams::DataMapping const& density,
                                                 VolumeGridMediumParams::DataMapping const& color,
                                                 SampleInterpolationWithPaths const& files, BoundingBox<Pos> const& box,
                                                 float pointDensity, uint32_t seed, Stack<Point>& out) {
  if (!medium || !box.isFinite()) return;
  auto const& data = medium->data;
  std::vector<Io::Path> const paths = listFiles(files);
  GridMapping const densities(density, paths, data.interpolation.get(), data.emissionTemperature.get());
  GridMapping const colors(color, paths, data.interpolation.get(), data.emissionTemperature.get());
  // Shared here, the grids outlive the two mappings of this call.
  for (GridMapping const* mapping : {&densities, &colors})
    for (auto const& grid : mapping->getGrids())
      if (grid) mGrids.push_back(grid);
  float const largest = densities.isOn() ? densities.getLargest() : 0;
  if (!(largest > 0)) return;

  // Most places of a thin cloud are refused.
  constexpr float POINTS = 40000, MOST = 1e7f, TRIES = 20;
  // A pointDensity of 0.5 asks for 20000 points within 400000 tries. MOST keeps the tries at 2e8
  // or fewer, which fits an int.
  int const wanted = int(std::clamp(POINTS * pointDensity, 0.f, MOST)), tries = int(float(wanted) * TRIES);
  float const moment = paths.size() > 1 ? files.value.get().amount() : 0;
  float const brightest = colors.isOn() ? std::max(colors.getLargest(), 1.f) : 1;
  int found = 0;
  for (int i = 0; i < tries && found < wanted; ++i) {
    // Try i draws its own numbers from seed and i, so a smaller pointDensity yields the first
    // points of a larger one.
    Sampler random(1, seed, {}, uint32_t(i));
    Pos const place = box.min + (box.max - box.min) * random.next3();
    Pos const inFile = data.flipYz.get() ? Pos(place.x, place.z, place.y) : place;
    GridMapping::Place const at{moment, inFile, inFile};
    // With a largest density of 4, a place of density 1 is kept once in four tries, one of density
    // 0 never.
    if (random.next() * largest >= MapMath::largest(densities.evaluate(at))) continue;
    out.push_back({place, colors.isOn() ? colors.evaluate(at) * (1 / brightest) : Rgb()});
    ++found;
  }
}

}
