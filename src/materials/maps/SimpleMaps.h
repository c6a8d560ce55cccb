#pragma once

#include "materials/maps/AbstractCinemaMap.h"

namespace Kestal::Nubrix {

class SimpleColorMap : public EntityClass<SimpleColorMap, AbstractCinemaMap> {
 public:
  SimpleColorMap() = default;
  explicit SimpleColorMap(Rgb const& color);
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Vector evalOutput(ChannelData&) const override;
  Rgb const& getColor() const { return mColor; }

 private:
  Rgb mColor;
  float mMono = 0;
};

// texture x multiplier + offset
struct MixInfo {
  Float4 colorOffset{0, 0, 0, 0}, colorMultiplier{1, 1, 1, 1};
  float monoOffset = 0, monoMultiplier = 1;
};

// Samples a host shader through the host, for previews and for shaders that the host evaluates.
class ExternalColorMixMap : public EntityClass<ExternalColorMixMap, AbstractCinemaMap> {
 public:
  ExternalColorMixMap() = default;
  ExternalColorMixMap(BaseShader* shader, MixInfo const& mix) : mShader(shader), mMix(mix) {}
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Vector evalOutput(ChannelData&) const override;
  void detachFromRenderContext(MaterialPool*) override;
  BaseShader* getShader() const { return mShader; }
  MixInfo const& getMix() const { return mMix; }
  static thread_local ChannelData* sChannelData;  // of the host sampling call in progress, the innermost one

 private:
  BaseShader* mShader = nullptr;
  MixInfo mMix;
};

}
