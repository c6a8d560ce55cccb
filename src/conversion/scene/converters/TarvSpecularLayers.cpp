// The specular layers of Tarv's advanced material become one reflection.
#include "conversion/scene/converters/ShaderConverter.h"
#include "conversion/scene/converters/TarvMaterials.h"
#include "conversion/scene/definitions/shaders/CinemaShaders.h"

namespace Conversion {

using Kestal::makeSharedPtr;
using Kestal::SharedPtr;
using Materials::Nubrix::NubrixMaterial;
using Materials::Tarv::AdvancedMaterial;
using Materials::Tarv::SpecularLayer;
using Shaders::Cinema::ColorShader;
using Shaders::Cinema::LayersShader;

namespace {

using Layers = Kestal::Stack<SpecularLayer const*>;  // from the lowest

// A single layer needs no blending, so its texture, mix mode and amount go straight into the slot.
void takeOver(NubrixMaterial::Reflection& target, SpecularLayer const& layer) {
  target.slot.color = layer.color;
  target.slot.level = layer.amount;
  target.slot.texture = layer.texture;
  target.slot.mixMode = convertMixMode(layer.mixMode);
  target.slot.mixAmount = layer.mixAmount;
  target.fresnelIor.value = layer.hasFresnel ? layer.ior.get() : MIRROR;
  target.glossiness.value = layer.glossiness;
  target.glossiness.texture = layer.glossinessTexture;
}

LayersShader::BlendMode getBlendMode(SpecularLayer const& layer) {
  return ShaderConverter::convertBlendMode(Int32(layer.mixMode.get()));
}

// How much of a layer's shader shows. The share of a colour texture says nothing about a layer without one.
Float getOpacity(SpecularLayer const& layer) { return layer.texture ? layer.mixAmount.get() : 1; }

// Lays the colours over each other, so that each lets half of those below it through.
SharedPtr<Shader> combineColors(Layers const& layers) {
  auto const result = makeSharedPtr<LayersShader>();
  for (SpecularLayer const* const layer : layers) {
    // The lowest layer covers fully, each later one by half. Three plain layers in normal mode
    // thus show with 0.25, 0.25 and 0.5 from the lowest up. This has to be asked before the layer
    // is added, as the shader is no longer empty then.
    Float const cover = result->isEmpty() ? 1 : 0.5;
    SharedPtr<Shader> color = ShaderConverter::convert(layer->texture.shader());
    // A layer without a texture, or with one that gives no shader, is represented by its plain
    // colour, with its amount as the brightness.
    if (!color) {
      auto const plain = makeSharedPtr<ColorShader>();
      plain->color.color = layer->color;
      plain->color.brightness = layer->amount;
      color = plain;
    }
    // The layers come from the lowest, so putting each in front leaves the topmost first.
    result->prepend(color, getOpacity(*layer) * cover, getBlendMode(*layer));
  }
  return result;
}

void combineGlossiness(ValueSlot& target, Layers const& layers) {
  Float sum = 0;
  Layers textured;
  for (SpecularLayer const* const layer : layers) {
    sum += layer->glossiness;
    if (layer->glossinessTexture) textured.push_back(layer);
  }
  // Layers without a texture count in the mean as well: 0.9 and 0.5 give 0.7. The caller passes at
  // least two layers, so the divisor isn't zero.
  target.value = sum / layers.size();
  if (textured.empty()) return;
  // A lone texture is taken over directly, without a layers shader around it.
  if (textured.size() == 1) {
    target.texture = textured[0]->glossinessTexture;
    return;
  }
  auto const textures = makeSharedPtr<LayersShader>();
  for (SpecularLayer const* const layer : textured)
    textures->append(ShaderConverter::convert(layer->glossinessTexture.shader()), getOpacity(*layer),
                     getBlendMode(*layer));
  target.texture.put(textures);
}

// The mean of those that bend light; where all others are mirrors, there is one.
Float combineIor(Layers const& layers) {
  Float sum = 0;
  int count = 0;
  bool hasMirror = false;
  for (SpecularLayer const* const layer : layers) {
    hasMirror |= !layer->hasFresnel;
    // An index of 1 bends nothing and would only pull the mean down, so it is left out like the
    // mirrors.
    if (!layer->hasFresnel || layer->ior == 1) continue;
    sum += layer->ior;
    ++count;
  }
  // Indices of 1.4 and 1.6 beside a mirror give 1.5. A mirror beside an index of 1 gives MIRROR,
  // and indices of 1 alone give 1.
  return count ? sum / count : hasMirror ? MIRROR : 1;
}

}

void fillReflection(NubrixMaterial::Reflection& target, AdvancedMaterial const& source) {
  Layers layers;
  // The list points into the source material and must not be kept beyond this call.
  for (SpecularLayer const& layer : source.specular)
    if (layer.enabled) layers.push_back(&layer);
  if (layers.empty()) return;
  target.enabled = true;
  if (layers.size() == 1) return takeOver(target, *layers[0]);

  // The colours and amounts of the layers are inside this shader, so the colour, level and mix
  // settings of the slot aren't touched.
  target.slot.texture.put(combineColors(layers));
  combineGlossiness(target.glossiness, layers);
  target.fresnelIor.value = combineIor(layers);
}

}
