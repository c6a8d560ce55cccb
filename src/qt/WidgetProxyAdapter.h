#pragma once

#include <QEvent>
#include <QPointer>
#include <QPointingDevice>
#include <QWidget>
#include <QWindow>

#include "foundation/Function.h"
#include "foundation/String.h"
#include "kestal/Geometry.h"
#include "kestal/WindowSystem.h"

namespace Kestal::Nubrix {

// Tells when a widget wants to be drawn anew.
class FilterEventHandler : public QObject {
 public:
  bool eventFilter(QObject*, QEvent*) override;

  Function<void()> redrawCallback;
};

// Shows a widget inside a window that is not Qt's. The widget has no window on the screen: it is drawn into pixels, and
// what the user does arrives here and goes on to the child that it is meant for. Positions are pixels of the widget.
// The widget belongs to the caller and may go first. Main thread.
class WidgetProxyAdapter : public Noncopyable {
 public:
  explicit WidgetProxyAdapter(QWidget* = nullptr);
  ~WidgetProxyAdapter();
  void setWidget(QWidget*);                                         // null: gives the former one back, hidden
  void setParentWindowHandle(WindowHandle);                         // the window around it; null: it is going
  void synchronizeWithWindow(int x, int y, int width, int height);  // in that window, so that pop-ups find their place
  int getMinimalWidth() const;
  int getMinimalHeight() const;
  double getDevicePixelRatio() const { return mDevicePixelRatio; }
  void setRedrawCallBack(Function<void()>);                             // of the widget that is set
  void setContextMenuCallback(Function<void(QWidget*, Pixel const&)>);  // takes Qt's place
  // Three bytes a pixel: red, green, blue. They hold during the call.
  void render(double scale, Function<void(int width, int height, unsigned char const*, int bytesPerLine)> const&);
  int cursor() const;  // Qt::CursorShape
  String toolTip() const;

  // Answers: whether a child took it.
  bool mousePress(Qt::MouseButton, Pixel const&, Qt::KeyboardModifiers);
  bool mouseMove(Qt::MouseButton, Pixel const&, Qt::KeyboardModifiers);
  void mouseDoubleClick(Qt::MouseButton, Pixel const&, Qt::KeyboardModifiers);
  bool mouseRelease(Qt::MouseButton, Pixel const&, Qt::KeyboardModifiers);
  void mouseWheel(Pixel const&, int delta);
  void contextMenu(Pixel const&);
  void keyboard(int key, String const& text, Qt::KeyboardModifiers);  // to the child that was clicked last
  void setFocusEnable(bool);                                          // whether the keyboard is here at all

 private:
  QPoint mapTo(QWidget const& child, Pixel const&) const;
  QWidget* getChildAt(Pixel const&) const;
  void sendMouseEvent(QWidget&, QEvent::Type, Pixel const&, Qt::MouseButton, Qt::MouseButtons, Qt::KeyboardModifiers);
  void setHoveredWidget(QWidget*, Pixel const&);
  void setFocusedWidget(QWidget*);

  // Qt finds double clicks by what its first mouse did last: in a host that is Qt's, too, that must stay the user's.
  std::unique_ptr<QPointingDevice> const mMouse;
  QPointer<QWidget> mWidget, mPressedWidget, mFocusedWidget, mHoveredWidget;
  bool mFocusEnabled = false;
  std::unique_ptr<FilterEventHandler> mEventFilter;
  double mDevicePixelRatio = 1;
  QPointer<QWindow> mParentWindow;
  std::unique_ptr<QWindow> mForeignWindow;  // stands for one that is not Qt's own
  WindowHandle mParentWindowHandle;
  Function<void(QWidget*, Pixel const&)> mContextMenuCallback;
};

}
