/*
 * Turns the settings of a physical material into the weighted lobes of a Bsdf. The constructor
 * compiles the settings into slots and sets flags of the base class; addLobes then works at one
 * shading point and hands a weight downwards. Sheen and coating take their part first, metalness
 * splits what is left, and the dielectric branch divides its portion between reflection,
 * refraction, subsurface, translucency and diffuse. Refraction that is not traced is answered by
 * getGlassTransmission, which goes through the same layers and must stay in step with addLobes.
 */
#include "nubrixcore/src/materials/MaterialSlots.h"
#include "nubrixcore/src/materials/Microfacet.h"

namespace Kestal::Nubrix {
namespace {

Rgb squared(Rgb const& c) { return c * c; }
Rgb divided(Rgb const& a, Rgb const& b) { return {a.r / b.r, a.g / b.g, a.b / b.b}; }

// Reflectance of a metal at an angle, polarisations averaged.
Rgb getMetalReflectance(Rgb const& n, Rgb const& k, float cosine) {
  // Both polarisations are built from n squared plus k squared and from twice n times the cosine,
  // channel by channel. With n = 1.5, k = 0 and cosine 1 the sum is 2.25 and twice is 3, so both
  // fractions are 0.25 / 6.25 and the result is 0.04.
  Rgb c2 = Rgb(1, 1, 1) * (cosine * cosine), sum = squared(n) + squared(k), twice = n * (2 * cosine), one(1, 1, 1);
  Rgb parallel = divided(sum * c2 - twice + one, sum * c2 + twice + one);
  return (parallel + divided(sum - twice + c2, sum + twice + c2)) * 0.5f;
}

// The physical material, from the top down: sheen, coating, and below them metal or dielectric.
class PhysicalMaterial final : public SurfaceMaterial {
 public:
  explicit PhysicalMaterial(PhysicalMtlData const& data)
      : SurfaceMaterial(data.common.get()),
        mMetalness(slot(data.metalness.get())),
        mBaseColor(slot(data.baseColor.get())),
        mRoughness(slot(data.baseRoughness.get())),
        mIor(slot(data.baseIor.get())),
        mEdgeColor(slot(data.edgeColor.get())),
        mComplexN(slot(data.complexIorN.get())),
        mComplexK(slot(data.complexIorK.get())),
        mRefraction(slot(data.refractionAmount.get())),
        mRefractionColor(slot(data.refractionColor.get())),
        mTranslucency(slot(data.translucencyFraction.get())),
        mTranslucencyColor(slot(data.translucencyColor.get())),
        mCoating(slot(data.coatingAmount.get())),
        mCoatingRoughness(slot(data.coatingRoughness.get())),
        mCoatingIor(slot(data.coatingIor.get())),
        mCoatingColor(slot(data.coatingColor.get())),
        mSheen(slot(data.sheenAmount.get())),
        mSheenColor(slot(data.sheenColor.get())),
        mSheenRoughness(slot(data.sheenRoughness.get())),
        mSssAmount(slot(data.sssAmount.get())),
        mSssScatterColor(slot(data.sssScatterColor.get())),
        mSssRadius(slot(data.sssRadius.get())),
        mAnisotropy(slot(data.anisotropy.get()), slot(data.anisotropyRotation.get()), data.anisotropyMode.get(),
                    data.anisotropyIndex.get()),
        mBump(bump(data.baseBump.get())),
        mCoatingBump(bump(data.coatingBump.get())),
        mIsGlossiness(data.roughnessMode.get() == PhysicalMtlData::RoughnessMode::Glossiness),
        mIsSpecular(data.iorMode.get() == PhysicalMtlData::IorMode::Specular),
        mIsThin(data.thinWalled.get()),
        mIsTraced(data.refractionFlag.get() && !mIsThin),
        mHasComplexIor(data.metalReflectionMode.get() == PhysicalMtlData::MetalReflection::Mode::ComplexIor),
        mDispersion(data.dispersionEnabled.get() ? 1 / std::max(data.abbeNumber.get(), 1.f) : 0) {
    // The mask keeps the two lowest bits, so the converted value lies between 0 and 3.
    alpha = AlphaInteraction(int(data.alphaInteraction.get()) & 3);
    usesMaps |= mAnisotropy.isActive();
    // Refraction that is not traced lets light through in a straight line, so the material may not
    // count as a blocker. A thin wall always belongs here, because mIsTraced is false for it. Pure
    // metal is left out, since its dielectric part has no weight.
    if (!mRefraction.isZero() && !mIsTraced && !mMetalness.isOne()) {
      blocksLight = false;
      hasStraightGlass = true;
      hasSolidGlass = !mIsThin;
    }
    isClear |= !mRefraction.isZero() && !mMetalness.isOne();
    splitsLight = mDispersion > 0;
    setEmission(data.emission.get());
    if (!mIsThin) setMedium(data.medium.get());
  }

  // The layers are sheen, coating, metal, base reflection, refraction, subsurface, translucency
  // and diffuse: eight when each adds one lobe. A new layer has to raise this number.
  int getLobeCount() const override { return 8; }

  void addLobes(MaterialPoint const& point, float weight, Bsdf& bsdf) const override {
    Dir const matt = mBump.getNormal(point), normal = bsdf.getUsableNormal(matt);
    float rest = addSheen(point, weight, normal, bsdf);
    Rgb tint(1, 1, 1);
    if (float coating = mCoating.getShare(point); coating > 0) {
      // Without a bump map of its own the coating follows the normal of the base, bumps included.
      Dir coatingNormal = mCoatingBump.usesMap() ? bsdf.getUsableNormal(mCoatingBump.getNormal(point)) : normal;
      float left = addDielectric(bsdf, point, Rgb(1, 1, 1), rest * coating, coatingNormal,
                                 getAlpha(getRoughness(mCoatingRoughness, point), point), getIor(mCoatingIor, point));
      // The uncoated part passes on whole, the coated part only what its reflection left. With
      // rest 1, coating 0.5 and 0.48 left of the coated half, 0.98 goes on to the base.
      rest = rest * (1 - coating) + left;
      tint = getCoatingTint(point, coating);
    }
    // Metal and dielectric may both be present: at metalness 0.25 the metal gets a quarter of the
    // rest and the dielectric base three quarters, so the split itself neither adds nor loses
    // light.
    float metalness = mMetalness.getShare(point), alpha = getAlpha(getRoughness(mRoughness, point), point);
    if (metalness > 0) addMetal(point, tint * (rest * metalness), normal, alpha, bsdf);
    if (metalness < 1) addDielectricBase(point, tint, rest * (1 - metalness), normal, matt, alpha, bsdf);
  }

  // Multiplies what each layer lets through on a straight way. Traced refraction gives an empty
  // colour here, because its light is carried by the refraction lobe instead.
  Rgb getGlassTransmission(MaterialPoint const& point) const override {
    float share = mRefraction.getShare(point) * (1 - mMetalness.getShare(point));
    if (mIsTraced || share <= 0) return {};
    float cosine = std::min(std::abs(dot(point.normal, point.outgoing)), 1.f);
    auto getPassed = [&](CompiledSlot const& roughness, CompiledSlot const& ior) {
      return 1 -
             Microfacet::getMeanFresnel(cosine, getAlpha(getRoughness(roughness, point), point), getIor(ior, point));
    };
    Rgb passed = getRefractionTint(point) * (share * getPassed(mRoughness, mIor));
    // Solid glass loses a further share where the ray meets the back side. A thin wall has no such
    // second surface to account for.
    if (hasSolidGlass && point.hit.backside)
      passed = passed *
               (1 - getShareSentBack(cosine, getAlpha(getRoughness(mRoughness, point), point), getIor(mIor, point)));
    // The bare part of the surface passes light unhindered: with coating 0.5 and 0.96 passed by
    // the coat, the factor is 0.5 + 0.48 = 0.98, before the tint.
    if (float coating = mCoating.getShare(point); coating > 0)
      passed =
          passed * getCoatingTint(point, coating) * (1 - coating + coating * getPassed(mCoatingRoughness, mCoatingIor));
    if (float sheen = mSheen.getShare(point); sheen > 0)
      passed = passed * (1 - getStrongestShare(mSheenColor.getColor(point) * sheen * getSheenAlbedo(point, cosine)));
    return passed;
  }
  float getRefractionIor(MaterialPoint const& point) const override {
    float ior = getIor(mIor, point);
    return point.hit.backside ? 1 / ior : ior;
  }
  // The reflected colour blends from white for a dielectric to the base colour for metal. At
  // metalness 0.25 a base of 0.8 gives 0.2 + 0.75 = 0.95.
  Rgb getSourceColor(MaterialPoint const& point, BsdfComp component) const override {
    switch (component) {
      case BsdfComp::translucency:
        return mTranslucencyColor.getColor(point);
      case BsdfComp::refract:
        return getRefractionTint(point) * mRefraction.getShare(point);
      case BsdfComp::reflect: {
        float metalness = mMetalness.getShare(point);
        return mBaseColor.getColor(point) * metalness + Rgb(1, 1, 1) * (1 - metalness);
      }
      default:
        return mBaseColor.getColor(point) * (1 - mMetalness.getShare(point));
    }
  }

 private:
  float getRoughness(CompiledSlot const& slot, MaterialPoint const& point) const {
    float value = slot.getNumber(point);
    return mIsGlossiness ? 1 - value : value;
  }
  // In specular mode the value scales a reflectance of 0.08 at normal incidence, and the index is
  // solved from it: 0.5 gives 0.04, root 0.2 and index 1.2 / 0.8 = 1.5. The cap of 0.98 keeps the
  // divisor above zero. The floor of 0.01 in the other mode matters because callers take 1 / ior.
  float getIor(CompiledSlot const& slot, MaterialPoint const& point) const {
    float value = slot.getNumber(point);
    if (!mIsSpecular) return std::max(value, 0.01f);
    float root = std::min(std::sqrt(0.08f * value), 0.98f);
    return (1 + root) / (1 - root);
  }
  Rgb getCoatingTint(MaterialPoint const& point, float coating) const {
    return Rgb(1, 1, 1) * (1 - coating) + mCoatingColor.getColor(point) * coating;
  }
  float getSheenAlbedo(MaterialPoint const& point, float cosine) const {
    return Microfacet::getSheenAlbedo(cosine, std::clamp(getRoughness(mSheenRoughness, point), 0.f, 1.f));
  }
  Rgb getRefractionTint(MaterialPoint const& point) const { return mRefractionColor.getColor(point); }

  // Returns the weight left for the layers below. It is one number for the three channels, so the
  // strongest channel decides: a share of (0.2, 0.04, 0.04) from weight 1 leaves 0.8. If no lobe
  // could be added, the whole weight goes on.
  float addSheen(MaterialPoint const& point, float weight, Dir const& normal, Bsdf& bsdf) const {
    float amount = mSheen.getShare(point);
    if (amount <= 0) return weight;
    Rgb color = mSheenColor.getColor(point) * (amount * weight);
    Lobe* lobe = bsdf.add(Lobe::Kind::Sheen, BsdfComp::reflect, color, normal);
    if (!lobe) return weight;
    lobe->alphaX = lobe->alphaY = std::clamp(getRoughness(mSheenRoughness, point), 0.f, 1.f);
    float albedo = getSheenAlbedo(point, std::clamp(dot(normal, point.outgoing), 0.f, 1.f));
    // An albedo above 1 is divided out here, so that the share on the next line cannot exceed the
    // colour put in.
    lobe->color = color * (1 / std::max(albedo, 1.f));
    lobe->share = lobe->color * albedo;
    return std::max(weight - getStrongestShare(lobe->share), 0.f);
  }

  void addMetal(MaterialPoint const& point, Rgb const& weight, Dir const& normal, float alpha, Bsdf& bsdf) const {
    Rgb color, edge(1, 1, 1), dip;
    if (mHasComplexIor) {
      // The exact curve lies below the simple one near the edge; the difference is taken where it is largest.
      constexpr float COSINE = 1 / 7.f, G = 1 - COSINE, G5 = G * G * G * G * G;
      Rgb n = mComplexN.getColor(point), k = mComplexK.getColor(point);
      color = getMetalReflectance(n, k, 1);
      Rgb simple = color * (1 - G5) + edge * G5;
      // The product of x and the sixth power of 1 - x peaks at x = 1/7, which is why COSINE has
      // that value. Dividing the difference by this product gives the factor by which a term of
      // that shape must be subtracted to meet the exact curve at that angle.
      dip = (simple - getMetalReflectance(n, k, COSINE)) * (1 / (COSINE * G5 * G));
    } else {
      color = mBaseColor.getColor(point);
      edge = mEdgeColor.getColor(point);
    }
    float cosine = std::clamp(dot(normal, point.outgoing), 0.f, 1.f), g = 1 - cosine, g5 = g * g * g * g * g;
    // A black base still has its bright edge.
    Lobe* lobe = bsdf.add(Lobe::Kind::Glossy, BsdfComp::reflect, weight, normal);
    if (!lobe) return;
    lobe->alphaX = lobe->alphaY = alpha;
    if (mAnisotropy.isActive()) mAnisotropy.apply(point, *lobe);
    Rgb const reflected = color * (1 - g5) + edge * g5;
    // The lobe is an input here, so its roughness and anisotropy must be set before. Colour, edge
    // and dip are then scaled by the same factor, which keeps the shape of the curve.
    Rgb const all = weight * getAllBounces(*lobe, reflected, cosine);
    lobe->share = weight * reflected;
    lobe->color = all * color;
    lobe->edge = all * edge;
    lobe->dip = all * dip;
  }

  void addDielectricBase(MaterialPoint const& point, Rgb const& tint, float weight, Dir const& normal, Dir const& matt,
                         float alpha, Bsdf& bsdf) const {
    float refraction = mRefraction.getShare(point), ior = getIor(mIor, point);
    // Light leaving a solid body meets the inverse ratio, so the reflection uses 1 / ior: 1.5
    // becomes about 0.667. Thin walls and straight passage keep the index of the front.
    bool leavesGlass = point.hit.backside && !point.passesStraight && refraction > 0 && !mIsThin;
    float rest = addDielectric(bsdf, point, tint, weight, normal, alpha, leavesGlass ? 1 / ior : ior, &mAnisotropy);
    if (refraction > 0) {
      Rgb color = getRefractionTint(point) * tint * (rest * refraction);
      if (Lobe* lobe = bsdf.add(Lobe::Kind::Refraction, BsdfComp::refract, color, normal)) {
        lobe->alphaX = lobe->alphaY = point.passesStraight ? 0 : alpha;
        lobe->isThin = mIsThin;
        // Wavelength 1 keeps the index. With ior 1.5, an Abbe number of 50 and wavelength 2, it
        // grows by 0.5 * 0.02 * 0.5 = 0.005. This has to come before the inversion on the back
        // side.
        if (mDispersion > 0 && !mIsThin) { ior += (ior - 1) * mDispersion * 0.5f * float(point.wavelength - 1); }
        // An index of 1 together with zero roughness leaves the ray's direction unchanged.
        lobe->ior = point.passesStraight ? 1 : point.hit.backside ? 1 / ior : ior;
        joinRefraction(*lobe, bsdf);
      }
      rest *= 1 - refraction;
    }
    if (rest <= 0) return;
    Rgb base = mBaseColor.getColor(point) * tint;
    if (float subsurface = mSssAmount.getShare(point); subsurface > 0) {
      Rgb scatter = mSssScatterColor.getColor(point);
      // Scaled so that the strongest channel gets exactly the radius of the slot, as long as it is
      // at least 0.01: scatter (0.5, 0.25, 0.1) with radius 2 gives (2, 1, 0.4). The floor avoids
      // a division by zero for black.
      float radius = mSssRadius.getNumber(point) / std::max(getStrongestShare(scatter), 0.01f);
      addSubsurface(bsdf, base * (rest * subsurface), scatter * radius, matt);
      // Each step takes its share of what the one before left. With rest 1 and both subsurface and
      // translucency at 0.5, they get 0.5 and 0.25, and diffuse the last 0.25.
      rest *= 1 - subsurface;
    }
    if (float translucent = mTranslucency.getShare(point); translucent > 0) {
      Rgb color = mTranslucencyColor.getColor(point) * tint * (rest * translucent);
      if (Lobe* lobe = bsdf.add(Lobe::Kind::Diffuse, BsdfComp::translucency, color, matt)) lobe->isFar = true;
      rest *= 1 - translucent;
    }
    bsdf.add(Lobe::Kind::Diffuse, BsdfComp::diffuse, base * rest, matt);
  }

  CompiledSlot mMetalness, mBaseColor, mRoughness, mIor, mEdgeColor, mComplexN, mComplexK, mRefraction,
      mRefractionColor, mTranslucency, mTranslucencyColor, mCoating, mCoatingRoughness, mCoatingIor, mCoatingColor,
      mSheen, mSheenColor, mSheenRoughness, mSssAmount, mSssScatterColor, mSssRadius;
  CompiledAnisotropy mAnisotropy;
  CompiledBump mBump, mCoatingBump;
  // Members are initialised in the order of declaration, and mIsTraced reads mIsThin, so mIsThin
  // must stay in front of it.
  bool mIsGlossiness, mIsSpecular, mIsThin, mIsTraced, mHasComplexIor;
  // Zero switches dispersion off; otherwise it is one divided by the Abbe number, at most 1.
  float mDispersion;
};

}

AutoPtr<CompiledMaterial> compilePhysical(PhysicalMtlData const& data) {
  return AutoPtr<CompiledMaterial>(new PhysicalMaterial(data));
}

}
