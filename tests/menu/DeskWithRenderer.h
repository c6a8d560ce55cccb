/*
 * Starts the host with plug-in and renderer, shows the main window and lets tests work it as a
 * person would: by menu, by parameter and by dragging in the view. SetUp must keep its order, as
 * the window can be found by its title once the desktop is shown.
 */
#pragma once

#include "cinema/AttributePanel.h"
#include "cinema/Desktop.h"
#include "menu/DeskHand.h"
#include "support/RunningPlugin.h"

// The main window with the renderer, and a new document.
class DeskWithRenderer : public RunningPlugin {
 protected:
  void SetUp() override {
    constexpr Int32 Renderer = 1030480;
    Start({.renderer = Renderer});
    host->Attach(CinemaPluginEntry, SOURCE_DIR);
    host->Launch();
    ShowDesktop();
    host->Pump();
    window = DeskHand::FindWindow("Untitled");
    ASSERT_TRUE(window);
  }
  bool Choose(char const* path) { return DeskHand::ChooseMenu(*window, path); }
  // Acts on whatever the attribute manager shows, so the right thing must be selected first.
  bool Enter(Int32 id, GeData const& value) {
    AttributePanel& panel = *GetAttributeManager();
    return panel.Reveal(DescID(id)) && panel.Enter(DescID(id), value);
  }
  // From one place in the view to another.
  void Drag(QPointF from, QPointF by, Int32 channel = 1) {
    QWidget& view = *window->findChild<QWidget*>("view");
    constexpr int Steps = 5;
    Hand::Move(view, int(from.x()), int(from.y()));
    Hand::Press(view, int(from.x()), int(from.y()), channel);
    // The way is cut into five moves, each handled before the next: a drag by 50 pixels passes 10,
    // 20, 30, 40 and 50.
    for (int i = 1; i <= Steps; ++i) {
      QPointF const at = from + by * i / Steps;
      Hand::Move(view, int(at.x()), int(at.y()));
      host->Pump();
    }
    QPointF const end = from + by;
    Hand::Release(view, int(end.x()), int(end.y()), channel);
    host->Pump();
  }

  QWidget* window = nullptr;
};
