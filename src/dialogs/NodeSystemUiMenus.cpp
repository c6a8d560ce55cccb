// Pop-up menus of the canvas, and the commands in them.
#include "cinema/CommandData.h"
#include "dialogs/NodeSystemUi.h"

namespace Kestal::Nubrix::NodeSystem {

// Not built yet: menus do not open, and no command does anything.
NodeSystemUiNode* NodeSystemUi::backgroundPopupMenu(UndoHandleRef) { return nullptr; }
NodeSystemUiNode* NodeSystemUi::backgroundPopupMenuForDraggedConnection(BaseList2D&, PortInfo const&, UndoHandleRef) {
  return nullptr;
}
NodeSystemUiNode* NodeSystemUi::processCreateMenuCommand(Int32, UndoHandleRef, Flags<ShaderSelectDialog::Entity>,
                                                         Function<bool(BaseList2D*)> const&) {
  return nullptr;
}
void NodeSystemUi::nodePopupMenu(NodeSystemUiNode&) {}
bool NodeSystemUi::processNodeMenuCommand(Int32) { return false; }
void NodeSystemUi::updateMenuState(NodeSystemUiNode*) {}

Int32 NodeSystemUi::getMenuItemState(Int32 command) const {
  auto const state = mCommandStates.find(command);
  return state != mCommandStates.end() ? state->second : CommandEnabled;
}

}
