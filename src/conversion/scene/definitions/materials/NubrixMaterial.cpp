/*
 * Turns the sections of the general material into native material data, which they share through
 * the keeper. A section that isn't changed writes nothing, except that Diffuse still creates the
 * data. The order matters in one place: Volumetrics copies the diffuse slot for subsurface
 * scattering, so Diffuse has to be saved before it, as it stands in sections(). Displacement, the
 * medium and the mark for emitters also go to the keeper itself, outside the native data.
 */
#include "conversion/scene/definitions/materials/NubrixMaterial.h"

#include <algorithm>
#include <cmath>

#include "conversion/scene/definitions/Keeper.h"

namespace Conversion::Materials::Nubrix {

using namespace Kestal;
using Kestal::Nubrix::MapProperties;
using Kestal::Nubrix::NativeMtlData;

void NubrixMaterial::Diffuse::saveToNubrix(NubrixMaterial const&, Keeper& keeper) const {
  NativeMtlData& data = keeper.data<NativeMtlData>();  // also for a material without any channel, which is black
  if (isChanged()) data.diffuse = keeper.getSlot(slot, brightness);
}

void NubrixMaterial::Alpha::saveToNubrix(NubrixMaterial const&, Keeper& keeper) const {
  if (!isChanged()) return;
  MaterialMapSlot const opacity = keeper.getSlot(slot, 1, {MapProperties::Standard | MapProperties::Opacity});
  NativeMtlData& data = keeper.data<NativeMtlData>();
  // The common data holds more than the opacity, so it is copied, changed and put back as a whole.
  Kestal::Nubrix::CommonMtlData common = data.common.get();
  common.opacity = opacity;
  // Clipping needs a map; a plain opacity such as 0.5 stays half transparent even with `clip` on.
  common.opacityClip = opacity.map && clip;
  data.common = common;
}

void NubrixMaterial::Translucency::saveToNubrix(NubrixMaterial const&, Keeper& keeper) const {
  if (!isChanged()) return;
  NativeMtlData& data = keeper.data<NativeMtlData>();
  data.translucency = keeper.getSlot(slot, brightness);
  // The fraction is a slot of its own and isn't scaled by the brightness.
  data.translucencyFraction = keeper.getSlot(fraction);
}

void NubrixMaterial::Reflection::saveToNubrix(NubrixMaterial const&, Keeper& keeper) const {
  if (!isChanged()) return;
  NativeMtlData& data = keeper.data<NativeMtlData>();
  data.reflect = keeper.getSlot(slot, brightness);
  data.reflectGlossiness = keeper.getSlot(glossiness);
  data.anisotropy = keeper.getSlot(anisotropy);
  // From degrees to full turns: 90 becomes 0.25.
  data.anisotropyRotation = keeper.getSlot(anisotropyRotation).scaleColor(1 / 360.f);
  data.fresnelIor = keeper.getIor(fresnelIor);
}

void NubrixMaterial::Refraction::saveToNubrix(NubrixMaterial const&, Keeper& keeper) const {
  if (!isChanged()) return;
  using Kestal::Nubrix::GlassMode;
  NativeMtlData& data = keeper.data<NativeMtlData>();
  data.refract = keeper.getSlot(slot, brightness);
  data.refractGlossiness = keeper.getSlot(glossiness);
  data.refractIor = keeper.getIor(ior);
  // Traced wins over thin if both are set; with neither, light goes straight through.
  data.glassMode = isTraced ? GlassMode::Traced : isThin ? GlassMode::ThinWalled : GlassMode::Straight;
  // Held between 10 and 100, so 5 becomes 10. Without dispersion the number stays unset, whatever
  // the field says.
  if (hasDispersion) data.abbeNumber = Optional<float>(std::clamp(float(abbeNumber), 10.f, 100.f));
}

void NubrixMaterial::Bump::saveToNubrix(NubrixMaterial const&, Keeper& keeper) const {
  // A bump without a texture has nothing to show, so the strength alone writes nothing.
  if (!isChanged() || !texture) return;
  auto const map = keeper.getValueMap(texture.shader(), {MapProperties::Standard | MapProperties::Bump});
  Kestal::Nubrix::BumpData bump;
  // The shader may yield no map; the bump is then stored as switched off.
  bump.enabled = bool(map);
  bump.intensity = float(strength);
  if (map) bump.map = ColorOrMap(map);
  keeper.data<NativeMtlData>().bump = bump;
}

void NubrixMaterial::Displacement::saveToNubrix(NubrixMaterial const&, Keeper& keeper) const {
  if (!isChanged() || !texture) return;
  auto const map = keeper.getValueMap(texture.shader(), {MapProperties::Standard | MapProperties::Displacement});
  Kestal::Nubrix::DisplacementMaterialData& data = keeper.displacement;
  data.enabled = bool(map);
  // White is the neutral colour beside the map, so the map's values count unchanged.
  if (map) data.map = MaterialMapSlot(Rgb(1, 1, 1), map);
  data.minLevel = float(minLevel);
  data.maxLevel = float(maxLevel);

  // The core wants the water level within the range.
  Float const range = maxLevel - minLevel;
  // With minimum and maximum practically equal the division below would fail, so the water is left
  // out. The absolute value lets a range that runs downwards pass.
  data.waterLevelEnabled = waterLevelEnabled && std::abs(range) > 1e-4;
  // From a height to a share of the range: level 3 between -2 and 8 gives (3 + 2) / 10 = 0.5.
  if (data.waterLevelEnabled.get()) data.waterLevel = float((waterLevel - minLevel) / range);
}

void NubrixMaterial::Volumetrics::saveToNubrix(NubrixMaterial const&, Keeper& keeper) const {
  if (!isChanged()) return;
  NativeMtlData& data = keeper.data<NativeMtlData>();
  if (mode == VolumeMode::Subsurface) {
    // Takes what Diffuse has stored, brightness included; saved earlier, this would copy the slot
    // before it is filled.
    data.sssDiffuse = data.diffuse.get();
    data.sssAmount = keeper.getSlot(fraction);
    data.sssScatterColor = keeper.getSlot(subsurface);
    data.sssRadius = keeper.getSlot(radius, Kestal::Nubrix::MapSlotType::TextureTimesColor);
    // A material gets subsurface scattering or a medium, never both from here.
    return;
  }
  constexpr float STRAIGHT = 0.999f;
  auto const medium = makeEntity<Kestal::Nubrix::SimpleMediumParams>();
  medium->data.attenuationColor = keeper.getSlot(absorption);
  medium->data.attenuationDist = float(absorptionDistance);
  medium->data.scatteringAlbedo = keeper.getSlot(scattering);
  // Keeps the cosine just short of both ends: 1 becomes 0.999 and -1 becomes -0.999.
  medium->data.meanCosine = std::clamp(float(directionality), -STRAIGHT, STRAIGHT);
  medium->data.singleScatteringOnly = singleScattering.get();
  data.medium = EntityHolder<Kestal::Nubrix::IMediumParams>(medium);
  // Has to come after the fields are set, as it takes their values at this point.
  keeper.raw.medium = medium->data;
}

void NubrixMaterial::Emission::saveToNubrix(NubrixMaterial const&, Keeper& keeper) const {
  if (!isChanged()) return;
  NativeMtlData& data = keeper.data<NativeMtlData>();
  // Keeps whatever else the emission data holds, such as sampling settings.
  Kestal::Nubrix::EmissionData emission = data.emission.get();
  emission.color = keeper.getSlot(slot);
  emission.emissive = true;
  data.emission = emission;
  keeper.raw.emits = true;
}

}
