// What the script does in dialogs: the same as a hand.
#include <QApplication>
#include <QLineEdit>
#include <QMenuBar>
#include <QPixmap>
#include <algorithm>

#include "cinema/BaseBitmap.h"
#include "cinema/Host.h"
#include "cinema/HostScript.h"
#include "cinema/src/gui/Drag.h"
#include "cinema/src/gui/Group.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/ToQt.h"

namespace {

// One reaction to a dialog. The steps run when match can be read in the title or in the text of a
// gadget; an empty match fits every dialog.
struct StepsRow {
  String match;
  std::function<void(DialogDriver&)> steps;
};
// Rows stand in the order they were registered and are not used up by running. They stay until
// ForgetDialogSteps clears them.
std::vector<StepsRow> gSteps;

// What can be read in a window.
Bool Shows(HostDialog const& dialog, String const& text) {
  // Receives the place of a hit, which is not used; only the result of Find counts.
  Int64 at;
  return text.IsEmpty() || dialog.title.Find(text, &at) ||
         std::ranges::any_of(dialog.gadgets, [&](auto const& gadget) { return gadget->GetText().Find(text, &at); });
}

// Sub-dialogs are part of what the user sees.
Gadget* FindInside(HostDialog const& dialog, Int32 id) {
  // The dialog's own gadgets come first, so an id that also occurs in a sub-dialog means the outer
  // one. After that the sub-dialogs are searched depth first, in the order of the gadgets.
  if (Gadget* const gadget = dialog.Find(id)) return gadget;
  for (auto const& gadget : dialog.gadgets)
    if (HostDialog const* const inner = gadget->GetInner())
      if (Gadget* const found = FindInside(*inner, id)) return found;
  return nullptr;
}

}

// Looks everything up afresh on each call, because the dialog may be gone or without a root since
// the driver was made. Both cases give null, like an unknown id.
Gadget* FindIn(std::weak_ptr<HostDialog> const& dialog, Int32 id) {
  auto const open = dialog.lock();
  return open && open->GetRoot() ? FindInside(*open, id) : nullptr;
}

// For whatever acts like a hand: a gadget that IsReachable refuses counts as not found. Methods
// that only read use FindIn, so they can still answer for such a gadget.
Gadget* Reach(std::weak_ptr<HostDialog> const& dialog, Int32 id) {
  Gadget* const gadget = FindIn(dialog, id);
  return gadget && IsReachable(*gadget->widget) ? gadget : nullptr;
}

void RunDialogSteps(HostDialog& dialog) {
  // The newest that fits, so that a test can do something else the next time.
  auto const found =
      std::find_if(gSteps.rbegin(), gSteps.rend(), [&](auto const& row) { return Shows(dialog, row.match); });
  if (found == gSteps.rend()) return;
  // A copy, because the steps may call OnDialog or ForgetDialogSteps while they run, which would
  // move or destroy the row they came from.
  auto const steps = found->steps;
  DialogDriver driver = dialog.GetDriver();
  steps(driver);
}

void ForgetDialogSteps() { gSteps.clear(); }

void HostScript::OnDialog(String const& match, std::function<void(DialogDriver&)> steps) {
  // The same match may be registered again. The older row is then hidden, not replaced.
  gSteps.push_back({match, std::move(steps)});
}

DialogDriver HostScript::Find(Int32 pluginId, Int32 subId) {
  for (auto const& dialog : HostDialog::GetOpen())
    if (dialog->pluginId == pluginId && dialog->subId == subId) return dialog->GetDriver();
  // An empty driver tests false, and looking up a gadget through it finds nothing, so the script
  // may call on without a check of its own.
  return {};
}

// To what has the keyboard: an open menu, the modal dialog, or the active window.
void HostScript::Key(Int32 key, QUALIFIER q, String const& text) {
  // Asked from the front to the back: a menu can be open over a modal dialog, and that one blocks
  // the windows behind it. With none of the three the key is dropped.
  QWidget* target = QApplication::activePopupWidget();
  if (!target) target = QApplication::activeModalWidget();
  if (!target) target = QApplication::activeWindow();
  if (target) Hand::Key(*target, key, q, text);
}

DialogDriver HostDialog::GetDriver() {
  DialogDriver driver;
  // A weak reference, so that a driver kept by the script does not keep the dialog alive. The
  // dialog must already belong to a shared_ptr here, or the driver stays empty.
  driver.mDialog = weak_from_this();
  return driver;
}

DialogDriver::operator bool() const { return Get(); }
GeDialog* DialogDriver::Get() const {
  auto const dialog = mDialog.lock();
  // The dialog object can exist without a root; it then counts as closed.
  return dialog && dialog->GetRoot() ? dialog->owner : nullptr;
}
String DialogDriver::Title() const {
  auto const dialog = mDialog.lock();
  // The title is kept in the dialog itself, so it can be read even without a root.
  return dialog ? dialog->title : String();
}

Bool DialogDriver::Press(Int32 id) {
  Gadget* const gadget = Reach(mDialog, id);
  return gadget && gadget->Press();
}
Bool DialogDriver::Set(Int32 id, GeData const& value) {
  Gadget* const gadget = Reach(mDialog, id);
  return gadget && gadget->Enter(value);
}
// Selects with keys alone: Home, then Right up to start, then shifted steps to cursor. Start 5 and
// cursor 2 give five times Right and three times Shift+Left, so the cursor ends at 2. Equal
// numbers only place the cursor. The gadget's own widget must be a line edit.
Bool DialogDriver::Select(Int32 id, Int32 start, Int32 cursor) {
  Gadget* const gadget = Reach(mDialog, id);
  if (!gadget || !qobject_cast<QLineEdit*>(gadget->widget)) return false;
  gadget->widget->setFocus();
  Hand::Key(*gadget->widget, Key::Home);
  for (Int32 i = 0; i < start; ++i) Hand::Key(*gadget->widget, Key::Right);
  for (Int32 i = start; i != cursor; i += cursor > start ? 1 : -1)
    Hand::Key(*gadget->widget, cursor > start ? Key::Right : Key::Left, QUALIFIER::Shift);
  return true;
}
GeData DialogDriver::Value(Int32 id) {
  Gadget* const gadget = FindIn(mDialog, id);
  return gadget ? gadget->GetValue() : GeData();
}
String DialogDriver::Text(Int32 id) {
  Gadget* const gadget = FindIn(mDialog, id);
  return gadget ? gadget->GetText() : String();
}
Bool DialogDriver::Exists(Int32 id) { return FindIn(mDialog, id); }
Bool DialogDriver::Enabled(Int32 id) {
  Gadget* const gadget = FindIn(mDialog, id);
  return gadget && gadget->widget->isEnabled();
}
Bool DialogDriver::Visible(Int32 id) {
  Gadget* const gadget = FindIn(mDialog, id);
  // False as well when a widget around it is hidden, since Qt counts the ancestors.
  return gadget && gadget->widget->isVisible();
}

AttributePanel* DialogDriver::Panel(Int32 id) {
  Gadget* const gadget = FindIn(mDialog, id);
  // The kind is tested before the cast, which relies on gadgets of this kind having a
  // DescriptionCustomGui.
  return gadget && gadget->kind == GuiId::Description ? &static_cast<DescriptionCustomGui&>(*gadget->gui).GetPanel()
                                                      : nullptr;
}

// Opens one menu after the other, as far as the path leads.
Bool DialogDriver::Menu(String const& path) {
  auto const dialog = mDialog.lock();
  QMenuBar* const bar = dialog && dialog->GetRoot() ? dialog->menuBar : nullptr;
  if (!bar || !IsReachable(*bar)) return false;
  QStringList const names = ToQt(path).split('/');
  QWidget* shown = bar;
  for (QString const& name : names) {
    QList<QAction*> const entries = shown->actions();
    // The text of an action can hold a mark for the access key and, after a tab, a shortcut.
    // "&Open\tCtrl+O" is compared as "Open".
    auto const entry = std::ranges::find_if(
        entries, [&](QAction* each) { return each->text().section('\t', 0, 0).remove('&') == name; });
    // A missing or disabled entry ends the walk. The menus opened on the way are closed, or they
    // would go on catching mouse and keyboard.
    if (entry == entries.end() || !(*entry)->isEnabled()) {
      while (QWidget* const open = QApplication::activePopupWidget()) open->close();
      return false;
    }
    // Submenu and place are read before the click, since what the click sets off may destroy the
    // action.
    QMenu* const next = (*entry)->menu();
    QRect const place = shown == bar ? bar->actionGeometry(*entry) : static_cast<QMenu*>(shown)->actionGeometry(*entry);
    Hand::Click(*shown, place.center().x(), place.center().y());
    if (!next) return true;
    shown = next;
  }
  // The path ended at a submenu, which stays open.
  return true;
}

// --- user areas ---

Bool DialogDriver::Mouse(Int32 area, Int32 x, Int32 y, Int32 channel, QUALIFIER q, Bool twice) {
  Gadget* const gadget = Reach(mDialog, area);
  if (gadget) Hand::Click(*gadget->widget, x, y, channel, q, twice);
  // Says that the area could be reached, not that it did anything with the click.
  return gadget;
}
Bool DialogDriver::Wheel(Int32 area, Int32 x, Int32 y, Int32 value) {
  Gadget* const gadget = Reach(mDialog, area);
  if (gadget) Hand::Wheel(*gadget->widget, x, y, value);
  return gadget;
}
Bool DialogDriver::Hover(Int32 area, Int32 x, Int32 y) {
  Gadget* const gadget = Reach(mDialog, area);
  if (gadget) Hand::Move(*gadget->widget, x, y);
  return gadget;
}
Bool DialogDriver::Drop(Int32 area, Int32 x, Int32 y, Int32 type, void* object) {
  Gadget* const gadget = Reach(mDialog, area);
  return gadget && DropOnWidget(gadget->widget->childAt(x, y), x, y, {type, object});
}
void DialogDriver::Leave() {
  auto const dialog = mDialog.lock();
  if (dialog && dialog->GetRoot()) Hand::Leave(*dialog->GetRoot());
}
BaseBitmap* DialogDriver::Snapshot(Int32 area) {
  Gadget* const gadget = FindIn(mDialog, area);
  // Grabbing paints the widget itself, so the gadget need not be reachable.
  return gadget ? FromQt(gadget->widget->grab().toImage().convertToFormat(QImage::Format_RGB32)) : nullptr;
}

// --- window ---

Bool DialogDriver::Picture(Filename const& file) {
  auto const dialog = mDialog.lock();
  // Qt takes the picture format from the ending of the file name.
  return dialog && dialog->GetRoot() && dialog->GetRoot()->grab().save(ToQt(file.GetString()));
}

void DialogDriver::SetWeights(Int32 group, BaseContainer const& weights) {
  auto* const shown = dynamic_cast<Group*>(Reach(mDialog, group));
  // Loading alone does not tell the dialog; the report follows only if the weights were accepted.
  if (shown && shown->LoadWeights(weights)) shown->ReportWeights();
}

void DialogDriver::Resize(Int32 w, Int32 h) {
  auto const dialog = mDialog.lock();
  if (dialog && dialog->GetRoot()) dialog->GetRoot()->resize(w, h);
}

void DialogDriver::Wait(Int32 ms) {
  // The condition is never met, so events are handled until the time is over.
  Host::Get()->PumpUntil([] { return false; }, ms);
}

void DialogDriver::CloseWindow() {
  auto const dialog = mDialog.lock();
  // The window gets a close event, which it may refuse, so the dialog can still be open
  // afterwards.
  if (dialog && dialog->GetRoot() && IsReachable(*dialog->GetRoot())) dialog->GetRoot()->close();
}
