#include "app/Plugin.h"
#include "lights/NubrixLight.h"
#include "lights/NubrixSkyObject.h"
#include "lights/NubrixSun.h"

void PluginInitialization::RegisterLights() {
  Kestal::Nubrix::NubrixPlugin& plugin = *Kestal::Nubrix::getNubrixPlugin();
  plugin.registerNubrixPlugin<Kestal::Nubrix::NubrixSun>();
  plugin.registerNubrixPlugin<Kestal::Nubrix::NubrixLight>();
  plugin.registerNubrixPlugin<Kestal::Nubrix::NubrixSkyObject>();
}
