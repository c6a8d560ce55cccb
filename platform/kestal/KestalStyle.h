#pragma once

#include <QPointer>
#include <QProxyStyle>
#include <QWindow>

#include "kestal/QtWindows.h"

namespace Kestal {
// "fusion", or what another style makes of it: so widgets look like those of the application that they stand in.
class KestalStyle : public QProxyStyle {
 public:
  explicit KestalStyle(QString const& baseKey) : QProxyStyle(baseKey) {}
  void setLook(QStyle* look) { mLook = look; }  // not owned; null: that of the base style

  void drawPrimitive(PrimitiveElement, QStyleOption const*, QPainter*, QWidget const*) const override;
  void drawControl(ControlElement, QStyleOption const*, QPainter*, QWidget const*) const override;
  void drawComplexControl(ComplexControl, QStyleOptionComplex const*, QPainter*, QWidget const*) const override;
  QRect subControlRect(ComplexControl, QStyleOptionComplex const*, SubControl, QWidget const*) const override;
  SubControl hitTestComplexControl(ComplexControl, QStyleOptionComplex const*, QPoint const&,
                                   QWidget const*) const override;
  QSize sizeFromContents(ContentsType, QStyleOption const*, QSize const&, QWidget const*) const override;

 private:
  QPointer<QStyle> mLook;
};
void setOwnerFromNativeHandleQt(WindowHandle window, WindowHandle owner);
// QWindow::fromWinId; where the screen driver has no foreign windows, a plain QWindow with the frame WindowSystem knows
QWindow* windowFromNativeHandle(WindowHandle);
}
