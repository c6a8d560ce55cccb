#include "materials/NubrixMaterial.h"
#include "plugin/MaterialParameters.h"
#include "plugin/Plugin.h"

// The parameters that all materials share, then the materials. Shaders and the other materials join here.
void PluginInitialization::RegisterMaterials() {
  Kestal::Nubrix::NubrixPlugin& plugin = *Kestal::Nubrix::getNubrixPlugin();
  constexpr char const* SHARED[] = {"mnubrixbase", "mnubrixadvanced", "mnubrixeditor"};
  for (int i = 0; i < 3; ++i) plugin.registerDescription(CommonMaterial::SharedDescriptions[i], SHARED[i]);
  plugin.registerNubrixPlugin<Kestal::Nubrix::NubrixMaterial>();
}
