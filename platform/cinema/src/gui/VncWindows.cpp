/*
 * On the vnc platform, an event filter on the application does the work of a window manager. A
 * press activates its window, showing gives an unplaced window a position, and hiding one destroys
 * its native side a turn later.
 */
#include "cinema/src/gui/VncWindows.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMainWindow>
#include <QScreen>
#include <QTimer>
#include <QWidget>

namespace {

class Mender : public QObject {
 public:
  using QObject::QObject;

 private:
  bool eventFilter(QObject* object, QEvent* event) override {
    // QWidget keeps destroy protected; the derived type makes it reachable through a member
    // pointer.
    struct Opened : QWidget {
      using QWidget::destroy;
    };
    auto* const widget = qobject_cast<QWidget*>(object);
    // Nobody else gives the keys to the window that was clicked.
    if (widget && event->type() == QEvent::MouseButtonPress && !QApplication::activePopupWidget())
      widget->activateWindow();
    if (!widget || !widget->isWindow()) return false;
    // Waits until hiding is done. A window shown again by then is left alone.
    if (event->type() == QEvent::Hide)
      QTimer::singleShot(0, widget, [widget] {
        if (!widget->isVisible()) (widget->*&Opened::destroy)(true, true);
      });
    // Without frames, windows can neither be moved off the menus nor closed.
    bool const isDialog = widget->windowType() == Qt::Dialog;
    if ((widget->windowType() != Qt::Window && !isDialog) || qobject_cast<QMainWindow*>(widget)) return false;
    // A position of 0, 0 counts as not placed yet.
    if (event->type() == QEvent::Show && widget->pos().isNull())
      widget->move(isDialog ? widget->screen()->geometry().center() - widget->rect().center() : QPoint(80, 60));
    if (isDialog || event->type() != QEvent::KeyPress || static_cast<QKeyEvent*>(event)->key() != Qt::Key_Escape)
      return false;
    widget->close();
    return true;
  }
};

}

void MendVncWindows() {
  if (QGuiApplication::platformName() == "vnc") qApp->installEventFilter(new Mender(qApp));
}
