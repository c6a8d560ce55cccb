#pragma once

#include "cinema/TagData.h"
#include "plugin/PluginIds.h"
#include "tintora/SkyMap.h"

namespace Kestal::Nubrix {

// Turns a host sky into a physical one. Not built yet: the host knows no such tag.
class SkyTag : public TagData {
 public:
  static constexpr Int32 PLUGIN_ID = TagType::Sky;
  SkyMap::SkyMapData getSkyParams() const { return {}; }
};

}
