// What the script does in trees and lists: by mouse and keys, as everywhere.
#include <QLineEdit>
#include <QWidget>
#include <algorithm>

#include "cinema/HostScript.h"
#include "cinema/src/UserScript.h"
#include "cinema/src/gui/Area.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/Tree.h"

namespace {

// The middle of a cell, scrolled into sight.
struct Place {
  TreeArea* area = nullptr;
  QWidget* widget = nullptr;
  Int32 x = 0, y = 0, height = 0;
  // A place without a widget stands for a gadget, row or cell that was not found.
  explicit operator bool() const { return widget; }
};
Place Find(Gadget* gadget, String const& path, Int32 column) {
  auto* const tree = dynamic_cast<Tree*>(gadget);
  void* const item = tree ? tree->area.Find(path) : nullptr;
  if (!item) return {};
  TreeArea& area = tree->area;
  // Revealing must come before the cell is asked for, since FindCell refuses rows out of sight and
  // its y depends on the scrolling.
  area.Reveal(item);
  Int32 x, y, w, h;
  if (!area.FindCell(item, column, &x, &y, &w, &h)) return {};
  // Reveal does not scroll sideways, so the middle of a wide column may lie outside the area; x is
  // therefore kept within it.
  return {&area, AreaState::Of(area).widget, std::clamp(x + w / 2, 0, area.GetWidth() - 1), y + h / 2, h};
}

Int32 NameColumn(Gadget* gadget) {
  auto* const tree = dynamic_cast<Tree*>(gadget);
  if (!tree) return 0;
  auto const& columns = tree->area.GetColumns();
  auto const found = std::ranges::find(columns, TreeColumn::Tree, &TreeColumn::kind);
  // A list may have no column with names; then its first column stands in. 0 means no tree or no
  // columns.
  return found != columns.end() ? found->id : columns.empty() ? 0 : columns.front().id;
}

}

Bool DialogDriver::TreeClick(Int32 id, String const& path, Int32 column, Int32 channel, QUALIFIER q, Bool twice) {
  Place const place = Find(Reach(mDialog, id), path, column);
  if (place) Hand::Click(*place.widget, place.x, place.y, channel, q, twice);
  // Tells whether there was a cell to click, not whether the click changed anything.
  return bool(place);
}

Bool DialogDriver::TreeCheck(Int32 id, String const& path, Int32 column) { return TreeClick(id, path, column); }

Bool DialogDriver::TreeDrag(Int32 from, String const& item, Int32 to, String const& target, Int32 position, Bool copy) {
  enum { Before = 1, After = 2 };
  Gadget *const source = Reach(mDialog, from), *const goal = Reach(mDialog, to);
  // Without a target: below the last row.
  Place end = Find(goal, target, NameColumn(goal));
  if (auto* const tree = dynamic_cast<Tree*>(goal); tree && target.IsEmpty())
    end = {&tree->area, AreaState::Of(tree->area).widget, 5, tree->area.GetHeight() - 1, 0};
  Place const start = Find(source, item, NameColumn(source));
  if (!start || !end) return false;
  // Counted from the middle of the row, to land 2 pixels inside its edge: with a height of 18,
  // before is -7 and after is 7. Other positions stay in the middle.
  Int32 const offset = position == Before ? 2 - end.height / 2 : position == After ? end.height / 2 - 2 : 0;
  ForgetPlannedDrop();
  HostScript& script = HostScript::Get();
  // The whole drag is planned before the click, because the click is what sets it off. The wish to
  // copy holds only during that click.
  script.PlanDrag({{10, 10}});
  script.PlanDrop(end.area, end.x, end.y + offset);
  WantCopy(copy);
  Hand::Click(*start.widget, start.x, start.y);
  WantCopy(false);
  // The outcome is read from the cursor before the plan is forgotten.
  Bool const isDropped = script.GetDropCursor() == Cursor::DropAccepted;
  ForgetPlannedDrop();
  return isDropped;
}

Bool DialogDriver::TreeKey(Int32 id, Int32 key) {
  auto* const tree = dynamic_cast<Tree*>(Reach(mDialog, id));
  if (!tree) return false;
  tree->widget->setFocus();
  Hand::Key(*tree->widget, key);
  return true;
}

Bool DialogDriver::TreeRename(Int32 id, String const& path, String const& name) {
  auto* const tree = dynamic_cast<Tree*>(Reach(mDialog, id));
  // A double click on the name is to start the renaming. Whether it did shows only in the editor,
  // which is therefore checked before typing.
  if (!tree || !TreeClick(id, path, NameColumn(tree), 1, {}, true)) return false;
  QLineEdit* const editor = tree->area.GetEditor();
  if (!editor) return false;
  editor->setText({});
  // Typed one character at a time, as a user would do it, and confirmed with Enter.
  for (Int64 i = 0; i < name.GetLength(); ++i) Hand::Key(*editor, Int32(name[i]), {}, name.SubStr(i, 1));
  Hand::Key(*editor, Key::Enter);
  return true;
}

std::vector<String> DialogDriver::TreeRows(Int32 id) {
  std::vector<String> names;
  auto* const tree = dynamic_cast<Tree*>(FindIn(mDialog, id));
  if (!tree) return names;
  for (TreeRow const& row : tree->area.Read()) {
    String indent;
    // Two spaces for each level, so a row at level 2 starts with four. Folded rows are missing, as
    // Read leaves them out, and an unknown gadget gives an empty list just like an empty tree.
    for (Int32 i = 0; i < row.level; ++i) indent = indent + "  ";
    names.push_back(indent + tree->area.GetName(row));
  }
  return names;
}
