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

// Not built yet: these register nothing.
inline void registerAbout() {}
inline void registerMenu() {}
inline void registerMenuHooks() {}
inline void RegisterMaterialNodesManager() {}
inline void RegisterExchangePlugins() {}
inline void initializeMenuHooks() {}
inline void enhanceMenu() {}
inline void initializeMenuShortcuts() {}
}
