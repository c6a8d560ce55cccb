/*
 * Builds the host's menus from constant tables, shows pop-up menus and writes both as indented
 * text. GetMenuResource finds a table by name, has MakeMenu nest its flat rows into containers on
 * the first request and keeps the result in the host state, where callers change it in place.
 * Entries of these menus are strings with a command number in them, which GetMenuCommand reads
 * back. Pop-up menus are laid out differently: there the id of an entry is itself the answer, and
 * ShownPopup flattens the tree so that an answer can be checked by id or by path.
 */
#include "cinema/Menus.h"

#include <algorithm>
#include <span>
#include <string>

#include "cinema/BasePlugin.h"
#include "cinema/CommandData.h"
#include "cinema/GeResource.h"
#include "cinema/HostInfo.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/HostCommands.h"
#include "cinema/src/HostState.h"
#include "cinema/src/MenuText.h"
#include "cinema/src/PopupEntry.h"
#include "cinema/src/UserScript.h"
#include "cinema/src/gui/Boxes.h"

namespace {

using namespace MenuElement;
constexpr Int32 BuildMenus = 1001188;

struct TitleRow {
  char const *symbol, *text;
};
// Used by GetMenuTitle when the resources have no string for the symbol.
constexpr TitleRow Titles[] = {{"IDS_EDITOR_FILE", "File"},           {"IDS_EDITOR_EDIT", "Edit"},
                               {"IDS_EDITOR_CREATE", "Create"},       {"IDS_EDITOR_RENDER", "Render"},
                               {"IDS_EDITOR_PIPELINE", "Pipeline"},   {"IDS_EDITOR_PLUGINS", "Plug-ins"},
                               {"IDS_EDITOR_WINDOW", "Window"},       {"IDS_MATERIAL_MANAGER_FILE", "Create"},
                               {"IDS_MATERIAL_MANAGER_EDIT", "Edit"}, {"IDS_PV_FILE", "File"}};

// A submenu of a host menu, or an entry in the submenu above it.
struct MenuRow {
  // A submenu row opens a submenu, and the rows after it belong to that one until the next such
  // row.
  char const* submenu;  // null: an entry
  Int32 command = 0;    // 0: a line
  // Both ends are included. MakeMenu tests each row by itself, so when a submenu row is left out,
  // entries after it would land in the submenu before. The two rows that are bound to a version
  // therefore have no entries of their own.
  Int32 fromApi = 0, toApi = 99999;
};
constexpr MenuRow Line{nullptr};
constexpr MenuRow Entry(Int32 command) { return {nullptr, command}; }

// The ranges of IDS_EDITOR_PIPELINE and IDS_EDITOR_PLUGINS meet without a gap, 20999 and 21000, so
// each version gets exactly one of the two.
constexpr MenuRow EditorRows[] = {{"IDS_EDITOR_FILE"},
                                  Entry(HostCommand::NewDocument),
                                  Entry(HostCommand::OpenDocument),
                                  Line,
                                  Entry(HostCommand::SaveDocument),
                                  Entry(HostCommand::SaveDocumentAs),
                                  Entry(HostCommand::CloseDocument),
                                  Line,
                                  Entry(HostCommand::Quit),
                                  {"IDS_EDITOR_EDIT"},
                                  Entry(HostCommand::Undo),
                                  Entry(HostCommand::Redo),
                                  Line,
                                  Entry(HostCommand::Cut),
                                  Entry(HostCommand::Copy),
                                  Entry(HostCommand::Paste),
                                  Entry(HostCommand::Delete),
                                  Line,
                                  Entry(HostCommand::SelectAll),
                                  Entry(HostCommand::FrameSelected),
                                  Entry(HostCommand::Help),
                                  {"IDS_EDITOR_CREATE"},
                                  Entry(Osphere),
                                  Entry(Ocube),
                                  Entry(NodeType::Cylinder),
                                  Entry(NodeType::Cone),
                                  Entry(NodeType::Torus),
                                  Entry(NodeType::Disc),
                                  Entry(NodeType::Plane),
                                  Entry(NodeType::Floor),
                                  Line,
                                  Entry(Onull),
                                  Entry(Oinstance),
                                  Entry(NodeType::Cloner),
                                  Entry(Osymmetry),
                                  Entry(HostCommand::NewHair),
                                  Line,
                                  Entry(Ocamera),
                                  Entry(Olight),
                                  Entry(Osky),
                                  {"IDS_EDITOR_RENDER"},
                                  Entry(HostCommand::RenderView),
                                  Entry(HostCommand::RenderToPictureViewer),
                                  Entry(HostCommand::TeamRender),
                                  Entry(HostCommand::StopRendering),
                                  Line,
                                  Entry(HostCommand::RenderMarkedTakes),
                                  Entry(HostCommand::RenderAllTakes),
                                  Entry(HostCommand::TeamRenderMarkedTakes),
                                  Entry(HostCommand::TeamRenderAllTakes),
                                  Line,
                                  Entry(HostCommand::RenderSettings),
                                  Entry(HostCommand::PictureViewer),
                                  {"IDS_EDITOR_PIPELINE", 0, 21000},
                                  {"IDS_EDITOR_PLUGINS", 0, 0, 20999},
                                  {"IDS_EDITOR_WINDOW"},
                                  Entry(HostCommand::Console)};
constexpr MenuRow UserRows[] = {{"IDS_EDITOR_PLUGINS"}};
constexpr MenuRow MaterialRows[] = {{"IDS_MATERIAL_MANAGER_FILE"},
                                    Entry(HostCommand::NewMaterial),
                                    {"IDS_MATERIAL_MANAGER_EDIT"},
                                    Entry(HostCommand::AssignMaterial),
                                    Line,
                                    Entry(HostCommand::Copy),
                                    Entry(HostCommand::Paste),
                                    Entry(HostCommand::Delete)};
constexpr MenuRow ViewerRows[] = {{"IDS_PV_FILE"}, Entry(HostCommand::SavePicture)};

struct HostMenu {
  char const* name;
  std::span<MenuRow const> rows;
};
constexpr HostMenu HostMenus[] = {{"M_EDITOR", EditorRows},
                                  {"M_EDITOR_BP", EditorRows},
                                  {"M_EDITOR_USER1", UserRows},
                                  {"M_MATERIAL_MANAGER", MaterialRows},
                                  {"M_PV", ViewerRows}};

// MakeMenu writes the same text before the number; the two must stay equal, or GetMenuCommand
// finds no command in the host's own menus.
constexpr std::string_view CommandPrefix = "PLUGIN_CMD_";

// Turns the flat rows into one container per submenu. A table must begin with a submenu row,
// because an entry or a line is appended to the current submenu, and before the first one there is
// none.
BaseContainer MakeMenu(HostMenu const& menu) {
  BaseContainer made;
  BaseContainer* submenu = nullptr;
  for (MenuRow const& row : menu.rows) {
    if (GetApiVersion() < row.fromApi || GetApiVersion() > row.toApi) continue;
    if (row.submenu) {
      BaseContainer empty;
      empty.SetString(Title, row.submenu);
      // Points into `made`. It is set anew at each Append to `made`, so entries go only into the
      // submenu that was appended last.
      submenu = made.Append(SubMenu, empty)->FindContainer();
    } else if (row.command) {
      submenu->Append(Command, String("PLUGIN_CMD_") + IntToString(row.command));
    } else {
      submenu->Append(Separator, 1);
    }
  }
  return made;
}

// Two spaces for each level, so level 2 gives four; the level must not be negative.
String Indent(Int32 level) { return std::string(std::size_t(level) * 2, ' ').c_str(); }

// With state 0, an entry "Cube" of id 5159 becomes "Cube [5159] (disabled)".
String EntryLine(String const& name, Int32 id, Int32 state) {
  String line = name + " [" + IntToString(id) + "]";
  if (!(state & CommandEnabled)) line += " (disabled)";
  // Compares the whole state, not one bit: a state with any further bit set gets no "(checked)".
  if (state == CommandChecked) line += " (checked)";
  return line;
}

// Text that names no command is shown as it stands, without an id or a state.
String CommandLine(String const& entry) {
  Int32 const id = GetMenuCommand(entry);
  return id ? EntryLine(CommandName(id), id, CommandState(id)) : entry;
}

// Walks the entries by index until DataAt gives null. Ids other than submenus, separators and
// commands are passed over, so the title, which the level above has already written, does not
// appear twice.
void DumpLevel(BaseContainer const& menu, Int32 level, String& text) {
  String const indent = Indent(level);
  for (Int32 i = 0; GeData const* entry = menu.DataAt(i); ++i) {
    Int32 const id = menu.IdAt(i);
    if (id == SubMenu || id == SubMenuToo) {
      // The cast only gets at FindContainer; nothing is changed through it. A submenu id whose
      // value is no container is skipped.
      BaseContainer const* const submenu = const_cast<GeData*>(entry)->FindContainer();
      if (!submenu) continue;
      text += indent + GetMenuTitle(*submenu) + "\n";
      DumpLevel(*submenu, level + 1, text);
    } else if (id == Separator) {
      text += indent + "--\n";
    } else if (id == Command) {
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

  // Writes the text and collects the entries in one pass. `path` holds the titles above, each with
  // a slash: "Noise" in the submenu "Shaders" is entered as "Shaders/Noise".
  void Add(BaseContainer const& menu, Int32 level, String const& path) {
    constexpr Int32 PopupSeparator = 0, PopupTitle = 1;
    for (Int32 i = 0; GeData const* value = menu.DataAt(i); ++i) {
      Int32 const id = menu.IdAt(i);
      // Tested before the ids, so a container is a submenu whatever its id, even one that
      // otherwise means a line or a title.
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
    // Disabled entries are kept too; Choose turns them down.
    entries.push_back({path + entry.name, id, entry.state});
  }

  // An entry that the user can click, by its id or its path.
  GeData Choose(GeData const& wanted) const {
    // A string is taken as a path, even if it consists of digits; any other type is read as an id.
    Bool const byPath = wanted.GetType() == DataType::String;
    // The first match decides. If it is disabled, the answer is empty, even when a later entry has
    // the same id or path and is enabled.
    for (Entry const& entry : entries)
      if (byPath ? entry.path == wanted.GetString() : entry.id == wanted.GetInt32())
        return entry.state & CommandEnabled ? GeData(entry.id) : GeData();
    return {};
  }
};

// Removes `mark` from the end of the name and tells whether it was there. For "Cube&d&" the start
// is 7 - 3 = 4, which leaves "Cube". A name shorter than the mark gives a negative start and is
// left alone before SubStr is reached.
Bool CutEnd(String& name, String const& mark) {
  Int64 const start = name.GetLength() - mark.GetLength();
  if (start < 0 || !(name.SubStr(start, mark.GetLength()) == mark)) return false;
  name.Delete(start, mark.GetLength());
  return true;
}

}  // namespace

// Tries the resource string first, then the Titles table, then falls back on the symbol itself, so
// that a submenu unknown to both still shows something.
String GetMenuTitle(BaseContainer const& submenu) {
  String const symbol = submenu.GetString(Title), text = LoadSymbolString(symbol);
  auto const own = std::ranges::find_if(Titles, [&](TitleRow const& row) { return symbol == row.symbol; });
  return !text.IsEmpty() ? text : own != std::end(Titles) ? String(own->text) : symbol;
}

// "PLUGIN_CMD_5159" gives 5159. Text without the prefix, or with no digits after it, gives 0,
// which callers take as no command.
Int32 GetMenuCommand(String const& entry) {
  std::string const text = entry.ToUtf8();
  return text.starts_with(CommandPrefix) ? std::atoi(text.c_str() + CommandPrefix.size()) : 0;
}

// The result 0 can mean an unknown command as well as one without any flags.
Int32 GetCommandInfo(Int32 command) {
  BasePlugin const* const plugin = FindPlugin(command, PluginType::Command);
  return plugin ? plugin->GetInfo() : 0;
}

// The text "CMD" alone takes name and state from the command with this id. Otherwise the state
// comes from a mark at the end, which is cut off the name: "Cube&c&" is "Cube", checked.
PopupEntry ReadPopupEntry(String const& text, Int32 id) {
  if (text == "CMD") return {CommandName(id), CommandState(id)};
  String name = text;
  // CutEnd changes the name while it tests, and at most one mark is cut: "Cube&c&&d&" is disabled
  // and keeps the name "Cube&c&".
  Int32 const state = CutEnd(name, "&d&") ? 0 : CutEnd(name, "&c&") ? CommandChecked : CommandEnabled;
  return {name, state};
}

BaseContainer* GetMenuResource(String const& name) {
  HostState* const state = GetHostState();
  auto const menu = std::ranges::find_if(HostMenus, [&](HostMenu const& each) { return name == each.name; });
  // Unknown names leave here, before try_emplace could add an empty menu for them.
  if (!state || menu == std::end(HostMenus)) return nullptr;
  auto const [known, isNew] = state->menus.try_emplace(name);
  // Filled on the first request only. Later calls return the same container with all changes made
  // to it, and the version tests in MakeMenu are not run again.
  if (isNew) known->second = MakeMenu(*menu);
  return &known->second;
}

void RebuildMenus() { Host::Get()->Send(BuildMenus); }

// AskUser gets the menu as text, a check that turns an id or a path into the id of an enabled
// entry, and a function that opens the real menu. The last two refer to locals of this call, so
// they must not be kept beyond it.
Int32 ShowPopupMenu(GeDialog*, Int32 x, Int32 y, BaseContainer const& menu, Int32) {
  ShownPopup popup;
  popup.Add(menu, 0, {});
  UiEvent const shown{.text = popup.text, .data = menu};
  auto const check = [&](GeData const& wanted) { return popup.Choose(wanted); };
  return AskUser(Ask::Popup, shown, check, [&] { return Boxes::Choose(menu, x, y); }).GetInt32();
}

String DumpMenu(BaseContainer const& menu) {
  String text;
  DumpLevel(menu, 0, text);
  return text;
}
