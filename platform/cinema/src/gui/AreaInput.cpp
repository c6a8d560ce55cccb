// Where an area is, and what it asks of mouse and keyboard.
#include <QApplication>
#include <QCursor>
#include <QWidget>
#include <algorithm>

#include "cinema/Host.h"
#include "cinema/src/UserScript.h"
#include "cinema/src/gui/Area.h"
#include "cinema/src/gui/UserWatch.h"

namespace {

constexpr Int32 Mouse = FourCC("mous"), Keyboard = FourCC("keyb");

// The drag that a script has planned, until someone takes it. A second plan replaces one that is
// still waiting.
std::optional<PlannedDrag> gPlanned;

// Moves a point from one place to another; false while the window is closed.
template<class F> Bool Map(QWidget const* widget, Int32* x, Int32* y, F const& map) {
  // The coordinates stay as they were when there is no widget, so callers have to look at the
  // result before they use them.
  if (!widget) return false;
  QPoint const result = map(QPoint(*x, *y));
  *x = result.x();
  *y = result.y();
  return true;
}

}

// Empties the plan as it hands it over, so that one plan serves one drag.
std::optional<PlannedDrag> TakePlannedDrag() { return std::exchange(gPlanned, std::nullopt); }
void HostScript::PlanDrag(std::vector<MouseStep> steps, Bool escape) { gPlanned = {std::move(steps), escape}; }

// --- place ---

void GeUserArea::Redraw(Bool) { mState->wantsRedraw = true; }
Int32 GeUserArea::GetWidth() const { return mState->widget ? mState->widget->width() : 0; }
Int32 GeUserArea::GetHeight() const { return mState->widget ? mState->widget->height() : 0; }
Bool GeUserArea::IsEnabled() const { return mState->widget && mState->widget->isEnabled(); }
void GeUserArea::SetTimer(Int32 ms) { mState->timer.Start(ms); }

// Null also when the dialog lives on but the area is no longer in a window.
GeDialog* GeUserArea::GetDialog() const {
  auto const dialog = mState->dialog.lock();
  return dialog && mState->widget ? dialog->owner : nullptr;
}

// Here and in LocalToWindow, global means relative to the top-level window that holds the widget,
// not to the screen.
Bool GeUserArea::GlobalToLocal(Int32* x, Int32* y) const {
  QWidget const* const widget = mState->widget;
  return Map(widget, x, y, [&](QPoint at) { return widget->mapFrom(widget->window(), at); });
}
Bool GeUserArea::ScreenToLocal(Int32* x, Int32* y) const {
  QWidget const* const widget = mState->widget;
  return Map(widget, x, y, [&](QPoint at) { return widget->mapFromGlobal(at); });
}
Bool GeUserArea::LocalToWindow(Int32* x, Int32* y) const {
  QWidget const* const widget = mState->widget;
  return Map(widget, x, y, [&](QPoint at) { return widget->mapTo(widget->window(), at); });
}
Bool GeUserArea::LocalToScreen(Int32* x, Int32* y) const {
  QWidget const* const widget = mState->widget;
  return Map(widget, x, y, [&](QPoint at) { return widget->mapToGlobal(at); });
}

// --- input ---

Bool GeUserArea::ReadInput(Int32 device, Int32 channel, BaseContainer& state) const {
  AreaState const& host = *mState;
  // On false the caller's container is left untouched.
  if (!host.widget || (device != Mouse && device != Keyboard)) return false;
  Int32 x = host.pointerX, y = host.pointerY;
  // The host keeps the pointer in the area's coordinates, but the answer tells it in those of the
  // window.
  LocalToWindow(&x, &y);
  // For the keyboard the channel is the key. For the mouse only the channel of the current drag
  // can be held, and only until its release.
  Bool const isHeld = device == Keyboard ? IsKeyHeld(channel) : host.drag.channel == channel && !host.drag.isReleased;
  state = BaseContainer(FourCC("inpt"));
  state.SetInt32(FourCC("ipdv"), device);
  state.SetInt32(FourCC("ipca"), channel);
  state.SetInt32(FourCC("ipva"), isHeld);
  state.SetInt32(FourCC("ipvx"), x);
  state.SetInt32(FourCC("ipvy"), y);
  state.SetInt32(FourCC("ipqa"), Int32(host.qualifier));
  return true;
}

// For a drag that began on a button beside the area.
static void FollowPointer(AreaState& host) {
  // The other gadget gets the mouse events, so position and button are asked of Qt directly.
  QPoint const pointer = host.widget->mapFromGlobal(QCursor::pos());
  host.pointerX = pointer.x();
  host.pointerY = pointer.y();
  host.drag.isReleased = QApplication::mouseButtons() == Qt::NoButton;
  // Once Escape has been seen the drag stays cancelled, even if the key is up again at the next
  // look.
  host.drag.isCancelled |= IsKeyHeld(Key::Escape);
}

void GeUserArea::MouseDragStart(Int32 channel, Float, Float, MOUSEDRAGFLAGS flags) {
  AreaDrag& drag = mState->drag;
  // Saved first, because the reset below would otherwise put the default in place of the button's
  // real state.
  Bool const isReleased = drag.isReleased;
  std::optional<PlannedDrag> planned = TakePlannedDrag();
  drag = {.channel = channel, .flags = flags, .isReleased = isReleased};
  // Without a screen nobody holds the button: a drag that was not planned is over at once.
  drag.isScripted = planned || !IsSomebodyThere();
  // Qt says that a button is down although this area has it as released: the press went to another
  // gadget.
  drag.isFromOutside = !drag.isScripted && isReleased && QApplication::mouseButtons() != Qt::NoButton;
  // Must come before toldX and toldY are set. Otherwise the first movement would contain the jump
  // from an outdated position to the real one.
  if (drag.isFromOutside && mState->widget) FollowPointer(*mState);
  drag.toldX = mState->pointerX;
  drag.toldY = mState->pointerY;
  if (!planned) return;
  drag.escapes = planned->escapes;
  // Stored backwards so that pop_back yields them in order: A, B, C is kept as C, B, A.
  drag.steps.assign(planned->steps.rbegin(), planned->steps.rend());
}

MOUSEDRAGRESULT GeUserArea::MouseDrag(Float* dx, Float* dy, BaseContainer* state) {
  auto const host = mState;  // the turn below may close the window and free the area
  AreaDrag& drag = host->drag;
  *dx = *dy = 0;
  if (drag.isScripted) {
    // Steps without movement are told only to drags that asked for them with NOMOVE; for others
    // they are dropped here, before they could change the qualifier.
    auto const isSkipped = [&](MouseStep const& step) {
      return !step.dx && !step.dy && !Has(drag.flags, MOUSEDRAGFLAGS::NOMOVE);
    };
    while (!drag.steps.empty() && isSkipped(drag.steps.back())) drag.steps.pop_back();
    // A scripted drag ends when its steps run out, not by a release of the button.
    if (drag.steps.empty()) return drag.escapes ? MOUSEDRAGRESULT::ESCAPE : MOUSEDRAGRESULT::FINISHED;
    MouseStep const step = drag.steps.back();
    drag.steps.pop_back();
    host->pointerX += step.dx;
    host->pointerY += step.dy;
    host->qualifier = step.qualifier;
  }
  // Lets the main loop take a turn, in which the person's input arrives. What was known of widget
  // and area before this line has to be checked again after it.
  Host::Get()->Pump();
  if (host->widget && drag.isFromOutside) FollowPointer(*host);
  // A dialog that opened meanwhile may have heard of the release instead.
  if (!drag.isScripted && QApplication::mouseButtons() == Qt::NoButton) drag.isReleased = true;
  // Has to stand before anything that uses the area itself: ReadInput below is called on this,
  // which may be gone when host->area is null.
  if (!host->widget || !host->area || drag.isCancelled) return MOUSEDRAGRESULT::ESCAPE;

  // The host tells movements negated.
  *dx = drag.toldX - host->pointerX;
  *dy = drag.toldY - host->pointerY;
  // The next call measures from here: told at 100 and now at 103 gives -3, and a further call
  // without movement gives 0.
  drag.toldX = host->pointerX;
  drag.toldY = host->pointerY;
  if (state) ReadInput(Mouse, drag.channel, *state);
  // A release that comes together with a movement is first told as CONTINUE, so the last movement
  // is not lost. The next call, without movement, finishes.
  if (!drag.isScripted && drag.isReleased && !*dx && !*dy) return MOUSEDRAGRESULT::FINISHED;
  return MOUSEDRAGRESULT::CONTINUE;
}

MOUSEDRAGRESULT GeUserArea::MouseDragEnd() {
  AreaDrag const& drag = mState->drag;
  // A scripted drag with an escape counts as cancelled even if the caller left its loop before the
  // steps ran out.
  Bool const isCancelled = drag.isCancelled || (drag.isScripted && drag.escapes);
  // From now on ReadInput reports the button as up.
  mState->drag.isReleased = true;
  return isCancelled ? MOUSEDRAGRESULT::ESCAPE : MOUSEDRAGRESULT::FINISHED;
}

void GeUserArea::RemoveLastCursorInfo(void (*left)()) { mState->left = left; }
