#pragma once

#include <QMenu>
#include <QPushButton>
#include <QStyleOptionButton>

namespace Kestal::Nubrix {

// A button that opens a menu. That of Qt would run a loop of its own until the menu closes.
class MenuButton : public QPushButton {
 public:
  explicit MenuButton(QString const& text = {}) : QPushButton(text), entries(new QMenu(this)) {
    connect(this, &QPushButton::clicked, this, [this] { entries->popup(mapToGlobal(QPoint(0, height()))); });
  }
  QMenu* const entries;

 private:
  void initStyleOption(QStyleOptionButton* option) const override {
    QPushButton::initStyleOption(option);
    option->features |= QStyleOptionButton::HasMenu;
  }
};

}
