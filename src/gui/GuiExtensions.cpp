// Fields and kinds of values that the plug-in brings for the host's panels.
#include "gui/DistanceDataType.h"
#include "plugin/Plugin.h"

void PluginInitialization::RegisterGuiExtensions() {
  Kestal::Nubrix::getNubrixPlugin()->registerNubrixPlugin<DistanceDataTypeClass>();
}
