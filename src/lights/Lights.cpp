#include "lights/NubrixLight.h"
#include "plugin/Plugin.h"

// The sun and the sky object join here when they are built.
void PluginInitialization::RegisterLights() {
  Kestal::Nubrix::getNubrixPlugin()->registerNubrixPlugin<Kestal::Nubrix::NubrixLight>();
}
