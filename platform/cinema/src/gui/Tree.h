#pragma once

#include <vector>

#include "cinema/GeUserArea.h"
#include "cinema/TreeView.h"
#include "cinema/src/gui/Gadgets.h"

class QLineEdit;
class QPainter;
class QScrollBar;
struct DragContent;

struct TreeRow {
  void* item = nullptr;
  Int32 level = 0, y = 0, height = 0;  // y: from the top of the first row
  Bool canOpen = false, isOpen = false;
};
struct TreeColumn {
  static constexpr Int32 Tree = FourCC("tree"), Switch = FourCC("cbox"), User = FourCC("user");
  Int32 id, kind;
  String title;
  Int32 x = 0, width = 0;
  Int32 widest = 0;  // of the cells that were shown
};

// The rows of a tree or list, with their header. They are read from the plug-in's functions whenever they are drawn or
// used: it frees its items without a word. After each of its functions the rows may be others.
class TreeArea : public GeUserArea {
 public:
  TreeArea(BaseContainer const& settings, QScrollBar& across, QScrollBar& down);
  ~TreeArea() override;

  Bool Show(void* root, TreeViewFunctions* functions, void* user);
  void SetColumns(BaseContainer const& columns);
  void SetColumnTitle(Int32 column, String const& text);
  void Reload();
  void Forget();          // the window goes: calls no function any more
  void* focus = nullptr;  // where the keys start from; only compared
  Bool FindCell(void* item, Int32 column, Int32* x, Int32* y, Int32* w, Int32* h);  // in pixels of the area
  Bool FindPointer(void* item, Int32 column, Int32* x, Int32* y);

  // For the script, too
  std::vector<TreeRow> const& Read();  // all that are not folded away
  std::vector<TreeColumn> const& GetColumns() const { return mColumns; }
  void* Find(String const& path);  // "folder/item"; null: not among the rows
  String GetName(TreeRow const& row) { return mFunctions->GetName(mRoot, mUser, row.item); }
  void Reveal(void* item);  // scrolls to its row
  QLineEdit* GetEditor() const { return mEditor; }

  void DrawMsg(Int32 x1, Int32 y1, Int32 x2, Int32 y2, BaseContainer const& msg) override;
  void Sized(Int32 w, Int32 h) override;
  Bool InputEvent(BaseContainer const& msg) override;
  Bool Message(BaseContainer const& msg, BaseContainer& answer) override;

 private:
  struct Drop {
    void* item = nullptr;
    Int32 position = 0;  // 0: none
  };

  // Drawing
  Int32 GetHeaderHeight() const;
  Int32 GetTop(TreeRow const& row) const;  // in the area
  Int32 GetNameStart(TreeRow const& row, TreeColumn const& column) const;
  void Arrange();  // columns and scroll bars
  void DrawRow(QPainter& painter, TreeRow const& row, Int32 line);
  void DrawName(QPainter& painter, TreeRow const& row, TreeColumn const& column, Bool isSelected);
  void DrawSwitch(QPainter& painter, TreeRow const& row, TreeColumn const& column);
  void DrawHeader(QPainter& painter);
  void DrawDrop(QPainter& painter);

  // Input
  TreeRow const* RowAt(Int32 y);  // null: below the last one, or in the header
  TreeRow const* FindRow(void* item);
  TreeColumn const* ColumnAt(Int32 x) const;
  void Press(BaseContainer const& msg, Int32 x, Int32 y);
  void PickRow(void* item, QUALIFIER q);
  void DragRow(void* item, Int32 x, Int32 y, Bool selectsAfterwards);
  void SelectNone();
  void SelectTo(void* item);
  Bool PressKey(Int32 key, QUALIFIER q);
  void GoTo(Int32 row, QUALIFIER q);
  void OpenMenu(Int32 x, Int32 y);
  void Rename(void* item);
  void EndRenaming(Bool keeps);
  Bool HearDrag(BaseContainer const& msg);
  Bool TellName(BaseContainer const& msg, BaseContainer& answer);

  Bool const mHasHeader, mIsSingle, mTakesKeys, mTakesDrops, mHasStripes;
  QScrollBar &mAcross, &mDown;
  void *mRoot = nullptr, *mUser = nullptr;
  TreeViewFunctions* mFunctions = nullptr;
  std::vector<TreeColumn> mColumns;
  std::vector<TreeRow> mRows;
  Bool mHasFolds = false, mIsDragging = false;
  Drop mDrop;
  Int32 mPointerX = -1, mPointerY = -1;
  void* mAnchor = nullptr;  // of a selection with Shift
  QLineEdit* mEditor = nullptr;
  void* mRenamed = nullptr;
};

class Tree : public Gadget {
 public:
  explicit Tree(GadgetOrder const& order);
  TreeArea& area;
  void LetGo() override;

 private:
  struct Frame;
  Tree(GadgetOrder const& order, Frame* frame);
  std::unique_ptr<TreeArea> const mArea;
};

// What the drag that runs is to leave in its place; by key or script.
Bool IsCopyWanted();
void WantCopy(Bool on);  // for the script
