/*
 * Evaluates the mask and display colour maps at a shading point. The constructor of the mask keeps
 * either the mono channel or the three colour channels, and evaluation then tests the surface's
 * object buffer IDs, material ID and source node against each one in use. Both mono versions go
 * through the colour version and reduce its result to one number.
 */
#include "gui/multipass/passes/MaskTexMap.h"

#include <algorithm>

#include "nubrix/utils/InstanceData.h"
#include "tintora/ShadeContext.h"

namespace Kestal::Nubrix::Multipass {

MaskTexMap::MaskTexMap(bool rgbMode, bool matchAll, StaticArray<MaskMonoData, CHANNEL_COUNT> const& channels)
    : mRgbMode(rgbMode), mMatchAll(matchAll) {
  // Red, Green and Blue stand at 1 to 3 in the input but move to 0 to 2 here; Mono takes place 0.
  if (rgbMode)
    std::copy_n(&channels[Red], mChannels.size(), mChannels.begin());
  else
    mChannels[0] = channels[Mono];
}

RgbAlpha MaskTexMap::evalColorImpl(IShadeContext const& context, MapCache*) const {
  bool const isSurface = context.getHitType() == HitType::Surface;
  InstanceData const* const instance = isSurface ? InstanceData::get(context) : nullptr;
  void const* const node = isSurface ? context.getSourceNode().pointer : nullptr;
  int const materialId = isSurface ? context.getMaterialGBufferId() : -1;

  auto evaluate = [&](MaskMonoData const& channel) {
    bool const hasObjectId = channel.objectBufferId >= 0, hasMaterialId = channel.materialId >= 0;
    bool const isObject = hasObjectId && instance && instance->getBufferIds().contains(channel.objectBufferId);
    bool const isMaterial = hasMaterialId && materialId == channel.materialId;
    bool const isNode = channel.nodes.accepts(node);
    // With matchAll an unused ID counts as met, otherwise as not met. If only object ID 5 is set,
    // a surface with 5 still needs the node list's consent in the first case, but is white at once
    // in the second.
    bool const matches = mMatchAll ? (isObject || !hasObjectId) && (isMaterial || !hasMaterialId) && isNode
                                   : isObject || isMaterial || isNode;
    return matches ? 1.f : 0.f;
  };
  float const first = evaluate(mChannels[0]);
  if (!mRgbMode) return {Rgb(first, first, first), 1};
  return {Rgb(first, evaluate(mChannels[1]), evaluate(mChannels[2])), 1};
}

MonoAlpha MaskTexMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  RgbAlpha const c = evalColorImpl(context, cache);
  // The strongest channel counts, so a surface in just one of three masks stays fully white.
  return {std::max({c.r, c.g, c.b}), 1};
}

RgbAlpha WireColorMap::evalColorImpl(IShadeContext const& context, MapCache*) const {
  auto const* const color = static_cast<Rgb const*>(context.getUserPropertyImpl(0, InstanceData::COLOR_KEY));
  // An object without a stored colour comes out black.
  return {color ? *color : Rgb(), 1};
}

MonoAlpha WireColorMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  RgbAlpha const c = evalColorImpl(context, cache);
  return {(c.r + c.g + c.b) / 3, 1};
}

}
