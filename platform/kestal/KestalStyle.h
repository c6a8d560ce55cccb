#pragma once

#include <QProxyStyle>
#include <QWindow>

#include "kestal/WindowSystem.h"

namespace Kestal {
// "fusion"
class KestalStyle : public QProxyStyle {
 public:
  explicit KestalStyle(QString const& baseKey) : QProxyStyle(baseKey) {}
};
void setOwnerFromNativeHandleQt(WindowHandle window, WindowHandle owner);
// QWindow::fromWinId; where the screen driver has no foreign windows, a plain QWindow with the frame WindowSystem knows
QWindow* windowFromNativeHandle(WindowHandle);
}
