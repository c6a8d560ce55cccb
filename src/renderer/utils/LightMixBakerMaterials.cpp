// The light of materials.
#include <algorithm>
#include <cmath>
#include <utility>

#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "conversion/scene/Conversion.h"
#include "materials/LightMaterialParameters.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/PhysicalMaterialParameters.h"
#include "materials/shaders/ColorMixParameters.h"
#include "materials/shaders/OutputParameters.h"
#include "materials/utils/CinemaMaterialParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/utils/LightMixBaker.h"

namespace Kestal::Nubrix {

namespace {

using MixMode = C4DColorMixedMapSlot::MixMode;

// The first that is on gives the material's light; surface colours only do so in skies.
struct LightChannel {
  Int32 material, on;  // 0: always on
  ColorMapIdSet ids;
  bool glows = true;
};
constexpr LightChannel CHANNELS[] = {
    {NodeType::StandardMaterial, CinemaMaterial::LuminanceOn, CinemaMaterial::Luminance},
    {NodeType::StandardMaterial, CinemaMaterial::ColorOn, CinemaMaterial::Color, false},
    {MaterialType::General, GeneralMaterial::EmissionOn, toIds(GeneralMaterial::Emission)},
    {MaterialType::General, GeneralMaterial::DiffuseOn, toIds(GeneralMaterial::Diffuse), false},
    {MaterialType::Physical, PhysicalMaterialParameter::EmissionOn, toIds(PhysicalMaterialParameter::Emission)},
    {MaterialType::Light, 0, toIds(LightMaterialParameter::Emission)},
};

// Either the level of the whole channel or, in the host's materials, that of its colour.
Int32 getLevelId(ColorMapIdSet const& ids) { return ids.multiplierId ? ids.multiplierId : ids.colorScaleId; }

// Puts a new shader in the place of the texture, which becomes its input. Null: the host has no memory.
BaseShader* insertAbove(BaseMaterial& material, BaseShader& texture, Int32 type, Int32 input) {
  BaseShader* const shader = BaseShader::Alloc(type);
  if (!shader) return nullptr;
  texture.Remove();
  material.InsertShader(shader);
  shader->InsertShader(&texture);
  shader->GetDataInstance()->SetLink(input, &texture);
  return shader;
}

}

void LightMixBaker::bakeMaterial(BaseMaterial& material, bool withSurfaceColors) {
  BaseContainer const& c = *material.GetDataInstance();
  for (LightChannel const& channel : CHANNELS) {
    if (!material.IsInstanceOf(channel.material) || (channel.on && !c.GetBool(channel.on))) continue;
    if (!channel.glows && !withSurfaceColors) continue;
    addUndo(UNDOTYPE::Node, material);  // its shaders, too
    ColorMapIdSet ids = channel.ids;
    // Where renders convert the material, the brightness of its luminance is the level of the whole channel.
    if (channel.glows && Conversion::Factory::convertType(material)) std::swap(ids.multiplierId, ids.colorScaleId);
    bakeChannel(material, ids, channel.glows);
    material.SetDirty(Dirty::Data);
    return;
  }
}

void LightMixBaker::bakeChannel(BaseMaterial& material, ColorMapIdSet const& ids, bool glows) {
  BaseContainer& c = *material.GetDataInstance();
  Int32 const levelId = getLevelId(ids);
  bool const hasDisplayLevel = ids.colorScaleId != 0;
  Strength old{c.GetVector(ids.colorId), c.GetFloat(levelId, 1)};
  auto* const texture = static_cast<BaseShader*>(c.GetLink(ids.shaderId, &mDocument, NodeType::Shader));
  if (texture) {
    auto const mode = MixMode(c.GetInt32(ids.mixModeId));
    bool const covers = std::abs(c.GetFloat(ids.mixAmountId, 1) - 1) < 1e-5;
    bool const isProduct = mode == MixMode::Multiply || (covers && mode == MixMode::MultiplyMix);
    bool const isPlain = covers && mode == MixMode::Normal;
    if (!glows || !(isProduct || isPlain)) return bakeTexture(material, ids, texture);
    // The colour is free to tint the texture.
    if (isPlain) old = {Vector(1, 1, 1), hasDisplayLevel ? 1 : old.level};
    c.SetInt32(ids.mixModeId, Int32(MixMode::Multiply));
  }
  Strength const baked = scale(old, hasDisplayLevel);
  c.SetVector(ids.colorId, baked.color);
  c.SetFloat(levelId, baked.level);
}

// Whatever the channel mixes becomes a texture, whose light is scaled.
void LightMixBaker::bakeTexture(BaseMaterial& material, ColorMapIdSet const& ids, BaseShader* texture) {
  using namespace OutputParameter;
  constexpr ColorChannel MIX = ColorMixParameter::Color;
  BaseContainer& c = *material.GetDataInstance();
  Int32 const levelId = getLevelId(ids);
  bool const isPlain = MixMode(c.GetInt32(ids.mixModeId)) == MixMode::Normal && c.GetFloat(ids.mixAmountId, 1) == 1 &&
                       (ids.colorScaleId || c.GetFloat(levelId, 1) == 1);
  BaseShader* output = texture->IsInstanceOf(ShaderType::Output) && isPlain ? texture : nullptr;
  if (!output) {
    BaseShader* const mix = insertAbove(material, *texture, ShaderType::ColorMix, MIX.texture);
    if (!mix) return;
    BaseContainer& mixed = *mix->GetDataInstance();
    mixed.SetVector(MIX.color, c.GetVector(ids.colorId));
    mixed.SetInt32(MIX.mode, c.GetInt32(ids.mixModeId));
    mixed.SetFloat(MIX.amount, c.GetFloat(ids.mixAmountId, 1));
    mixed.SetFloat(ids.colorScaleId ? ColorMixParameter::ColorLevel : MIX.level, c.GetFloat(levelId, 1));
    c.SetLink(ids.shaderId, mix);
    c.SetInt32(ids.mixModeId, Int32(MixMode::Normal));
    c.SetFloat(ids.mixAmountId, 1);
    c.SetFloat(levelId, 1);
    c.SetVector(ids.colorId, Vector(1, 1, 1));
    output = insertAbove(material, *mix, ShaderType::Output, Texture);
    if (!output) return;
    c.SetLink(ids.shaderId, output);
  }
  constexpr double DARKEST = 1e-6;  // a picture without light has no exposure
  BaseContainer& scaled = *output->GetDataInstance();
  scaled.SetVector(Multiplier, scaled.GetVector(Multiplier, Vector(1, 1, 1)) * mColor);
  scaled.SetFloat(Exposure, std::log2(std::max(mIntensity * std::exp2(scaled.GetFloat(Exposure)), DARKEST)));
  output->SetDirty(Dirty::Data);
}

}
