/*
 * Declares a map with one input and a switch for each of three display steps; with all of them on,
 * as by default, colours pass unchanged.
 */
#pragma once

#include "tintora/IMap.h"
#include "tintora/ShadeContext.h"

namespace Kestal {
class TonemapControlMap : public EntityClass<TonemapControlMap, IMap> {
 public:
  struct TonemapControlMapData : DataObject<TonemapControlMapData> {
    Property<ColorOrMap> inputMap{"inputMap"};
    Property<bool> exposureAffected{"exposureAffected", true};
    Property<bool> lutAffected{"lutAffected", true};
    Property<bool> toneMappingAffected{"toneMappingAffected", true};
  } data;
  // colorUnMap with the bits of the affected steps excluded; all three affected: unchanged
  Rgb unmapIfNotAffected(Rgb const&, IShadeContext const&) const;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  // Both are filled by prepareForRendering, which is const, and read by the evaluations; hence
  // mutable.
  mutable ColorOrMap::Evaluator mInput;
  mutable Flags<ColorUnMap> mAffected;
};
}
