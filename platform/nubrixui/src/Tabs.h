/*
 * Sizes each tab from its text's width plus fixed air, at a fixed height.
 */
#pragma once

#include <QTabBar>
#include <QTabWidget>

namespace Kestal::Nubrix {

// Tabs with air around their texts in every style.
class Tabs : public QTabBar {
 public:
  using QTabBar::QTabBar;

 private:
  QSize tabSizeHint(int index) const override {
    constexpr int AIR = 26, HEIGHT = 24;
    return {fontMetrics().horizontalAdvance(tabText(index)) + AIR, HEIGHT};
  }
};

class TabbedPages : public QTabWidget {
 public:
  TabbedPages() {
    // Qt wants a bar of one's own before the first page.
    setTabBar(new Tabs);
    setDocumentMode(true);
  }
};

}
