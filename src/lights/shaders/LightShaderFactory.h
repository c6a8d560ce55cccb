#pragma once

#include "nubrix/utils/VDPool.h"
#include "nubrixcore/LightShader.h"

// Host lights evaluated by the host, for the core. The ray light must outlive its shader.
namespace Kestal::Nubrix {

class C4DShaderBase : public ILightShader {
 public:
  explicit C4DShaderBase(RayLight const&);

 protected:
  void calculateBsdf(IShadeContext const&, Dir const& towardsLight, BsdfComponents&) const;
  void calculateShadowTransport(IShadeContext const&, Vector const& position, WideRGB& transport) const;
  RayLight const& mLight;
  WideRGB mColor, mShadowFactor;
};

class C4DLightShader : public C4DShaderBase {
 public:
  C4DLightShader(MaterialPool&, RayLight const&);
  BsdfComponents getIllumination(IShadeContext const&, WideRGB& transport) const override;

 private:
  SharedMaterialTLS& mHostData;
};

// Distant and parallel lights.
class C4DInfiniteLightShader : public C4DShaderBase {
 public:
  C4DInfiniteLightShader(MaterialPool&, RayLight const&);
  BsdfComponents getIllumination(IShadeContext const&, WideRGB& transport) const override;

 private:
  Dir mTowardsLight, mOffsetAxis1, mOffsetAxis2;
  float mAngularSine = 0;
  Pos mReference;
  float mReach = 0;  // half the size of the scene that a distant light shone on at first
};

}
namespace LightShaderFactory {
Kestal::AutoPtr<Kestal::Nubrix::ILightShader> createC4DLightShader(Kestal::Nubrix::MaterialPool&, RayLight const&);
}
