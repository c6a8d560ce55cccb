/*
 * Plays mouse and keyboard on widgets by sending events to their windows, where Qt finds the
 * receiver as it does for a real user. Click is made of Reveal, Move, Press and Release, and Type
 * and Choose are made of Click and Key. All mouse events share the held buttons and a clock of
 * their own, so each Press needs its Release, or later events still tell of a held button. Without
 * a native window nothing is sent. Click, Key and Type watch their widget, since an event may
 * destroy it.
 */
#include "cinema/src/gui/Hand.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QComboBox>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPointer>
#include <QScrollArea>
#include <QWheelEvent>
#include <QWindow>
#include <algorithm>

#include "cinema/src/gui/ToQt.h"

// Where Qt takes events from its own tests: from here on they go the way of real ones.
Q_GUI_EXPORT void qt_handleMouseEvent(QWindow* window, QPointF const& local, QPointF const& global,
                                      Qt::MouseButtons state, Qt::MouseButton button, QEvent::Type type,
                                      Qt::KeyboardModifiers modifiers, int timestamp);
Q_GUI_EXPORT void qt_handleKeyEvent(QWindow* window, QEvent::Type type, int key, Qt::KeyboardModifiers modifiers,
                                    QString const& text = QString(), bool isRepeated = false, ushort count = 1);

namespace {

// Changed before the event is sent, so a press already counts its button as held and a release no
// longer does, as Qt has it in its own events.
Qt::MouseButtons gPressed;
int gTime = 0;  // ms; clicks are far enough apart not to become double clicks by accident

// Any channel other than 2 and 3 is the left button.
Qt::MouseButton ButtonOf(Int32 channel) {
  return channel == 2 ? Qt::RightButton : channel == 3 ? Qt::MiddleButton : Qt::LeftButton;
}

Qt::KeyboardModifiers ModifiersOf(QUALIFIER q) {
  return (Has(q, QUALIFIER::Shift) ? Qt::ShiftModifier : Qt::NoModifier) |
         (Has(q, QUALIFIER::Ctrl) ? Qt::ControlModifier : Qt::NoModifier) |
         (Has(q, QUALIFIER::Alt) ? Qt::AltModifier : Qt::NoModifier);
}

struct KeyRow {
  Int32 key;
  Qt::Key qt;
  char const* text;
};
// Searched in both directions, by `key` and by `qt`. An empty text means that the key writes
// nothing.
constexpr KeyRow Keys[] = {
    {Key::Backspace, Qt::Key_Backspace, "\b"},
    {Key::Tab, Qt::Key_Tab, "\t"},
    {Key::Enter, Qt::Key_Return, "\r"},
    {Key::Escape, Qt::Key_Escape, "\x1b"},
    {Key::Space, Qt::Key_Space, " "},
    {Key::Delete, Qt::Key_Delete, ""},
    {Key::Up, Qt::Key_Up, ""},
    {Key::Down, Qt::Key_Down, ""},
    {Key::Left, Qt::Key_Left, ""},
    {Key::Right, Qt::Key_Right, ""},
    {Key::PageUp, Qt::Key_PageUp, ""},
    {Key::PageDown, Qt::Key_PageDown, ""},
    {Key::Home, Qt::Key_Home, ""},
    {Key::End, Qt::Key_End, ""},
    {Key::Insert, Qt::Key_Insert, ""},
};

// The place is converted to the window and to the screen, because the event goes to the window and
// not to the widget. The clock moves on by 1 ms with each event.
void Send(QWidget& widget, QPoint at, QEvent::Type type, Qt::MouseButton button, QUALIFIER q) {
  QWindow* const window = widget.window()->windowHandle();
  if (!window) return;
  QPointF const local = widget.mapTo(widget.window(), at), global = widget.mapToGlobal(at);
  qt_handleMouseEvent(window, local, global, gPressed, button, type, ModifiersOf(q), ++gTime);
}

}

// What lies outside of a scrolled part must come into it first.
void Hand::Reveal(QWidget& widget, int x, int y) {
  // Goes outwards through all parents, so nested scroll areas are moved from the inside out. Areas
  // whose content does not hold the widget are skipped, as for their own scroll bars.
  for (QWidget* around = widget.parentWidget(); around; around = around->parentWidget()) {
    auto* const area = qobject_cast<QScrollArea*>(around);
    if (!area || !area->widget() || !area->widget()->isAncestorOf(&widget)) continue;
    QPoint const place = widget.mapTo(area->widget(), QPoint(x, y));
    area->ensureVisible(place.x(), place.y(), widget.width() / 2, widget.height());
  }
}

void Hand::Press(QWidget& widget, int x, int y, Int32 channel, QUALIFIER q) {
  gTime += 2 * QApplication::doubleClickInterval();
  gPressed |= ButtonOf(channel);
  Send(widget, {x, y}, QEvent::MouseButtonPress, ButtonOf(channel), q);
}

void Hand::Move(QWidget& widget, int x, int y, QUALIFIER q) {
  Send(widget, {x, y}, QEvent::MouseMove, Qt::NoButton, q);
}

void Hand::Release(QWidget& widget, int x, int y, Int32 channel, QUALIFIER q) {
  gPressed &= ~Qt::MouseButtons(ButtonOf(channel));
  Send(widget, {x, y}, QEvent::MouseButtonRelease, ButtonOf(channel), q);
}

void Hand::Click(QWidget& widget, int x, int y, Int32 channel, QUALIFIER q, Bool twice) {
  QPointer<QWidget> const clicked = &widget;  // a click may close its window
  Reveal(widget, x, y);
  Move(widget, x, y, q);
  if (clicked) Press(widget, x, y, channel, q);
  if (clicked) Release(widget, x, y, channel, q);
  if (!twice || !clicked) return;
  // Takes back the pause that Press is about to add, so the second press follows 2 ms after the
  // first and Qt sees a double click.
  gTime -= 2 * QApplication::doubleClickInterval();
  Press(widget, x, y, channel, q);
  if (clicked) Release(widget, x, y, channel, q);
}

void Hand::Click(QWidget& widget) { Click(widget, widget.width() / 2, widget.height() / 2); }

void Hand::Leave(QWidget& widget) {
  QEvent event(QEvent::Leave);
  if (QWindow* const window = widget.window()->windowHandle()) QCoreApplication::sendEvent(window, &event);
}

// The value is Qt's vertical angle delta, where 120 is one notch of a common wheel.
void Hand::Wheel(QWidget& widget, int x, int y, Int32 value, QUALIFIER q) {
  QWindow* const window = widget.window()->windowHandle();
  if (!window) return;
  QPoint const at(x, y);
  QWheelEvent event(widget.mapTo(widget.window(), at), widget.mapToGlobal(at), QPoint(), QPoint(0, value), gPressed,
                    ModifiersOf(q), Qt::NoScrollPhase, false);
  QCoreApplication::sendEvent(window, &event);
}

void Hand::Key(QWidget& widget, Int32 key, QUALIFIER q, String const& text) {
  QWindow* const window = widget.window()->windowHandle();
  if (!window) return;
  auto const row = std::ranges::find(Keys, key, &KeyRow::key);
  bool const isNamed = row != std::end(Keys);
  int const code = QtKeyOf(key);
  Bool const isLetter = key < Qt::Key_Escape;  // the keys from there on write nothing
  // A given text goes first, then that of the table, even if empty, then the character itself. So
  // 'a' has the code of Qt::Key_A but writes "a", and Key::Delete writes nothing.
  QString const typed = !text.IsEmpty() ? ToQt(text) : isNamed ? row->text : isLetter ? QString(QChar(key)) : QString();
  QPointer<QWidget> const target = &widget;  // the press may close the window
  qt_handleKeyEvent(window, QEvent::KeyPress, code, ModifiersOf(q), typed);
  if (target) qt_handleKeyEvent(window, QEvent::KeyRelease, code, ModifiersOf(q), typed);
}

// Both Enter keys of Qt become Key::Enter, while QtKeyOf turns that into Key_Return only. Keys
// missing from the table keep their number.
Int32 Hand::KeyOf(int qtKey) {
  auto const row = std::ranges::find(Keys, qtKey, [](KeyRow const& each) { return int(each.qt); });
  return row != std::end(Keys) ? row->key : qtKey == Qt::Key_Enter ? ::Key::Enter : qtKey;
}

// Qt names letter keys by their capitals: 'a' (97) becomes 65, which is Qt::Key_A.
int Hand::QtKeyOf(Int32 key) {
  auto const row = std::ranges::find(Keys, key, &KeyRow::key);
  return row != std::end(Keys) ? int(row->qt) : int(QChar::toUpper(uint(key)));
}

// Ctrl+A selects the old text, so the first character replaces it; an empty text has no such
// character and needs Delete. Tab at the end leaves the field, which ends the editing.
void Hand::Type(QWidget& field, String const& text) {
  QPointer<QWidget> const target = &field;
  Click(field);
  Key(field, 'A', QUALIFIER::Ctrl);
  if (text.IsEmpty()) Key(field, ::Key::Delete);
  for (Int64 i = 0; target && i < text.GetLength(); ++i) Key(field, Int32(text[i]), {}, text.SubStr(i, 1));
  if (target) Key(field, ::Key::Tab);
}

Bool Hand::Choose(QComboBox& box, int index) {
  if (index < 0 || index >= box.count()) return false;
  Click(box);
  QAbstractItemView& list = *box.view();
  // The open list is a window of its own, so the keys go there. From row 0 to row 2 it takes two
  // times Down. The number of steps is limited, because a list may skip entries that cannot be
  // chosen and never reach the row.
  for (int steps = box.count(); steps > 0 && list.currentIndex().row() != index; --steps)
    Key(*list.window(), list.currentIndex().row() < index ? ::Key::Down : ::Key::Up);
  Key(*list.window(), ::Key::Enter);
  box.activateWindow();  // without a window manager nobody else does
  // Asks the box itself, so the answer is false if the keys led to another entry.
  return box.currentIndex() == index;
}
