#pragma once

#include "kestal/WindowSystem.h"

// What depends on the operating system. Nothing of it is needed here: windows stay when the host's main window changes.
class SystemHooks {
 public:
  static void restoreNubrixWindows() {}
};

// Keeps one of the plug-in's windows above the host's. Not built yet: the window stays where it is.
class WindowOrderingModifier {
 public:
  static WindowOrderingModifier set(Kestal::WindowHandle) { return {}; }
  void unSet() {}
};
