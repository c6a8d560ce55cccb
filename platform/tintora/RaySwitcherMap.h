/*
 * Declares a map that passes evaluation on to one of four inputs by ray type, edited as properties
 * and read through prepared evaluators.
 */
#pragma once

#include "foundation/StaticArray.h"
#include "tintora/IMap.h"

namespace Kestal {
class RaySwitcherMap : public EntityClass<RaySwitcherMap, IMap> {
 public:
  struct RaySwitcherMapData : DataObject<RaySwitcherMapData> {
    // Indexed by the value of RayType: normal 0 to direct 3.
    Property<StaticArray<ColorOrMap, 4>> maps{"maps"};
  } data;
  void addOverride(ColorOrMap const&, RayType);  // replaces one entry in one write
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  ColorOrMap::Evaluator const& getEntry(IShadeContext const&) const;
  // Mutable because prepareForRendering, which fills it, is const.
  mutable ColorOrMap::Evaluator mEntries[4];
};
}
