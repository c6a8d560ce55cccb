/*
 * Turns the settings of the general material into lobes for a shaded point. The constructor
 * compiles the map slots and sets the flags that tell how light may pass; addLobes then hands a
 * weight down from layer to layer, each taking its share and leaving the rest. Light that goes
 * straight through glass gets its colour from getGlassTransmission instead, which uses the same
 * slots and roughness helpers as the lobes. Solid glass swaps its index of refraction on the back
 * side, while thin walls have no inside.
 */
#include "nubrixcore/src/materials/MaterialSlots.h"
#include "nubrixcore/src/materials/Microfacet.h"

namespace Kestal::Nubrix {
namespace {

// The general material, from the top down: reflection, refraction, and below them subsurface light, translucency and
// the diffuse base.
class NativeMaterial final : public SurfaceMaterial {
 public:
  // Slots go through slot() and bump() of the base rather than being built directly, so that the
  // base learns what they need. A missing Abbe number gives dispersion 0, and one of 50 gives
  // 0.02.
  explicit NativeMaterial(NativeMtlData const& data)
      : SurfaceMaterial(data.common.get()),
        mDiffuse(slot(data.diffuse.get())),
        mTranslucency(slot(data.translucency.get())),
        mTranslucencyFraction(slot(data.translucencyFraction.get())),
        mReflect(slot(data.reflect.get())),
        mReflectGlossiness(slot(data.reflectGlossiness.get())),
        mFresnelIor(slot(data.fresnelIor.get())),
        mRefract(slot(data.refract.get())),
        mRefractGlossiness(slot(data.refractGlossiness.get())),
        mRefractIor(slot(data.refractIor.get())),
        mSssAmount(slot(data.sssAmount.get())),
        mSssDiffuse(slot(data.sssDiffuse.get())),
        mSssScatterColor(slot(data.sssScatterColor.get())),
        mSssRadius(slot(data.sssRadius.get())),
        mAnisotropy(slot(data.anisotropy.get()), slot(data.anisotropyRotation.get()), data.anisotropyMode.get(),
                    data.anisotropyIndex.get()),
        mBump(bump(data.bump.get())),
        mGlassMode(data.glassMode.get()),
        mAlphaFactor(data.lobeType.get() == BsdfLobeType::Phong ? 0.85f : 1),
        mKeepsEnergy(data.bsdfFlags.get().has(BsdfFlag::Physical)),
        mDispersion(data.abbeNumber.get() ? 1 / std::max(*data.abbeNumber.get(), 1.f) : 0) {
    alpha = AlphaInteraction(int(data.alphaInteraction.get()) & 3);
    // Active anisotropy sets the flag even if its amount and rotation are plain constants.
    usesMaps |= mAnisotropy.isActive();
    // A refraction colour with a map counts as glass here, whatever the map holds; addLobes
    // decides again at each point.
    if (!mRefract.isZero() && mGlassMode != GlassMode::Traced) {
      blocksLight = false;
      hasStraightGlass = true;
      hasSolidGlass = mGlassMode != GlassMode::ThinWalled;
    }
    isClear |= !mRefract.isZero();
    splitsLight = mDispersion > 0;
    setEmission(data.emission.get());
    // A thin wall encloses no volume that a medium could fill.
    if (mGlassMode != GlassMode::ThinWalled) setMedium(data.medium.get());
  }

  // One each for reflection, refraction, subsurface light, translucency and the diffuse base; a
  // further layer in addLobes has to be counted here.
  int getLobeCount() const override { return 5; }

  void addLobes(MaterialPoint const& point, float weight, Bsdf& bsdf) const override {
    Dir const matt = mBump.getNormal(point), normal = bsdf.getUsableNormal(matt);

    // What the reflection leaves goes on to the refraction, what that leaves to the base.
    float rest = weight;
    Rgb refract = mRefract.getColor(point);
    bool isGlass = getStrongestShare(refract) > 0;
    if (!mReflect.isZero()) rest = addReflection(point, weight, normal, isGlass, bsdf);
    if (isGlass) {
      Lobe* lobe = addGlass(point, refract * rest, normal, bsdf);
      // Has to follow both adds, because it joins the refraction to the reflection lobe before it.
      if (lobe && getStrongestShare(mReflect.getColor(point)) >= 1) joinRefraction(*lobe, bsdf);
      // The strongest channel decides for all three: a refraction colour of (0.2, 0.5, 0.3) leaves
      // half to the base. The share is capped at 1, so the rest can't turn negative.
      rest *= 1 - getStrongestShare(refract);
      if (rest <= 0) return;
    }
    // With a rest of 1, subsurface 0.4 and translucency 0.25, the layers get 0.4, then 0.6 x 0.25
    // = 0.15, and the diffuse base 0.45, which makes 1 again.
    float subsurface = mSssAmount.getShare(point), translucent = mTranslucencyFraction.getShare(point);
    if (subsurface > 0) {
      Rgb scatter = mSssScatterColor.getColor(point);
      // Scales the scatter colour so that its strongest channel gets the set radius: (0.5, 0.25,
      // 0.1) with radius 2 becomes (2, 1, 0.4). The floor of 0.01 keeps black from dividing by
      // zero.
      float radius = mSssRadius.getNumber(point) / std::max(getStrongestShare(scatter), 0.01f);
      addSubsurface(bsdf, mSssDiffuse.getColor(point) * (rest * subsurface), scatter * radius, matt);
      rest *= 1 - subsurface;
    }
    if (translucent > 0) {
      Rgb color = mTranslucency.getColor(point) * (rest * translucent);
      if (Lobe* lobe = bsdf.add(Lobe::Kind::Diffuse, BsdfComp::translucency, color, matt)) lobe->isFar = true;
    }
    bsdf.add(Lobe::Kind::Diffuse, BsdfComp::diffuse, mDiffuse.getColor(point) * (rest * (1 - translucent)), matt);
  }

  // Takes the reflected part off the refraction colour: 0.9 under a white reflection with a mean
  // Fresnel term of 0.04 leaves 0.9 x 0.96 = 0.864. Traced glass gives black, as its light comes
  // by refracted rays.
  Rgb getGlassTransmission(MaterialPoint const& point) const override {
    if (mGlassMode == GlassMode::Traced) return {};
    Rgb refract = mRefract.getColor(point);
    if (mReflect.isZero() || getStrongestShare(refract) <= 0) return refract;
    // Straight light ignores that rays inside may not get out of clear glass.
    float const cosine = std::min(std::abs(dot(point.normal, point.outgoing)), 1.f),
                ior = std::max(mFresnelIor.getNumber(point), 0.01f),
                amount = getStrongestShare(mReflect.getColor(point));
    if (hasSolidGlass && point.hit.backside)
      refract = refract * (1 - amount * getShareSentBack(cosine, getRefractAlpha(point), ior));
    return refract * (1 - amount * Microfacet::getMeanFresnel(cosine, getReflectAlpha(point), ior));
  }

  float getRefractionIor(MaterialPoint const& point) const override {
    float ior = std::max(mRefractIor.getNumber(point), 0.01f);
    return point.hit.backside ? 1 / ior : ior;
  }

  // The component is the index, so the slots must stand in the order of BsdfComp's values.
  Rgb getSourceColor(MaterialPoint const& point, BsdfComp component) const override {
    CompiledSlot const* slots[] = {&mDiffuse, &mTranslucency, &mReflect, &mRefract};
    return slots[int(component)]->getColor(point);
  }

 private:
  float getReflectAlpha(MaterialPoint const& point) const {
    return getAlpha(1 - mReflectGlossiness.getNumber(point), point) * mAlphaFactor;
  }
  float getRefractAlpha(MaterialPoint const& point) const {
    return getAlpha(1 - mRefractGlossiness.getNumber(point), point);
  }

  // Answers what is left of the weight.
  float addReflection(MaterialPoint const& point, float weight, Dir const& normal, bool isGlass, Bsdf& bsdf) const {
    Rgb color = mReflect.getColor(point);
    float ior = std::max(mFresnelIor.getNumber(point), 0.01f);
    // True for a bent ray that meets solid glass from inside. The index is then inverted: 1.5
    // becomes 0.667, and below a cosine of about 0.745 fresnel() reflects everything.
    bool leavesGlass = isGlass && point.hit.backside && !point.passesStraight && mGlassMode != GlassMode::ThinWalled;
    if (!leavesGlass)
      return addDielectric(bsdf, point, color, weight, normal, getReflectAlpha(point), ior, &mAnisotropy, mKeepsEnergy);
    // Facets that let light out also mirror it: below a polish of its own, frosted glass would never let it go.
    return addDielectric(bsdf, point, color, weight, normal, getRefractAlpha(point), 1 / ior, nullptr, mKeepsEnergy);
  }

  Lobe* addGlass(MaterialPoint const& point, Rgb const& color, Dir const& normal, Bsdf& bsdf) const {
    Lobe* lobe = bsdf.add(Lobe::Kind::Refraction, BsdfComp::refract, color, normal);
    if (!lobe) return nullptr;
    // Straight rays get no roughness here and index 1 below, so they keep their direction.
    lobe->alphaX = lobe->alphaY = point.passesStraight ? 0 : getRefractAlpha(point);
    lobe->isThin = mGlassMode == GlassMode::ThinWalled;
    if (lobe->isThin) return lobe;
    float ior = std::max(mRefractIor.getNumber(point), 0.01f);
    // Wavelength 1 keeps the set index. With ior 1.5 and Abbe number 25, wavelength 2 gets 1.5 +
    // 0.5 x 0.04 x 0.5 = 1.51. This comes before the inversion, so both sides of the glass bend by
    // the same index.
    if (mDispersion > 0) { ior += (ior - 1) * mDispersion * 0.5f * float(point.wavelength - 1); }
    lobe->ior = point.passesStraight ? 1 : point.hit.backside ? 1 / ior : ior;
    return lobe;
  }

  CompiledSlot mDiffuse, mTranslucency, mTranslucencyFraction, mReflect, mReflectGlossiness, mFresnelIor, mRefract,
      mRefractGlossiness, mRefractIor, mSssAmount, mSssDiffuse, mSssScatterColor, mSssRadius;
  CompiledAnisotropy mAnisotropy;
  CompiledBump mBump;
  GlassMode mGlassMode;
  float mAlphaFactor;
  bool mKeepsEnergy;
  float mDispersion;
};

}

AutoPtr<CompiledMaterial> compileNative(NativeMtlData const& data) {
  return AutoPtr<CompiledMaterial>(new NativeMaterial(data));
}

}
