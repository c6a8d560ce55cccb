#pragma once

#include "cinema/HostGuis.h"

struct TreeCell {
  GeUserArea* area;
  Int32 column, x, y, w, h, line;
  Bool selected, enabled;
};

// What a tree or list shows, and what becomes of its items. Belongs to the plug-in. Every function gets the root and
// the user data that were given to `Show`. The view keeps no items between two uses: they may be freed at any time, a
// `Reload` later shows what is left.
class TreeViewFunctions {
 public:
  virtual ~TreeViewFunctions();
  virtual void* GetFirst(void* root, void* user);             // null
  virtual void* GetDown(void* root, void* user, void* item);  // null
  virtual void* GetNext(void* root, void* user, void* item);  // null
  virtual void* GetPred(void* root, void* user, void* item);  // null
  // Pixels. Columns are as wide as their header and their widest cell; the tree's own column gets what is left.
  virtual Int32 GetColumnWidth(void* root, void* user, void* item, Int32 column, GeUserArea* area);  // text width + 10
  virtual Int32 GetHeaderColumnWidth(void* root, void* user, Int32 column, GeUserArea* area);        // -1: host decides
  virtual Int32 GetLineHeight(void* root, void* user, void* item, Int32 column, GeUserArea* area);   // 15
  // Of the text. Int32 colour id or Vector; left alone: the view's own
  virtual void GetColors(void* root, void* user, void* item, GeData* normal, GeData* selected);
  virtual void DrawCell(void* root, void* user, void* item, TreeCell const& cell);  // columns of kind 'user'
  virtual void DrawHeaderCell(void* root, void* user, TreeCell const& cell);        // likewise, over the title
  virtual Bool IsSelected(void* root, void* user, void* item);                      // false
  virtual void Select(void* root, void* user, void* item, Int32 mode);              // 0 new, 1 add, 2 remove
  virtual Bool IsOpened(void* root, void* user, void* item);                        // true
  virtual void Open(void* root, void* user, void* item, Bool on);
  virtual String GetName(void* root, void* user, void* item);
  virtual void SetName(void* root, void* user, void* item, String const& name);
  virtual Int64 GetId(void* root, void* user, void* item);                    // the item's address; -1 none
  virtual Int32 IsChecked(void* root, void* user, void* item, Int32 column);  // bits: 1 ticked, 2 editable
  virtual void SetCheck(void* root, void* user, void* item, Int32 column, Bool on, BaseContainer const& msg);
  virtual Bool DoubleClick(void* root, void* user, void* item, Int32 column);  // true = handled; false: starts renaming
  virtual Int32 GetDragType(void* root, void* user, void* item);               // -1 cannot be dragged
  virtual Int32 DragStart(void* root, void* user, void* item);                 // 0 no, 1 allow, 2 select, 3 both
  virtual void* GenerateDragData(void* root, void* user, void* item);          // the item
  virtual void FreeDragData(void* root, void* user, void* data);
  // 0 or 1 before, 2 after, 4 under; 0x40000000 may be added. Item null: below the last row
  virtual Int32 AcceptDragObject(void* root, void* user, void* item, Int32 type, void* object, Bool& allowCopy);
  virtual void InsertObject(void* root, void* user, void* item, Int32 type, void* object, Int32 mode, Bool copy);
  virtual void CreateContextMenu(void* root, void* user, void* item, Int32 column, BaseContainer& menu);
  virtual Bool ContextMenuCall(void* root, void* user, void* item, Int32 column, Int32 command);  // true = handled
  virtual void DeletePressed(void* root, void* user);
  // Mouse and keys, before the view looks at them. True: the view leaves them to the dialog around it
  virtual Bool InputEvent(void* root, void* user, GeUserArea* area, BaseContainer const& msg);
  virtual Bool GetItemIcon(void* root, void* user, void* item, NodeIcon& icon);  // before the name; false: none
  // Explains the item where the pointer rests, or the column when that is its title: a null item. Empty
  virtual String GetTip(void* root, void* user, void* item, Int32 column);
};
// GUI 1000475. Settings, all Bool: `brdr` border, `tvhh` header row, `tvnm` single selection, `tvck` cursor keys,
// `tvod` accepts drops from outside, `tvab` alternating rows.
class TreeViewGui : public BaseCustomGui {
 public:
  using BaseCustomGui::BaseCustomGui;
  // false = refused (null functions); null root shows nothing
  Bool Show(void* root, TreeViewFunctions* functions, void* user);
  // column id -> kind, in order: 'tree' 1953654117, 'cbox' 1667395448, 'user' 1970496882
  void SetColumns(BaseContainer const& columns);
  void SetColumnTitle(Int32 column, String const& text);
  void Reload();  // reads the tree again at the next turn
  void* FocusItem() const;
  void ClearFocus();  // focus item of the view itself; never calls Select
  // false when not shown; in the area that the functions get
  Bool CellRect(void* item, Int32 column, Int32* x, Int32* y, Int32* w, Int32* h) const;
  Bool PointerInCell(void* item, Int32 column, Int32* x, Int32* y) const;  // false: the pointer is elsewhere or unknown
};
