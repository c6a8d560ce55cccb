#include "materials/NubrixMaterial.h"
#include "plugin/Plugin.h"

// The parameters that all materials share, then the materials. Shaders and the other materials join here.
void PluginInitialization::RegisterMaterials() {
  Kestal::Nubrix::NubrixPlugin& plugin = *Kestal::Nubrix::getNubrixPlugin();
  plugin.registerDescription(1036275, "mnubrixbase");
  plugin.registerDescription(1036277, "mnubrixadvanced");
  plugin.registerDescription(1036276, "mnubrixeditor");
  plugin.registerNubrixPlugin<Kestal::Nubrix::NubrixMaterial>();
}
