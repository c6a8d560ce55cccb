#include "tintora/RaySwitcherMap.h"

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

// On its own the map shows all four entries side by side.
ColorOrMap::Evaluator const& RaySwitcherMap::getEntry(IShadeContext const& context) const {
  if (!context.isIsolatedMapRender()) return mEntries[int(context.getRayType()) & 3];
  float place = std::trunc(context.getUvw(0).x * 4);
  return mEntries[place > 0 && place < 1e9f ? int(place) % 4 : 0];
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
