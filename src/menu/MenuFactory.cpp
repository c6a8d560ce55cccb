#include "menu/MenuFactory.h"

#include <algorithm>

#include "cinema/BaseContainer.h"
#include "cinema/Menus.h"
#include "menu/CommandIds.h"
#include "plugin/PluginIds.h"

namespace Kestal::Nubrix {

namespace {

constexpr C4DMenuEntry SEPARATOR{};

constexpr C4DMenuEntry EDITOR_ENTRIES[] = {{ObjectType::Sky},
                                           {ObjectType::Sun},
                                           {ObjectType::Light},
                                           {ObjectType::Proxy},
                                           {ObjectType::VolumeGrid},
                                           {CommandId::Camera},
                                           {CommandId::Hair},
                                           SEPARATOR,
                                           {CommandId::RenderPasses},
                                           {CommandId::FrameBuffer},
                                           {CommandId::MaterialLibrary},
                                           {CommandId::NodeEditor},
                                           {CommandId::Converter},
                                           SEPARATOR,
                                           {CommandId::Interactive},
                                           {CommandId::InteractiveInView},
                                           SEPARATOR,
                                           {CommandId::Preferences},
                                           {CommandId::Help},
                                           {CommandId::About}};

constexpr C4DMenuEntry MATERIAL_ENTRIES[] = {
    {CommandId::PhysicalMaterial},      {CommandId::GeneralMaterial}, SEPARATOR,
    {CommandId::LayeredMaterial},       {CommandId::SelectMaterial},  {CommandId::SkinMaterial},
    {CommandId::HairMaterial},          {CommandId::LightMaterial},   {CommandId::RaySwitchMaterial},
    {CommandId::ShadowCatcherMaterial}, {CommandId::VolumeMaterial}};

constexpr C4DMenuEntry VIEWER_ENTRIES[] = {{CommandId::ResumeLastRender}, {CommandId::ResumeFromFile},
                                           {CommandId::SaveRenderState},  SEPARATOR,
                                           {CommandId::ColorMapping},     {CommandId::FrameBuffer}};

constexpr C4DMenuEntry MAIN_MENU{1038214, "NUBRIX_MENU_MAIN_MENU", EDITOR_ENTRIES},
    MATERIALS_MENU{1038215, "NUBRIX_MENU_MATERIALS_MENU", MATERIAL_ENTRIES},
    VIEWER_MENU{1038217, "NUBRIX_MENU_PV_MENU", VIEWER_ENTRIES};

constexpr C4DMainMenuEntry PLUGIN_MENU[] = {
#if CINEMA_API >= 21000
    {MAIN_MENU, "M_EDITOR", "IDS_EDITOR_PIPELINE"},
    {MAIN_MENU, "M_EDITOR_BP", "IDS_EDITOR_PIPELINE"},
    {MAIN_MENU, "M_EDITOR_USER1", "IDS_EDITOR_PLUGINS", true},
#else
    {MAIN_MENU, "M_EDITOR", "IDS_EDITOR_PLUGINS"},
    {MAIN_MENU, "M_EDITOR_BP", "IDS_EDITOR_PLUGINS"},
#endif
    {MATERIALS_MENU, "M_MATERIAL_MANAGER", "IDS_MATERIAL_MANAGER_FILE"},
    {VIEWER_MENU, "M_PV"}};

// Elements of the host's menu resources.
constexpr Int32 SUBMENU = 1, LINE = 2, COMMAND = 3, TITLE = 4, SUBMENU_TOO = 5;

BaseContainer* getSubmenu(BaseContainer& menu, Int32 index) {
  Int32 const id = menu.IdAt(index);
  return id == SUBMENU || id == SUBMENU_TOO ? menu.DataAt(index)->FindContainer() : nullptr;
}

BaseContainer* findSubmenu(BaseContainer& menu, ::String const& title) {
  for (Int32 i = 0; menu.DataAt(i); ++i) {
    BaseContainer* const submenu = getSubmenu(menu, i);
    if (!submenu) continue;
    if (submenu->GetString(TITLE) == title) return submenu;
    if (BaseContainer* const found = findSubmenu(*submenu, title)) return found;
  }
  return nullptr;
}

// The element behind which a new submenu goes; null: it is not there.
GeData const* findAnchor(BaseContainer& menu, char const* title) {
  for (Int32 i = 0; title && menu.DataAt(i); ++i)
    if (BaseContainer const* const submenu = getSubmenu(menu, i); submenu && submenu->GetString(TITLE) == title)
      return menu.DataAt(i);
  return nullptr;
}

bool contains(C4DMenuEntry const& entry, Int32 id) {
  return entry.id == id || std::ranges::any_of(entry.entries, [id](auto const& each) { return contains(each, id); });
}

}

void C4DMenuEntry::createEntries(BaseContainer& menu) const {
  for (C4DMenuEntry const& entry : entries) {
    if (!entry.entries.empty()) {
      BaseContainer submenu;
      submenu.SetString(TITLE, entry.title);
      entry.createEntries(submenu);
      menu.Append(SUBMENU, submenu);
    } else if (entry.id >= 0) {
      menu.Append(COMMAND, ::String("PLUGIN_CMD_") + IntToString(entry.id));
    } else {
      menu.Append(LINE, GeData(1));
    }
  }
}

bool C4DMainMenuEntry::createEntry() const {
  BaseContainer* const hostMenu = GetMenuResource(menu);
  if (!hostMenu) return false;
  BaseContainer filled;
  filled.SetString(TITLE, submenu.title);
  submenu.createEntries(filled);

  if (BaseContainer* const present = findSubmenu(*hostMenu, submenu.title)) {
    *present = filled;
    return true;
  }
  GeData const* const anchor = findAnchor(*hostMenu, after);
  if (!anchor && requiresAnchor) return false;
  return anchor ? hostMenu->InsertAfter(SUBMENU, filled, anchor) : hostMenu->Append(SUBMENU, filled);
}

ArrayView<C4DMainMenuEntry const> MenuFactory::getMenuEntries() { return PLUGIN_MENU; }

bool MenuFactory::checkEntryExist(Int32 id) {
  return std::ranges::any_of(PLUGIN_MENU, [id](auto const& row) { return contains(row.submenu, id); });
}

}
