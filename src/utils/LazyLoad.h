#pragma once

// Libraries loaded at run time. On this platform the core libraries are linked to the plug-in.
namespace LazyLoad {
using LibraryHandle = void*;
bool loadApiLibraries();
void unloadApiLibraries();
LibraryHandle loadLocalLibrary(char const* fileName);  // beside the plug-in; null when it cannot be opened
void unloadLocalLibrary(LibraryHandle);
}
