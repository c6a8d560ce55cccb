#pragma once

#include "nubrixcore/src/materials/MaterialCompile.h"

// The pieces that compiled materials are made of.
namespace Kestal::Nubrix {

// A map slot with constant maps folded into its constant. Answers are finite and not negative.
class CompiledSlot {
 public:
  explicit CompiledSlot(MaterialMapSlot const&);
  bool usesMap() const { return bool(mEvaluator.map); }
  bool isZero() const { return !usesMap() && mColor == Rgb() && mNumber == 0; }
  bool isOne() const { return !usesMap() && mNumber >= 1; }
  Rgb getColor(MaterialPoint const& point) const { return usesMap() ? evaluateColor(point) : mColor; }
  float getNumber(MaterialPoint const& point) const { return usesMap() ? evaluateNumber(point) : mNumber; }
  float getShare(MaterialPoint const& point) const { return std::min(getNumber(point), 1.f); }
  MaterialMapSlot::Evaluator const& getEvaluator() const { return mEvaluator; }

 private:
  Rgb evaluateColor(MaterialPoint const&) const;
  float evaluateNumber(MaterialPoint const&) const;
  MaterialMapSlot::Evaluator mEvaluator;
  Rgb mColor;
  float mNumber;
};

class CompiledBump {
 public:
  explicit CompiledBump(BumpData const&);
  bool usesMap() const { return bool(mMap.map); }
  // The point's normal with the bump, for matt light. What mirrors needs Bsdf::getUsableNormal of it: the viewer may
  // see its back.
  Dir getNormal(MaterialPoint const&) const;

 private:
  ColorOrMap::Evaluator mMap;
  float mIntensity = 0;
};

struct CompiledEmission {
  CompiledSlot color;
  float exponent = 0;  // radiance x cosine^exponent
  bool isTwoSided, isShadowless, makesCaustics;
  bool lightsOthers;  // false: only seen
  bool isSampled;     // false: surface rays find it
  EntityHolder<Io::IesLight> profile;
  ExcludedNodes excluded;
  bool hasExclusions;

  explicit CompiledEmission(EmissionData const&);
  Rgb getRadiance(MaterialPoint const&) const;
};

// Base of the materials that have a surface: opacity, displacement, names, emission, medium.
class SurfaceMaterial : public CompiledMaterial {
 public:
  ~SurfaceMaterial() override;
  float getOpacity(MaterialPoint const&) const override;
  Rgb getEmission(MaterialPoint const&) const override;

 protected:
  explicit SurfaceMaterial(CommonMtlData const&);
  void setEmission(EmissionData const&);
  void setMedium(EntityHolder<IMediumParams> const&);
  // Compiles a member and notes whether it needs the shade context.
  CompiledSlot slot(MaterialMapSlot const&);
  CompiledBump bump(BumpData const&);

 private:
  CompiledSlot mOpacity;
  bool mOpacityClip;
  Optional<CompiledDisplacement> mDisplacement;
  Optional<CompiledEmission> mEmission;
  AutoPtr<CompiledMedium> mMedium;
};

// Direction and strength of brushed surfaces.
class CompiledAnisotropy {
 public:
  CompiledAnisotropy(CompiledSlot amount, CompiledSlot rotation, BsdfAnisotropyMode, int index);
  bool isActive() const { return mIsActive; }
  void apply(MaterialPoint const&, Lobe&) const;  // from the lobe's alphaX

 private:
  CompiledSlot mAmount, mRotation;
  BsdfAnisotropyMode mMode;
  int mIndex;
  bool mIsActive;
};

float getStrongestShare(Rgb const& color);  // largest channel, at most 1
float getAlpha(float roughness, MaterialPoint const&);
// All light that the facets of a rough lobe send on, relative to the first bounce. What masking keeps between them
// comes out after more, each of which takes on the colour.
Rgb getAllBounces(Lobe const&, Rgb const& color, float cosine);
// Reflection off a dielectric layer that gets `weight` of the light. Returns what it leaves for the layers below.
float addDielectric(Bsdf&, MaterialPoint const&, Rgb const& color, float weight, Dir const& normal, float alpha,
                    float ior, CompiledAnisotropy const* = nullptr, bool keepsEnergy = true);
// Lets light into frosted glass through the facets that mirror the rest, if the lobe before it does so.
void joinRefraction(Lobe& refraction, Bsdf const&);
// Straight light through frosted glass: the share of it that the far surface, seen from inside at this cosine of the
// outer angle, sends back the way it came because it is rough.
float getShareSentBack(float cosine, float alpha, float ior);
// Sheds light inside the surface; without a radius worth it that is the diffuse lobe.
void addSubsurface(Bsdf&, Rgb const& color, Rgb const& radius, Dir const& normal);

AutoPtr<CompiledMaterial> compileNative(NativeMtlData const&);
AutoPtr<CompiledMaterial> compilePhysical(PhysicalMtlData const&);
AutoPtr<CompiledMaterial> compileSkin(SkinMtlData const&);
AutoPtr<CompiledMaterial> compileHair(HairMtlData const&);
AutoPtr<CompiledMaterial> compileShadowCatcher(ShadowCatcherMtlData const&);

}
