#pragma once

#include "foundation/Optional.h"
#include "kestal/KestalStyle.h"

namespace Kestal::Nubrix {

// The plug-in's widgets as the host's own look: dark, with close rows and group boxes that look as if they fold.
class C4DApplicationStyle : public KestalStyle {
 public:
  C4DApplicationStyle() : KestalStyle("fusion") {}
  using KestalStyle::polish;
  void polish(QWidget*) override;
  void polish(QPalette&) override;
  void drawPrimitive(PrimitiveElement, QStyleOption const*, QPainter*, QWidget const*) const override;
  void drawControl(ControlElement, QStyleOption const*, QPainter*, QWidget const*) const override;
  QRect subElementRect(SubElement, QStyleOption const*, QWidget const*) const override;
  void drawComplexControl(ComplexControl, QStyleOptionComplex const*, QPainter*, QWidget const*) const override;
  QRect subControlRect(ComplexControl, QStyleOptionComplex const*, SubControl, QWidget const*) const override;
  int pixelMetric(PixelMetric, QStyleOption const*, QWidget const*) const override;
  QSize sizeFromContents(ContentsType, QStyleOption const*, QSize const&, QWidget const*) const override;
  int styleHint(StyleHint, QStyleOption const*, QWidget const*, QStyleHintReturn*) const override;
  QPixmap generatedIconPixmap(QIcon::Mode, QPixmap const&, QStyleOption const*) const override;
};

// Colours are 0xRRGGBB. The disabled and the inactive one differ only where they are given.
void updatePalette(QPalette&, QPalette::ColorRole, unsigned int rgb, Optional<unsigned int> disabled = {},
                   Optional<unsigned int> inactive = {});

}
