#pragma once

#include "cinema/GeDialog.h"
#include "dialogs/NodeSystemUi.h"

namespace Kestal::Nubrix::NodeSystem {

// The node editor's window: the canvas with a view of the active document beside the parameters of what is selected.
// One for the whole session. Main thread.
class MaterialNodeSystemDialog final : public GeDialog {
 public:
  // --- For the canvas
  enum class SelectionChangeFlag : int { NotInHistory = 1, NotInAttributes = 2 };
  void selectedNodeChanged(Flags<SelectionChangeFlag>);
  void scheduleDelayedRedraw();  // until all previews are there

  // --- For commands
  Int32 getMenuItemState(Int32 command) const { return mCanvas.getMenuItemState(command); }

  // --- Called by the host
  Bool CreateLayout() override;
  Bool InitValues() override;
  Bool Command(Int32 id, BaseContainer const&) override;
  Bool CoreMessage(Int32 id, BaseContainer const&) override;
  void Timer(BaseContainer const&) override;
  void DestroyWindow() override;

 private:
  void updateNodeMaster();  // shows the document's active view; makes one when there is none
  void createMenus();

  // --- MaterialNodeSystemDialogCommands.cpp
  bool processViewCommand(Int32 id);  // false: another command
  void createView();
  void renameView(BaseList2D& view);
  void removeView(BaseList2D& view);
  void frameAll(NodeSystemUiNode& view);
  void arrangeAll(BaseList2D& view);
  void deleteUnusedShaders(BaseList2D& view);
  void deleteUnusedMaterials(BaseList2D& view);
  void processSaveUnsharedDocumentClone();

  NodeSystemUi mCanvas{*this};
};

}
