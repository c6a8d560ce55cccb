/*
 * Estimates noise by how far the luminance of the odd samples is from that of all samples. Each
 * tile is summed under its own lock, and the whole image adds up its tiles.
 */
#include "nubrixcore/src/denoiser/Noise.h"

#include "nubrixcore/src/frame/ImageFilters.h"

namespace Kestal::Nubrix {

Noise Noise::measure(FrameStore::Layout const& layout, int tile, RegionMask const* regions) {
  Noise noise;
  auto const [min, max] = layout.getTile(tile);
  std::lock_guard guard(layout.tiles->locks[tile]);
  for (int y = min.y; y < max.y; ++y)
    for (int x = min.x; x < max.x; ++x) {
      if (regions && !regions->accepts(x, y)) continue;
      int64_t const pixel = int64_t(y) * layout.size.x + x;
      SampleSums const& sums = (*layout.sums)[pixel];
      // With odd samples alone both means would be equal and pass for no noise.
      if (sums.oddWeight <= 0 || sums.weight <= sums.oddWeight) continue;
      Float4 const& beauty = (*layout.beauty)[pixel];
      float const all = getLuminance({beauty[0], beauty[1], beauty[2]}) / sums.weight;
      // Means of 0.5 for all and 0.6 for odd add 0.1 here.
      noise.error += std::abs(all - sums.oddLuminance / sums.oddWeight);
      noise.brightness += std::abs(all);
    }
  return noise;
}

Noise Noise::measure(FrameStore::Layout const& layout) {
  std::vector<Noise> tiles(size_t(layout.getTileCount()));
  forParts(layout.getTileCount(), 16, [&](int first, int end) {
    for (int tile = first; tile < end; ++tile) tiles[size_t(tile)] = measure(layout, tile);
  });
  Noise noise;
  // Added in tile order, so rounding does not depend on the threads.
  for (Noise const& tile : tiles) noise += tile;
  return noise;
}

}
