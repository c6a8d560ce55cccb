/*
 * Opens shared libraries from the plug-in's folder and closes them again through the dl functions.
 */
#include "utils/LazyLoad.h"

#include <dlfcn.h>

#include "cinema/HostInfo.h"

static LazyLoad::LibraryHandle LOADED_LIBRARIES = nullptr;

bool LazyLoad::loadApiLibraries() { return true; }

void LazyLoad::unloadApiLibraries() {
  if (LOADED_LIBRARIES) dlclose(LOADED_LIBRARIES);
  LOADED_LIBRARIES = nullptr;
}

LazyLoad::LibraryHandle LazyLoad::loadLocalLibrary(char const* fileName) {
  std::string path = (GeGetPluginPath().GetString() + "/" + fileName).ToUtf8();
  // RTLD_NOW makes a missing function fail here instead of at a later call; RTLD_GLOBAL offers the
  // symbols to libraries loaded afterwards.
  return dlopen(path.c_str(), RTLD_GLOBAL | RTLD_NOW);
}

void LazyLoad::unloadLocalLibrary(LibraryHandle library) { dlclose(library); }
