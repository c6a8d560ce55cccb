/*
 * On the "vnc" platform, watches the whole application for windows that hide and destroys their
 * native window, so that the next showing creates a new one. The QWidget itself lives on.
 */
#include "cinema/src/gui/ClosedWindows.h"

#include <QApplication>
#include <QEvent>
#include <QTimer>
#include <QWidget>

namespace {

class Renewal : public QObject {
 public:
  using QObject::QObject;

 private:
  bool eventFilter(QObject* object, QEvent* event) override {
    struct Opened : QWidget {
      using QWidget::destroy;
    };
    auto* const widget = event->type() == QEvent::Hide ? qobject_cast<QWidget*>(object) : nullptr;
    if (widget && widget->isWindow())
      QTimer::singleShot(0, widget, [widget] {
        // Runs after the hiding is through; a window that was shown again meanwhile keeps its
        // native one.
        if (!widget->isVisible()) (widget->*&Opened::destroy)(true, true);
      });
    return false;
  }
};

}

void RenewClosedWindows() {
  if (QGuiApplication::platformName() == "vnc") qApp->installEventFilter(new Renewal(qApp));
}
