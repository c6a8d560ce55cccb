#pragma once

#include "kestal/WindowSystem.h"

// What depends on the operating system. Nothing of it is needed here: windows stay when the host's main window changes.
class SystemHooks {
 public:
  static void restoreNubrixWindows() {}
};

// Keeps one of the plug-in's windows above the host's, as long as the host is the active application. When another one
// becomes active, the window drops among those of the host, in the order in which they are seen.
class WindowOrderingModifier {
 public:
  static WindowOrderingModifier set(Kestal::WindowHandle);
  void unSet();  // the window keeps the level it has

 private:
  int64_t mResigns = 0, mActivates = 0;  // observers
  Kestal::WindowHandle mWindow;
};
