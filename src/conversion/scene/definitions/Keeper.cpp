/*
 * Turns the colours, numbers and textures of material definitions into the renderer's map slots.
 * Each slot gets a constant and, where there is a texture, a map; the maps come through
 * requestMap, which asks the pool with the thread of the Keeper. ImplicitTask::convert builds a
 * Keeper around the caller's data, so that what is written through it lands there.
 */
#include "conversion/scene/definitions/Keeper.h"

#include "conversion/scene/Conversion.h"
#include "renderer/MaterialPool.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"

namespace Conversion {

using namespace Kestal;
using Nubrix::C4DColorMixedMapSlot;
using Nubrix::MapProperties;
using Nubrix::MapSlotType;
using Nubrix::ShaderFlag;

// The pool takes the host shader from the first who asks; others only ask for its map.
static EntityHolder<IMap> requestMap(Keeper const& keeper, SharedPtr<Shader> const& shader, Flags<ShaderFlag> flags,
                                     MapProperties use) {
  // Without a node the map is empty, and the slot is left with its constant.
  if (!shader || !shader->getNode()) return {};
  if (shader->ownsNode()) {
    shader->save();
    keeper.pool.storeManualShader(shader->releaseNode(), keeper.material);
  }
  // Reads getNode() again after a possible release, so releaseNode() may give up the ownership but
  // not the pointer.
  return keeper.pool.getShader(shader->getNode(), keeper.thread, flags, use);
}

EntityHolder<IMap> Keeper::getMap(SharedPtr<Shader> const& shader, MapProperties use) const {
  return requestMap(*this, shader, ShaderFlag::InitializeShader, use);
}

EntityHolder<IMap> Keeper::getValueMap(SharedPtr<Shader> const& shader, MapProperties use) const {
  // Numbers such as a roughness must reach the renderer as they are in the texture, without the
  // treatment of colours.
  return requestMap(*this, shader, Flags(ShaderFlag::InitializeShader) | ShaderFlag::NoColorConversion, use);
}

Rgb Keeper::toCore(::Vector const& color) const {
  bool const isDisplay = Nubrix::hasDisplayColors(pool.getColorProfile(), pool.isLinearWorkflow());
  return Converter::toRgb(Nubrix::changeColorSpace(color, isDisplay, false));
}

C4DColorMixedMapSlot Keeper::getSlot(ColorSlot const& slot, Float brightness, MapProperties use) const {
  C4DColorMixedMapSlot result;
  result.mMultiplier = float(slot.level);
  result.mMixMode = int(slot.mixMode.get());
  result.mMixAmount = float(slot.mixAmount);
  // Scaled before toCore makes it linear: where the document has display colours, half the
  // brightness is not half the linear value.
  result.mColor = toCore(slot.color.get() * brightness);
  result.mMap = getMap(slot.texture.shader(), use);
  return result;
}

C4DColorMixedMapSlot Keeper::getSlot(ValueSlot const& slot, MapSlotType type, MapProperties use) const {
  C4DColorMixedMapSlot result;
  float const value = float(slot.value);
  // Not through toCore, as it is a number and no colour: 0.5 gives {0.5, 0.5, 0.5} in any
  // document.
  result.mColor = {value, value, value};
  result.mMap = getValueMap(slot.texture.shader(), use);
  result.switchSlotType(type);
  return result;
}

C4DColorMixedMapSlot Keeper::getIor(ValueSlot const& slot) const {
  return getSlot(slot, MapSlotType::WhiteToValue, {MapProperties::Standard | MapProperties::RefractionIor});
}

bool ImplicitTask::convert(Nubrix::RawMaterialData& raw, Nubrix::DisplacementMaterialData& displacement) {
  // The material is still null here, and requestMap hands on that null until the task sets it.
  Keeper keeper{*mPool, mThread, raw, displacement};
  return convert(keeper);
}

}
