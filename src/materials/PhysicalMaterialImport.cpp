// Core data as a physical material.
#include "conversion/ContainerConverter.h"
#include "dataobjects/MaterialHandles.h"
#include "materials/PhysicalMaterial.h"
#include "materials/PhysicalMaterialParameters.h"
#include "materials/utils/ChannelWriter.h"
#include "utils/Converter.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

using namespace PhysicalMaterialParameter;

// Writes the values of a layer even if the layer stays off, and leaves most switches to the
// writers, which get the switch's number along with the slot. The AutoAlloc owns the material
// until the end, and Release then hands it to the caller. Without memory for it the result is
// null.
BaseMaterial* PhysicalMaterial::importMaterial(EntityHolder<PhysicalMtlHandle> const& handle, BaseDocument* document,
                                               ImportSettings const& settings) {
  AutoAlloc<BaseMaterial> material(PLUGIN_ID);
  if (!material) return nullptr;
  PhysicalMtlData const& data = handle->data;
  CommonMtlData const common = data.common.get();
  BaseContainer& c = *material->GetDataInstance();
  ChannelWriter const channels(*material, document, settings);
  // Factor from the core's lengths to those of the document. With settings.scale at 1 and a
  // document unit of 10 mm it is 0.1, so that a radius of 5 becomes 0.5. Displacement, subsurface
  // radius and medium all take this same factor.
  double const scale = settings.scale / getDocumentToMmUnitScale(document);
  // A switchId of 0 stands for a channel that has no switch to set.
  auto const writeNumber = [&](ValueChannel const& channel, MaterialMapSlot const& slot, Int32 switchId = 0) {
    channels.writeNumber(channel, slot, switchId, MapSlotType::TextureTimesColor);
  };
  // Stores colour times multiplier as one vector, because these parameters have no level. A map in
  // the slot is not carried over.
  auto const writeConstant = [&](Int32 id, C4DColorMixedMapSlot const& slot) {
    c.SetVector(id, Converter::toVector(slot.mColor * slot.mMultiplier));
  };

  ContainerConverter::toMaterial(common, *material, PLUGIN_ID);
  importDisplacementSlot(*material, document, settings, common.displacement.get(), scale, DisplacementOn, Displacement);
  c.SetInt32(Alpha, Int32(getAlphaChoice(data.alphaInteraction.get())));
  c.SetInt32(RoughnessMode, Int32(data.roughnessMode.get()));
  c.SetInt32(IorMode, Int32(data.iorMode.get()));
  c.SetBool(ThinWalled, data.thinWalled.get());

  // Between metals and others there are only textures.
  MaterialMapSlot const metalness = data.metalness.get();
  // With a map MetalMode is not written, since buildMaterial lets the texture overrule it. Without
  // one, exactly 1 becomes IsMetal and every other constant, 0.5 as well, IsNonMetal.
  if (metalness.map)
    linkShader(*material, MetalnessTexture, MaterialImporter::importLinearMap(metalness.map, document, settings));
  else
    c.SetInt32(MetalMode, metalness == MaterialMapSlot(1.f) ? IsMetal : IsNonMetal);
  channels.writeColor(BaseColor, data.baseColor.get());
  channels.writeColor(EdgeColor, data.edgeColor.get());
  c.SetBool(ComplexIorOn, data.metalReflectionMode.get() == PhysicalMtlData::MetalReflection::Mode::ComplexIor);
  writeConstant(ComplexIorN, C4DColorMixedMapSlot(data.complexIorN.get()));
  writeConstant(ComplexIorK, C4DColorMixedMapSlot(data.complexIorK.get()));

  // The surface. The core has anisotropy from 0 to 1, and rotation in turns.
  bool const isSpecular = data.iorMode.get() == PhysicalMtlData::IorMode::Specular;
  // The same choice as in buildMaterial; the two must agree, or an index would be written in one
  // sense and read in another.
  MapSlotType const iorType = isSpecular ? MapSlotType::TextureTimesColor : MapSlotType::WhiteToValue;
  C4DColorMixedMapSlot anisotropy(data.anisotropy.get());
  // Undoes the mapping of buildMaterial: 0 becomes -1, 0.5 becomes 0 and 1 stays 1.
  anisotropy.mColor = anisotropy.mColor * 2 - Rgb(1, 1, 1);
  writeNumber(BaseRoughness, data.baseRoughness.get());
  channels.writeNumber(Anisotropy, anisotropy);
  channels.writeNumber(AnisotropyRotation, data.anisotropyRotation.get());
  // The writer has just stored turns, so the number is read back and turned into degrees: 0.25
  // becomes 90. This has to follow the line above and must run only once.
  c.SetFloat(AnisotropyRotation.value, c.GetFloat(AnisotropyRotation.value) * 360);
  c.SetInt32(AnisotropyDirection, Int32(data.anisotropyMode.get()));
  c.SetInt32(AnisotropyUvwSet, data.anisotropyIndex.get());
  channels.writeIor(BaseIor, data.baseIor.get(), iorType);
  importBumpSlot(*material, document, settings, data.baseBump.get(), BaseBumpOn, BaseBumpTexture, BaseBumpStrength);

  // What lies on it.
  writeNumber(CoatingAmount, data.coatingAmount.get(), CoatingOn);
  writeNumber(CoatingRoughness, data.coatingRoughness.get());
  channels.writeIor(CoatingIor, data.coatingIor.get(), iorType);
  channels.writeColor(CoatingColor, data.coatingColor.get());
  importBumpSlot(*material, document, settings, data.coatingBump.get(), CoatingBumpOn, CoatingBumpTexture,
                 CoatingBumpStrength);
  writeNumber(SheenAmount, data.sheenAmount.get(), SheenOn);
  channels.writeColor(SheenColor, data.sheenColor.get());
  writeNumber(SheenRoughness, data.sheenRoughness.get());

  // Light that passes, or goes in and comes out again.
  writeNumber(RefractionAmount, data.refractionAmount.get(), RefractionOn);
  c.SetBool(GlassTraced, data.refractionFlag.get());
  c.SetBool(DispersionOn, data.dispersionEnabled.get());
  // buildMaterial looks at GlassTraced and DispersionOn only while RefractionOn is set, so either
  // of them turns the layer on, whatever the amount was.
  if (data.refractionFlag.get() || data.dispersionEnabled.get()) c.SetBool(RefractionOn, true);
  // Without dispersion the new material keeps the Abbe number it has.
  if (data.dispersionEnabled.get()) c.SetFloat(AbbeNumber, data.abbeNumber.get());
  channels.writeColor(RefractionColor.withoutLevel(), data.refractionColor.get(), RefractionColorOn, {1, 1, 1});
  writeNumber(TranslucencyFraction, data.translucencyFraction.get(), TranslucencyOn);
  channels.writeColor(TranslucencyColor, data.translucencyColor.get());
  writeNumber(SubsurfaceAmount, data.sssAmount.get(), SubsurfaceOn);
  channels.writeColor(SubsurfaceColor, data.sssScatterColor.get());
  // The radius is a length and is scaled before it is written, unlike the amount and colour of the
  // same layer.
  writeNumber(SubsurfaceRadius, scaleLength(data.sssRadius.get(), scale));
  // Only a medium of simple parameters can be expressed here; for none or another kind the cast
  // gives null and the volume parameters are left alone.
  if (auto const medium = dynamicPointerCast<SimpleMediumParams>(data.medium.get())) {
    channels.writeMedium(Medium, medium->data, scale);
    c.SetBool(VolumeOn, true);
    if (c.GetFloat(RefractionAmount.value) <= 0) c.SetBool(OpacityOn, true);  // otherwise nothing shows the volume
  }

  EmissionData const emission = data.emission.get();
  channels.writeColor(Emission, emission.color.get(), EmissionOn);
  c.SetFloat(EmissionDirectionality, emission.directionality.get());
  channels.writeOpacity(Opacity, common.opacity.get(), OpacityOn);
  c.SetBool(OpacityClip, common.opacityClip.get());
  return material.Release();
}

}
