// The node editor and the commands of its menus.
#include <utility>

#include "cinema/Registration.h"
#include "dialogs/MaterialNodeSystemDialog.h"
#include "gui/GlobalPreferences.h"
#include "menu/MenuFactory.h"
#include "menu/MenuItem.h"
#include "plugin/PluginInitialization.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {

// Null before the command is constructed and after it is destroyed, so the menu commands test it
// at each use.
NodeSystem::MaterialNodeSystemDialog* gWindow = nullptr;  // the one of the command below

// Owns the editor's window, also while that is closed.
class MaterialNodesMenuItem final : public MenuItem<MaterialNodesMenuItem, CommandId::NodeEditor> {
 public:
  static constexpr char const* ICON = "nodesystem.png";

  static Bool registerPlugin() {
    // Done before the command's registration and kept in a variable, so that both are tried even
    // if one fails; success needs both.
    bool const isManager = RegisterManagerInformation(PLUGIN_ID, "Nubrix Node Editor", 0);
    return MenuItem::registerPlugin() && isManager;
  }
  MaterialNodesMenuItem() { gWindow = &mWindow; }
  ~MaterialNodesMenuItem() override { gWindow = nullptr; }

  using C4DCommandData::Execute;
  Bool Execute(BaseDocument*, GeDialog*) override {
    constexpr Int32 NON_MODAL = 20, HOST_PLACE = -1;
    // Opened under the same id that RestoreLayout uses. The active material is shown only once the
    // window is open.
    bool const isOpen = mWindow.Open(NON_MODAL, PLUGIN_ID, HOST_PLACE, HOST_PLACE, 800, 600);
    if (isOpen) mWindow.showActiveMaterial();
    return isOpen;
  }
  Bool RestoreLayout(void* layout) override { return mWindow.RestoreLayout(PLUGIN_ID, 0, layout); }

 private:
  NodeSystem::MaterialNodeSystemDialog mWindow;
};

// A command of the window's menus.
template<Int32 id> class EditorMenuItem final : public MenuItem<EditorMenuItem<id>, id> {
 public:
  static constexpr Int32 INFO = PluginInfo::Command::HiddenInPluginMenu;

  using C4DCommandData::Execute;
  using C4DCommandData::GetState;
  // Hands the id to the window as an action message, so that the window's own Command does the
  // work. Without a window the command fails.
  Bool Execute(BaseDocument*, GeDialog*) override {
    BaseContainer message(BFM_ACTION);
    message.SetInt32(BFM_ACTION_ID, id);
    return gWindow && gWindow->Command(id, message);
  }
  Int32 GetState(BaseDocument*, GeDialog*) override { return gWindow ? gWindow->getMenuItemState(id) : 0; }
  // Names the node editor as the manager of this command. The default shortcuts below have the
  // same id as their address.
  Bool Message(Int32 type, void* data) override {
    constexpr Int32 MANAGER_WANTED = 300001001;
    if (type == MANAGER_WANTED && data) static_cast<CommandInformation*>(data)->manager = CommandId::NodeEditor;
    return true;
  }
};

// Earlier versions deleted with the keys that hide nodes now.
bool hadOtherShortcuts() {
  // Without a previous version there is nothing old to remove.
  Optional<String> const version = GlobalPreferences::getPreviousVersion();
  if (!version) return false;
  std::string const text = version->toUtf8();
  // The first test takes any version text with that beginning; the other two compare the whole
  // text, so the double blank in them counts.
  return text.starts_with("B2 ") || text == "3.0 daily Dec  5 2018" || text == "3.0 daily Dec  6 2018";
}

}

template<> void registerCommand<CommandId::NodeEditor>() {
  getPluginRegister().registerNubrixPlugin<MaterialNodesMenuItem>();
  // Registers one class for each id from First to Last, both included, hence the + 1: if Last is
  // First + 2, the offsets are 0, 1 and 2. The ids must stay without gaps, since each number in
  // between gets a command.
  [&]<Int32... offset>(std::integer_sequence<Int32, offset...>) {
    (getPluginRegister().registerNubrixPlugin<EditorMenuItem<EditorCommand::First + offset>>(), ...);
  }
  (std::make_integer_sequence<Int32, EditorCommand::Last - EditorCommand::First + 1>());
}

}

void PluginInitialization::initializeMenuShortcuts() {
  using namespace Kestal::Nubrix;
  constexpr Int32 WINDOW = CommandId::NodeEditor, HIDE = EditorCommand::Hide, DELETE = EditorCommand::Delete;
  // Must come before the new defaults are set up. A former Delete key for the delete command would
  // otherwise block the new ones twice: Hide because its key is taken in this window, and
  // Shift+Delete because its command already has a shortcut. If the removal is refused, the setup
  // below still adds what is free.
  if (hadOtherShortcuts()) {
    // The constructor puts in one combination, which is cleared again: Hide had no shortcut then,
    // so one that is found now is the user's and stops the removal.
    C4DShortcutInfo none(HIDE, WINDOW, {}, 0);
    none.keys.clear();
    C4DShortcutInfo const former[] = {none, {DELETE, WINDOW, {}, Key::Delete}, {DELETE, WINDOW, {}, Key::Backspace}};
    MenuFactory::removePreviousDefaultShortcuts(former);
  }
  C4DShortcutInfo const defaults[] = {{HIDE, WINDOW, {}, Key::Delete},
                                      {HIDE, WINDOW, {}, Key::Backspace},
                                      {DELETE, WINDOW, QUALIFIER::Shift, Key::Delete},
                                      {DELETE, WINDOW, QUALIFIER::Shift, Key::Backspace},
                                      {EditorCommand::FrameAll, WINDOW, {}, 'H'}};
  MenuFactory::setupDefaultShortcuts(defaults);
}
