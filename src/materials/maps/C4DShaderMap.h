#pragma once

#include "foundation/Optional.h"
#include "materials/maps/AbstractCinemaMap.h"
#include "materials/maps/C4DShaderHolder.h"

namespace Kestal::Nubrix {

// Evaluates a host shader inside the core, on its worker threads, through the host's own sampling.
class C4DShaderMap : public EntityClass<C4DShaderMap, AbstractCinemaMap> {
 public:
  C4DShaderMap() = default;
  C4DShaderMap(MaterialPool&, SharedPtr<C4DShaderHolder> const&, MapProperties);
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  EntityHolder<IMap> getMapVariation(MapVariation, SharedPtr<VirtualTexData>) const override;
  void detachFromRenderContext(MaterialPool*) override;
  BaseShader* getShader() const;  // null once detached

 private:
  struct RenderContext {
    MaterialPool* pool;
    MapProperties properties;
  };

  // Images may leave out details that are smaller than so much of the ray's width.
  static constexpr float EVERY_DETAIL = 0;
  RgbAlpha sample(IShadeContext const&, MapCache*, float detailWidth) const;
  Optional<Rgb> sampleImageOnMesh(BaseShader&, IShadeContext const&, float detailWidth) const;

  SharedPtr<C4DShaderHolder> mHolder;
  bool mIsNoiseShader = false, mIsImage = false, mIsBlurred = false;
  Optional<RenderContext> mRenderContext;
  SharedPtr<VirtualTexData> mVirtualTexData;  // set in a variation for another texture space
};

}
