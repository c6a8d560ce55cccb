#pragma once

#include "cinema/GeDialog.h"
#include "dialogs/MultipassTreeView.h"
#include "dialogs/PassIcons.h"
#include "dialogs/StaticPassesTreeView.h"

namespace Kestal::Nubrix {

// The render passes of the active document beside those that the renderer offers, and the parameters of the one that is
// selected. One window for the whole session: it keeps its layout when it is closed.
class MultipassDialog final : public GeDialog {
 public:
  Bool CreateLayout() override;
  Bool InitValues() override;
  Bool CoreMessage(Int32 id, BaseContainer const& msg) override;
  Bool Command(Int32 id, BaseContainer const& msg) override;
  void DestroyWindow() override;
  Bool Message(BaseContainer const& msg, BaseContainer& result) override;

  // For the trees
  void addPasses(StaticPassesTreeView::PassTreeDrag&);  // at the end of the document's list
  bool updateTree();                                    // false: there is no window
  void updateDescription();                             // of the pass that is selected now
  void updateDescription(BaseList2D*);                  // null: of none
  bool isPointerAtTop(void* item) const;                // in the upper edge of its row

  PassIcons icons;

  static BaseList2D* getCurrentMultipassNode();  // of the active document; null: none
  static GeListHead* getPassesHead();

 private:
  void createStaticTreeLayout();
  void createTreeLayout();
  void createDescriptionLayout();
  void startDescription();
  void showParameters(BaseList2D*);
  void toggleAvailable();

  TreeViewGui *activeTree = nullptr, *availableTree = nullptr;
  DescriptionCustomGui* description = nullptr;
  BaseLink shown;                    // in the description
  GeListHead* startedFor = nullptr;  // only compared
  bool showsList = false;            // as long as nothing was selected
  StaticPassesTreeView::Nodes availableNodes;
  FlatSet<Int32> openedCategories;
  MultipassTreeView activeTreeFunctions{openedCategories};
  StaticPassesTreeView availableTreeFunctions{openedCategories};
  BaseContainer descriptionStorage, descriptionFoldStorage, groupWeights;
  bool collapsed = false;
  Int32 collapsedPanelWidth = -1;
};

}
