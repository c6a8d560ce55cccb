// The host's standard material becomes a general one.
#include "conversion/scene/definitions/materials/CinemaMaterial.h"

#include <algorithm>
#include <numbers>

#include "conversion/scene/converters/MaterialTasks.h"
#include "conversion/scene/definitions/materials/NubrixMaterial.h"
#include "conversion/scene/definitions/shaders/CinemaShaders.h"
#include "conversion/scene/definitions/shaders/NubrixNormalShader.h"
#include "materials/shaders/BitmapParameters.h"

namespace Conversion {

using Kestal::Nubrix::MaterialPool;
using Materials::Cinema::Channel;
using Materials::Cinema::CinemaMaterial;
using Materials::Nubrix::NubrixMaterial;
using Shaders::Cinema::ColorShader;
using Shaders::Cinema::FilterShader;
using Shaders::Cinema::FusionShader;
using Shaders::Nubrix::NormalShader;

namespace {

// The brightness goes elsewhere in each channel.
void fillSlot(ColorSlot& target, Channel const& source) {
  target.color = source.color;
  target.texture = source.texture;
  // The check relies on Normal being the lowest and Multiply the highest of the modes that both
  // sides share. A number outside that range, as a file may hold, becomes Normal.
  bool const isKnown = source.mixMode >= MixMode::Normal && source.mixMode <= MixMode::Multiply;
  target.mixMode = isKnown ? source.mixMode.get() : MixMode::Normal;
  target.mixAmount = source.mixStrength;
}

// The colour, multiplied by the greys of the diffusion's texture.
void darken(Texture& target, Channel const& color, CinemaMaterial::Diffusion const& diffusion) {
  // The target is the slot's texture, which fillSlot() has set already, and the fusion takes its
  // place. So the texture to be darkened is read from the source channel, not from the target.
  auto& fusion = target.create<FusionShader>().fusion;
  fusion.mode = FusionShader::Mode::Multiply;
  if (color.texture) {
    fusion.baseChannel = color.texture;
  } else {
    // The fusion needs a shader as its base, so a channel without a texture gets one that shows
    // its plain colour.
    auto& plain = fusion.baseChannel.create<ColorShader>().color;
    plain.color = color.color;
    plain.brightness = color.brightness;
  }

  auto& mask = fusion.blendChannel.create<FilterShader>().filter;
  mask.texture = diffusion.texture;
  // Full desaturation leaves the greys of the diffusion's texture, so it darkens without tinting.
  mask.saturation = -1;
  // In Normal mode, the mix strength says how far the fusion shows. In the others, the brightness
  // shifts the mask instead: 1 gives a lightness of 0 and changes nothing, 0.7 gives -0.3 and
  // darkens more.
  if (diffusion.mixMode == MixMode::Normal)
    fusion.blend = diffusion.mixStrength;
  else
    mask.lightness = diffusion.brightness - 1;
}

// A channel that is off leaves the target's part as its definition starts it; the other parts
// below do the same. The diffusion counts only along with the colour, and only with a texture.
void fillColor(NubrixMaterial& target, CinemaMaterial const& source) {
  if (!source.color.enabled) return;
  target.diffuse.enabled = true;
  fillSlot(target.diffuse.slot, source.color.channel);
  target.diffuse.brightness = source.color.channel.brightness;
  if (source.diffusion.enabled && source.diffusion.texture)
    darken(target.diffuse.slot.texture, source.color.channel, source.diffusion);
}

void fillEmission(NubrixMaterial::Emission& target, CinemaMaterial::Luminance const& source) {
  if (!source.enabled) return;
  target.enabled = true;
  fillSlot(target.slot, source.channel);
  // Here the brightness becomes the level of the slot, whereas the diffuse and the reflection
  // parts have a brightness of their own.
  target.slot.level = source.channel.brightness;
}

void fillRefraction(NubrixMaterial& target, CinemaMaterial::Transparency const& source) {
  if (!source.enabled) return;
  NubrixMaterial::Refraction& refraction = target.refraction;
  refraction.enabled = true;
  fillSlot(refraction.slot, source.channel);
  constexpr Float LOSS = 0.2;
  // A brightness of 1 gives a level of 0.8. Anything up to 0.2 gives 0, as the maximum keeps the
  // level from going negative.
  refraction.slot.level = std::max(source.channel.brightness - LOSS, 0.);
  refraction.glossiness.value = source.glossiness;
  refraction.ior.value = source.ior;
  target.volumetrics.absorption.color = source.absorption;
  target.volumetrics.absorptionDistance = source.absorptionDistance;
}

// Normals come before bumps: there is room for one of them.
void fillBump(NubrixMaterial::Bump& target, CinemaMaterial const& source) {
  // The bump is filled in first as a fallback. A normal channel that is on but has no texture
  // returns below and leaves it in place.
  if (source.bump.enabled) {
    target.texture = source.bump.texture;
    target.strength = source.bump.strength;
  }
  CinemaMaterial::Normal const& normal = source.normal;
  if (!normal.enabled || !normal.texture) return;
  target.strength = normal.strength;
  // Creating the normal shader replaces the bump's texture, and the strength above has replaced
  // its strength.
  auto& normals = target.texture.create<NormalShader>().normals;
  normals.texture = normal.texture;
  normals.flipRed = normal.flipRed;
  normals.flipGreen = normal.flipGreen;
  normals.flipBlue = normal.flipBlue;
  normals.swapRedGreen = normal.swapRedGreen;
  using enum NormalShader::Space;
  // The source keeps the space as a number. Whatever is neither Object nor World is read as
  // Tangent.
  normals.space = normal.space == Int32(Object) ? Object : normal.space == Int32(World) ? World : Tangent;
}

// The host cuts with the alpha that a bitmap names for that; the renderer's materials show the bitmap's colour.
void showAlpha(Texture const& texture) {
  using namespace Kestal::Nubrix::BitmapParameter;
  // Looks at the shader directly in the slot. A bitmap inside another shader is not found, and the
  // texture then stays as it is.
  BaseShader* const bitmap = texture ? texture.shader()->getNode() : nullptr;
  if (!bitmap || bitmap->GetType() != Kestal::Nubrix::ShaderType::Bitmap) return;
  BaseContainer& c = *bitmap->GetDataInstance();
  Int32 const alpha = c.GetInt32(AlphaSource);
  // Zero means that the bitmap names no alpha source, so its colour goes on being used.
  if (alpha == 0) return;
  c.SetInt32(MonoSource, alpha);
  c.SetInt32(ColorSource, alpha);
  c.SetFloat(Exposure, 0);
}

void fillAlpha(NubrixMaterial::Alpha& target, CinemaMaterial::Alpha const& source) {
  if (!source.enabled) return;
  target.slot.color = source.color;
  target.slot.texture = source.texture;
  if (source.isOfImage) showAlpha(target.slot.texture);
}

void fillDisplacement(NubrixMaterial::Displacement& target, CinemaMaterial::Displacement const& source) {
  if (!source.enabled) return;
  target.texture = source.texture;
  // The sign of the strength picks the side of the surface: for a height of 10, a strength of 0.5
  // gives levels from 0 to 5, and -0.5 gives -5 to 0. With a height that is not negative, the
  // minimum thus stays at or below the maximum.
  Float const height = source.strength * source.height;
  target.minLevel = source.strength < 0 ? height : 0;
  target.maxLevel = source.strength < 0 ? 0 : height;
}

void fillReflection(NubrixMaterial::Reflection& target, CinemaMaterial::Reflection const& source) {
  using enum CinemaMaterial::Reflection::Type;
  if (!source.enabled) return;
  target.enabled = true;
  fillSlot(target.slot, source.channel);
  target.brightness = source.channel.brightness;
  // The two matt types have no gloss, whatever their roughness. For the others, gloss is the
  // inverse: a roughness of 0.3 becomes 0.7.
  bool const isMatt = source.type == Lambertian || source.type == OrenNayar;
  target.glossiness.value = isMatt ? 0 : 1 - source.roughness;

  // Highlights leave the colour below them visible.
  if (source.type == BlinnHighlight || source.type == PhongHighlight) return;
  constexpr Float MIRROR = Materials::Cinema::Host::MIRROR;
  // Without fresnel, the source's index has no say, and a fixed one takes its place; the texture
  // of the index is then left out as well.
  target.fresnelIor.value = source.fresnel ? source.ior.get() : MIRROR;
  if (source.fresnel) target.fresnelIor.texture = source.iorTexture;
  if (source.type != Anisotropic) return;
  constexpr Float DEGREES = 180 / std::numbers::pi;  // in a radian
  target.anisotropy.value = source.anisotropy;
  target.anisotropy.texture = source.anisotropyTexture;
  // The source has radians, the target degrees: half of pi becomes 90. The texture below passes as
  // it is, without this factor.
  target.anisotropyRotation.value = source.orientation * DEGREES;
  target.anisotropyRotation.texture = source.orientationTexture;
}

// The parts write to separate members of the target, so their order does not matter. Within a part
// it may, as for colour with diffusion and for bump with normal.
void fill(NubrixMaterial& target, CinemaMaterial const& source) {
  fillColor(target, source);
  fillEmission(target.emission, source.luminance);
  fillRefraction(target, source.transparency);
  fillBump(target.bump, source);
  fillAlpha(target.alpha, source.alpha);
  fillDisplacement(target.displacement, source.displacement);
  fillReflection(target.reflection, source.reflection);
}

}

TaskPtr convertCinemaMaterial(Document& document, BaseMaterial& material) {
  return convertMaterial(document, material, fill);
}

// Uses the same fill() as the conversion of documents, so both read the source material alike.
ImplicitTaskPtr renderCinemaMaterial(BaseMaterial& material, MaterialPool* pool, BaseThread* thread) {
  return renderMaterial(material, pool, thread, fill);
}

}
