/*
 * Watches all events of the application without holding any back. Key presses and releases keep
 * the set of held keys, which HoldKey also changes for scripts. A key or mouse press on a widget
 * sends `inta` to the dialogs around it and queues them, until TellHandledDialogs empties the
 * queue and sends `inte` to those that are still there.
 */
#include "cinema/src/gui/UserWatch.h"

#include <QApplication>
#include <QKeyEvent>
#include <QWidget>
#include <algorithm>
#include <set>

#include "cinema/HostScript.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/HostDialog.h"

namespace {

std::set<Int32> gHeldKeys;
// Weak, so the queue keeps no closed dialog alive. Two presses in one turn enter a dialog twice.
std::vector<std::weak_ptr<HostDialog>> gHandled;

// The dialogs around a widget: a control hears of it, and the dialog that it stands in.
void NoteHandling(QWidget const& widget) {
  constexpr Int32 HandlingStarts = FourCC("inta");
  for (auto const& dialog : HostDialog::GetBuilt()) {
    QWidget const* const root = dialog->GetRoot();
    if (!root || !root->isAncestorOf(&widget)) continue;
    dialog->Send(BaseContainer(HandlingStarts));
    gHandled.push_back(dialog);
  }
}

class Watch : public QObject {
 public:
  using QObject::QObject;

 private:
  bool eventFilter(QObject* target, QEvent* event) override {
    Bool const isKey = event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease;
    // Auto-repeat may send releases for a key that is still down; they must not take it out of the
    // set.
    if (isKey && !static_cast<QKeyEvent*>(event)->isAutoRepeat()) {
      Int32 const key = Hand::KeyOf(static_cast<QKeyEvent*>(event)->key());
      event->type() == QEvent::KeyPress ? void(gHeldKeys.insert(key)) : void(gHeldKeys.erase(key));
    }
    if (event->type() == QEvent::KeyPress || event->type() == QEvent::MouseButtonPress)
      if (auto const* const widget = qobject_cast<QWidget*>(target)) NoteHandling(*widget);
    return false;
  }
};

}

void WatchUser() { qApp->installEventFilter(new Watch(qApp)); }

void TellHandledDialogs() {
  constexpr Int32 HandlingEnds = FourCC("inte");
  // The queue is emptied before sending, so presses noted meanwhile wait for the next call and do
  // not disturb this loop.
  for (auto const& handled : std::exchange(gHandled, {}))
    if (auto const dialog = handled.lock(); dialog && dialog->GetRoot()) dialog->Send(BaseContainer(HandlingEnds));
}

Bool IsKeyHeld(Int32 charCode) { return gHeldKeys.contains(charCode); }
void ForgetHeldKeys() { gHeldKeys.clear(); }

void HostScript::HoldKey(Int32 charCode, Bool down) {
  down ? void(gHeldKeys.insert(charCode)) : void(gHeldKeys.erase(charCode));
}
