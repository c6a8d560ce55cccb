/*
 * Writes core slots into the parameters and shader links of host nodes. A mixed slot is first
 * fitted to the parameters that the node has: what they can express stays as numbers, and the rest
 * is baked into the texture. Then colour, multiplier and mix settings are written, and the map is
 * imported as a shader and linked. Bump and displacement slots go a shorter way, with their
 * strengths and heights converted to the host's measure.
 */
#include "materials/utils/SlotImport.h"

#include <cmath>

#include "cinema/NodeTypes.h"
#include "kestal/EntitySerialization.h"
#include "nubrixcore/MaterialData.h"
#include "tintora/CellularMap.h"
#include "tintora/NoiseMap.h"
#include "tintora/NormalMap.h"

namespace Kestal::Nubrix {

namespace {

using Slot = C4DColorMixedMapSlot;
using MixMode = Slot::MixMode;

bool isNear(float a, float b) { return std::abs(a - b) <= 1e-4f; }
bool isWhite(Rgb const& c) {
  return std::abs(c.r - 1) <= 1e-6f && std::abs(c.g - 1) <= 1e-6f && std::abs(c.b - 1) <= 1e-6f;
}

// The whole slot as a colour or as one texture.
Slot flatten(Slot const& slot) {
  ColorOrMap const whole = slot.toColorOrMap(Slot::ConversionFlag::Simplify);
  Slot result;
  // A baked map already contains the slot's colour, so the colour beside it becomes white.
  result.mColor = whole.map ? Rgb(1, 1, 1) : whole.color;
  result.mMap = whole.map;
  return result;
}

// Node parameters whose number counts twice, as 1 + the value: 1 adds nothing to the texture.
Slot fitWhiteToValue(Slot const& slot) {
  Slot result;
  // Adding white by an amount is just what such a number can say: an amount of 0.5 becomes 1.5,
  // and the texture stays as it is.
  if (MixMode(slot.mMixMode) == MixMode::Add && isWhite(slot.mColor) && isNear(slot.mMultiplier, 1)) {
    result.mMap = slot.mMap;
    result.mColor = Rgb(1, 1, 1) * (slot.mMixAmount + 1);
    return result;
  }
  result = flatten(slot);
  if (!result.mMap) return result;
  result.mColor = {1, 1, 1};
  result.mMixMode = int(MixMode::Subtract);
  // White is subtracted while the colour is still 1. Only afterwards does the colour become 2, the
  // number that adds 1 back; setting it earlier would bake the wrong value.
  result.mMap = result.toColorOrMap(Slot::ConversionFlag::Simplify).map;
  result.mColor = {2, 2, 2};
  result.mMixMode = int(MixMode::Normal);
  return result;
}

// Node parameters that multiply the texture.
Slot fitTextureTimesColor(Slot const& slot) {
  Slot result = slot;
  result.mMixMode = int(MixMode::Normal);
  result.mMixAmount = 1;
  auto const mode = MixMode(slot.mMixMode);
  // The amount is folded into the factor: colour 0.5 with amount 0.4 gives 0.2. In normal mode at
  // full amount the texture covers the colour, hence white. MultiplyMix at full amount keeps the
  // colour, and other mixes are baked.
  if (mode == MixMode::Multiply)
    result.mColor = slot.mColor * slot.mMixAmount;
  else if (mode == MixMode::Normal && isNear(slot.mMixAmount, 1))
    result.mColor = {1, 1, 1};
  else if (mode != MixMode::MultiplyMix || !isNear(slot.mMixAmount, 1))
    return flatten(slot);
  return result;
}

// What of the slot the node has parameters for; the rest goes into the texture.
Slot fit(Slot const& slot, ColorMapIdSet const& ids) {
  // Without a map there is nothing to mix, and without both parameters there is no pair to fit the
  // slot to.
  if (!ids.colorId || !ids.shaderId || !slot.mMap) return slot;
  if (ids.slotType == MapSlotType::WhiteToValue) return fitWhiteToValue(slot);
  if (ids.slotType == MapSlotType::TextureTimesColor) return fitTextureTimesColor(slot);
  auto const mode = MixMode(slot.mMixMode);
  // A product can do without a multiplier parameter, because importMixedMapSlot multiplies it into
  // the colour. In other modes that would scale the colour but not the texture.
  bool const isProduct = mode == MixMode::Multiply || mode == MixMode::MultiplyMix;
  // An amount without a mode is not read.
  bool const hasPlace = (ids.mixModeId || mode == MixMode::Normal) &&
                        ((ids.mixModeId && ids.mixAmountId) || isNear(slot.mMixAmount, 1)) &&
                        (ids.multiplierId || isProduct || isNear(slot.mMultiplier, 1));
  return hasPlace ? slot : flatten(slot);
}

bool isSame(Slot const& a, Slot const& b) {
  // Without maps only the resulting colour matters: 0.5 times 2 is the same as 1 times 1.
  if (!a.mMap && !b.mMap) return a.mColor * a.mMultiplier == b.mColor * b.mMultiplier;
  return a.mColor == b.mColor && a.mMultiplier == b.mMultiplier && a.mMap == b.mMap && a.mMixMode == b.mMixMode &&
         a.mMixAmount == b.mMixAmount;
}

// Noises of the host are four times flatter than the core's.
float getStrengthInHost(IMap const& bump) {
  float factor = 1;
  visitEntityGraphNodes(bump, [&factor](Entity const& entity) {
    // Noise below a normal map does not count, but the search goes on in other branches. A single
    // noise found there is enough for the factor 4.
    if (dynamic_cast<NormalMap const*>(&entity)) return VisitAction::SkipBelow;
    if (!dynamic_cast<NoiseMap const*>(&entity) && !dynamic_cast<CellularMap const*>(&entity))
      return VisitAction::Continue;
    factor = 4;
    return VisitAction::Stop;
  });
  return factor;
}

}

void linkShader(BaseList2D& node, int linkId, BaseShader* shader) {
  // A shader holds others as children, other nodes hold them in their shader list. The shader is
  // inserted before the link to it is set.
  if (shader && node.IsInstanceOf(NodeType::Shader))
    shader->InsertUnder(&node);
  else if (shader)
    node.InsertShader(shader);
  node.GetDataInstance()->SetLink(linkId, shader);
}

void importMixedMapSlot(BaseList2D& node, BaseDocument* document, ImportSettings const& settings, Slot const& slot,
                        ColorMapIdSet const& ids, Flags<MixedMapSlotImportFlag> flags, int enableId,
                        Slot const& defaultSlot) {
  BaseContainer* const c = node.GetDataInstance();
  if (!c) return;
  Slot const fitted = fit(slot, ids);
  // A copy, so that the linear flag holds for this slot only and not for the caller's next ones.
  ImportSettings own = settings;
  if (flags.has(MixedMapSlotImportFlag::Linear)) own.flags |= ImportSettings::Linear;
  if (ids.colorId) {
    Rgb const linear = ids.multiplierId ? fitted.mColor : fitted.mColor * fitted.mMultiplier;
    ::Vector const color = toDocumentColor(linear, document, own);
    bool const isScalar = flags.has(MixedMapSlotImportFlag::Scalar);
    // A scalar of zero without a map, whose default is zero or less too, leaves the switch alone
    // even if the two slots differ elsewhere.
    bool const isNothing = isScalar && !slot.mMap && linear.getMean() <= 0 && defaultSlot.mColor.getMean() <= 0;
    // The switch is only ever turned on here; for a default slot it keeps the state it had. The
    // comparison takes the slot as passed, not the fitted one.
    if (enableId && !isNothing && !isSame(slot, defaultSlot)) c->SetBool(enableId, true);
    if (isScalar)
      c->SetFloat(ids.colorId, (color.x + color.y + color.z) / 3);
    else
      c->SetVector(ids.colorId, color);
  }
  if (ids.multiplierId) c->SetFloat(ids.multiplierId, fitted.mMultiplier);
  if (ids.mixModeId) c->SetInt32(ids.mixModeId, fitted.mMixMode);
  if (ids.mixAmountId) c->SetFloat(ids.mixAmountId, fitted.mMixAmount);
  if (!ids.shaderId) return;

  BaseShader* const texture = MaterialImporter::importMap(fitted.mMap, document, own);
  // With this setting a plain colour shader is linked but not inserted into the node.
  bool const staysOutside = (settings.flags & ImportSettings::DetachedColorShaders) && texture &&
                            texture->GetType() == NodeType::ColourShader;
  if (staysOutside)
    c->SetLink(ids.shaderId, texture);
  else
    linkShader(node, ids.shaderId, texture);
}

void importBumpSlot(BaseList2D& node, BaseDocument* document, ImportSettings const& settings, BumpData const& data,
                    int enableId, int shaderId, int strengthId) {
  BaseContainer* const c = node.GetDataInstance();
  if (!c) return;
  bool const isUsed = data.enabled.get() && data.map.get().hasMap();
  EntityHolder<IMap> map = data.map.get().map;
  float strength = data.intensity.get();
  if (enableId > 0) c->SetBool(enableId, isUsed && std::abs(strength) >= 1e-5f);
  // With a switch the texture is imported even when the slot is off, so turning it on later shows
  // the right bump.
  if (!map || (enableId <= 0 && !isUsed)) return;  // without a switch a texture always counts

  // The strength of a normal map moves into the node's.
  if (auto const normals = dynamicPointerCast<NormalMap>(map)) {
    if (float const ownStrength = normals->data.finalMultiplier.get(); !isNear(ownStrength, 1)) {
      // The strength is taken out of a copy, since the original map may be used elsewhere. A map
      // strength of 0.5 and an intensity of 2 give a node strength of 1 with a neutral map.
      auto const neutral = makeEntity<NormalMap>();
      neutral->data = normals->data;
      neutral->data.finalMultiplier = 1.f;
      map = neutral;
      strength *= ownStrength;
    }
  } else {
    strength *= getStrengthInHost(*map);
  }
  c->SetFloat(strengthId, strength);
  if (BaseShader* const shader = MaterialImporter::importLinearMap(map, document, settings))
    linkShader(node, shaderId, shader);
}

void importDisplacementSlot(BaseList2D& node, BaseDocument* document, ImportSettings const& settings,
                            DisplacementMaterialData const& data, double scale, int enableId,
                            DisplacementIdSet const& ids) {
  BaseContainer* const c = node.GetDataInstance();
  if (!c) return;
  double const low = data.minLevel.get(), high = data.maxLevel.get();
  if (low == 0 && high == 0) return;  // without effect: the node's own heights serve whoever turns it on
  EntityHolder<IMap> const map = data.map.get().map;
  bool const isWanted = map || !(settings.flags & ImportSettings::SkipTrivial);
  // An enabled slot without a map is switched on too, unless trivial parts are to be skipped.
  c->SetBool(enableId, data.enabled.get() && isWanted);

  c->SetFloat(ids.minHeightId, low * scale);
  c->SetFloat(ids.maxHeightId, high * scale);
  c->SetBool(ids.waterLevelEnabledId, data.waterLevelEnabled.get());
  // The core has it as a part of the range, and minus infinity for none.
  double const waterLevel = low + data.waterLevel.get() * (high - low);
  // With a range of -1 to 3, a part of 0.25 lies at height 0. Minus infinity stays infinite, or
  // becomes NaN when both heights are equal; either way the node keeps its own level.
  if (std::isfinite(waterLevel)) c->SetFloat(ids.waterLevelId, waterLevel * scale);

  if (BaseShader* const shader = MaterialImporter::importLinearMap(map, document, settings))
    linkShader(node, ids.shaderId, shader);
}

}
