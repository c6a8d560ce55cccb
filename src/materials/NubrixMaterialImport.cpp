// Core data as a general material.
#include "conversion/ContainerConverter.h"
#include "dataobjects/MaterialHandles.h"
#include "materials/NubrixMaterial.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/utils/ChannelWriter.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

using namespace GeneralMaterial;

namespace {

// The volume takes the place of refraction and translucency, so only light below the surface turns it on.
void writeSubsurface(BaseContainer& c, ChannelWriter const& channels, NativeMtlData const& data, double scale) {
  // Set in any case; whether the volume is on is left to the fraction, which is written together
  // with the VolumeOn id.
  c.SetInt32(VolumeMode, VolumeIsSubsurface);
  channels.writeNumber(SubsurfaceFraction, data.sssAmount.get(), VolumeOn);
  channels.writeColor(Subsurface, data.sssScatterColor.get());
  // The 0 stands where the other calls pass a switch, so the radius has no say in turning the
  // volume on. It is a length and therefore scaled to the document's units, unlike the fraction
  // and the colour.
  channels.writeNumber(SubsurfaceRadius, scaleLength(data.sssRadius.get(), scale), 0, MapSlotType::TextureTimesColor);
}

}

// Writes core data into a new material, in much the same order as buildMaterial reads it. Calls
// that pass a switch id leave that layer's switch to the writer. The handle must be set, as it is
// read without a test.
BaseMaterial* NubrixMaterial::importMaterial(EntityHolder<NativeMtlHandle> const& handle, BaseDocument* document,
                                             ImportSettings const& settings) {
  AutoAlloc<BaseMaterial> material(PLUGIN_ID);
  if (!material) return nullptr;
  NativeMtlData const& data = handle->data;
  CommonMtlData const common = data.common.get();
  BaseContainer& c = *material->GetDataInstance();
  ChannelWriter const channels(*material, document, settings);
  // Goes from the source's units to the document's: with a settings scale of 1 and 10 mm to a
  // document unit, a length of 50 becomes 5. Displacement, medium and subsurface radius share it.
  double const scale = settings.scale / getDocumentToMmUnitScale(document);

  ContainerConverter::toMaterial(common, *material, PLUGIN_ID);
  importDisplacementSlot(*material, document, settings, common.displacement.get(), scale, DisplacementOn, Displacement);
  c.SetInt32(Alpha, Int32(getAlphaChoice(data.alphaInteraction.get())));
  c.SetBool(ConserveEnergy, data.bsdfFlags.get().has(BsdfFlag::Physical));
  channels.writeColor(Diffuse, data.diffuse.get(), DiffuseOn);
  channels.writeColor(Translucency, data.translucency.get());
  // The switch goes with the fraction here and not with the colour, unlike diffuse, reflection and
  // refraction.
  channels.writeNumber(TranslucencyFraction, data.translucencyFraction.get(), TranslucencyOn);

  channels.writeColor(Reflection, data.reflect.get(), ReflectionOn);
  channels.writeNumber(ReflectionGlossiness, data.reflectGlossiness.get());
  channels.writeNumber(Anisotropy, data.anisotropy.get());
  channels.writeNumber(AnisotropyRotation, data.anisotropyRotation.get());
  // Turns become degrees again, 0.25 giving 90. It works on the value just written, so it must
  // follow writeNumber.
  c.SetFloat(AnisotropyRotation.value, c.GetFloat(AnisotropyRotation.value) * 360);
  c.SetInt32(AnisotropyDirection, int(data.anisotropyMode.get()));
  c.SetInt32(AnisotropyUvwSet, data.anisotropyIndex.get());
  channels.writeIor(FresnelIor, data.fresnelIor.get());

  channels.writeColor(Refraction, data.refract.get(), RefractionOn);
  channels.writeNumber(RefractionGlossiness, data.refractGlossiness.get());
  channels.writeIor(RefractionIor, data.refractIor.get());
  // At most one of the two switches ends up on; both off is how buildMaterial recognises Straight.
  c.SetBool(GlassTraced, data.glassMode.get() == GlassMode::Traced);
  c.SetBool(GlassThin, data.glassMode.get() == GlassMode::ThinWalled);
  // Without an Abbe number the dispersion parameters keep the values the new material was made
  // with.
  if (Optional<float> const abbeNumber = data.abbeNumber.get()) {
    c.SetBool(DispersionOn, true);
    c.SetFloat(AbbeNumber, *abbeNumber);
  }

  // Only this kind of medium has matching parameters. With none, or one of another kind, the cast
  // gives null and the subsurface values are written instead; a simple medium thus wins over
  // subsurface, since both use the same switch.
  if (auto const medium = dynamicPointerCast<SimpleMediumParams>(data.medium.get())) {
    c.SetBool(VolumeOn, true);
    c.SetInt32(VolumeMode, 0);
    channels.writeMedium(Medium, medium->data, scale);
  } else {
    writeSubsurface(c, channels, data, scale);
  }
  EmissionData const emission = data.emission.get();
  channels.writeColor(Emission, emission.color.get(), EmissionOn);
  c.SetFloat(EmissionDirectionality, emission.directionality.get());
  importBumpSlot(*material, document, settings, data.bump.get(), BumpOn, BumpShader, BumpStrength);
  channels.writeOpacity(Opacity, common.opacity.get(), OpacityOn);
  c.SetBool(OpacityClip, common.opacityClip.get());
  // Hands the material over to the caller; without Release, AutoAlloc would free it on return.
  return material.Release();
}

}
