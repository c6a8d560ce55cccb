/*
 * Turns a legacy material into a physical one that should look alike, and gathers notes on
 * materials whose look may shift. The conversion first reduces the legacy slots to a few facts in
 * Look, then builds the surface as a metal, as glass or as an ordinary base with an optional
 * coating. Fields with a direct counterpart are copied around that choice. Slots are judged by
 * their strongest channel, with a texture counted as white, so no texture is evaluated for these
 * decisions. The report is filled during conversions and shown afterwards in one go.
 */
#include "conversion/PhysicalConversion.h"

#include <algorithm>
#include <cmath>

#include "foundation/StringUtils.h"
#include "materials/utils/C4DColorMixedMapSlot.h"
#include "tintora/MixMap.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

using Slot = MaterialMapSlot;
using Problem = ConversionReport::Problem;
Rgb const WHITE(1, 1, 1);

// --- Slots

bool hasTexture(Slot const& slot) { return slot.map && slot.enabled && slot.mix > 0; }

// Textures count as white.
Rgb getColor(Slot const& slot) {
  C4DColorMixedMapSlot const parts(slot);
  return (hasTexture(slot) ? WHITE : parts.mColor) * parts.mMultiplier;
}
// Clamped to 0 … 1, so a slot boosted beyond full strength counts as 1 and shares such as 1 -
// strongest never turn negative.
float getStrongest(Slot const& slot) {
  Rgb const color = getColor(slot);
  return std::clamp(std::max({color.r, color.g, color.b}), 0.f, 1.f);
}
bool isEffective(Slot const& slot) { return getStrongest(slot) > 0; }

// Compares the largest and smallest channel: (0.8, 0.78, 0.75) differs by 0.05, which is coloured
// at the default tolerance but grey at 0.1. Textures pass as white here, so callers that care
// about them must also ask hasTexture.
bool isColored(Slot const& slot, float tolerance = 1e-4f) {
  Rgb const c = getColor(slot);
  return std::max({c.r, c.g, c.b}) - std::min({c.r, c.g, c.b}) > tolerance;
}

// Takes the slot by value, so the caller's slot keeps its amount.
Slot scale(Slot slot, float factor) {
  slot.amount *= factor;
  return slot;
}

// Without textures the result is a plain colour.
Slot mix(MixMap::Mode mode, Slot const& a, Slot const& b, Slot const& amount) {
  auto const getWhole = [](Slot const& slot) -> ColorOrMap {
    if (!hasTexture(slot)) return getColor(slot);
    return C4DColorMixedMapSlot(slot).toColorOrMap(C4DColorMixedMapSlot::ConversionFlag::Simplify);
  };
  auto const map = makeEntity<MixMap>();
  map->data.mode = mode;
  map->data.clamp = false;
  map->data.inputA = getWhole(a);
  map->data.inputB = getWhole(b);
  map->data.amount = getWhole(amount);
  // If the map reduces to a constant, only its colour is kept. Otherwise the map goes under white,
  // which leaves its result untinted.
  if (Optional<OptimizedMap> const constant = map->tryToOptimize()) return constant->color.getRgb();
  return {WHITE, map};
}

// --- What the general material looks like

// Share of the light that a surface throws back when seen from the front.
float getReflectance(float ior) {
  constexpr float MIRROR = 100;
  float const root = (ior - 1) / (ior + 1);
  // Fresnel reflectance at normal incidence against air: an IOR of 1.5 gives (0.5 / 2.5)² = 0.04.
  // From 100 on the surface counts as a perfect mirror.
  return ior >= MIRROR ? 1 : root * root;
}

// Null if there is no medium or it is of another kind. The pointer is borrowed from the material
// data, so it must not outlive it.
SimpleMediumParams const* findMedium(NativeMtlData const& data) {
  return dynamic_cast<SimpleMediumParams const*>(data.medium.get().get());
}
bool absorbs(SimpleMediumParams const* medium) { return medium && medium->data.attenuationDist.get() > 0; }

struct Look {
  explicit Look(NativeMtlData const& data)
      : reflects(isEffective(data.reflect.get())),
        refracts(isEffective(data.refract.get())),
        isTranslucent(isEffective(data.translucency.get()) && isEffective(data.translucencyFraction.get())),
        reflectance(getReflectance(getColor(data.fresnelIor.get()).getMean())) {
    constexpr float LARGEST_DIELECTRIC_IOR = 3, FAINT = 0.05f;
    Slot const ior = data.fresnelIor.get(), reflection = data.reflect.get();
    bool const isOpaque =
        !refracts && !isTranslucent && !isEffective(data.sssAmount.get()) && !absorbs(findMedium(data));
    // Only opaque materials with an untextured IOR above 3 can be metals; for all others isMetal
    // stays false.
    if (!isOpaque || hasTexture(ior) || getColor(ior).getMean() <= LARGEST_DIELECTRIC_IOR) return;
    // Metals have no colour below their reflection. One that is seen anyway belongs to a lacquer, unless only a metal
    // can have such a reflection.
    float const reflected = getStrongest(reflection) * reflectance, covered = hasTexture(reflection) ? 0 : reflected;
    // Diffuse light counts only as far as the reflection leaves room. With grey reflection 0.8,
    // reflectance 1 and diffuse 0.5, below is 0.2 * 0.5 = 0.1, more than 0.8 * 0.05 = 0.04, so it
    // is no metal. A clearly coloured reflection of the same strength raises the limit to 0.8 and
    // makes it one. Without reflection the limit is 0, which below can't undercut.
    float const below = (1 - covered) * getStrongest(data.diffuse.get());
    isMetal = below < reflected * (isColored(reflection, 0.1f) ? 1 : FAINT);
  }
  bool reflects, refracts, isTranslucent, isMetal = false;
  float reflectance;
};

// --- Parts of the physical material

void setMetal(PhysicalMtlData& physical, NativeMtlData const& legacy, float reflectance) {
  Slot const reflection = legacy.reflect.get(), color = scale(reflection, reflectance);
  // The metal has no diffuse layer, so what remains of it is added to the base colour: reflection
  // 0.8 at reflectance 1 leaves 0.2 of the diffuse colour.
  Slot const below = scale(legacy.diffuse.get(), 1 - getStrongest(color));
  physical.metalness = 1.f;
  physical.baseColor = isEffective(below) ? mix(MixMap::Mode::Add, color, below, WHITE) : color;
  // The edge gets the reflection without the reflectance factor, as Fresnel reflection rises to
  // full strength at grazing angles.
  physical.edgeColor = reflection;
  physical.baseRoughness = legacy.reflectGlossiness.get();
}

// The physical base reflects as its IOR says. Any other strength is that of a coating on a base that reflects nothing.
void setReflection(PhysicalMtlData& physical, NativeMtlData const& legacy) {
  Slot const reflection = legacy.reflect.get();
  if (!hasTexture(reflection) && getColor(reflection) == WHITE) {
    physical.baseRoughness = legacy.reflectGlossiness.get();
    physical.baseIor = legacy.fresnelIor.get();
    return;
  }
  physical.baseRoughness = Slot(Rgb());
  // An IOR of 1 gives the base no reflection, so the coating alone carries it. A black reflection
  // gets no coating either.
  physical.baseIor = 1.f;
  if (!isEffective(reflection)) return;
  physical.coatingAmount = reflection;
  physical.coatingRoughness = legacy.reflectGlossiness.get();
  physical.coatingIor = legacy.fresnelIor.get();
  physical.coatingBump = legacy.bump.get();
}

// One glossiness for reflection and refraction: a texture says more than a number, equals share.
Slot getGlassGlossiness(NativeMtlData const& legacy, bool reflects) {
  Slot const reflection = legacy.reflectGlossiness.get(), refraction = legacy.refractGlossiness.get();
  if (!reflects || reflection == refraction) return refraction;
  if (hasTexture(reflection) != hasTexture(refraction)) return hasTexture(reflection) ? reflection : refraction;
  // Reached when both are textures or both are numbers: 0.9 and 0.7 become 0.8.
  return mix(MixMap::Mode::Blend, reflection, refraction, 0.5f);
}

// Splits the legacy colour into a strength and a colour whose strongest channel is full: (0.5,
// 0.4, 0.25) becomes amount 0.5 and colour (1, 0.8, 0.5). The refraction must be effective, since
// the colour is divided by its strength; the caller ensures this through Look::refracts.
void setRefraction(PhysicalMtlData& physical, NativeMtlData const& legacy, bool reflects) {
  Slot color = legacy.refract.get();
  float const amount = getStrongest(color);
  color.amount /= amount;
  physical.refractionAmount = amount;
  physical.refractionColor = color;
  physical.refractionFlag = legacy.glassMode.get() == GlassMode::Traced;
  physical.baseRoughness = getGlassGlossiness(legacy, reflects);
  physical.baseIor = legacy.refractIor.get();
  if (Optional<float> const abbeNumber = legacy.abbeNumber.get()) {
    physical.dispersionEnabled = true;
    physical.abbeNumber = *abbeNumber;
  }
}

// Thick glass is coloured better by what it absorbs: the colour is there already, and acts once it gets a distance.
EntityHolder<IMediumParams> suggestAbsorption(NativeMtlData const& legacy, Slot const& color) {
  auto const medium = makeEntity<SimpleMediumParams>();
  // Copies the former settings into a new medium, so that the legacy material's own one stays
  // unchanged. The caller comes here only without a positive attenuation distance, so the colour
  // has no effect yet.
  if (SimpleMediumParams const* const former = findMedium(legacy)) medium->data = former->data;
  medium->data.attenuationColor = color;
  return medium;
}

}

// The handle must not be null, while the report may be. The legacy material is only read.
EntityHolder<PhysicalMtlHandle> convertLegacyMaterialToPhysical(EntityHolder<NativeMtlHandle> const& handle,
                                                                ConversionReport* report) {
  NativeMtlData const& legacy = handle->data;
  Look const look(legacy);
  auto const result = makeEntity<PhysicalMtlHandle>();
  PhysicalMtlData& physical = result->data;
  auto const warn = [&](Problem problem) {
    if (report) report->add(problem, legacy.common.get().name.get());
  };
  physical.common = legacy.common.get();
  // Legacy glossiness values go into the roughness fields unchanged, which is right only in this
  // mode.
  physical.roughnessMode = PhysicalMtlData::RoughnessMode::Glossiness;
  // Without refraction there is no glass mode to go by, so translucency decides.
  physical.thinWalled = look.refracts ? legacy.glassMode.get() == GlassMode::ThinWalled : look.isTranslucent;
  physical.medium = legacy.medium.get();

  // The surface
  physical.baseColor = legacy.diffuse.get();
  // A metal is never refracting, as Look demands opacity for it, so the order of these two
  // branches doesn't matter.
  if (look.isMetal) {
    setMetal(physical, legacy, look.reflectance);
    warn(Problem::BecameMetal);
  } else if (look.refracts) {
    setRefraction(physical, legacy, look.reflects);
    // The texture test is needed because isColored takes textures for white.
    bool const isTinted = hasTexture(legacy.refract.get()) || isColored(legacy.refract.get());
    if (isTinted && !physical.thinWalled.get() && !absorbs(findMedium(legacy))) {
      // Must follow setRefraction, which provides the normalised colour, and the copy of the
      // legacy medium above, which would otherwise overwrite this one.
      physical.medium = suggestAbsorption(legacy, physical.refractionColor.get());
      warn(Problem::ColoredRefraction);
    }
    if (!look.reflects) warn(Problem::ReflectingGlass);
  } else {
    setReflection(physical, legacy);
    if (look.reflects && isColored(legacy.reflect.get())) warn(Problem::GreyReflection);
  }
  physical.anisotropy = legacy.anisotropy.get();
  physical.anisotropyRotation = legacy.anisotropyRotation.get();
  physical.anisotropyMode = legacy.anisotropyMode.get();
  physical.anisotropyIndex = legacy.anisotropyIndex.get();
  physical.baseBump = legacy.bump.get();

  // Light that comes through it
  physical.translucencyFraction = legacy.translucencyFraction.get();
  physical.translucencyColor = legacy.translucency.get();
  physical.sssAmount = legacy.sssAmount.get();
  physical.sssScatterColor = legacy.sssScatterColor.get();
  physical.sssRadius = legacy.sssRadius.get();

  physical.emission = legacy.emission.get();
  physical.alphaInteraction = legacy.alphaInteraction.get();
  return result;
}

void ConversionReport::showInErrorWindow() const {
  // Indexed by the value of Problem, so the texts must keep the order of its enumerators and a new
  // problem needs a text here.
  static constexpr char const* TEXTS[] = {
      "The following materials were converted to Nubrix Physical material as metals. It is advised to check their "
      "correctness: ",
      "The following materials used refraction color parameter and / or shader. They keep it, but Nubrix Physical "
      "material is meant to color solid glass by volumetric absorption. The color stands ready there and works as soon "
      "as an absorption distance is set: ",
      "The reflections of the following materials have lost their color, since only metals have colored ones in Nubrix "
      "Physical material: ",
      "The following materials were glass without reflections. They have some now, as all glass has in Nubrix Physical "
      "material: "};
  // The map is sorted by problem, so messages appear in enumerator order; problems that never
  // occurred have no entry and give no message.
  for (auto const& [problem, materials] : mMaterials)
    reportWarning(String::fromAscii(TEXTS[int(problem)]) + Str::listToStr(materials, L", ", L", "));
}

}
