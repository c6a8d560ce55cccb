#include "menu/C4DCommandData.h"

#include "plugin/BasePlugin.h"

template<>
Bool NubrixPluginRegistration::Register<C4DCommandData>(Int32 id, String const& name, Int32 info,
                                                        C4DCommandData* (*alloc)(), String const&, BaseBitmap* icon,
                                                        Int32) {
  AutoBitmap const registered(id);  // shown by a command without an icon file
  C4DCommandData* const command = alloc();
  info |= PluginInfo::Command::HiddenInPluginMenu;
  return RegisterCommandPlugin(id, name, info, icon ? icon : registered, "", command);
}
