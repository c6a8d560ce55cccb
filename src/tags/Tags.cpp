/*
 * Registers the sky, camera and compositing tags; the camera tag goes in by its type alone, the
 * others by their classes.
 */
#include "plugin/PluginIds.h"
#include "plugin/PluginInitialization.h"
#include "plugin/PluginRegister.h"
#include "tags/CompositingTag.h"
#include "tags/SkyTag.h"

void PluginInitialization::RegisterTags() {
  Kestal::Nubrix::PluginRegister& plugin = Kestal::Nubrix::getPluginRegister();
  plugin.registerNubrixPlugin<Kestal::Nubrix::SkyTag>();
  Kestal::Nubrix::registerNode<Kestal::Nubrix::TagType::Camera>();
  plugin.registerNubrixPlugin<CompositingTag>();
}
