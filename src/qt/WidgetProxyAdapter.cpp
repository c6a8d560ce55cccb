/*
 * Stands between a host that reports plain positions, buttons and keys and a Qt widget that is
 * shown without a window on the screen. Each mouse call looks for the child under the position,
 * maps the position to it and sends it a Qt event at once. The pressed, hovered and focused
 * children are remembered between calls in guarded pointers, because a handler may delete any of
 * them. Set the widget before the redraw callback, and the parent window before
 * synchronizeWithWindow, or those calls have no effect.
 */
#include "qt/WidgetProxyAdapter.h"

#include <QContextMenuEvent>
#include <QCoreApplication>
#include <QFocusEvent>
#include <QImage>
#include <QMouseEvent>
#include <QPixmap>
#include <QPointingDevice>
#include <QWheelEvent>

#include "kestal/KestalStyle.h"

namespace Kestal::Nubrix {

static constexpr char EMBEDDED[] = "embeded";  // the style looks for it

bool FilterEventHandler::eventFilter(QObject*, QEvent* event) {
  // Qt sends UpdateRequest when a widget has something to repaint. The answer false lets the
  // widget handle the event as well.
  if (event->type() == QEvent::UpdateRequest && redrawCallback) redrawCallback();
  return false;
}

WidgetProxyAdapter::WidgetProxyAdapter(QWidget* widget)
    : mMouse(std::make_unique<QPointingDevice>(
          "Host", 0, QInputDevice::DeviceType::Mouse, QPointingDevice::PointerType::Generic,
          QInputDevice::Capability::Position | QInputDevice::Capability::Scroll, 1, 3)) {
  if (widget) setWidget(widget);
}
// Takes the filter off the widget and restores its attributes while the filter still exists.
WidgetProxyAdapter::~WidgetProxyAdapter() { setWidget(nullptr); }

void WidgetProxyAdapter::setWidget(QWidget* widget) {
  if (mWidget) {
    if (mEventFilter) mWidget->removeEventFilter(mEventFilter.get());
    // Hidden while the attribute still holds, so that the widget is not visible at the moment it
    // may appear on the screen again.
    mWidget->hide();
    mWidget->setAttribute(Qt::WA_DontShowOnScreen, false);
    mWidget->setProperty(EMBEDDED, false);
  }
  mWidget = widget;
  // These belong to the former widget. They are dropped without a Leave or FocusOut event.
  mPressedWidget = mFocusedWidget = mHoveredWidget = nullptr;
  if (!widget) return;
  // Made once and kept, so the redraw callback carries over to the next widget.
  if (!mEventFilter) mEventFilter = std::make_unique<FilterEventHandler>();
  widget->installEventFilter(mEventFilter.get());
  // Must come before show(), which would otherwise open a real window. The widget has to count as
  // shown for its children to be laid out and found by position.
  widget->setAttribute(Qt::WA_DontShowOnScreen);
  widget->setProperty(EMBEDDED, true);
  widget->show();
}

// --- place and picture ---

void WidgetProxyAdapter::setParentWindowHandle(WindowHandle handle) {
  if (handle == mParentWindowHandle) return;
  mParentWindowHandle = handle;
  mParentWindow = nullptr;
  mForeignWindow.reset();
  if (!handle) return;
  WindowHandle const view = cocoaGetViewFromWindow(handle);
  mParentWindow = findQtWindow(view);
  // A window that Qt already has is only borrowed. For another one a wrapper is made, which
  // mForeignWindow owns; mParentWindow points to whichever is in use.
  if (mParentWindow) return;
  mForeignWindow.reset(windowFromNativeHandle(view));
  mParentWindow = mForeignWindow.get();
}

void WidgetProxyAdapter::synchronizeWithWindow(int x, int y, int width, int height) {
  if (!mParentWindow || !mWidget) return;
  mDevicePixelRatio = mParentWindow->devicePixelRatio();
  // With the parent window at (100, 50) and x, y of (20, 30) the widget is placed at (120, 80) on
  // the screen, and mapToGlobal then gives true places.
  QRect const place(mParentWindow->geometry().topLeft() + QPoint(x, y), QSize(width, height));
  // An unchanged place is skipped, which makes this cheap to call for each redraw.
  if (mWidget->geometry() != place) mWidget->setGeometry(place);
}

int WidgetProxyAdapter::getMinimalWidth() const { return mWidget ? mWidget->minimumSize().width() : 0; }
int WidgetProxyAdapter::getMinimalHeight() const { return mWidget ? mWidget->minimumSize().height() : 0; }

void WidgetProxyAdapter::setRedrawCallBack(Function<void()> callback) {
  // The filter exists from the first widget on; a callback given before that is dropped.
  if (mEventFilter) mEventFilter->redrawCallback = std::move(callback);
}
void WidgetProxyAdapter::setContextMenuCallback(Function<void(QWidget*, Pixel const&)> callback) {
  mContextMenuCallback = std::move(callback);
}

void WidgetProxyAdapter::render(
    double scale, Function<void(int width, int height, unsigned char const*, int bytesPerLine)> const& sink) {
  if (!mWidget) return;
  // A widget of 200 by 100 at scale 1.5 gives a picture of 300 by 150 pixels. The ratio set below
  // lets the widget go on painting in its own units.
  QPixmap picture(qRound(mWidget->width() * scale), qRound(mWidget->height() * scale));
  picture.setDevicePixelRatio(scale);
  mWidget->render(&picture, QPoint(), QRegion(), QWidget::DrawWindowBackground | QWidget::DrawChildren);
  // QImage pads its rows to four bytes: a row 5 pixels wide has 15 bytes of colour but takes 16.
  // The sink must therefore step by bytesPerLine, not by three times the width.
  QImage const image = picture.toImage().convertToFormat(QImage::Format_RGB888);
  if (sink) sink(image.width(), image.height(), image.constBits(), int(image.bytesPerLine()));
}

int WidgetProxyAdapter::cursor() const {
  QWidget const* const shown = mHoveredWidget ? mHoveredWidget : mWidget;
  return shown ? shown->cursor().shape() : Qt::ArrowCursor;
}
String WidgetProxyAdapter::toolTip() const {
  return mHoveredWidget ? String::fromUtf8(mHoveredWidget->toolTip().toStdString()) : String();
}

// --- the mouse ---

QWidget* WidgetProxyAdapter::getChildAt(Pixel const& position) const {
  // Yields null over the bare ground of the widget itself, so events there go to nobody.
  return mWidget ? mWidget->childAt(position.x, position.y) : nullptr;
}
// Pop-ups are no children, but they have a place on the screen.
QPoint WidgetProxyAdapter::mapTo(QWidget const& target, Pixel const& position) const {
  QPoint const place(position.x, position.y);
  if (!mWidget || &target == mWidget) return place;
  // mapFrom needs an ancestor, so it serves children only: for a child at (30, 40), position (50,
  // 45) becomes (20, 5).
  return mWidget->isAncestorOf(&target) ? target.mapFrom(mWidget, place)
                                        : target.mapFromGlobal(mWidget->mapToGlobal(place));
}

void WidgetProxyAdapter::sendMouseEvent(QWidget& target, QEvent::Type type, Pixel const& position,
                                        Qt::MouseButton button, Qt::MouseButtons buttons,
                                        Qt::KeyboardModifiers modifiers) {
  QPoint const local = mapTo(target, position);
  QMouseEvent event(type, local, target.mapToGlobal(local), button, buttons, modifiers, mMouse.get());
  QCoreApplication::sendEvent(&target, &event);
}

bool WidgetProxyAdapter::mousePress(Qt::MouseButton button, Pixel const& position, Qt::KeyboardModifiers modifiers) {
  // A widget that has grabbed the mouse gets the press wherever it lands, even if it is no child
  // of mWidget.
  QWidget* const grabber = QWidget::mouseGrabber();
  mPressedWidget = grabber ? grabber : getChildAt(position);
  if (!mPressedWidget) return false;
  sendMouseEvent(*mPressedWidget, QEvent::MouseButtonPress, position, button, button, modifiers);
  // Read again after the event: if the handler deleted the widget, this is null and nothing is
  // hovered.
  setHoveredWidget(mPressedWidget, position);
  return true;
}

bool WidgetProxyAdapter::mouseMove(Qt::MouseButton button, Pixel const& position, Qt::KeyboardModifiers modifiers) {
  bool const isInside = position.x >= 0 && position.y >= 0;
  // While a button is held, the pressed child gets the moves, also outside its bounds. Otherwise a
  // negative position finds no target, and the hovered child gets its Leave.
  QPointer<QWidget> const target = mPressedWidget ? mPressedWidget.data() : isInside ? getChildAt(position) : nullptr;
  // Comes first so that Enter precedes the first move. Its events may delete the target, hence the
  // test after it.
  setHoveredWidget(target, position);
  if (!target) return false;
  sendMouseEvent(*target, QEvent::MouseMove, position, button, button, modifiers);
  return true;
}

void WidgetProxyAdapter::mouseDoubleClick(Qt::MouseButton button, Pixel const& position,
                                          Qt::KeyboardModifiers modifiers) {
  QPointer<QWidget> const target = getChildAt(position);
  if (!target) return;
  sendMouseEvent(*target, QEvent::MouseButtonDblClick, position, button, button, modifiers);
  setFocusedWidget(target);
}

bool WidgetProxyAdapter::mouseRelease(Qt::MouseButton button, Pixel const& position, Qt::KeyboardModifiers modifiers) {
  // Cleared before the event is sent: a handler that runs its own event loop, as a menu does, must
  // not find the child still pressed.
  QPointer<QWidget> const target = std::exchange(mPressedWidget, nullptr);
  if (!target) return false;
  // The button is up by now, so the state of the buttons holds none.
  sendMouseEvent(*target, QEvent::MouseButtonRelease, position, button, Qt::NoButton, modifiers);
  setFocusedWidget(target);
  return true;
}

void WidgetProxyAdapter::mouseWheel(Pixel const& position, int delta) {
  QWidget* const target = getChildAt(position);
  if (!target) return;
  // The delta is passed as Qt's angle, in eighths of a degree: 120 is one notch of a common wheel.
  QWheelEvent event(mapTo(*target, position), QPointF(position.x, position.y), QPoint(), QPoint(0, delta), Qt::NoButton,
                    Qt::NoModifier, Qt::NoScrollPhase, false, Qt::MouseEventNotSynthesized, mMouse.get());
  QCoreApplication::sendEvent(target, &event);
}

void WidgetProxyAdapter::contextMenu(Pixel const& position) {
  QWidget* const target = getChildAt(position);
  if (!target) return;
  QPoint const local = mapTo(*target, position);
  if (mContextMenuCallback) return mContextMenuCallback(target, Pixel(local.x(), local.y()));
  QContextMenuEvent event(QContextMenuEvent::Mouse, local, target->mapToGlobal(local));
  QCoreApplication::sendEvent(target, &event);
}

void WidgetProxyAdapter::setHoveredWidget(QWidget* widget, Pixel const& position) {
  if (widget == mHoveredWidget) return;
  // Guarded, because the Leave event below may delete the widget that is to be entered.
  QPointer<QWidget> const entered = widget;
  if (mHoveredWidget) {
    QEvent leave(QEvent::Leave);
    QCoreApplication::sendEvent(mHoveredWidget, &leave);
  }
  mHoveredWidget = entered;
  if (!entered) return;
  QPointF const local = mapTo(*entered, position);
  QEnterEvent enter(local, QPointF(position.x, position.y), entered->mapToGlobal(local));
  QCoreApplication::sendEvent(entered, &enter);
}

// --- the keyboard ---

static void sendFocus(QWidget* widget, QEvent::Type type) {
  if (!widget) return;
  // Only the event is sent. Qt's own record of the focus widget does not change.
  QFocusEvent event(type, Qt::MouseFocusReason);
  QCoreApplication::sendEvent(widget, &event);
}

// The child is remembered even while the keyboard is elsewhere; setFocusEnable(true) then sends it
// the FocusIn. A second click on the same child sends FocusIn again, but no FocusOut.
void WidgetProxyAdapter::setFocusedWidget(QWidget* widget) {
  QPointer<QWidget> const focused = widget;
  if (mFocusEnabled && mFocusedWidget != widget) sendFocus(mFocusedWidget, QEvent::FocusOut);
  mFocusedWidget = focused;
  if (mFocusEnabled) sendFocus(focused, QEvent::FocusIn);
}

void WidgetProxyAdapter::setFocusEnable(bool enabled) {
  // Without this test a repeated call would send the same focus event twice.
  if (enabled == mFocusEnabled) return;
  mFocusEnabled = enabled;
  sendFocus(mFocusedWidget, enabled ? QEvent::FocusIn : QEvent::FocusOut);
}

void WidgetProxyAdapter::keyboard(int key, String const& text, Qt::KeyboardModifiers modifiers) {
  // Escape is not passed on to the child.
  if (key == Qt::Key_Escape || !mFocusedWidget) return;
  QKeyEvent event(QEvent::KeyPress, key, modifiers, QString::fromStdString(text.toUtf8()));
  QCoreApplication::sendEvent(mFocusedWidget, &event);
}

}
