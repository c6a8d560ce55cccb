#pragma once

#include <vector>

#include "cinema/String.h"

// Texts for drawing into pixels, in the interface's font. What was measured and drawn lately is kept: Qt takes a
// hundred times as long. Without an interface every text is empty. Main thread.
struct ClipFont {
  Int32 height;  // of the letters' body, in pixels
  Bool isBold;
  auto operator<=>(ClipFont const&) const = default;
};
struct TextMask {
  Int32 width = 0, height = 0;
  std::vector<UChar> coverage;  // row after row
};
Int32 MeasureText(ClipFont font, String const& text);
Int32 GetFontHeight(ClipFont font);
TextMask const& DrawText(ClipFont font, String const& text);  // until the next call
void ForgetTexts();                                           // before the interface ends
