#include "cinema/Menus.h"

#include <string>

#include "cinema/CommandData.h"
#include "cinema/GeResource.h"
#include "cinema/HostInfo.h"
#include "cinema/src/HostState.h"
#include "cinema/src/PopupEntry.h"
#include "cinema/src/UserScript.h"
#include "cinema/src/gui/Boxes.h"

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

String Indent(Int32 level) { return std::string(std::size_t(level) * 2, ' ').c_str(); }

String EntryLine(String const& name, Int32 id, Int32 state) {
  String line = name + " [" + IntToString(id) + "]";
  if (!(state & CommandEnabled)) line += " (disabled)";
  if (state == CommandChecked) line += " (checked)";
  return line;
}

String CommandLine(String const& entry) {
  std::string const text = entry.ToUtf8();
  constexpr std::string_view Prefix = "PLUGIN_CMD_";
  if (!text.starts_with(Prefix)) return entry;
  Int32 const id = std::atoi(text.c_str() + Prefix.size());
  return EntryLine(CommandName(id), id, CommandState(id));
}

void DumpLevel(BaseContainer const& menu, Int32 level, String& text) {
  String const indent = Indent(level);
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

// A pop-up menu on screen: its text, and what can be chosen in it.
struct ShownPopup {
  struct Entry {
    String path;  // "Submenu/Entry"
    Int32 id, state;
  };
  String text;
  std::vector<Entry> entries;

  void Add(BaseContainer const& menu, Int32 level, String const& path) {
    constexpr Int32 PopupSeparator = 0, PopupTitle = 1;
    for (Int32 i = 0; GeData const* value = menu.DataAt(i); ++i) {
      Int32 const id = menu.IdAt(i);
      if (BaseContainer const* const submenu = const_cast<GeData*>(value)->FindContainer()) {
        String const title = submenu->GetString(PopupTitle);
        text += Indent(level) + title + "\n";
        Add(*submenu, level + 1, path + title + "/");
      } else if (id == PopupSeparator) {
        text += Indent(level) + "--\n";
      } else if (id != PopupTitle) {
        AddEntry(value->GetString(), id, level, path);
      }
    }
  }

  void AddEntry(String const& written, Int32 id, Int32 level, String const& path) {
    PopupEntry const entry = ReadPopupEntry(written, id);
    text += Indent(level) + EntryLine(entry.name, id, entry.state) + "\n";
    entries.push_back({path + entry.name, id, entry.state});
  }

  // An entry that the user can click, by its id or its path.
  GeData Choose(GeData const& wanted) const {
    Bool const byPath = wanted.GetType() == DataType::String;
    for (Entry const& entry : entries)
      if (byPath ? entry.path == wanted.GetString() : entry.id == wanted.GetInt32())
        return entry.state & CommandEnabled ? GeData(entry.id) : GeData();
    return {};
  }
};

Bool CutEnd(String& name, String const& mark) {
  Int64 const start = name.GetLength() - mark.GetLength();
  if (start < 0 || !(name.SubStr(start, mark.GetLength()) == mark)) return false;
  name.Delete(start, mark.GetLength());
  return true;
}

}  // namespace

PopupEntry ReadPopupEntry(String const& text, Int32 id) {
  if (text == "CMD") return {CommandName(id), CommandState(id)};
  String name = text;
  Int32 const state = CutEnd(name, "&d&") ? 0 : CutEnd(name, "&c&") ? CommandChecked : CommandEnabled;
  return {name, state};
}

BaseContainer* GetMenuResource(const String& name) {
  HostState* const state = GetHostState();
  if (!state || !IsMenuName(name)) return nullptr;
  auto const [menu, added] = state->menus.try_emplace(name);
  if (added) menu->second = MakeMenu(name);
  return &menu->second;
}

void RebuildMenus() { Host::Get()->Send(BuildMenus); }

Int32 ShowPopupMenu(GeDialog*, Int32 x, Int32 y, const BaseContainer& menu, Int32) {
  ShownPopup popup;
  popup.Add(menu, 0, {});
  UiEvent const shown{.text = popup.text, .data = menu};
  auto const check = [&](GeData const& wanted) { return popup.Choose(wanted); };
  return AskUser(Ask::Popup, shown, check, [&] { return Boxes::Choose(menu, x, y); }).GetInt32();
}

String DumpMenu(const BaseContainer& menu) {
  String text;
  DumpLevel(menu, 0, text);
  return text;
}
