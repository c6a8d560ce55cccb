#include "plugin/Plugin.h"
#include "tags/CompositingTag.h"
#include "tags/SkyTag.h"

// The tag for cameras joins here when it is built.
void PluginInitialization::RegisterTags() {
  Kestal::Nubrix::NubrixPlugin& plugin = *Kestal::Nubrix::getNubrixPlugin();
  plugin.registerNubrixPlugin<Kestal::Nubrix::SkyTag>();
  plugin.registerNubrixPlugin<CompositingTag>();
}
