/*
 * Builds the lobes of two special materials, skin and hair, from compiled map slots. Skin passes a
 * weight down through its reflections and splits what is left between scattering depths and a
 * diffuse base. Hair splits its weight between a diffuse part and three paths of light through the
 * fibre, whose shares add up to what the diffuse part leaves. Hair lobes are shaped around the
 * fibre's tangent, so hair needs the shade context even without maps.
 */
#include "nubrixcore/src/materials/HairBsdf.h"
#include "nubrixcore/src/materials/MaterialSlots.h"
#include "nubrixcore/src/materials/Microfacet.h"

namespace Kestal::Nubrix {
namespace {

// Skin: two reflections over three depths of scattered light and a diffuse rest.
class SkinMaterial final : public SurfaceMaterial {
 public:
  explicit SkinMaterial(SkinMtlData const& data)
      : SurfaceMaterial(data.common.get()),
        mColor(slot(data.skinColor.get())),
        mAmount(slot(data.sssAmount.get())),
        mBump(bump(data.bump.get())),
        mRadiusScale(data.sssFactor.get()) {
    // The order of the slots gives Layer its meaning, and it differs between the two lists.
    for (auto const& layer : data.sssLayers.get())
      mDepths.push_back({slot(layer.color), slot(layer.radius), slot(layer.amount)});
    for (auto const& layer : data.reflectionLayers.get())
      mReflections.push_back({slot(layer.amount), slot(layer.valueA), slot(layer.valueB)});
  }
  // Two reflections, three depths and the diffuse rest.
  int getLobeCount() const override { return 6; }

  void addLobes(MaterialPoint const& point, float weight, Bsdf& bsdf) const override {
    Dir const matt = mBump.getNormal(point), normal = bsdf.getUsableNormal(matt);
    float rest = weight;
    for (Layer const& layer : mReflections) {
      float amount = layer.first.getShare(point);
      if (amount <= 0) continue;
      float alpha = getAlpha(1 - layer.third.getNumber(point), point),
            ior = std::max(layer.second.getNumber(point), 1.f);
      // Each reflection gets only what the one above it let through, so the order of the list
      // matters. An index of 1, the floor set above, reflects nothing.
      rest = addDielectric(bsdf, point, Rgb(1, 1, 1) * amount, rest, normal, alpha, ior);
    }
    Rgb skin = mColor.getColor(point);
    float amount = mAmount.getShare(point), total = 0;
    // Layer amounts count relative to their sum: 1, 2 and 1 with an overall amount of 0.8 give
    // shares of 0.2, 0.4 and 0.2, and the diffuse base keeps 0.2. If they sum to 0, nothing
    // scatters and the base gets the whole rest.
    for (Layer const& layer : mDepths) total += layer.third.getNumber(point);
    for (Layer const& layer : mDepths) {
      if (total <= 0 || amount <= 0) break;
      float share = amount * layer.third.getNumber(point) / total,
            radius = layer.second.getNumber(point) * mRadiusScale;
      // Red travels farthest: a radius of 2 becomes (2, 1, 0.7).
      addSubsurface(bsdf, layer.first.getColor(point) * (rest * share), Rgb(1, 0.5f, 0.35f) * radius, matt);
    }
    bsdf.add(Lobe::Kind::Diffuse, BsdfComp::diffuse, skin * (rest * (total > 0 ? 1 - amount : 1)), matt);
  }
  Rgb getSourceColor(MaterialPoint const& point, BsdfComp component) const override {
    return component == BsdfComp::diffuse ? mColor.getColor(point) : Rgb();
  }

 private:
  // In mDepths the slots are colour, radius and amount; in mReflections they are amount, index of
  // refraction and glossiness.
  struct Layer {
    CompiledSlot first, second, third;
  };
  CompiledSlot mColor, mAmount;
  CompiledBump mBump;
  float mRadiusScale;
  std::vector<Layer> mDepths, mReflections;
};

// Hair: light off the fibre, through it, and off its far wall, coloured by pigments on the way.
class HairMaterial final : public SurfaceMaterial {
 public:
  // The back share is clamped because addLobes gives the front 1 minus it. The variation is not,
  // so addLobes keeps the varied pigment from going below 0.
  explicit HairMaterial(HairMtlData const& data)
      : SurfaceMaterial(data.common.get()),
        mTint(slot(data.tint.get())),
        mDiffuse(slot(data.diffuse.get())),
        mIor(slot(data.ior.get())),
        mColoredGlossiness(slot(data.coloredGlossiness.get())),
        mSoftness(slot(data.softness.get())),
        mColorlessGlossiness(slot(data.colorlessGlossiness.get())),
        mShift(slot(data.highlightShift.get())),
        mMelanin(slot(data.melanin.get())),
        mPheomelanin(slot(data.pheomelanin.get())),
        mColorlessTint(slot(data.colorlessTint.get())),
        mColoredTint(slot(data.coloredTint.get())),
        mTransmissionTint(slot(data.transmissionTint.get())),
        mGlint(slot(data.glint.get())),
        mBump(bump(data.bump.get())),
        mVariation(data.pheomelaninExtra.get()),
        mBackShare(std::clamp(data.extraFactor.get(), 0.f, 1.f)) {
    usesMaps = true;  // the fibre's direction comes from the context
    // Fibres scatter what passes through them: nothing is seen behind one.
    if (alpha != AlphaInteraction::Ignored) alpha = AlphaInteraction::Full;
  }
  int getLobeCount() const override { return 5; }

  void addLobes(MaterialPoint const& point, float weight, Bsdf& bsdf) const override {
    // Relief leans the fibre, and so its highlights.
    Dir tangent = Microfacet::normalized(point.context->getBumpBase(0).getColumn(0));
    Dir const normal = mBump.getNormal(point);
    // Takes off the part along the bumped normal, so that the tangent lies in the bumped surface.
    if (mBump.usesMap()) tangent = Microfacet::normalized(tangent - normal * dot(tangent, normal));

    // Absorption by pigments: every strand varies a little, always the same way.
    uint32_t strand = uint32_t(point.context->getPrimitiveIndex()) * 0x9e3779b9u;
    // The top 24 bits of the product, scaled by 2^-23 and less 1, lie from -1 up to just below 1.
    // A variation of 0.3 thus scales the melanin by 0.7 to 1.3; pheomelanin stays as set.
    float vary = 1 + mVariation * (float(strand >> 8) * 0x1p-23f - 1);
    float m = mMelanin.getNumber(point) * 4 * std::max(vary, 0.f), p = mPheomelanin.getNumber(point) * 4;
    Rgb absorption = Rgb(0.419f, 0.697f, 1.37f) * m + Rgb(0.187f, 0.4f, 1.05f) * p;
    // What one pass through the fibre leaves. Melanin 0.25 without variation makes m = 1 and
    // leaves about (0.66, 0.50, 0.25), a brown, since blue is absorbed most.
    Rgb once(std::exp(-absorption.r), std::exp(-absorption.g), std::exp(-absorption.b));
    once = limited(once * mTint.getColor(point));

    float diffuse =
        std::min(std::max({mDiffuse.getColor(point).r, mDiffuse.getColor(point).g, mDiffuse.getColor(point).b}), 1.f);
    // The sine of the angle between view and fibre. Looking along the fibre makes it 0, and
    // fresnel() then reflects everything.
    float across = std::sqrt(std::max(1 - dot(tangent, point.outgoing) * dot(tangent, point.outgoing), 0.f));
    float reflected = Microfacet::fresnel(across * 0.7f, std::max(mIor.getNumber(point), 1.01f));
    // A highlight shift of 1 means 5 degrees. The three paths use -1, 0.5 and 1.5 times that, so
    // their highlights lie apart at -5, 2.5 and 7.5 degrees.
    float fibre = weight * (1 - diffuse), shift = mShift.getNumber(point) * 5 * Microfacet::PI / 180;
    // Full glossiness gives the least width, 0.05; glossiness 0.5 with softness 0.5 gives 0.05 +
    // 0.6 x 0.5 x 0.5 = 0.2.
    auto width = [&](CompiledSlot const& glossiness) {
      return 0.05f +
             0.6f * (1 - std::min(glossiness.getNumber(point), 1.f)) * std::max(mSoftness.getNumber(point), 0.1f);
    };
    using HairBsdf::Path;
    add(bsdf, point, Path::Reflected, BsdfComp::reflect, mColorlessTint, Rgb(1, 1, 1) * (fibre * reflected), tangent,
        width(mColorlessGlossiness), -shift);
    // Light that is not reflected enters and splits in two. Of a fibre weight of 1 with 0.1
    // reflected and no glint, 0.765 passes through and 0.135 turns back inside.
    float entered = fibre * (1 - reflected), inner = 0.15f + 0.25f * mGlint.getShare(point);
    add(bsdf, point, Path::Transmitted, BsdfComp::refract, mTransmissionTint, once * (entered * (1 - inner)), tangent,
        width(mColoredGlossiness) * 0.5f, shift * 0.5f);
    // Light on this path crosses the fibre twice and is absorbed twice, hence the square.
    add(bsdf, point, Path::Inner, BsdfComp::reflect, mColoredTint, once * once * (entered * inner), tangent,
        width(mColoredGlossiness), shift * 1.5f);

    Rgb color = mDiffuse.getColor(point) * weight;
    // Front and far lobe divide the same colour, so a larger back share darkens the lit side.
    bsdf.add(Lobe::Kind::Diffuse, BsdfComp::diffuse, color * (1 - mBackShare), normal);
    if (Lobe* lobe = bsdf.add(Lobe::Kind::Diffuse, BsdfComp::translucency, color * mBackShare, normal))
      lobe->isFar = true;
  }
  Rgb getSourceColor(MaterialPoint const& point, BsdfComp component) const override {
    return component == BsdfComp::diffuse ? mDiffuse.getColor(point) : mTint.getColor(point);
  }

 private:
  // Keeps tints above 1 from adding light on the way through the fibre.
  static Rgb limited(Rgb const& c) { return {std::min(c.r, 1.f), std::min(c.g, 1.f), std::min(c.b, 1.f)}; }
  static void add(Bsdf& bsdf, MaterialPoint const& point, HairBsdf::Path path, BsdfComp component,
                  CompiledSlot const& tint, Rgb const& color, Dir const& tangent, float width, float shift) {
    // The lobe gets the unbumped normal; relief reaches it through the tangent. The shape can only
    // be set if the lobe was added.
    Lobe* lobe = bsdf.add(Lobe::Kind::Hair, component, color * limited(tint.getColor(point)), point.normal);
    if (lobe) HairBsdf::setShape(*lobe, path, tangent, width, shift);
  }

  CompiledSlot mTint, mDiffuse, mIor, mColoredGlossiness, mSoftness, mColorlessGlossiness, mShift, mMelanin,
      mPheomelanin, mColorlessTint, mColoredTint, mTransmissionTint, mGlint;
  CompiledBump mBump;
  float mVariation, mBackShare;
};

}

AutoPtr<CompiledMaterial> compileSkin(SkinMtlData const& data) {
  return AutoPtr<CompiledMaterial>(new SkinMaterial(data));
}
AutoPtr<CompiledMaterial> compileHair(HairMtlData const& data) {
  return AutoPtr<CompiledMaterial>(new HairMaterial(data));
}

}
