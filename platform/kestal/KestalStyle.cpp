/*
 * Passes six operations of a widget style to a borrowed look when one is set, and to the proxied
 * base style otherwise. The choice is made anew at every call, and the QPointer turns null when
 * the look is destroyed, so drawing then falls back to the base by itself. What is not overridden
 * here, such as pixel metrics, comes from the base style in either case. The look must not lead
 * back to this style, or the calls would never end.
 */
#include "kestal/KestalStyle.h"

namespace Kestal {

void KestalStyle::drawPrimitive(PrimitiveElement element, QStyleOption const* option, QPainter* painter,
                                QWidget const* widget) const {
  if (mLook) return mLook->drawPrimitive(element, option, painter, widget);
  QProxyStyle::drawPrimitive(element, option, painter, widget);
}
void KestalStyle::drawControl(ControlElement element, QStyleOption const* option, QPainter* painter,
                              QWidget const* widget) const {
  if (mLook) return mLook->drawControl(element, option, painter, widget);
  QProxyStyle::drawControl(element, option, painter, widget);
}
void KestalStyle::drawComplexControl(ComplexControl control, QStyleOptionComplex const* option, QPainter* painter,
                                     QWidget const* widget) const {
  if (mLook) return mLook->drawComplexControl(control, option, painter, widget);
  QProxyStyle::drawComplexControl(control, option, painter, widget);
}
// Must follow the same choice as drawing and hit testing, so that the mouse meets the parts where
// they are painted.
QRect KestalStyle::subControlRect(ComplexControl control, QStyleOptionComplex const* option, SubControl part,
                                  QWidget const* widget) const {
  if (mLook) return mLook->subControlRect(control, option, part, widget);
  return QProxyStyle::subControlRect(control, option, part, widget);
}
QStyle::SubControl KestalStyle::hitTestComplexControl(ComplexControl control, QStyleOptionComplex const* option,
                                                      QPoint const& place, QWidget const* widget) const {
  if (mLook) return mLook->hitTestComplexControl(control, option, place, widget);
  return QProxyStyle::hitTestComplexControl(control, option, place, widget);
}
QSize KestalStyle::sizeFromContents(ContentsType type, QStyleOption const* option, QSize const& contents,
                                    QWidget const* widget) const {
  if (mLook) return mLook->sizeFromContents(type, option, contents, widget);
  return QProxyStyle::sizeFromContents(type, option, contents, widget);
}

}
