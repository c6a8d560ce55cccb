#pragma once

#include "cinema/TreeView.h"
#include "foundation/FlatSet.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

// The passes of a document, below the node that owns their list. Root: the list's head; user data: the dialog. All
// that changes the document is one undo step. Main thread.
class MultipassTreeView final : public TreeViewFunctions {
 public:
  enum InsertMode : Int32 { Before = 1, After = 2, Under = 4 };

  explicit MultipassTreeView(FlatSet<Int32> const& openedCategories) : mOpened(openedCategories) {}

  void* GetFirst(void* root, void* user) override;
  void* GetDown(void* root, void* user, void* item) override;
  void* GetNext(void* root, void* user, void* item) override;
  void* GetPred(void* root, void* user, void* item) override;
  Int32 GetHeaderColumnWidth(void* root, void* user, Int32 column, GeUserArea* area) override;
  void GetColors(void* root, void* user, void* item, GeData* normal, GeData* selected) override;
  Bool IsSelected(void* root, void* user, void* item) override;
  void Select(void* root, void* user, void* item, Int32 mode) override;
  Bool IsOpened(void* root, void* user, void* item) override;
  void Open(void* root, void* user, void* item, Bool on) override;
  ::String GetName(void* root, void* user, void* item) override;
  void SetName(void* root, void* user, void* item, ::String const& name) override;
  Int32 IsChecked(void* root, void* user, void* item, Int32 column) override;
  void SetCheck(void* root, void* user, void* item, Int32 column, Bool on, BaseContainer const& msg) override;
  Int32 GetDragType(void* root, void* user, void* item) override;
  Int32 DragStart(void* root, void* user, void* item) override;
  Int32 AcceptDragObject(void* root, void* user, void* item, Int32 type, void* object, Bool& allowCopy) override;
  // Null item: at the end. A pass that would be moved onto itself or into what lies below it stays where it is.
  void InsertObject(void* root, void* user, void* item, Int32 type, void* object, Int32 mode, Bool copy) override;
  void CreateContextMenu(void* root, void* user, void* item, Int32 column, BaseContainer& menu) override;
  Bool ContextMenuCall(void* root, void* user, void* item, Int32 column, Int32 command) override;
  void DeletePressed(void* root, void* user) override;
  Bool GetItemIcon(void* root, void* user, void* item, NodeIcon& icon) override;
  ::String GetTip(void* root, void* user, void* item, Int32 column) override;

  static bool isFolder(GeListNode const&);

 private:
  struct NewItem;
  NewItem makeFromPass(GeListNode& pass, bool copies, UndoHandle&) const;
  Stack<NewItem> makeFromCatalogue(void* drag) const;
  void selectAdded(void* root, void* user, GeListNode& added, UndoHandle&);
  bool addByMenu(GeListHead& passes, void* user, GeListNode* clicked, Int32 type);

  FlatSet<Int32> const& mOpened;  // categories of the catalogue: their folders arrive open
};

}
