#pragma once

#include <QAbstractItemView>
#include <QApplication>
#include <QMenuBar>

#include "cinema/Host.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/ToQt.h"

// The hand of a person at the main window, by mouse and key events only.
namespace DeskHand {

inline QWidget* FindWindow(char const* title) {
  for (QWidget* const window : QApplication::topLevelWidgets())
    if (window->isVisible() && window->windowTitle().startsWith(title)) return window;
  return nullptr;
}

// "Create/Sphere"; false: there is no such entry, or it is grey.
inline bool ChooseMenu(QWidget& window, char const* path) {
  for (QMenuBar* const bar : window.findChildren<QMenuBar*>()) {
    QWidget* shown = bar;
    for (QString const& name : QString(path).split('/')) {
      QAction* found = nullptr;
      for (QAction* const action : shown->actions())
        if (action->text().section('\t', 0, 0) == name && action->isEnabled()) found = action;
      if (!found) break;
      QRect const place = shown == bar ? bar->actionGeometry(found) : static_cast<QMenu*>(shown)->actionGeometry(found);
      QWidget* const next = found->menu();
      Hand::Click(*shown, place.center().x(), place.center().y());
      if (!next) {
        window.activateWindow();  // as a window manager does when a menu closes
        Host::Get()->Pump();
        return true;
      }
      shown = next;
    }
    while (QWidget* const open = QApplication::activePopupWidget()) open->close();
  }
  return false;
}

// A row of a list or tree, by its text.
inline bool ClickRow(QAbstractItemView& list, QString const& text) {
  QModelIndexList const found =
      list.model()->match(list.model()->index(0, 0), Qt::DisplayRole, text, 1, Qt::MatchExactly | Qt::MatchRecursive);
  if (found.isEmpty()) return false;
  list.scrollTo(found.front());
  QPoint const middle = list.visualRect(found.front()).center();
  Hand::Click(*list.viewport(), middle.x(), middle.y());
  Host::Get()->Pump();
  return true;
}

}
