/*
 * Lets the user pick a table file through a folder field, a choice of the files in that folder and
 * a pop-up menu. What is chosen lives in mSelection; user input reaches it through Command, a
 * value from the host through SetData. Each of these ends in updateLayout, which copies the
 * selection back into the gadgets and tells the parent if the user made the change. A timer runs
 * the same update without telling the parent. The recent folders go out through Message and come
 * back in through the constructor.
 */
#include "gui/LutSelectorUi.h"

#include <algorithm>

#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {

enum Gadget : Int32 { Row = 1000, All, Menu, Directory, Slash, Choice };
enum MenuEntry : Int32 { BuiltIn = 900000, OpenFile, OpenDirectory, FirstRecent };
constexpr Int32 COMPACT = 10000;
constexpr CustomProperty LUT_SELECTOR_PROPERTIES[] = {{COMPACT, "COMPACT", 1}, {-1, nullptr, 0}};
constexpr Int32 FILL = BFH_SCALEFIT | BFV_SCALEFIT, KEPT_DATA = FourCC("slda");
constexpr int MOST_RECENT = 3;

// Long paths lose their middle.
::String shorten(::String const& path) {
  // A path of 60 characters keeps its first 17 and last 30, which with the three dots makes 50
  // again.
  constexpr int LONGEST = 50, START = 17, END = 30;
  Int64 const length = path.GetLength();
  return length > LONGEST ? path.SubStr(0, START) + "..." + path.SubStr(length - END, END) : path;
}

}

LutSelectorUi::LutSelectorUi(BaseContainer const& settings, CustomGuiPlugin* plugin)
    : iCustomGui(settings, plugin),
      builtinDirectory(LutFileSelectionHelper::getDefaultC4DPath()),
      compactLayout(settings.GetBool(COMPACT)) {
  // Reads back what Message stored under the indices 0 to 2, oldest first. Without a kept
  // container the loop ends at once, and a slot of another type is passed over.
  BaseContainer const* const kept = settings.FindContainer(KEPT_DATA);
  for (Int32 i = 0; kept && i < MOST_RECENT; ++i)
    if (kept->GetType(i) == DataType::Filename) recentDirectories.push_back(kept->GetFilename(i));
}

Bool LutSelectorUi::CreateLayout() {
  constexpr Int32 CHOICE_WIDTH = 300, MENU_WIDTH = 24, RELIST_MS = 20000, TAKES_FOLDERS = 10000;
  // The compact form stacks two rows: menu and folder above, the choice below. Otherwise all four
  // gadgets share one row, so the column count must match what is added to it.
  if (compactLayout) BeginGroup(All, FILL, 1, 0);
  BeginGroup(Row, FILL, compactLayout ? 2 : 4, 1);
  AddMenuButton(Menu, 0, MENU_WIDTH);
  PutText(Menu, "▾");
  BaseContainer folders;
  folders.SetBool(TAKES_FOLDERS, true);
  AddGui(Directory, GuiId::FileName, {}, FILL, 0, 0, folders);
  if (!compactLayout) {
    AddLabel(Slash, 0, "/");
    AddChoice(Choice, BFH_SCALEFIT, CHOICE_WIDTH);
  }
  EndGroup();
  if (compactLayout) {
    AddChoice(Choice, FILL);
    EndGroup();
  }
  // The menu button is new and has no entries yet, so the next updateLayout has to fill it.
  menuDirty = true;
  SetTimer(RELIST_MS);
  return true;
}

Bool LutSelectorUi::InitValues() {
  updateLayout(false);
  return true;
}
void LutSelectorUi::Timer(BaseContainer const&) { updateLayout(false); }

// --- values

Bool LutSelectorUi::SetData(TriState<GeData> const& value) {
  Filename const file = value.value.GetFilename();
  if (file == mSelection.getC4DPath()) return true;
  mSelection.setFile(file);
  updateLayout(false);
  return true;
}
TriState<GeData> LutSelectorUi::GetData() { return {GeData(mSelection.getC4DPath()), false}; }

void LutSelectorUi::updateLayout(bool notifyParent) {
  // The order matters: the steps below read the selection, and rememberDirectory can raise
  // menuDirty, which is tested after it.
  mSelection.updateCache(false);
  rememberDirectory();
  PutFile(Directory, mSelection.getC4DDirectory());
  showChoices();
  if (std::exchange(menuDirty, false)) showMenu();
  // Command passes true. InitValues, Timer and SetData pass false, so a value that comes from the
  // host is not reported back to it as an edit.
  if (!notifyParent) return;
  BaseContainer changed(BFM_ACTION);
  changed.SetInt32(BFM_ACTION_ID, GetId());
  changed.SetData(BFM_ACTION_VALUE, GetData().value);
  TellParent(changed);
}

void LutSelectorUi::rememberDirectory() {
  Filename const directory = mSelection.getC4DDirectory();
  // The built-in folder has a menu entry of its own, and a folder without tables is not worth
  // offering.
  if (directory == builtinDirectory || mSelection.getFileChoices().empty()) return;
  // A known folder moves to the end, a new one pushes out the oldest at index 0 when the list is
  // full. With A, B, C, using A gives B, C, A, while using D gives B, C, D. So the list never
  // grows beyond MOST_RECENT.
  auto const known = std::find(recentDirectories.begin(), recentDirectories.end(), directory);
  if (known != recentDirectories.end())
    recentDirectories.erase(known - recentDirectories.begin());
  else if (recentDirectories.size() == MOST_RECENT)
    recentDirectories.erase(0);
  recentDirectories.push_back(directory);
  menuDirty = true;
}

void LutSelectorUi::showChoices() {
  Stack<String> const& choices = mSelection.getFileChoices();
  // The options are rebuilt only if the file list differs from the one on show. Their ids are
  // indices into that list, which is what Command hands to selectFileByIndex.
  if (!(mShownChoices == choices)) {
    ClearOptions(Choice);
    for (int i = 0; i < int(choices.size()); ++i) {
      ::String name;
      Converter::ConvertString(choices[i], name);
      AddOption(Choice, i, name);
    }
    mShownChoices = choices;
  }
  // Outside the condition, because another file can be selected while the list stays the same.
  PutInteger(Choice, mSelection.getSelectedFileIndex());
}

// --- the menu

void LutSelectorUi::showMenu() {
  constexpr Int32 SEPARATOR = 0;
  BaseContainer menu;
  menu.SetString(BuiltIn, "Set built-in directory");
  menu.Append(SEPARATOR, GeData(""));
  menu.SetString(OpenFile, "Open LUT file...");
  menu.SetString(OpenDirectory, "Open LUT directory...");
  if (!recentDirectories.empty()) menu.Append(SEPARATOR, GeData(""));
  // Runs backwards to put the newest folder on top, yet each id keeps the index in the list:
  // 900004 is recentDirectories[1], as runMenu works out.
  for (int i = int(recentDirectories.size()) - 1; i >= 0; --i)
    menu.SetString(FirstRecent + i, shorten(recentDirectories[i].GetString()));
  SetButtonMenu(Menu, menu);
}

bool LutSelectorUi::runMenu(Int32 entry) {
  constexpr Int32 ANY_FILE = 0, LOAD = 0, FOLDER = 2;
  Filename chosen = mSelection.getC4DDirectory();
  if (entry == BuiltIn) {
    mSelection.setDefaultPath();
    return true;
  }
  // A cancelled file dialog returns false, so Command neither changes the selection nor tells the
  // parent.
  if (entry == OpenDirectory && !chosen.FileSelect(ANY_FILE, FOLDER, "Open directory with LUT files")) return false;
  if (entry == OpenFile && !chosen.FileSelect(ANY_FILE, LOAD, "Open LUT file")) return false;
  int const recent = entry - FirstRecent;
  if (recent >= 0 && recent < int(recentDirectories.size())) chosen = recentDirectories[recent];
  Io::Path path;
  Converter::convertPath(chosen, path);
  // The flag says that the path is a folder; just the entry for opening a file names a file.
  mSelection.setPath(path, entry != OpenFile);
  return true;
}

Bool LutSelectorUi::Command(Int32 id, BaseContainer const& message) {
  GeData const& value = message.GetData(BFM_ACTION_VALUE);
  if (id == Choice) {
    mSelection.selectFileByIndex(value.GetInt32());
  } else if (id == Directory) {
    Io::Path path;
    Converter::convertPath(value.GetFilename(), path);
    mSelection.setPath(path, true);
  }
  // runMenu is reached only for the menu button, and its result decides whether there is anything
  // to update.
  if (id == Choice || id == Directory || (id == Menu && runMenu(value.GetInt32()))) updateLayout(true);
  return iCustomGui::Command(id, message);
}

Bool LutSelectorUi::Message(BaseContainer const& message, BaseContainer& result) {
  if (message.GetId() != BFM_LAYOUT_GETDATA) return iCustomGui::Message(message, result);
  result = BaseContainer(1);
  for (int i = 0; i < int(recentDirectories.size()); ++i) result.SetFilename(i, recentDirectories[i]);
  return true;
}

CustomProperty const* LutSelectorUiData::GetProperties() { return LUT_SELECTOR_PROPERTIES; }

Int32 LutSelectorUiData::GetResourceDataType(Int32 const*& types) {
  static constexpr Int32 TYPES[] = {DataType::Filename};
  types = TYPES;
  return 1;
}

}
