// The pass that shows where objects, materials and members of lists are.
#include "cinema/Description.h"
#include "conversion/ContainerConverter.h"
#include "gui/multipass/passes/MaskTexMap.h"
#include "gui/multipass/passes/PassFamilies.h"
#include "utils/PanelEntries.h"

namespace Kestal::Nubrix::Multipass {

namespace {

constexpr Int32 Channels = 10801, Criteria = 10802;  // 1: red, green and blue; 1: all that are used
constexpr Int32 MonoGroup = 10810, RgbGroup = 10860;
enum ListMode : Int32 { Include = 0, Exclude = 1, Unused = 2 };

// IDs of one channel's settings in the pass's container, so that defaults and reading share one
// layout.
struct ChannelParameters {
  Int32 usesObjectId, objectId, usesMaterialId, materialId;
  Int32 listMode, list, withChildren;
};
// The first four IDs run on from a base of the channel's own, the rest are counted up by channel.
// For channel 2 that gives 10867 to 10870, then 10832, 10842 and 10852.
constexpr ChannelParameters getChannelParameters(int channel) {
  constexpr Int32 IDS[] = {10811, 10862, 10867, 10872};
  Int32 const ids = IDS[channel];
  return {ids, ids + 1, ids + 2, ids + 3, 10830 + channel, 10840 + channel, 10850 + channel};
}

// A criterion whose switch is off keeps its -1, which the map takes as not used.
MaskTexMap::MaskMonoData readChannel(BaseContainer const& c, ChannelParameters const& id, bool matchAll,
                                     BaseDocument* document) {
  MaskTexMap::MaskMonoData channel;
  if (c.GetBool(id.usesObjectId)) channel.objectBufferId = c.GetInt32(id.objectId);
  if (c.GetBool(id.usesMaterialId)) channel.materialId = c.GetInt32(id.materialId);

  // A list that is not used must neither add surfaces nor take any away.
  Int32 const mode = c.GetInt32(id.listMode, Unused);
  // An unused list stays empty, and its sense depends on the way criteria are joined: as an
  // exclude list it lets everything through when all must match, as an include list it lets
  // nothing through when any is enough.
  channel.nodes.inclusive = mode == Unused ? !matchAll : mode == Include;
  auto const* const list = static_cast<InExcludeData*>(c.FindCustomData(id.list, InExcludeData::ID));
  if (mode != Unused && list)
    ContainerConverter::toExcludedNodes(channel.nodes, document, *list, c.GetBool(id.withChildren, true));
  return channel;
}

}

void MaskPassInterface::loadDefaults(ContainerWrapper c) const {
  BasePassInterface::loadDefaults(c);
  for (int channel = 0; channel < MaskTexMap::CHANNEL_COUNT; ++channel) {
    // Unused must be written out, since 0 would mean Include.
    c->SetInt32(getChannelParameters(channel).listMode, Unused);
    c->SetBool(getChannelParameters(channel).withChildren, true);
  }
  c->SetBool(PassParameter::MainValue, true);
}

void MaskPassInterface::descriptionHook(GeListNode* node, Description* description) const {
  ConstContainerWrapper const c = getParameters(node);
  // Only the group of the mode that is not chosen is hidden; without parameters the pass counts as
  // mono.
  bool const isRgb = c && c->GetInt32(Channels) != 0;
  PanelEntries(*description).hide(isRgb ? MonoGroup : RgbGroup);
}

Optional<RenderElementData> MaskPassInterface::buildPass(GeListNode const* node,
                                                         PassInitializationData const& data) const {
  RenderElementData element = buildShared(node);
  RenderElementParams::Map map;
  map.overrideBackground = true;
  ConstContainerWrapper const c = getParameters(node);
  // Without parameters or a material pool the element still gets its map entry, but with no mask
  // in it.
  if (c && data.materialPool) {
    bool const isRgb = c->GetInt32(Channels) == 1, matchAll = c->GetInt32(Criteria) == 1;
    StaticArray<MaskTexMap::MaskMonoData, MaskTexMap::CHANNEL_COUNT> channels;
    // All four channels are read in either mode; the constructor of the map picks those that it
    // needs.
    for (int i = 0; i < channels.size(); ++i)
      channels[i] = readChannel(*c, getChannelParameters(i), matchAll, data.document);
    map.map = ColorOrMap(makeEntity<MaskTexMap>(isRgb, matchAll, channels));
  }
  element.map = map;
  return element;
}

}
