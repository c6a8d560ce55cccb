// Tarv's standard material becomes a general one.
#include "conversion/scene/definitions/materials/TarvStandardMaterial.h"

#include "conversion/scene/converters/MaterialTasks.h"
#include "conversion/scene/converters/TarvMaterials.h"

namespace Conversion {

using Kestal::Nubrix::MaterialPool;
using Materials::Nubrix::NubrixMaterial;
using Materials::Tarv::StandardMaterial;

namespace {

// Pure blues stand for no colour, black for a colour.
bool isColor(::Vector const& color) { return color.x != 0 || color.y != 0 || color.z == 0; }

void fillMain(NubrixMaterial& target, StandardMaterial::Main const& source) {
  target.diffuse.enabled = true;
  target.diffuse.slot.color = source.diffuseColor;
  target.diffuse.slot.texture = source.diffuseTexture;
  target.diffuse.slot.mixAmount = source.diffuseAmount;

  // An opacity of 1 or more leaves the whole alpha part alone, its texture included. The negated
  // test treats NaN in the same way.
  if (!(source.opacity < 1)) return;
  target.alpha.slot.level = source.opacity;
  target.alpha.slot.texture = source.opacityTexture;
  target.alpha.slot.mixAmount = source.opacityAmount;
}

// The anisotropy is shifted and halved on the way: -0.5 becomes 0.25, 0 becomes 0.5 and 1 stays 1.
void fillReflection(NubrixMaterial::Reflection& target, StandardMaterial const& material) {
  StandardMaterial::Reflection const& source = material.reflection;
  target.enabled = true;
  // A colour such as (0, 0, 0.5) counts as none, and the slot keeps what the target came with.
  // Black is copied like other colours.
  if (isColor(source.color)) {
    target.slot.color = source.color;
    target.slot.texture = source.texture;
    target.slot.mixAmount = source.amount;
  }
  // For a polished surface the source's glossiness is ignored and the target keeps its own.
  if (!source.isPolished) {
    target.glossiness.texture = source.glossinessTexture;
    target.glossiness.value = source.glossiness;
  }
  // Without the Fresnel effect the index is MIRROR, the same value that the specular layers use
  // for this.
  target.fresnelIor.value = source.hasFresnel ? source.fresnelIor.get() : MIRROR;
  target.fresnelIor.texture = source.fresnelIorTexture;

  // Here 0.5 stands for none.
  target.anisotropy.value = (1 + material.brdf.anisotropy) / 2;
  target.anisotropy.texture = material.brdf.anisotropyTexture;
  target.anisotropyRotation.value = material.brdf.rotation;
  target.anisotropyRotation.texture = material.brdf.rotationTexture;
}

void fillRefraction(NubrixMaterial::Refraction& target, StandardMaterial::Refraction const& source) {
  // Without a colour the refraction isn't switched on, and its glossiness, index and thinness
  // aren't taken over either.
  if (!isColor(source.color)) return;
  target.enabled = true;
  target.slot.color = source.color;
  target.slot.texture = source.texture;
  target.slot.mixAmount = source.amount;
  target.glossiness.value = source.glossiness;
  target.glossiness.texture = source.glossinessTexture;
  target.ior.value = source.ior;
  target.ior.texture = source.iorTexture;
  target.isThin = source.isThin;
}

void fillTranslucency(NubrixMaterial::Translucency& target, StandardMaterial::Translucency const& source) {
  // Both a mode and a colour are needed; if either is missing, the fraction stays as it was.
  if (source.mode == StandardMaterial::Translucency::Mode::None || !isColor(source.color)) return;
  target.slot.color = source.color;
  target.slot.texture = source.texture;
  target.slot.mixAmount = source.amount;
  // The full fraction leaves the strength of the effect to the colour, texture and amount set
  // above.
  target.fraction.value = 1;
}

void fillEmission(NubrixMaterial::Emission& target, StandardMaterial::Emission const& source) {
  // Either a colour or a texture is enough to switch the emission on.
  if (!source.color && !source.texture) return;
  target.enabled = true;
  target.slot.color = source.color;
  target.slot.texture = source.texture;
  target.slot.mixAmount = source.amount;
  // The multiplier goes into the level, so the colour itself stays unscaled.
  target.slot.level = source.multiplier;
}

void fillBump(NubrixMaterial::Bump& target, StandardMaterial::Bump const& source) {
  // Other types than plain bump are left out, as is a bump without a texture, whose amount would
  // have nothing to act on.
  if (source.type != StandardMaterial::Bump::Type::Bump || !source.texture) return;
  target.texture = source.texture;
  // The scales differ by a factor of ten: an amount of 5 becomes a strength of 0.5.
  target.strength = source.amount / 10;
}

// Each step writes to parts of the target that the others leave alone, so their order doesn't
// matter. What a step skips stays as the target came, which is why the target should be a fresh
// material. Conversion and render share this function.
void fill(NubrixMaterial& target, StandardMaterial const& source) {
  fillMain(target, source.main);
  fillReflection(target.reflection, source);
  fillRefraction(target.refraction, source.refraction);
  fillTranslucency(target.translucency, source.translucency);
  fillEmission(target.emission, source.emission);
  fillBump(target.bump, source.bump);
}

}

TaskPtr convertTarvStandard(Document& document, BaseMaterial& material) {
  return convertMaterial(document, material, fill);
}

ImplicitTaskPtr renderTarvStandard(BaseMaterial& material, MaterialPool* pool, BaseThread* thread) {
  return renderMaterial(material, pool, thread, fill);
}

}
