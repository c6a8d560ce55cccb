// The node editor and the commands of its menus.
#include "dialogs/MaterialNodeSystemDialog.h"
#include "menu/MenuItem.h"

namespace Kestal::Nubrix {

namespace {

// Owns the editor's window, also while that is closed.
class MaterialNodesMenuItem final : public MenuItem<MaterialNodesMenuItem, CommandId::NodeEditor> {
 public:
  static constexpr char const* ICON = "nodesystem.png";

  using C4DCommandData::Execute;
  Bool Execute(BaseDocument*, GeDialog*) override {
    constexpr Int32 NON_MODAL = 20, HOST_PLACE = -1;
    return mDialog.Open(NON_MODAL, PLUGIN_ID, HOST_PLACE, HOST_PLACE, 800, 600);
  }
  Bool RestoreLayout(void* layout) override { return mDialog.RestoreLayout(PLUGIN_ID, 0, layout); }

 private:
  NodeSystem::MaterialNodeSystemDialog mDialog;
};

}

template<> void registerCommand<CommandId::NodeEditor>() {
  getNubrixPlugin()->registerNubrixPlugin<MaterialNodesMenuItem>();
}

}
