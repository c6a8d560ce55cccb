#pragma once

#include <new>

#include "cinema/CustomGui.h"
#include "cinema/Library.h"
#include "plugin/BasePlugin.h"

// Base of the class that stands for a control of the plug-in's in the host's panels. Gui is the control: an iCustomGui
// made from (settings, plug-in record), one for each parameter shown. Data adds the symbol under which descriptions ask
// for it, the kinds of values that it takes and the settings that it knows.
template<class Data, class Gui, Int32 id> class NubrixGUIPlugin : public BaseNubrixPlugin<CustomGuiData> {
 public:
  static constexpr Int32 PLUGIN_ID = id;

  static Bool registerPlugin(char const* name, Int32 info, Int32 version) {
    static BaseCustomGuiLib library;
    library = {};
    FillBaseCustomGui(library);
    return InstallLibrary(id, &library, version, sizeof library) && RegisterCustomGuiPlugin(name, info, new Data);
  }
  Int32 GetId() override { return id; }
  HostDialog* Alloc(BaseContainer const& settings) override {
    auto* gui = new (std::nothrow) Gui(settings, GetPlugin());
    return gui ? gui->GetHostDialog() : nullptr;
  }
  void Free(HostDialog* dialog, void* gui) override {
    if (dialog && gui) delete static_cast<iCustomGui*>(gui);
  }
};
