/*
 * Declares a map that shows repeated text in one colour on another. The user changes data, but
 * evaluation reads the private copies, so a change is seen after the next prepareForRendering().
 */
#pragma once

#include "tintora/IMap.h"

namespace Kestal {
class TextMap : public EntityClass<TextMap, IMap> {
 public:
  struct Data : DataObject<Data> {
    Property<String> text{"text"};
    Property<Rgb> color{"color", Rgb(1, 1, 1)};
    Property<Rgb> background{"background", Rgb()};
    // Values below 1 count as 1 when rendering is prepared.
    Property<int> size{"size", 12};  // lines of text per 0..1 square
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  bool isInk(IShadeContext const&) const;
  // Written by the const prepareForRendering(), hence mutable.
  mutable String mText;
  mutable Rgb mColor, mBackground;
  mutable int mSize = 12;
};
}
