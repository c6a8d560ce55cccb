#pragma once

#include "foundation/Function.h"
#include "foundation/String.h"
#include "kestal/Geometry.h"

namespace Kestal {

struct WindowHandle {
  void* native = nullptr;
  explicit operator bool() const { return native != nullptr; }
  bool operator==(WindowHandle const&) const = default;
};
WindowHandle cocoaGetViewFromWindow(WindowHandle);  // the same handle here

// simulated desktop; an unknown handle is adopted at its first use
namespace WindowSystem {
struct Frame {
  Pixel origin, size;
};
enum class Notification : int { DidResignActive = 0, WillBecomeActive = 1 };
WindowHandle create(String const& title);
void destroy(WindowHandle);
void setFrame(WindowHandle, Frame const&);
Frame getFrame(WindowHandle);
void setParent(WindowHandle, WindowHandle parent);
void removeFromParent(WindowHandle);
void setLevel(WindowHandle, int);
int getLevel(WindowHandle);
void orderFront(WindowHandle);
Stack<WindowHandle> getWindowsFrontToBack();  // higher level first
int64_t addObserver(Notification, Function<void()>);
void removeObserver(int64_t);
void setApplicationActive(bool);  // tests: sends the notification
}

}
