// The light of materials.
#include <algorithm>
#include <cmath>
#include <utility>

#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "conversion/scene/Conversion.h"
#include "lights/LightChecks.h"
#include "materials/LightMaterialParameters.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/PhysicalMaterialParameters.h"
#include "materials/shaders/ColorMixParameters.h"
#include "materials/shaders/OutputParameters.h"
#include "materials/utils/CinemaMaterialParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderVP.h"
#include "renderer/utils/LightMixBaker.h"
#include "utils/NodeLinks.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

namespace {

using MixMode = C4DColorMixedMapSlot::MixMode;

// The first that is on gives the material's light; surface colours only do so in skies.
struct LightChannel {
  Int32 material, on;  // 0: always on
  ColorMapIdSet ids;
  bool glows = true;
};
// The order counts: for a type with two entries the glowing one comes first. A standard material
// with both luminance and colour on therefore has only its luminance scaled, also in a sky.
constexpr LightChannel CHANNELS[] = {
    {NodeType::StandardMaterial, CinemaMaterial::LuminanceOn, CinemaMaterial::Luminance},
    {NodeType::StandardMaterial, CinemaMaterial::ColorOn, CinemaMaterial::Color, false},
    {MaterialType::General, GeneralMaterial::EmissionOn, toIds(GeneralMaterial::Emission)},
    {MaterialType::General, GeneralMaterial::DiffuseOn, toIds(GeneralMaterial::Diffuse), false},
    {MaterialType::Physical, PhysicalMaterialParameter::EmissionOn, toIds(PhysicalMaterialParameter::Emission)},
    {MaterialType::Light, 0, toIds(LightMaterialParameter::Emission)},
};

// Null: the material itself gives no light.
LightChannel const* findChannel(BaseMaterial& material, bool withSurfaceColors) {
  BaseContainer const& c = *material.GetDataInstance();
  auto const* const channel = std::ranges::find_if(CHANNELS, [&](LightChannel const& each) {
    return material.IsInstanceOf(each.material) && (!each.on || c.GetBool(each.on)) &&
           (each.glows || withSurfaceColors);
  });
  // The result points into the constant table, so it stays valid and may be kept.
  return channel == std::end(CHANNELS) ? nullptr : channel;
}

// The next tag is read after the visit, so a visitor must not remove the tag it is given.
template<class Visit> void forEachTextureTag(BaseObject& object, Visit const& visit) {
  for (BaseTag* tag = object.GetFirstTag(); tag; tag = tag->GetNext())
    if (tag->IsInstanceOf(NodeType::TextureTag)) visit(static_cast<TextureTag&>(*tag));
}

// Either the level of the whole channel or, in the host's materials, that of its colour.
Int32 getLevelId(ColorMapIdSet const& ids) { return ids.multiplierId ? ids.multiplierId : ids.colorScaleId; }

// Puts a new shader in the place of the texture, which becomes its input. Null: the host has no memory.
BaseShader* insertAbove(BaseMaterial& material, BaseShader& texture, Int32 type, Int32 input) {
  BaseShader* const shader = BaseShader::Alloc(type);
  if (!shader) return nullptr;
  // A shader can be in one list only, so it has to leave its old place before it goes below the
  // new one. The link of the channel still names the texture afterwards; setting it to the result
  // is up to the caller.
  texture.Remove();
  material.InsertShader(shader);
  shader->InsertShader(&texture);
  shader->GetDataInstance()->SetLink(input, &texture);
  return shader;
}

}

// --- who wears them ---

void LightMixBaker::findForeignMaterials() {
  // Runs once the objects to bake are in mBaked. Materials inside of the worn ones are noted with
  // them, as a copy is also needed where only a submaterial is shared.
  for (Detail::C4DNodeIterator<BaseObject> object(mDocument.GetFirstObject()); object; ++object)
    if (!mBaked.contains(*object))
      forEachTextureTag(**object, [&](TextureTag& tag) { mForeign.addClosure(tag.GetMaterial()); });
  // The render settings have environments.
  if (BaseVideoPost* const settings = RenderVP::find(&mDocument))
    forEachLinkedNode(*settings, [&](BaseList2D& linked, bool) {
      if (linked.IsInstanceOf(NodeType::Material)) mForeign.addClosure(static_cast<BaseMaterial*>(&linked));
    });
}

// An object without materials wears those of what is above it. It gets them itself, so that others keep theirs.
void LightMixBaker::takeMaterialsFromAbove(BaseObject& object) {
  if (object.GetTag(NodeType::TextureTag)) return;
  BaseObject* above = object.GetUp();
  while (above && !above->GetTag(NodeType::TextureTag)) above = above->GetUp();
  // If the object above is baked in the same call, its materials change anyway and the object goes
  // on wearing them. Own tags would only separate the two.
  if (!above || mBaked.contains(above)) return;
  BaseTag* former = nullptr;
  forEachTextureTag(*above, [&](TextureTag& tag) {
    // Only tags whose material emits light are cloned. A failed clone is skipped like a dark
    // material.
    auto* const own = emitsLight(tag.GetMaterial()) ? static_cast<BaseTag*>(tag.GetClone(COPYFLAGS::None)) : nullptr;
    if (!own) return;
    // Inserting behind the former clone keeps the order of the tags, which decides what material
    // lies on top.
    object.InsertTag(own, former);
    addUndo(UNDOTYPE::NEWOBJ, *own);
    former = own;
  });
}

// Works in three passes over the worn materials: choose for each one with light the original or a
// copy, move links and tags over to the copies, then scale the chosen versions. True also if an
// earlier object has already had the same materials baked.
bool LightMixBaker::bakeMaterials(BaseObject& object, bool withSurfaceColors) {
  takeMaterialsFromAbove(object);
  SubmaterialClosure worn(false);
  forEachTextureTag(object, [&](TextureTag& tag) { worn.addClosure(tag.GetMaterial()); });
  // A material counts as lit if it or anything inside of it gives light. So the containers of a
  // glowing submaterial are copied too, since their links have to change.
  auto const hasLight = [&](BaseMaterial* material) {
    SubmaterialClosure inside(false);
    inside.addClosure(material);
    return std::ranges::any_of(inside.links(), [&](SubmaterialList::Entry const& entry) {
      return findChannel(*entry.material, withSurfaceColors);
    });
  };

  // What others wear, too, is copied together with all around it that they wear.
  bool isBaked = false, isCopied = false;
  for (auto const& [material, parents] : worn.links()) {
    if (!hasLight(material)) continue;
    isBaked = true;
    // The map outlives the object. If two baked objects and a foreign one wear the same material,
    // the first makes the copy and the second finds it here, so both end up with one copy and the
    // foreign object keeps the original.
    BaseMaterial*& version = mVersions.try_emplace(material, nullptr).first->second;
    if (!version) version = mForeign.links()[material] ? copyMaterial(*material, object) : material;
    isCopied |= version != material;
  }
  if (isCopied) {
    // A clone still links to the original submaterials. The links are moved before anything is
    // scaled.
    worn.links().restoreLinksOnMappedMaterials(mVersions, mUndo);
    forEachTextureTag(object, [&](TextureTag& tag) {
      auto const version = mVersions.find(tag.GetMaterial());
      if (version == mVersions.end() || version->second == tag.GetMaterial()) return;
      addUndo(UNDOTYPE::CHANGE_SMALL, tag);
      tag.SetMaterial(version->second);
    });
  }
  // The worn list still goes by originals, hence the way through mVersions. Inserting the version
  // into mBaked makes sure that a material reached through several objects is scaled once, not
  // once per wearer.
  for (auto const& [material, parents] : worn.links())
    if (auto const version = mVersions.find(material); version != mVersions.end())
      if (mBaked.insert(version->second).second) bakeMaterial(*version->second, withSurfaceColors);
  return isBaked;
}

// The same one when the host has no memory.
BaseMaterial* LightMixBaker::copyMaterial(BaseMaterial& material, BaseObject const& wearer) const {
  auto* const copy = static_cast<BaseMaterial*>(material.GetClone(COPYFLAGS::None));
  if (!copy) return &material;
  // A material "Glow" worn by "Lamp" gives "Glow_Lamp".
  copy->SetName(material.GetName() + "_" + wearer.GetName());
  mDocument.InsertMaterial(copy);
  addUndo(UNDOTYPE::NEWOBJ, *copy);
  return copy;
}

// --- their light ---

void LightMixBaker::bakeMaterial(BaseMaterial& material, bool withSurfaceColors) {
  LightChannel const* const channel = findChannel(material, withSurfaceColors);
  // Happens for containers, which are in the map only because of what is inside of them.
  if (!channel) return;
  addUndo(UNDOTYPE::Node, material);  // its shaders, too
  // A copy, as the table is constant. For a channel that has only a colorScaleId, the swap keeps
  // the same level parameter but makes bakeChannel() treat it as a plain factor instead of a
  // display value.
  ColorMapIdSet ids = channel->ids;
  // Where renders convert the material, the brightness of its luminance is the level of the whole channel.
  if (channel->glows && Conversion::Factory::convertType(material)) std::swap(ids.multiplierId, ids.colorScaleId);
  bakeChannel(material, ids, channel->glows);
  material.SetDirty(Dirty::Data);
}

// Scales colour and level in place where these act on the whole light of the channel. Otherwise
// bakeTexture() does it with shaders.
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
    // A partly mixed texture would take on only a part of the factor. Textured surface colours
    // always take the way through shaders.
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
  // If the channel shows nothing but an output shader, that one is scaled further, so repeated
  // baking does not pile up shaders.
  BaseShader* output = texture->IsInstanceOf(ShaderType::Output) && isPlain ? texture : nullptr;
  if (!output) {
    // The mix shader takes over colour, mode, amount and level of the channel, which is then reset
    // to show its texture unchanged. Together they look as before, and the light is in one place
    // where it can be scaled. Without memory the channel has not been touched yet.
    BaseShader* const mix = insertAbove(material, *texture, ShaderType::ColorMix, MIX.texture);
    if (!mix) return;
    BaseContainer& mixed = *mix->GetDataInstance();
    mixed.SetVector(MIX.color, c.GetVector(ids.colorId));
    mixed.SetInt32(MIX.mode, c.GetInt32(ids.mixModeId));
    mixed.SetFloat(MIX.amount, c.GetFloat(ids.mixAmountId, 1));
    // The level goes where it acted before: on the colour alone or on the whole result.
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
  // Exposure counts in powers of two, so the intensity is multiplied outside of the logarithm.
  // Exposure 1 and intensity 4 give log2(4 * 2) = 3. At intensity 0 the lower limit keeps the
  // logarithm finite, at about -20.
  scaled.SetFloat(Exposure, std::log2(std::max(mIntensity * std::exp2(scaled.GetFloat(Exposure)), DARKEST)));
  output->SetDirty(Dirty::Data);
}

}
