#include "cinema/Menus.h"

#include <string>

#include "cinema/CommandData.h"
#include "cinema/GeResource.h"
#include "cinema/HostInfo.h"
#include "cinema/src/HostState.h"

namespace {

// Elements of a menu resource: the id says what stands in the entry.
constexpr Int32 SubMenu = 1, Separator = 2, CommandEntry = 3, Title = 4, SubMenuToo = 5;
constexpr Int32 BuildMenus = 1001188;

struct MenuRow {
  char const* menu;
  char const* submenu;  // title of a submenu that plug-ins look for; null: none
  Int32 fromApi, toApi;
};
constexpr MenuRow Rows[] = {
    {"M_EDITOR", "IDS_EDITOR_PIPELINE", 21000, 99999},
    {"M_EDITOR", "IDS_EDITOR_PLUGINS", 0, 20999},
    {"M_EDITOR_BP", "IDS_EDITOR_PIPELINE", 21000, 99999},
    {"M_EDITOR_BP", "IDS_EDITOR_PLUGINS", 0, 20999},
    {"M_EDITOR_USER1", "IDS_EDITOR_PLUGINS", 0, 99999},
    {"M_MATERIAL_MANAGER", "IDS_MATERIAL_MANAGER_FILE", 0, 99999},
    {"M_PV", nullptr, 0, 99999},
};

BaseContainer MakeMenu(String const& name) {
  BaseContainer menu;
  for (MenuRow const& row : Rows) {
    if (!(name == row.menu) || !row.submenu || GetApiVersion() < row.fromApi || GetApiVersion() > row.toApi) continue;
    BaseContainer submenu;
    submenu.SetString(Title, row.submenu);
    menu.Append(SubMenu, submenu);
  }
  return menu;
}

Bool IsMenuName(String const& name) {
  for (MenuRow const& row : Rows)
    if (name == row.menu) return true;
  return false;
}

String CommandLine(String const& entry) {
  std::string const text = entry.ToUtf8();
  constexpr std::string_view Prefix = "PLUGIN_CMD_";
  if (!text.starts_with(Prefix)) return entry;
  Int32 const id = std::atoi(text.c_str() + Prefix.size());
  Int32 const state = CommandState(id);
  String line = CommandName(id) + " [" + IntToString(id) + "]";
  if (!(state & CommandEnabled)) line += " (disabled)";
  if (state == CommandChecked) line += " (checked)";
  return line;
}

void DumpLevel(BaseContainer const& menu, Int32 level, String& text) {
  String const indent = std::string(std::size_t(level) * 2, ' ').c_str();
  for (Int32 i = 0; GeData const* entry = menu.DataAt(i); ++i) {
    Int32 const id = menu.IdAt(i);
    if (id == SubMenu || id == SubMenuToo) {
      BaseContainer const* const submenu = const_cast<GeData*>(entry)->FindContainer();
      if (!submenu) continue;
      String const symbol = submenu->GetString(Title);
      String const title = LoadSymbolString(symbol);
      text += indent + (title.IsEmpty() ? symbol : title) + "\n";
      DumpLevel(*submenu, level + 1, text);
    } else if (id == Separator) {
      text += indent + "--\n";
    } else if (id == CommandEntry) {
      text += indent + CommandLine(entry->GetString()) + "\n";
    }
  }
}

}  // namespace

BaseContainer* GetMenuResource(const String& name) {
  HostState* const state = GetHostState();
  if (!state || !IsMenuName(name)) return nullptr;
  auto const [menu, added] = state->menus.try_emplace(name);
  if (added) menu->second = MakeMenu(name);
  return &menu->second;
}

void RebuildMenus() { Host::Get()->Send(BuildMenus); }

// Nobody chooses: the menu counts as dismissed.
Int32 ShowPopupMenu(GeDialog*, Int32, Int32, const BaseContainer&, Int32) { return 0; }

String DumpMenu(const BaseContainer& menu) {
  String text;
  DumpLevel(menu, 0, text);
  return text;
}
