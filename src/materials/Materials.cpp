#include "materials/NubrixMaterial.h"
#include "materials/nodesystem/SharedShaderControlBlock.h"
#include "materials/utils/MaterialImporter.h"
#include "plugin/Plugin.h"

// The parameters that all materials share, then shaders, node editor, materials. Those that are built join here.
void PluginInitialization::RegisterMaterials() {
  Kestal::Nubrix::NubrixPlugin& plugin = *Kestal::Nubrix::getNubrixPlugin();
  plugin.registerDescription(1036275, "mnubrixbase");
  plugin.registerDescription(1036277, "mnubrixadvanced");
  plugin.registerDescription(1057334, "mnubrixadvanced_tooltips");
  plugin.registerDescription(1036276, "mnubrixeditor");
  Kestal::Nubrix::SharedShaderControlBlock::setup();
  plugin.registerNubrixPlugin<Kestal::Nubrix::NubrixMaterial>();
  Kestal::Nubrix::MaterialImporter::registerCommonImporters();
}
