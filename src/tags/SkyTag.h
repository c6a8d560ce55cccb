#pragma once

#include "cinema/TagData.h"
#include "plugin/BasePlugin.h"
#include "plugin/PluginIds.h"
#include "tintora/SkyMap.h"

namespace Kestal::Nubrix {

// Turns a host sky into a physical one. The sky object and the sky shader take over its parameters (NubrixSkyUi).
class SkyTag : public NubrixNodePlugin<SkyTag, TagData, TagType::Sky> {
 public:
  static Bool registerPlugin();
  Bool Init(GeListNode*) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  SkyMap::SkyMapData getSkyParams() const;  // without the sun
};

}
