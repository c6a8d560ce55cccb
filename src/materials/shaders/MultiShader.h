#pragma once

#include "materials/maps/AbstractCinemaMap.h"
#include "tintora/MultiMap.h"

namespace Kestal::Nubrix {

// Chooses among textures by object or material. The core chooses; this map tells it of which material the point is.
class C4DMultiMap : public EntityClass<C4DMultiMap, AbstractCinemaMap> {
 public:
  C4DMultiMap() = default;
  explicit C4DMultiMap(EntityHolder<MultiMap> const&);
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;

 private:
  ColorOrMap::Evaluator mChoice{ColorOrMap()};
  bool mChoosesByPlace = false;  // by the material's place on the object
};

class MultiShader {
 public:
  // The id of the shaded point's material. Inside a multi shader the shade point itself may name another one, by which
  // that shader chose.
  static int getOriginalGBufferId(IShadeContext const&);
};

}
