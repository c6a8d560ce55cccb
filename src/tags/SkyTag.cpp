/*
 * Registers the sky tag and leaves writing, showing and reading its parameters to NubrixSkyUi.
 * Init and getSkyParams pass the same parameter id and the same colour profile. They have to stay
 * in step, or values written one way would be read in another.
 */
#include "tags/SkyTag.h"

#include "cinema/BaseTag.h"
#include "gui/ExtendedDescription.h"
#include "lights/NubrixSkyUi.h"
#include "lights/SkyParameters.h"

namespace Kestal::Nubrix {

Bool SkyTag::registerPlugin() {
  constexpr Int32 DISK_LEVEL = 0, VISIBLE = 1;
  return NubrixNodePlugin::registerPlugin("tnubrixsky", DISK_LEVEL, VISIBLE, "sky.png");
}

Bool SkyTag::Init(GeListNode* node) {
  // The empty braces are default-made sky parameters, so a new tag starts from those.
  NubrixSkyUi::writeSkyParams({}, static_cast<BaseTag*>(node), CinemaColorProfile::Linear, SkyParameter::Multiplier);
  return true;
}

Bool SkyTag::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (!description || !description->LoadDescription(PLUGIN_ID)) return false;
  NubrixSkyUi::handleDescriptionVisibility(*description, ContainerWrapper(static_cast<BaseTag*>(node)), PLUGIN_ID);
  handleExtendedDescription(description);
  flags |= DESCFLAGS_DESC::Loaded;
  return TagData::GetDDescription(node, description, flags);
}

SkyMap::SkyMapData SkyTag::getSkyParams() const {
  return NubrixSkyUi::readSkyParams(static_cast<BaseTag*>(GetNode()), SkyParameter::Multiplier,
                                    CinemaColorProfile::Linear);
}

}
