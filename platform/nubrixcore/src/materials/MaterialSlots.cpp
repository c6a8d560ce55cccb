/*
 * Prepares the settings that surfaces share, such as map slots, bump, emission, opacity and
 * anisotropy, and holds helpers that add lobes and balance their energy. Constructors fold
 * constants once; per hit, the evaluators run the maps through the point's context. The setup
 * methods of SurfaceMaterial also gather the flags that tell callers whether a context is needed.
 * addDielectric() returns the weight that is left, so a reflection has to be added before what
 * lies beneath it.
 */
#include "nubrixcore/src/materials/MaterialSlots.h"

#include "nubrixcore/OpenVdb.h"
#include "nubrixcore/src/materials/Microfacet.h"
#include "nubrixcore/src/media/Volumes.h"
#include "tintora/MapMath.h"

namespace Kestal::Nubrix {
namespace {

float clean(float v) { return v > 0 ? std::min(v, 1e20f) : 0; }  // NaN gives 0
Rgb clean(Rgb const& c) { return {clean(c.r), clean(c.g), clean(c.b)}; }
MaterialMapSlot::Evaluator fold(MaterialMapSlot const& slot) {
  MaterialMapSlot::Evaluator evaluator(slot);
  evaluator.foldConstantMap();
  return evaluator;
}

}

CompiledSlot::CompiledSlot(MaterialMapSlot const& slot)
    : mEvaluator(fold(slot)),
      mColor(clean(mEvaluator.constantColor.getRgb())),
      mNumber(clean(mEvaluator.constantMono)) {}
// Without a shade context the constants have to do.
Rgb CompiledSlot::evaluateColor(MaterialPoint const& p) const {
  if (!p.context) return mColor;
  return clean(mEvaluator.evalColor(*p.context, p.cache));
}
float CompiledSlot::evaluateNumber(MaterialPoint const& p) const {
  if (!p.context) return mNumber;
  return clean(mEvaluator.evalMono(*p.context, p.cache));
}

CompiledBump::CompiledBump(BumpData const& data) : mMap(data.map.get()), mIntensity(data.intensity.get()) {
  if (!data.enabled.get() || mIntensity == 0) mMap.map.reset();
}
Dir CompiledBump::getNormal(MaterialPoint const& point) const {
  if (!usesMap() && point.relief == Dir()) return point.normal;
  Dir bent = point.normal + point.relief;
  if (usesMap()) bent = bent + mMap.evalBump(*point.context, point.cache) * mIntensity;
  // Strong relief from an image of normals gets as steep as a wall, but does not turn the surface inside out.
  bent = bent - point.normal * std::min(dot(bent, point.normal), 0.f);
  float length = dot(bent, bent);
  // `length` is the squared length. A vanishing, infinite or NaN sum falls back to the unbent
  // normal instead of spreading through the shading.
  bool isUsable = length > 1e-12f && std::isfinite(length);
  return isUsable ? bent * (1 / std::sqrt(length)) : point.normal;
}

CompiledEmission::CompiledEmission(EmissionData const& data)
    : color(data.color.get()),
      isTwoSided(data.twoSided.get()),
      isShadowless(data.shadowless.get()),
      makesCaustics(data.generatesCaustics.get()),
      lightsOthers(!data.emissive.get()),
      isSampled(lightsOthers && !data.unsampled.get()),
      profile(data.iesProfile.get()),
      excluded(data.excludedNodes.get()),
      hasExclusions(!(excluded == ExcludedNodes())) {
  // Directionality 0 gives exponent 0, 0.5 gives 1 and 0.9 gives 9; the cap below 1 keeps the
  // division finite.
  float d = std::clamp(data.directionality.get(), 0.f, 0.999f);
  exponent = d / (1 - d);
}

Rgb CompiledEmission::getRadiance(MaterialPoint const& point) const {
  if (point.hit.backside && !isTwoSided) return {};
  Rgb radiance = color.getColor(point);
  float cosine = std::abs(dot(point.hit.geometryNormal, point.outgoing));
  if (exponent > 0) radiance = radiance * std::pow(cosine, exponent);
  if (profile) {
    Dir local = Microfacet::Frame(point.hit.geometryNormal).toLocal(point.outgoing);
    radiance = radiance * profile->evaluate(local);
  }
  return radiance;
}

// The base class is built before the members, so slot() may already set usesMaps from the
// initialiser. As for opacity, only a constant below 1 makes the surface clear; a mapped cut-out
// does not.
SurfaceMaterial::SurfaceMaterial(CommonMtlData const& common)
    : mOpacity(slot(common.opacity.get())), mOpacityClip(common.opacityClip.get()) {
  name = common.name.get();
  bufferId = common.id.get();
  propagation = common.renderElementPropagation.get();
  blocksLight = isOpaque = mOpacity.isOne();
  isClear = !isOpaque && !mOpacity.usesMap();
  DisplacementMaterialData data = common.displacement.get();
  if (!data.enabled.get()) return;
  mDisplacement =
      CompiledDisplacement{MaterialMapSlot::Evaluator(data.map.get()), data.minLevel.get(), data.maxLevel.get()};
  if (data.waterLevelEnabled.get()) mDisplacement->waterLevel = data.waterLevel.get();
  // Points into this object, so the pointer is good only while the material stays where it is.
  displacement = &*mDisplacement;
}
SurfaceMaterial::~SurfaceMaterial() = default;

CompiledSlot SurfaceMaterial::slot(MaterialMapSlot const& data) {
  CompiledSlot compiled(data);
  usesMaps |= compiled.usesMap();
  return compiled;
}
CompiledBump SurfaceMaterial::bump(BumpData const& data) {
  CompiledBump compiled(data);
  usesMaps |= compiled.usesMap();
  return compiled;
}

void SurfaceMaterial::setEmission(EmissionData const& data) {
  CompiledEmission compiled(data);
  // An emission of zero leaves the pointer null, so the material does not count as glowing.
  if (compiled.color.isZero()) return;
  usesMaps |= compiled.color.usesMap();
  mEmission = std::move(compiled);
  emission = &*mEmission;
}
void SurfaceMaterial::setMedium(EntityHolder<IMediumParams> const& params) {
  try {
    mMedium = CompiledMedium::create(params.get());
  } catch (OpenVdbException const& error) {
    // A volume that fails to load does not end the compilation: the surface stays without a
    // medium, and MaterialCompiler::get() collects the message.
    problem = L"The volume is left out: " + String::fromUtf8(error.what());
    return;
  }
  medium = mMedium.get();
  isClear |= medium != nullptr;
  usesMaps |= medium && medium->needsSurface();
}

float SurfaceMaterial::getOpacity(MaterialPoint const& point) const {
  float opacity = mOpacity.getShare(point);
  return mOpacityClip ? float(opacity >= 0.5f) : opacity;
}
Rgb SurfaceMaterial::getEmission(MaterialPoint const& point) const {
  return mEmission ? mEmission->getRadiance(point) : Rgb();
}

CompiledAnisotropy::CompiledAnisotropy(CompiledSlot amount, CompiledSlot rotation, BsdfAnisotropyMode mode, int index)
    : mAmount(std::move(amount)),
      mRotation(std::move(rotation)),
      mMode(mode),
      mIndex(index),
      mIsActive(mAmount.usesMap() || std::abs(mAmount.getEvaluator().constantMono - 0.5f) > 1e-3f) {}

// Maps the amount from 0 … 1 to about -1 … 1, with 0.5 as even roughness. Amount 0.75 gives a =
// 0.5 and an aspect of about 0.74, so alpha 0.3 becomes about 0.40 and 0.22. Below 0.5 the two
// axes swap. The context must be set even for constant amounts, since the tangent is taken from
// it.
void CompiledAnisotropy::apply(MaterialPoint const& point, Lobe& lobe) const {
  float a = std::clamp((mAmount.getNumber(point) - 0.5f) * 2, -0.99f, 0.99f);
  if (a == 0 || lobe.isMirror()) return;

  // The brushed direction, turned around the normal.
  Dir tangent;
  if (mMode == BsdfAnisotropyMode::Object && mIndex <= 0) {
    AffineTm object = point.context->getObjectToWorldTm();
    tangent = {object.m[0][2], object.m[1][2], object.m[2][2]};
  } else {
    tangent = point.context->getBumpBase(std::max(mIndex, 0)).getColumn(0);
  }
  Microfacet::Frame frame(lobe.normal, tangent);
  float angle = 2 * Microfacet::PI * mRotation.getNumber(point);
  lobe.tangent = frame.x * std::cos(angle) + frame.y * std::sin(angle);

  float aspect = std::sqrt(1 - 0.9f * std::abs(a));
  float narrow = std::max(lobe.alphaX * aspect, Lobe::MIRROR), wide = std::min(lobe.alphaX / aspect, 1.f);
  lobe.alphaX = a > 0 ? wide : narrow;
  lobe.alphaY = a > 0 ? narrow : wide;
}

float getStrongestShare(Rgb const& color) { return std::min(MapMath::largest(color), 1.f); }

// Roughness is squared: 0.5 gives 0.25, and below about 0.03 the result is 0, a mirror. The order
// matters: leastAlpha comes before that test and can blur a mirror, leastGlossyAlpha comes after
// it and cannot.
float getAlpha(float roughness, MaterialPoint const& point) {
  roughness = std::clamp(roughness, 0.f, 1.f);
  float alpha = std::max(roughness * roughness, point.leastAlpha);
  return alpha < 1e-3f ? 0 : std::max(alpha, point.leastGlossyAlpha);
}

// Makes up for the light that a single bounce between rough facets loses. The later bounces form a
// geometric series, each tinted by the color: white restores everything, so `first` = 0.8 gives 1
// / 0.8 = 1.25, while black gives 1.
Rgb getAllBounces(Lobe const& lobe, Rgb const& color, float cosine) {
  if (lobe.isMirror()) return {1, 1, 1};
  auto const getMean = [&](auto const& getAlbedo) { return (getAlbedo(lobe.alphaX) + getAlbedo(lobe.alphaY)) / 2; };
  float const first = getMean([cosine](float alpha) { return Microfacet::getGgxAlbedo(cosine, alpha); });
  float const later = getMean(Microfacet::getMeanGgxAlbedo);
  auto const sum = [&](float c) {
    c = std::min(c, 1.f);
    return 1 + (1 - first) / first * c * later / (1 - c * (1 - later));
  };
  return {sum(color.r), sum(color.g), sum(color.b)};
}

// Adds a reflection and returns the weight that is left for what lies beneath. With weight 1 and a
// mean reflection of 0.04 that is 0.96; the strongest channel counts for all three. If add() gives
// no lobe, the weight comes back unchanged.
float addDielectric(Bsdf& bsdf, MaterialPoint const& point, Rgb const& color, float weight, Dir const& normal,
                    float alpha, float ior, CompiledAnisotropy const* anisotropy, bool keepsEnergy) {
  Lobe* lobe = bsdf.add(Lobe::Kind::Glossy, BsdfComp::reflect, color * weight, normal);
  if (!lobe) return weight;
  float cosine = std::clamp(dot(normal, point.outgoing), 0.f, 1.f);
  Rgb reflected = color * Microfacet::getMeanFresnel(cosine, alpha, ior);
  lobe->share = reflected * weight;
  lobe->hasFresnel = true;
  lobe->ior = ior;
  lobe->alphaX = lobe->alphaY = alpha;
  // Goes before the energy correction, which reads both alphas.
  if (anisotropy && anisotropy->isActive()) anisotropy->apply(point, *lobe);
  if (keepsEnergy && alpha > 0) lobe->color = lobe->color * getAllBounces(*lobe, color, cosine);
  return weight * (1 - getStrongestShare(reflected));
}

void joinRefraction(Lobe& refraction, Bsdf const& bsdf) {
  int before = bsdf.getLobeCount() - 2;
  if (before < 0 || refraction.isMirror() || refraction.isThin) return;
  Lobe const& reflection = bsdf.getLobe(before);
  bool hasSameFacets = reflection.kind == Lobe::Kind::Glossy && reflection.hasFresnel &&
                       reflection.alphaX == refraction.alphaX && reflection.alphaY == refraction.alphaX &&
                       std::abs(reflection.ior - refraction.ior) < 0.05f * refraction.ior;
  if (!hasSameFacets) return;
  float cosine = std::clamp(dot(refraction.normal, bsdf.getOutgoing()), 0.f, 1.f);
  refraction.joined = 1 / std::max(1 - Microfacet::getFacetFresnel(cosine, refraction.alphaX, refraction.ior), 0.01f);
}

float getShareSentBack(float cosine, float alpha, float ior) {
  if (alpha == 0 || ior <= 1) return 0;
  float const inside = std::sqrt(1 - (1 - cosine * cosine) / (ior * ior));
  float const mirrored = Microfacet::getFacetFresnel(inside, alpha, 1 / ior);
  // Most of what is mirrored leaves at the next surface that it meets, on the near side.
  return std::max(mirrored - Microfacet::fresnel(cosine, ior), 0.f) * (1 - mirrored);
}

void addSubsurface(Bsdf& bsdf, Rgb const& color, Rgb const& radius, Dir const& normal) {
  // The widest channel decides; if even that radius is tiny, a plain diffuse lobe takes the place
  // of subsurface scattering.
  bool isWide = std::max({radius.r, radius.g, radius.b}) > 1e-4f;
  Lobe* lobe = bsdf.add(isWide ? Lobe::Kind::Subsurface : Lobe::Kind::Diffuse, BsdfComp::diffuse, color, normal);
  if (lobe) lobe->edge = radius;
}

}
