#pragma once

#include "renderer/utils/EnhancedRayObject.h"
#include "tintora/IMap.h"

namespace Kestal::Nubrix {

// An environment, mapped with the host texture data it belongs to.
class NubrixEnviroMap : public EntityClass<NubrixEnviroMap, IMap> {
 public:
  NubrixEnviroMap() = default;
  NubrixEnviroMap(ColorOrMap const& inner, TexData* texData) : mInner(inner), mTexData(texData) {}
  NubrixEnviroMap(ColorOrMap const& inner, SharedPtr<VirtualTexData> const& kept)
      : mInner(inner), mTexData(kept->getTexData()), mKept(kept) {}
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override {}

 private:
  ColorOrMap::Evaluator mInner;
  TexData* mTexData = nullptr;
  SharedPtr<VirtualTexData> mKept;  // when nobody else keeps the texture data
};

}
