#include "conversion/scene/definitions/Keeper.h"

#include "conversion/Converter.h"
#include "conversion/scene/Conversion.h"
#include "renderer/MaterialPool.h"
#include "utils/ColorSpace.h"

namespace Conversion {

using namespace Kestal;
using Nubrix::C4DColorMixedMapSlot;
using Nubrix::ShaderFlag;

// The pool takes the host shader from the first who asks; others only ask for its map.
static EntityHolder<IMap> requestMap(Keeper const& keeper, Texture const& texture, Flags<ShaderFlag> flags) {
  if (!texture || !texture.shader()->getNode()) return {};
  Shader& shader = *texture.shader();
  if (shader.ownsNode()) {
    shader.save();
    keeper.pool.storeManualShader(shader.releaseNode(), keeper.material);
  }
  return keeper.pool.getShader(shader.getNode(), keeper.thread, flags, {});
}

EntityHolder<IMap> Keeper::getMap(Texture const& texture) const {
  return requestMap(*this, texture, ShaderFlag::InitializeShader);
}

EntityHolder<IMap> Keeper::getValueMap(Texture const& texture) const {
  return requestMap(*this, texture, Flags(ShaderFlag::InitializeShader) | ShaderFlag::NoColorConversion);
}

Rgb Keeper::toCore(::Vector const& color) const {
  bool const isDisplay = Nubrix::hasDisplayColors(pool.getColorProfile(), pool.isLinearWorkflow());
  return Converter::toRgb(Nubrix::changeColorSpace(color, isDisplay, false));
}

C4DColorMixedMapSlot Keeper::getSlot(ColorSlot const& slot) const {
  C4DColorMixedMapSlot result;
  result.mMultiplier = float(slot.level);
  result.mMixMode = int(slot.mixMode.get());
  result.mMixAmount = float(slot.mixAmount);
  result.mColor = toCore(slot.color);
  result.mMap = getMap(slot.texture);
  return result;
}

bool ImplicitTask::convert(Nubrix::RawMaterialData& raw, Nubrix::DisplacementMaterialData& displacement) {
  Keeper keeper{*mPool, mThread, raw, displacement};
  return convert(keeper);
}

}
