#pragma once

#include "cinema/Types.h"

// The steps of the start-up, in the order in which PluginStart takes them. Each lies with the classes it registers.
namespace PluginInitialization {
Bool RegisterRenderer();
void RegisterGuiExtensions();
void RegisterMaterials();
void RegisterLights();
void RegisterTags();
void RegisterRendererClasses();
void RegisterPreferences();
void RegisterMultipassManager();
void RegisterHooks();
void registerLegacyPlugins();
void registerAbout();
void registerMenu();
void registerMenuHooks();
void RegisterExchangePlugins();
void initializeMenuHooks();  // when all commands of the host are there
void enhanceMenu();          // whenever the host has built its menus
void initializeMenuShortcuts();
}
