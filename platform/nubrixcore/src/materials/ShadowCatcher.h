#pragma once

#include "nubrixcore/src/materials/MaterialSlots.h"

namespace Kestal::Nubrix {

// Shows a backdrop with the shadows and reflections that the scene casts on it. The integrator measures how much of the
// light arrives; this class says what that means for the picture.
class ShadowCatcher final : public SurfaceMaterial {
 public:
  explicit ShadowCatcher(ShadowCatcherMtlData const&);
  int getLobeCount() const override { return 2; }
  void addLobes(MaterialPoint const& point, float weight, Bsdf& bsdf) const override {
    addLobes(point, weight, Rgb(1, 1, 1), bsdf);
  }
  void addLobes(MaterialPoint const&, float weight, Rgb const& color, Bsdf&) const;  // diffuse, below the reflection

  ShadowCatcherMtlData::ShadingMode const shading;
  ShadowCatcherMtlData::ProjectMode const projection;
  bool const receivesIndirectLight;
  float const strength;
  bool const hasEnvironment;
  bool hasBackdrop() const { return !mBackdrop.isZero(); }
  Rgb getBackdrop(MaterialPoint const& point) const { return mBackdrop.getColor(point); }
  Rgb getEnvironment(MaterialPoint const& point) const { return mEnvironment.getColor(point); }

 private:
  CompiledSlot mBackdrop, mEnvironment, mReflection, mIor, mGlossiness;
  CompiledBump mBump;
};

}
