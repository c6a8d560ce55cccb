#pragma once

#include "plugin/BasePlugin.h"

// The icons of the commands that make materials, all from one image. Registered under the ids of the commands.
class IconsManager : public CustomNubrixPlugin {
 public:
  static Bool registerPlugin();  // true, also without the image
  static void unregisterPlugin();
};
