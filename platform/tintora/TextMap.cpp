/*
 * Covers the uv plane with a repeated line of text. isInk() turns a position into a pixel of the
 * dot font, and the evaluators pick one of two colours by it. They read the copies that
 * prepareForRendering() takes, so that has to come first.
 */
#include "tintora/TextMap.h"

#include "tintora/DotFont.h"
#include "tintora/MapMath.h"

namespace Kestal {

void TextMap::prepareForRendering() const {
  mText = data.text.get();
  mColor = data.color.get();
  mBackground = data.background.get();
  mSize = std::max(data.size.get(), 1);
}

bool TextMap::isInk(IShadeContext const& context) const {
  if (mText.empty()) return false;
  // The square holds `size` lines; the text runs on in each, one character further down the line above.
  Pos uv = context.getUvw(0);
  // Both are counted in font pixels of the same size. Rows count downwards while v grows upwards,
  // hence 1 - uv.y.
  float down = (1 - uv.y) * float(mSize) * DotFont::HEIGHT, along = uv.x * float(mSize) * DotFont::HEIGHT;
  // Converting a NaN or a float beyond the range of int is undefined, so such places stay
  // background.
  if (!std::isfinite(down + along) || std::abs(down) + std::abs(along) > 1e8f) return false;
  int row = int(std::floor(down)), column = int(std::floor(along));
  // A remainder in C++ keeps the sign: for -1 and a count of 5 it is -1, and the second step makes
  // it 4.
  auto wrap = [](int value, int count) { return (value % count + count) % count; };
  // The extra place is the gap: "Hi" has length 3, so cells 0 and 1 hold letters, 2 stays empty
  // and 3 is the H again.
  int length = mText.size() + 1, character = wrap(int(std::floor(along / DotFont::WIDTH)), length);
  if (character == length - 1) return false;  // a gap before the text begins again
  return DotFont::isSet(mText.data()[character], wrap(column, DotFont::WIDTH), wrap(row, DotFont::HEIGHT));
}

RgbAlpha TextMap::evalColorImpl(IShadeContext const& context, MapCache*) const {
  return {isInk(context) ? mColor : mBackground, 1};
}
MonoAlpha TextMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return MapMath::meanOf(evalColorImpl(context, cache));
}
Dir TextMap::evalBumpImpl(IShadeContext const&, MapCache*) const { return {}; }

}
