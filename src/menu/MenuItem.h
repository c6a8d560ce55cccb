#pragma once

#include "menu/C4DCommandData.h"
#include "menu/CommandIds.h"
#include "plugin/PluginRegister.h"

namespace Kestal::Nubrix {

// Base of the plug-in's commands. T may name its icon, a file in res/images, and how the host shows it (PluginInfo).
template<class T, Int32 id> class MenuItem : public NubrixNodePlugin<T, C4DCommandData, id> {
 public:
  static constexpr char const* ICON = nullptr;  // the one that is registered under the id
  static constexpr Int32 INFO = 0;

  static Bool registerPlugin() {
    return NubrixNodePlugin<T, C4DCommandData, id>::registerPlugin(nullptr, 0, T::INFO, T::ICON);
  }
};

// Registers the command of one id. Each is defined in the source of its command.
template<Int32 id> void registerCommand();

}
