#pragma once

#include "cinema/TreeView.h"
#include "foundation/FlatSet.h"
#include "foundation/Stack.h"
#include "gui/multipass/passes/BasePassInterface.h"

namespace Kestal::Nubrix {

// What is dragged, and in which order the trees of the pass window take it: by type.
namespace PassDrag {
constexpr Int32 Node = 1033780, Catalogue = 1037373;  // a pass of the list; new ones (PassTreeDrag)
}

// The passes that the renderer offers, in folders by their category. Root: a Stack of PassTreeNode; user data: the
// dialog.
class StaticPassesTreeView final : public TreeViewFunctions {
 public:
  struct PassTreeNode {
    ::String name;
    Int32 id = 0;     // pass type, or the category of a header
    Int32 level = 0;  // 1 in a category
    bool isHeader = false, isSelected = false;
  };
  using Nodes = Stack<PassTreeNode>;

  // The rows that are to be added: all that are selected, or one with those below it.
  class PassTreeDrag {
   public:
    explicit PassTreeDrag(Nodes const& nodes) : mNodes(nodes) {}
    PassTreeDrag(Nodes const& nodes, int first) : mNodes(nodes), mIndex(first), mIsSubtree(true) {}
    struct Row {
      PassTreeNode const* node = nullptr;  // null: no more
      Int32 passedLevel = 1;               // the lowest on the way to it
    };
    Row getNext();

   private:
    Nodes const& mNodes;
    int mIndex = 0;
    bool mIsSubtree = false;
    Int32 mLeastLevel = 0;  // of the rows below the first; 0: that is still to come
  };

  static Nodes getNodes();  // in the order in which they are shown

  explicit StaticPassesTreeView(FlatSet<Int32>& openedCategories) : mOpened(openedCategories) {}

  void* GetFirst(void* root, void* user) override;
  void* GetDown(void* root, void* user, void* item) override;
  void* GetNext(void* root, void* user, void* item) override;
  void* GetPred(void* root, void* user, void* item) override;
  Bool IsSelected(void* root, void* user, void* item) override;
  void Select(void* root, void* user, void* item, Int32 mode) override;
  Bool IsOpened(void* root, void* user, void* item) override;
  void Open(void* root, void* user, void* item, Bool on) override;
  ::String GetName(void* root, void* user, void* item) override;
  Int64 GetId(void* root, void* user, void* item) override;
  Bool DoubleClick(void* root, void* user, void* item, Int32 column) override;  // adds it
  Int32 GetDragType(void* root, void* user, void* item) override;
  Int32 DragStart(void* root, void* user, void* item) override;
  void* GenerateDragData(void* root, void* user, void* item) override;
  void FreeDragData(void* root, void* user, void* data) override;
  void CreateContextMenu(void* root, void* user, void* item, Int32 column, BaseContainer& menu) override;
  Bool GetItemIcon(void* root, void* user, void* item, NodeIcon& icon) override;
  ::String GetTip(void* root, void* user, void* item, Int32 column) override;

  static ::String explain(Multipass::RenderPassType);  // what such a pass shows

 private:
  FlatSet<Int32>& mOpened;
};

}
