// Tarv's advanced material becomes a general one.
#include "conversion/scene/definitions/materials/TarvAdvancedMaterial.h"

#include "conversion/scene/converters/MaterialTasks.h"
#include "conversion/scene/converters/TarvMaterials.h"
#include "conversion/scene/definitions/shaders/CinemaShaders.h"

namespace Conversion {

using Kestal::Nubrix::MaterialPool;
using Materials::Nubrix::NubrixMaterial;
using Materials::Tarv::AdvancedMaterial;
using Materials::Tarv::TextureMixMode;
using Shaders::Cinema::ColorShader;
using Shaders::Cinema::FusionShader;

// Modes other than these three lay the texture plainly over the color.
MixMode convertMixMode(TextureMixMode mode) {
  switch (mode) {
    case TextureMixMode::Add:
      return MixMode::Add;
    case TextureMixMode::Subtract:
      return MixMode::Subtract;
    case TextureMixMode::Multiply:
      return MixMode::MultiplyMix;
  }
  return MixMode::Normal;
}

namespace {

// Uses the diffuse channel for the overall color. If a diffuse layer is on as well, fillDiffuse
// later puts its own texture there.
void fillSubsurface(NubrixMaterial& target, AdvancedMaterial::Subsurface const& source) {
  if (!source.enabled) return;
  target.volumetrics.subsurface.color = source.scatterColor;
  target.volumetrics.subsurface.texture = source.scatterTexture;
  target.volumetrics.radius.value = source.radius;
  target.volumetrics.radius.texture = source.radiusTexture;
  target.volumetrics.fraction.value = source.amount;

  target.diffuse.enabled = true;
  target.diffuse.slot.color = source.overallColor;
  target.diffuse.slot.texture = source.overallTexture;
}

void fillRefraction(NubrixMaterial::Refraction& target, AdvancedMaterial const& material) {
  AdvancedMaterial::Refraction const& source = material.refraction;
  if (!source.enabled) return;
  target.enabled = true;
  target.slot.color = source.color;
  target.slot.texture = source.texture;
  target.slot.mixAmount = source.textureAmount;
  target.slot.mixMode = convertMixMode(source.textureMixMode);
  // What neither bends light nor is transparent shows its surface.
  bool const isSolid = source.ior == 1 && material.diffuse1.transparency == 0;
  // Zero also tells chooseVolume that no light gets through, which leaves room for scattering
  // below the surface.
  target.brightness = isSolid ? 0 : source.colorAmount.get();
  target.ior.value = source.ior;
  target.ior.texture = source.iorTexture;
  target.glossiness.value = source.glossiness;
  target.glossiness.texture = source.glossinessTexture;
  target.hasDispersion = source.hasDispersion;
  target.abbeNumber = source.abbeNumber;
}

// A volume either lets light through or scatters it below the surface.
void chooseVolume(NubrixMaterial& target, AdvancedMaterial const& source) {
  // Reads the brightness that fillRefraction has written, so it has to run after it. With
  // refraction on but its brightness at 0, subsurface scattering still gets the volume.
  bool const isTransparent = source.refraction.enabled && target.refraction.brightness != 0;
  if (source.subsurface.enabled && !isTransparent) target.volumetrics.mode = Materials::Nubrix::VolumeMode::Subsurface;
}

// Without refraction no light enters the volume, so its values are left alone.
void fillVolume(NubrixMaterial& target, AdvancedMaterial const& material) {
  AdvancedMaterial::Volume const& source = material.volume;
  if (!material.refraction.enabled || !source.enabled) return;
  target.volumetrics.absorption.color = source.color;
  target.volumetrics.absorption.texture = source.texture;
  target.volumetrics.absorptionDistance = source.amount;
  target.volumetrics.scattering.color = source.scatterColor;
  // Replaces the index that fillRefraction took from the refraction.
  target.refraction.ior.value = source.ior;
}

// Opacity is the rest of transparency: 0.3 gives a level of 0.7. An opaque layer leaves the slot
// untouched.
void fillAlpha(ColorSlot& target, auto const& layer) {
  if (!(layer.transparency > 0)) return;
  target.level = 1 - layer.transparency;
  target.color = layer.transparencyColor;
  target.texture = layer.transparencyTexture;
  target.mixMode = convertMixMode(layer.transparencyMixMode);
  target.mixAmount = layer.transparencyTextureAmount;
}

void fillColor(ColorSlot& target, auto const& layer) {
  target.color = layer.color;
  target.level = layer.colorAmount;
  target.texture = layer.texture;
  target.mixAmount = layer.textureAmount;
  target.mixMode = convertMixMode(layer.textureMixMode);
}

// The channels of a fusion take textures only, so a layer without one gets a shader of its plain
// color, with its amount as brightness.
void fillInput(Texture& target, auto const& layer) {
  if (layer.texture) {
    target = layer.texture;
    return;
  }
  auto& plain = target.create<ColorShader>().color;
  plain.color = layer.color;
  plain.brightness = layer.colorAmount;
}

// The first layer covers the second one as far as it is opaque.
void fillDiffuse(NubrixMaterial& target, AdvancedMaterial const& source) {
  // Three cases. If both layers are on and the first lets something through, a fusion mixes them.
  // If the first is opaque or alone, it is the only one used. Else the second one is.
  auto const& top = source.diffuse1;
  auto const& below = source.diffuse2;
  if (!top.enabled && !below.enabled) return;
  target.diffuse.enabled = true;
  if (top.enabled && below.enabled && top.transparency > 0) {
    // Through both layers one sees only as far as the lower one is transparent, so the alpha comes
    // from there.
    fillAlpha(target.alpha.slot, below);
    auto& fusion = target.diffuse.slot.texture.create<FusionShader>().fusion;
    fillInput(fusion.baseChannel, below);
    fillInput(fusion.blendChannel, top);
    // With a transparency of 0.25, the first layer makes up 0.75 of the mix.
    fusion.blend = 1 - top.transparency;
  } else if (top.enabled) {
    fillAlpha(target.alpha.slot, top);
    fillColor(target.diffuse.slot, top);
  } else {
    fillAlpha(target.alpha.slot, below);
    fillColor(target.diffuse.slot, below);
  }
}

void fillLuminance(NubrixMaterial::Emission& target, AdvancedMaterial::Luminance const& source) {
  if (!source.enabled) return;
  target.enabled = true;
  target.slot.color = source.color;
  target.slot.texture = source.texture;
  target.slot.level = source.amount;
}

void fillBump(NubrixMaterial::Bump& target, AdvancedMaterial::Bump const& source) {
  if (!source.enabled) return;
  target.texture = source.texture;
  // An amount of 5 becomes a strength of 0.5.
  target.strength = source.amount / 10;
}

// Weight needs a texture: an amount alone changes nothing.
void fillWeight(ColorSlot& target, AdvancedMaterial::Weight const& source) {
  if (!source.enabled || !source.texture) return;
  target.texture = source.texture;
  target.mixAmount = source.amount;
}

// Later ones overwrite what earlier ones wrote.
void fill(NubrixMaterial& target, AdvancedMaterial const& source) {
  // Subsurface comes before diffuse, whose layers take precedence in the shared channel.
  fillSubsurface(target, source.subsurface);
  fillRefraction(target.refraction, source);
  // Has to stand between these two: it needs the refraction's brightness.
  chooseVolume(target, source);
  fillVolume(target, source);
  fillDiffuse(target, source);
  fillReflection(target.reflection, source);
  fillLuminance(target.emission, source.luminance);
  fillBump(target.bump, source.bump);
  // Comes last, so a weight texture replaces the transparency texture that fillDiffuse may have
  // put into the same slot. The level from there remains.
  fillWeight(target.alpha.slot, source.weight);
}

}

// Documents and renders go through the same fill, so a material looks alike in both.
TaskPtr convertTarvAdvanced(Document& document, BaseMaterial& material) {
  return convertMaterial(document, material, fill);
}

ImplicitTaskPtr renderTarvAdvanced(BaseMaterial& material, MaterialPool* pool, BaseThread* thread) {
  return renderMaterial(material, pool, thread, fill);
}

}
