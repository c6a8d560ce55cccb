#include "plugin/Plugin.h"
#include "tags/SkyTag.h"

// The tags for cameras and compositing join here when they are built.
void PluginInitialization::RegisterTags() {
  Kestal::Nubrix::getNubrixPlugin()->registerNubrixPlugin<Kestal::Nubrix::SkyTag>();
}
