// What mouse and keys do in trees and lists.
#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <QScrollBar>
#include <algorithm>
#include <cmath>
#include <functional>

#include "cinema/GuiColors.h"
#include "cinema/Icons.h"
#include "cinema/Menus.h"
#include "cinema/src/gui/Area.h"
#include "cinema/src/gui/Drag.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"
#include "cinema/src/gui/Tree.h"

namespace {

// Modes for Select. A range starts with New and goes on with Add; Remove takes a single row out.
enum SelectMode { New, Add, Remove };
// Bits of what IsChecked returns. With 3 a click unticks the box, with 2 it ticks it, and with 1
// the box is ticked but a click changes nothing.
enum Check { Ticked = 1, Editable = 2 };
// Bits of what DragStart returns. Without Allow no drag begins; with both (3) a row that is not
// selected yet becomes the selection before its data is made.
enum DragAnswer { Allow = 1, Selects = 2 };

// Ids of the two entries that OpenMenu puts in before the tree functions see the menu. It carries
// them out itself when ContextMenuCall does not take the choice.
constexpr Int32 RemoveEntry = 900000, RemoveAllEntry = 900001;

// Asks for a copy without a key being held; this or Ctrl is enough.
Bool gWantsCopy = false;

// Over a name, until Enter, Escape or a click elsewhere.
class NameEditor : public QLineEdit {
 public:
  NameEditor(QWidget* parent, std::function<void(Bool keeps)> end) : QLineEdit(parent), mEnd(std::move(end)) {}

 private:
  void keyPressEvent(QKeyEvent* event) override {
    bool const isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    // Enter and Tab report true, Escape false. The key does not reach QLineEdit, and what happens
    // to the text is left to mEnd.
    if (isEnter || event->key() == Qt::Key_Escape || event->key() == Qt::Key_Tab)
      return mEnd(event->key() != Qt::Key_Escape);
    QLineEdit::keyPressEvent(event);
  }
  void focusOutEvent(QFocusEvent* event) override {
    QLineEdit::focusOutEvent(event);
    // A popup, such as the line's own context menu, takes the focus without ending the renaming.
    // Other losses of focus keep the text.
    if (event->reason() != Qt::PopupFocusReason) mEnd(true);
  }
  std::function<void(Bool)> const mEnd;
};

}

Bool IsCopyWanted() { return gWantsCopy || QApplication::keyboardModifiers() & Qt::ControlModifier; }
void WantCopy(Bool on) { gWantsCopy = on; }

// The result points into mRows, so it must not be used after something has refilled that list.
// Callers that go on for longer keep the item or a copy of the row.
TreeRow const* TreeArea::FindRow(void* item) {
  Read();
  auto const row = std::ranges::find(mRows, item, &TreeRow::item);
  return row != mRows.end() ? &*row : nullptr;
}
TreeRow const* TreeArea::RowAt(Int32 y) {
  Read();
  // The lower end does not belong to the row: with top 40 and height 18 it takes y from 40 to 57.
  // The header test below keeps rows that have scrolled under the titles from being hit.
  auto const row = std::ranges::find_if(
      mRows, [&](TreeRow const& each) { return y >= GetTop(each) && y < GetTop(each) + each.height; });
  return row != mRows.end() && y >= GetHeaderHeight() ? &*row : nullptr;
}
TreeColumn const* TreeArea::ColumnAt(Int32 x) const {
  auto const column =
      std::ranges::find_if(mColumns, [&](TreeColumn const& each) { return x >= each.x && x < each.x + each.width; });
  return column != mColumns.end() ? &*column : nullptr;
}

Bool TreeArea::InputEvent(BaseContainer const& msg) {
  enum Channel { Left = 1, Right = 2, Wheel = 100 };
  // The tree functions see the event first. They may also detach themselves during the call, hence
  // the second look at mFunctions.
  if (!mFunctions || mFunctions->InputEvent(mRoot, mUser, this, msg) || !mFunctions) return false;
  Int32 const channel = msg.GetInt32(FourCC("ipca"));
  Int32 x = msg.GetInt32(FourCC("ipvx")), y = msg.GetInt32(FourCC("ipvy"));
  GlobalToLocal(&x, &y);
  // Keys leave before the pointer's place is stored, so typing does not change mPointerX and
  // mPointerY.
  if (msg.GetInt32(FourCC("ipdv")) == FourCC("keyb")) return PressKey(channel, QUALIFIER(msg.GetInt32(FourCC("ipqa"))));
  mPointerX = x;
  mPointerY = y;
  if (channel == Wheel) {
    constexpr Int32 Notch = 120, Rows = 3;
    QScrollBar& bar = Has(QUALIFIER(msg.GetInt32(FourCC("ipqa"))), QUALIFIER::Shift) ? mAcross : mDown;
    if (bar.isHidden()) return false;  // what is around may scroll
    // Multiplying comes before dividing, so that small turns still count: with a single step of
    // 18, a value of 120 moves the bar by 54 and a value of 10 by 4.
    bar.setValue(bar.value() - msg.GetInt32(FourCC("ipva")) * Rows * bar.singleStep() / Notch);
  }
  if (channel == Left) Press(msg, x, y);
  if (channel == Right) OpenMenu(x, y);
  Redraw();
  return true;
}

// --- mouse ---

void TreeArea::Press(BaseContainer const& msg, Int32 x, Int32 y) {
  if (y < GetHeaderHeight()) return;
  TreeRow const* const found = RowAt(y);
  // A copy, because Arrange and the calls into the tree functions may refill mRows while this
  // click is still being handled.
  TreeRow const row = found ? *found : TreeRow();
  Arrange();
  TreeColumn const* const column = ColumnAt(x);
  QUALIFIER const q = QUALIFIER(msg.GetInt32(FourCC("ipqa")));
  if (!row.item || !column) {
    // With Shift or Ctrl held, a click beside the rows leaves the selection alone, so a slip does
    // not lose it.
    if (q == QUALIFIER::None) SelectNone();
    return;
  }
  void* const item = row.item;
  Int32 const name = column->kind == TreeColumn::Tree ? GetNameStart(row, *column) : 0;

  // Arrow and check boxes
  if (row.canOpen && x >= name - Look::Scaled(16) && x < name) return mFunctions->Open(mRoot, mUser, item, !row.isOpen);
  // A click in a switch column ends here whether or not the box can change, so it neither selects
  // the row nor starts a drag.
  if (column->kind == TreeColumn::Switch) {
    Int32 const state = mFunctions->IsChecked(mRoot, mUser, item, column->id);
    if (state & Editable) mFunctions->SetCheck(mRoot, mUser, item, column->id, !(state & Ticked), msg);
    return;
  }

  if (msg.GetBool(FourCC("ipdb"))) {
    focus = item;
    Bool const isName = column->kind == TreeColumn::Tree;
    if (!mFunctions->DoubleClick(mRoot, mUser, item, column->id) && isName) Rename(item);
    return;
  }

  // A selected row may be the start of a drag of all that are: only its release selects it alone.
  Bool const waits = !mIsSingle && q == QUALIFIER::None && mFunctions->IsSelected(mRoot, mUser, item);
  // With three rows selected, a plain press on one of them changes nothing yet. DragRow calls
  // PickRow later if the press turns out to be a click.
  if (!waits) PickRow(item, q);
  if (mFunctions) DragRow(item, x, y, waits);
}

// Moves the focus to the item and turns the qualifiers into a selection. With Shift the anchor
// stays where it is, so several Shift clicks in a row span from the same start; otherwise the item
// becomes the new anchor.
void TreeArea::PickRow(void* item, QUALIFIER q) {
  Bool const isSelected = mFunctions->IsSelected(mRoot, mUser, item);
  focus = item;
  if (!mIsSingle && Has(q, QUALIFIER::Shift) && mAnchor) return SelectTo(item);
  mAnchor = item;
  Bool const toggles = Has(q, QUALIFIER::Ctrl);
  // Ctrl on a selected row removes it, also in single mode. Ctrl on another row adds it, but in
  // single mode replaces the selection, as a click without Ctrl does.
  mFunctions->Select(mRoot, mUser, item, toggles && isSelected ? Remove : toggles && !mIsSingle ? Add : New);
}

void TreeArea::SelectTo(void* item) {
  Read();
  auto first = std::ranges::find(mRows, mAnchor, &TreeRow::item), last = std::ranges::find(mRows, item, &TreeRow::item);
  // The anchor's row may no longer be listed, for instance after its parent was closed. Then the
  // selection stays as it is.
  if (first == mRows.end() || last == mRows.end()) return;
  if (first > last) std::swap(first, last);
  // The items are copied out first, because Select runs the tree functions' code, which may change
  // the rows or detach the functions midway.
  std::vector<void*> items;
  for (auto row = first; row <= last; ++row) items.push_back(row->item);
  // The first item replaces the old selection and the others join it: an anchor at row 5 and a
  // click on row 2 gives New for 2, then Add for 3, 4 and 5.
  for (std::size_t i = 0; i < items.size() && mFunctions; ++i)
    mFunctions->Select(mRoot, mUser, items[i], i == 0 ? New : Add);
}

void TreeArea::SelectNone() {
  // Gathered before anything is deselected, so the loop over the rows is over when Select may
  // change them.
  std::vector<void*> selected;
  for (TreeRow const& row : Read())
    if (mFunctions->IsSelected(mRoot, mUser, row.item)) selected.push_back(row.item);
  for (void* const item : selected)
    if (mFunctions) mFunctions->Select(mRoot, mUser, item, Remove);
  focus = nullptr;
}

// Waits until the pointer has moved far enough to be a drag, then runs it to its end. If the
// button comes up sooner it was a click, and a selection that Press had put off is made now.
void TreeArea::DragRow(void* item, Int32 x, Int32 y, Bool selectsAfterwards) {
  constexpr Float Tremor = 4;                                  // pixels that a click may move
  auto const state = AreaState::Of(*this).shared_from_this();  // the area may go in the turns below
  MouseDragStart(1, x, y, MOUSEDRAGFLAGS{});
  Float movedX = 0, movedY = 0;
  MOUSEDRAGRESULT result = MOUSEDRAGRESULT::CONTINUE;
  // The steps are summed with their signs, so trembling to and fro cancels out. A sum of 2 and 2
  // gives 2.8 and waits on; 3 and 3 gives 4.2 and starts the drag.
  while (result == MOUSEDRAGRESULT::CONTINUE && std::hypot(movedX, movedY) < Tremor) {
    Float dx, dy;
    result = MouseDrag(&dx, &dy, nullptr);
    movedX += dx;
    movedY += dy;
  }
  // MouseDrag lets other events run. The area is looked at through the held state first, since the
  // members may be gone with it.
  if (!state->area || !mFunctions || !FindRow(item)) return;
  if (result != MOUSEDRAGRESULT::CONTINUE) {
    if (selectsAfterwards) PickRow(item, {});
    return;
  }

  // Kept apart from the members, so that the data is freed by the same functions, root and user
  // that made it, even if the area is closed or given another tree during RunDrag.
  TreeViewFunctions& functions = *mFunctions;
  void *const root = mRoot, *const user = mUser;
  Int32 const type = functions.GetDragType(root, user, item), allowed = functions.DragStart(root, user, item);
  if (type == -1 || !(allowed & Allow)) return;
  if (allowed & Selects && !functions.IsSelected(root, user, item)) functions.Select(root, user, item, New);
  void* const data = functions.GenerateDragData(root, user, item);
  if (!data) return;
  // Lets HearDrag take this drag even where mTakesDrops is off.
  mIsDragging = true;
  RunDrag({type, data});
  functions.FreeDragData(root, user, data);
  if (state->area) mIsDragging = false;
}

// Anything may lie over a row: a drag of its own, or one from outside.
Bool TreeArea::HearDrag(BaseContainer const& msg) {
  // The first two are ids in the message. Positions masks the low three bits of an answer: an
  // answer of 8 accepts but names no place, so Before is used.
  constexpr Int32 IsDropped = 5, IsLost = 7, Positions = 7, Before = 1;
  Redraw();
  mDrop = {};
  Int32 type = 0;
  void* object = nullptr;
  if (msg.GetBool(IsLost) || !mFunctions || !(mIsDragging || mTakesDrops) || !GetDragObject(msg, &type, &object))
    return false;
  ReadDragPlace(msg, mPointerX, mPointerY);
  TreeRow const* const row = RowAt(mPointerY);
  void* const item = row ? row->item : nullptr;

  // Near an edge the rows move on.
  if (Int32 const edge = Look::Scaled(12); !msg.GetBool(IsDropped) && !mDown.isHidden()) {
    // Each message moves the rows by 2 while the pointer is near an edge. A drop does not scroll,
    // so the rows stay put under the item being dropped.
    if (mPointerY < GetHeaderHeight() + edge) mDown.setValue(mDown.value() - 2);
    if (mPointerY > GetHeight() - edge) mDown.setValue(mDown.value() + 2);
  }

  Bool canCopy = false;
  // Asked while hovering and once more at the drop, whose own answer decides where the object
  // goes. A copy needs both the functions' consent in canCopy and the user's wish at that moment.
  Int32 const answer = mFunctions->AcceptDragObject(mRoot, mUser, item, type, object, canCopy);
  Int32 const position = answer & Positions;
  if (!answer || !mFunctions) return false;
  if (!msg.GetBool(IsDropped)) {
    mDrop = {item, position ? position : Before};
    return SetDragDestination(Cursor::DropAccepted);
  }
  mFunctions->InsertObject(mRoot, mUser, item, type, object, position ? position : Before, canCopy && IsCopyWanted());
  return true;
}

// --- menu and names ---

void TreeArea::OpenMenu(Int32 x, Int32 y) {
  TreeRow const* const row = RowAt(y);
  Arrange();
  TreeColumn const* const column = ColumnAt(x);
  void* const item = row ? row->item : nullptr;
  Int32 const id = column ? column->id : 0;
  // A right click on a selected row keeps the whole selection, so that Remove takes all of it; on
  // another row it selects that one first.
  if (item && !mFunctions->IsSelected(mRoot, mUser, item)) PickRow(item, {});
  if (!mFunctions) return;

  BaseContainer menu;
  menu.SetString(RemoveEntry, "Remove");
  menu.SetString(RemoveAllEntry, "Remove All");
  mFunctions->CreateContextMenu(mRoot, mUser, item, id, menu);
  // The functions can empty the container to have no menu at all.
  if (!menu.DataAt(0)) return;
  Redraw();
  auto const state = AreaState::Of(*this).shared_from_this();
  LocalToScreen(&x, &y);
  Int32 const chosen = ShowPopupMenu(GetDialog(), x, y, menu);
  // The menu may stay open for long. Afterwards the area, the functions or the clicked row may be
  // gone, and the choice is dropped.
  if (!chosen || !state->area || !mFunctions || (item && !FindRow(item))) return;
  if (mFunctions->ContextMenuCall(mRoot, mUser, item, id, chosen) || !mFunctions) return;
  if (chosen == RemoveAllEntry) {
    // Remove All adds the listed rows to the selection and then goes the same way as Remove,
    // through DeletePressed.
    std::vector<void*> items;
    for (TreeRow const& each : Read()) items.push_back(each.item);
    for (void* const each : items)
      if (mFunctions) mFunctions->Select(mRoot, mUser, each, Add);
  }
  if (mFunctions && (chosen == RemoveEntry || chosen == RemoveAllEntry)) mFunctions->DeletePressed(mRoot, mUser);
}

// Puts a line editor over the name. One that is still open ends first and keeps its text, and the
// row's place is read after Reveal, which may move it.
void TreeArea::Rename(void* item) {
  EndRenaming(true);
  Reveal(item);
  TreeRow const* const row = FindRow(item);
  auto const column = std::ranges::find(mColumns, TreeColumn::Tree, &TreeColumn::kind);
  if (!row || column == mColumns.end()) return;
  Int32 const start = GetNameStart(*row, *column) - Look::Scaled(4);
  mRenamed = item;
  QWidget* const widget = AreaState::Of(*this).widget;
  mEditor = new NameEditor(widget,
                           [this](Bool keeps) { AreaState::Of(*this).Call([&](GeUserArea&) { EndRenaming(keeps); }); });
  // Reaches from a little before the name to the column's right end: a column at 0 with width 200
  // and a start of 46 leaves 154.
  mEditor->setGeometry(start, GetTop(*row), column->x + column->width - start, row->height);
  mEditor->setText(ToQt(GetName(*row)));
  mEditor->selectAll();
  mEditor->show();
  mEditor->setFocus();
}

void TreeArea::EndRenaming(Bool keeps) {
  // Taken out of mEditor before anything else. Moving the focus makes the editor call back with
  // true, and that second call must find nothing, or Escape would still set the name.
  QLineEdit* const editor = std::exchange(mEditor, nullptr);
  if (!editor) return;
  String const name = FromQt(editor->text());
  if (editor->hasFocus()) AreaState::Of(*this).widget->setFocus();
  editor->hide();
  // Not deleted at once, since this may be running inside the editor's own key or focus handler.
  editor->deleteLater();
  void* const item = std::exchange(mRenamed, nullptr);
  TreeRow const* const row = keeps && mFunctions ? FindRow(item) : nullptr;
  if (row && !name.IsEmpty() && name != GetName(*row)) mFunctions->SetName(mRoot, mUser, item, name);
  Redraw();
}

// --- keys ---

Bool TreeArea::PressKey(Int32 key, QUALIFIER q) {
  Read();
  // Keys start from the focus, else from the first selected row, else from -1. From -1, Down goes
  // to the first row and Up to the last.
  auto found = std::ranges::find(mRows, focus, &TreeRow::item);
  if (found == mRows.end())
    found = std::ranges::find_if(mRows,
                                 [&](TreeRow const& each) { return mFunctions->IsSelected(mRoot, mUser, each.item); });
  Int32 const count = Int32(mRows.size()), row = found != mRows.end() ? Int32(found - mRows.begin()) : -1;
  // A page is one row less than fits, so one stays in sight: height 400, header 20 and rows of 18
  // give 21 - 1 = 20. It is at least 1, however small the area.
  Int32 const page = std::max(1, (GetHeight() - GetHeaderHeight()) / std::max(1, Look::Scaled(18)) - 1);
  Redraw();
  // Comes before the test below, so deleting works also where mTakesKeys is off.
  if (key == Key::Delete || key == Key::Backspace) {
    mFunctions->DeletePressed(mRoot, mUser);
    return true;
  }
  if (!mTakesKeys || count == 0) return false;
  switch (key) {
    case Key::Up:
      return GoTo(row < 0 ? count - 1 : row - 1, q), true;
    case Key::Down:
      return GoTo(row + 1, q), true;
    case Key::PageUp:
      return GoTo(row - page, q), true;
    case Key::PageDown:
      return GoTo(row + page, q), true;
    case Key::Home:
      return GoTo(0, q), true;
    case Key::End:
      return GoTo(count - 1, q), true;
    default:
      break;
  }
  if (row < 0) return false;
  // A copy, since opening or closing a row may refill mRows.
  TreeRow const at = mRows[std::size_t(row)];
  switch (key) {
    case Key::Left: {
      // An open row closes first. Otherwise the search climbs to the nearest row of a lower level:
      // with levels 0, 1, 2, 2 the last row leads to the second.
      if (at.isOpen) return mFunctions->Open(mRoot, mUser, at.item, false), true;
      Int32 above = row;
      while (above > 0 && mRows[std::size_t(above)].level >= at.level) --above;
      return GoTo(above, q), true;
    }
    case Key::Right:
      if (at.canOpen && !at.isOpen) return mFunctions->Open(mRoot, mUser, at.item, true), true;
      // The first child of an open row stands right below it. A row that cannot open stays where
      // it is, but the key still counts as used.
      return at.isOpen ? GoTo(row + 1, q) : void(), true;
    case Key::Enter: {
      auto const column = std::ranges::find(mColumns, TreeColumn::Tree, &TreeColumn::kind);
      Int32 const id = column != mColumns.end() ? column->id : 0;
      // Enter acts as a double click on the name, and renames if the functions do not take it.
      if (!mFunctions->DoubleClick(mRoot, mUser, at.item, id) && mFunctions) Rename(at.item);
      return true;
    }
    default:
      return false;
  }
}

// Callers may overshoot at both ends, as the row is clamped, but there must be at least one row;
// PressKey leaves earlier when there is none. Ctrl is dropped, so moving by keys never toggles
// rows.
void TreeArea::GoTo(Int32 row, QUALIFIER q) {
  void* const item = mRows[std::size_t(std::clamp(row, 0, Int32(mRows.size()) - 1))].item;
  PickRow(item, q & QUALIFIER::Shift);
  if (mFunctions) Reveal(item);
}

// --- messages ---

Bool TreeArea::Message(BaseContainer const& msg, BaseContainer& answer) {
  if (msg.GetId() == DragMessage) return HearDrag(msg);
  if (msg.GetId() == FourCC("cinf")) return TellName(msg, answer);
  // A place outside the rows and columns, so that nothing counts as under the pointer.
  if (msg.GetId() == FourCC("cirm")) mPointerX = mPointerY = -1;
  return GeUserArea::Message(msg, answer);
}

// A bubble shows what the plug-in has to say, else the names that are cut.
Bool TreeArea::TellName(BaseContainer const& msg, BaseContainer& answer) {
  constexpr Int32 ScreenX = 3, ScreenY = 4, Bubble = 2;
  mPointerX = msg.GetInt32(ScreenX);
  mPointerY = msg.GetInt32(ScreenY);
  ScreenToLocal(&mPointerX, &mPointerY);
  TreeRow const* const row = mFunctions ? RowAt(mPointerY) : nullptr;
  TreeColumn const* const column = ColumnAt(mPointerX);
  Bool const isOnTitle = mHasHeader && mPointerY >= 0 && mPointerY < GetHeaderHeight();
  if (!column || (!row && !isOnTitle)) return false;
  // Over a title there is no row, so the functions are asked with a null item and the column's id.
  if (String const tip = mFunctions->GetTip(mRoot, mUser, row ? row->item : nullptr, column->id); !tip.IsEmpty()) {
    answer.SetString(Bubble, tip);
    return true;
  }
  if (!row || column->kind != TreeColumn::Tree) return false;
  String const name = GetName(*row);
  NodeIcon icon;
  Int32 const picture = mFunctions->GetItemIcon(mRoot, mUser, row->item, icon) ? Look::Scaled(20) : 0;
  // A name starting at 50 with an icon of 20 and a text of 140 ends at 210, so a column that ends
  // at 200 cuts it and the bubble shows it whole.
  if (GetNameStart(*row, *column) + picture + TextWidth(name) > column->x + column->width)
    answer.SetString(Bubble, name);
  return true;
}
