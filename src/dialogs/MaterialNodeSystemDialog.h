#pragma once

#include <deque>

#include "cinema/GeDialog.h"
#include "cinema/HostGuis.h"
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
  void showActiveMaterial();  // of the document, with its textures
  Int32 getMenuItemState(Int32 command) const { return mCanvas.getMenuItemState(command); }

  // --- Called by the host
  Bool CreateLayout() override;
  Bool InitValues() override;
  Bool Command(Int32 id, BaseContainer const&) override;
  Bool CoreMessage(Int32 id, BaseContainer const&) override;
  void Timer(BaseContainer const&) override;
  void DestroyWindow() override;
  Bool Message(BaseContainer const&, BaseContainer& result) override;

 private:
  void setView(BaseList2D*);  // null: none
  void updateNodeMaster();    // shows the document's active view; makes one when there is none
  void updateViewList(GeListHead const& views, BaseList2D const& active);
  void createMenus();
  void createButtons();
  void resizeMenuButtons();                            // they end where the canvas ends
  bool processGadget(Int32 id, BaseContainer const&);  // false: a command

  // --- MaterialNodeSystemDialogSelection.cpp: parameters of what is selected, and the way back to former selections
  enum class Navigation { Back, Forward, Parent };
  void recordSelection(AtomArray const&);
  void updateNavigation(AtomArray const&);
  void navigate(int entry);  // of the history
  void selectWidgetsFor(BaseLinkArray const&);
  void openHistoryMenu(Navigation);
  void handleParentNavigationButton(bool asks);
  template<Navigation WHERE> static void openNavigationPopupMenu(void* dialog);

  // --- MaterialNodeSystemDialogCommands.cpp
  bool processEditCommand(Int32 id);  // one that all windows have; false: another command
  bool processViewCommand(Int32 id);  // likewise
  void createView();
  void renameView(BaseList2D& view);
  void removeView(BaseList2D& view);
  void arrangeAll(BaseList2D& view);
  void deleteUnusedShaders(BaseList2D& view);
  void deleteUnusedMaterials(BaseList2D& view);
  void processSaveUnsharedDocumentClone();

  NodeGraph mGraph{[this] { selectedNodeChanged({}); }};
  NodeSystemUi mCanvas{*this, mGraph};
  BaseContainer mWeights, mPanelStorage, mPanelFoldStorage;  // as the user left them
  DescriptionCustomGui* mPanel = nullptr;                    // the parameters; null while the window is closed
  bool mIsPanelHidden = false;
  Int32 mSpacerWidth = -1;
  Stack<::String> mViewNames;          // as listed
  std::deque<BaseLinkArray> mHistory;  // the newest first
  int mShownEntry = 0;
};

}
