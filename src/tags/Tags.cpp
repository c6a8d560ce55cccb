#include "app/Plugin.h"
#include "plugin/PluginIds.h"
#include "tags/CompositingTag.h"
#include "tags/SkyTag.h"

void PluginInitialization::RegisterTags() {
  Kestal::Nubrix::NubrixPlugin& plugin = *Kestal::Nubrix::getNubrixPlugin();
  plugin.registerNubrixPlugin<Kestal::Nubrix::SkyTag>();
  Kestal::Nubrix::registerNode<Kestal::Nubrix::TagType::Camera>();
  plugin.registerNubrixPlugin<CompositingTag>();
}
