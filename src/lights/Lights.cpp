/*
 * Enters the sun, the light and the sky object in the shared plugin register, which RegisterLights
 * fetches once for all three.
 */
#include "lights/NubrixLight.h"
#include "lights/NubrixSkyObject.h"
#include "lights/NubrixSun.h"
#include "plugin/PluginInitialization.h"
#include "plugin/PluginRegister.h"

void PluginInitialization::RegisterLights() {
  Kestal::Nubrix::PluginRegister& plugin = Kestal::Nubrix::getPluginRegister();
  plugin.registerNubrixPlugin<Kestal::Nubrix::NubrixSun>();
  plugin.registerNubrixPlugin<Kestal::Nubrix::NubrixLight>();
  plugin.registerNubrixPlugin<Kestal::Nubrix::NubrixSkyObject>();
}
