#pragma once

#include "tintora/IMap.h"

namespace Kestal::Nubrix {

// A texture that several places share: those that are met at one shading point evaluate it once. What the key names is
// the same texture, wanted for the same.
class SharedShaderMap : public EntityClass<SharedShaderMap, IMap> {
 public:
  SharedShaderMap() = default;  // black
  SharedShaderMap(ColorOrMap const& texture, uint64_t key) : mTexture(texture), mKey(key) {}
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override {}

 private:
  ColorOrMap::Evaluator mTexture{ColorOrMap()};
  uint64_t mKey = 0;
};

}
