/*
 * Declares a map that shows a message, by default "Unsupported map", through the evaluator of a
 * text map made at preparation.
 */
#pragma once

#include "tintora/TextMap.h"

namespace Kestal {
class UnsupportedMap : public EntityClass<UnsupportedMap, IMap> {
 public:
  struct UnsupportedMapData : DataObject<UnsupportedMapData> {
    Property<String> text{"text", "Unsupported map"};
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  mutable ColorOrMap::Evaluator mText;
};
}
