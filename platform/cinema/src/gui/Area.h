#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "cinema/GeUserArea.h"
#include "cinema/HostScript.h"
#include "cinema/src/gui/HostDialog.h"

class QPainter;
class QPoint;

// A drag of the mouse: its steps come from the script, or from the person's hand.
struct AreaDrag {
  Int32 channel = 0;
  MOUSEDRAGFLAGS flags{};
  Bool isScripted = false, escapes = false;
  std::vector<MouseStep> steps;  // still to come, the next one last
  Bool isReleased = true, isCancelled = false;
  Bool isFromOutside = false;  // the button went down on another gadget, which gets its events
  Int32 toldX = 0, toldY = 0;  // the pointer at the last call
};

// The host's side of a user area. It lives as long as the area or its widget does.
struct AreaState : std::enable_shared_from_this<AreaState> {
  explicit AreaState(GeUserArea& area);
  static AreaState& Of(GeUserArea const& area) { return *area.mState; }

  // Calls the area, unless it has died. The window stays until the call has returned.
  template<class F> auto Call(F const& call) {
    using Result = decltype(call(*area));
    auto const run = [&] { return area ? call(*area) : Result(); };
    auto const around = dialog.lock();
    if (around) return around->Call([&](GeDialog&) { return run(); });
    PluginCall const running;
    return run();
  }

  GeUserArea* area;           // null once the plug-in has freed it
  QWidget* widget = nullptr;  // null while it is in no window
  std::weak_ptr<HostDialog> dialog;
  HostTimer timer;
  std::atomic<Bool> wantsRedraw{false};

  QPainter* painter = nullptr;  // while it draws
  Int32 textColor = 0, textBackground = 0;

  AreaDrag drag;
  Int32 dropCursor = 0;              // what the area wants to show of a drag over it
  Int32 pointerX = 0, pointerY = 0;  // in the area
  QUALIFIER qualifier{};
  void (*left)() = nullptr;
};

// A widget that shows the area, for GeDialog::PlaceArea and for gadgets that are drawn by an area of their own. The
// area may go before it and the other way round. Without input the area only draws.
QWidget* MakeAreaWidget(GeUserArea& area, HostDialog* dialog, Bool takesInput = true);
void RedrawAreas();  // those that asked for it since the last turn
void SendCoreToAreas(Int32 id, BaseContainer const& message);
