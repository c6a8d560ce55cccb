/*
 * Forwards each evaluation to one of four inputs, chosen by the type of the arriving ray.
 * prepareForRendering builds the evaluators from the properties and must run before any
 * evaluation; colour, mono and bump share getEntry, so they agree on the entry.
 */
#include "tintora/RaySwitcherMap.h"

#include <cmath>

#include "tintora/ShadeContext.h"

namespace Kestal {

void RaySwitcherMap::addOverride(ColorOrMap const& input, RayType type) {
  auto maps = data.maps.get();
  maps[int(type)] = input;
  data.maps = maps;
}

void RaySwitcherMap::prepareForRendering() const {
  auto maps = data.maps.get();
  for (int i = 0; i < 4; ++i) mEntries[i] = ColorOrMap::Evaluator(maps[i]);
}

// On its own the map shows all four entries side by side, over and over. What has no entry gets the first.
ColorOrMap::Evaluator const& RaySwitcherMap::getEntry(IShadeContext const& context) const {
  if (!context.isIsolatedMapRender()) {
    int const type = int(context.getRayType());
    return mEntries[type < 4 ? type : 0];
  }
  // u = 0.6 gives place 2 and entry 2; u = -0.1 gives place -1, which wraps to entry 3.
  float const place = std::floor(4 * context.getUvw(0).x), entry = place - 4 * std::floor(place / 4);
  // NaN fails the comparison and lands on entry 0.
  return mEntries[entry > 0 ? int(entry) : 0];
}

RgbAlpha RaySwitcherMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  return getEntry(context).evalColor(context, cache);
}
MonoAlpha RaySwitcherMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return getEntry(context).evalMono(context, cache);
}
Dir RaySwitcherMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  return getEntry(context).evalBump(context, cache);
}

}
