// The menu bar of a dialog.
#include <QHBoxLayout>
#include <QMenuBar>

#include "cinema/CommandData.h"
#include "cinema/src/gui/Group.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/ToQt.h"
#include "cinema/src/gui/desk/Keys.h"

namespace {

// As if a gadget of this id had been used.
void Choose(std::weak_ptr<HostDialog> const& dialog, Int32 id) {
  BaseContainer message(BFM_ACTION);
  message.SetInt32(BFM_ACTION_ID, id);
  message.SetInt32(BFM_ACTION_VALUE, id);
  // The menu may outlive the dialog or fire while it goes; then the choice is dropped.
  if (auto const called = dialog.lock()) called->Send(message);
}

// Puts an entry into the innermost open menu and returns null when none is open. The id is stored
// as the action's data, by which RunFromMenu finds it.
QAction* AddEntry(HostDialog& dialog, Int32 id, String const& text) {
  if (dialog.menus.empty()) return nullptr;
  QAction* const entry = dialog.menus.back()->addAction(ToQt(text));
  entry->setData(id);
  QObject::connect(entry, &QAction::triggered, [dialog = dialog.weak_from_this(), id] { Choose(dialog, id); });
  return entry;
}

// The row above everything else.
QHBoxLayout* GetMenuRow(HostDialog const& dialog) {
  auto* const column = dialog.GetRoot() ? static_cast<QVBoxLayout*>(dialog.GetRoot()->layout()) : nullptr;
  if (!column) return nullptr;
  // A row made by an earlier call is used again, so menu bar and line group share it whichever
  // comes first.
  if (auto* const row = qobject_cast<QHBoxLayout*>(column->itemAt(0)->layout())) return row;
  auto* const row = new QHBoxLayout;
  column->insertLayout(0, row);
  return row;
}

}

void GeDialog::BeginMenuBar() {
  QHBoxLayout* const row = GetMenuRow(*mHost);
  if (!row) return;
  // A second call replaces the bar together with its menus.
  delete mHost->menuBar;
  mHost->menuBar = new QMenuBar;
  row->insertWidget(0, mHost->menuBar);
}
// The vector only notes which menus are open; the menus themselves belong to the bar and stay.
void GeDialog::EndMenuBar() { mHost->menus.clear(); }

Bool GeDialog::BeginMenu(String const& title) {
  if (!mHost->menuBar) return false;
  std::vector<QMenu*>& menus = mHost->menus;
  // The first menu goes into the bar, one begun before the last was ended goes into that one. Each
  // BeginMenu needs its EndMenu, or the next title lands one level too deep.
  menus.push_back(menus.empty() ? mHost->menuBar->addMenu(ToQt(title)) : menus.back()->addMenu(ToQt(title)));
  return true;
}
Bool GeDialog::EndMenu() {
  if (mHost->menus.empty()) return false;
  mHost->menus.pop_back();
  return true;
}

Bool GeDialog::AddMenuText(Int32 id, String const& text) { return AddEntry(*mHost, id, text); }
Bool GeDialog::AddMenuLine() { return !mHost->menus.empty() && mHost->menus.back()->addSeparator(); }

Bool GeDialog::MenuAddCommand(Int32 id) {
  QAction* const entry = AddEntry(*mHost, id, CommandName(id));
  if (!entry) return false;
  // State and keys are asked each time the menu opens.
  QObject::connect(mHost->menus.back(), &QMenu::aboutToShow, entry, [entry, id] {
    Int32 const state = CommandState(id);
    entry->setText(Keys::AddTo(ToQt(CommandName(id)), id));
    entry->setEnabled(state != 0);
    entry->setCheckable(state == CommandChecked);
    entry->setChecked(state == CommandChecked);
  });
  return true;
}

Bool HostDialog::RunFromMenu(Int32 command) {
  if (!menuBar) return false;
  // Searches submenus too. True means that the menu has the command, even if its state is 0 and
  // nothing was run.
  for (QAction const* const entry : menuBar->findChildren<QAction*>())
    if (entry->data() == command) {
      if (CommandState(command)) Choose(weak_from_this(), command);
      return true;
    }
  return false;
}

Bool GeDialog::BeginMenuLineGroup(Int32 id, Int32 flags, Int32 cols, Int32 rows) {
  QHBoxLayout* const row = GetMenuRow(*mHost);
  // The row is tested first, so that no group is left open when there is none to put it in.
  if (!row || !BeginGroup(id, flags, cols, rows)) return false;
  row->addWidget(mHost->groups.back()->widget, 1);  // out of the grid, beside the menus
  return true;
}
