/*
 * Shows a parameter's name as wrapped text and makes its row as high as the text needs. The height
 * is known only after wrapping, which needs the width of the area, so it is found while drawing.
 * When it differs from the last one, DrawMsg starts the dialog's timer, and the timer rebuilds the
 * group with the new size. The height is also handed out in Message and read again by the
 * constructor, so that a new layout can begin with it.
 */
#include "gui/MultilineStaticText.h"

#include <algorithm>

#include "cinema/GuiColors.h"
#include "gui/ExtendedDescription.h"

namespace {

enum Gadget : Int32 { All = 999, Area };
constexpr Int32 MARGIN_H = 10000, MARGIN_V = 10001;  // settings
constexpr CustomProperty PROPERTIES[] = {{MARGIN_H, "MARGIN_H", 15}, {MARGIN_V, "MARGIN_V", 15}, {-1, nullptr, 0}};
constexpr Int32 KEPT_DATA = FourCC("slda"), KEPT_HEIGHT = 1;
constexpr Int32 FILL = BFH_SCALEFIT | BFV_SCALEFIT;

}

MultilineStaticTextArea::MultilineStaticTextArea(BaseContainer const& settings)
    : mText(Kestal::Nubrix::getExtendedName(settings)),
      mMarginH(settings.GetInt32(MARGIN_H)),
      mMarginV(settings.GetInt32(MARGIN_V)) {
  if (BaseContainer const* const kept = settings.FindContainer(KEPT_DATA)) contentHeight = kept->GetInt32(KEPT_HEIGHT);
}

// Lines wrapped for the old width are dropped; the empty list makes the next DrawMsg wrap again.
void MultilineStaticTextArea::Sized(Int32, Int32) { mLines.clear(); }

void MultilineStaticTextArea::rewrapLines() {
  if (!mLines.empty() || mText.IsEmpty()) return;
  // DrawMsg sets the font before it calls this, as the widths depend on it. Margins wider than the
  // area leave a room of 0, and each word then gets its own line.
  Int32 const space = TextWidth(" "), room = std::max(0, GetWidth() - 2 * mMarginH);
  String line;
  Int32 x = 0;
  for (Int64 start = 0, end = 0; start < mText.GetLength(); start = end + 1) {
    if (!mText.Find(" ", &end, start)) end = mText.GetLength();
    // Two spaces in a row make an empty word, which is skipped, so runs of spaces collapse into
    // one.
    if (end == start) continue;
    String const word = mText.SubStr(start, end - start) + " ";
    // Measured without the space that follows, so that a space at the end of a line cannot push
    // its word out. With a room of 100 and spaces of 4, words of 40 and 50 share a line (44 + 50 =
    // 94), and one of 30 starts the next (98 + 30).
    Int32 const width = TextWidth(mText.SubStr(start, end - start));
    // A word that fits nowhere has a line of its own.
    if (x + width > room && line.IsEmpty()) {
      mLines.push_back(word);
      continue;
    }
    if (x + width > room) {
      mLines.push_back(line);
      line = {};
      x = 0;
    }
    line += word;
    x += width + space;
  }
  if (!line.IsEmpty()) mLines.push_back(line);
}

void MultilineStaticTextArea::DrawMsg(Int32 x1, Int32 y1, Int32 x2, Int32 y2, BaseContainer const&) {
  constexpr Int32 PLAIN_FONT = 0, DELAY = 50;
  BeginOffscreen(x1, y1, x2, y2);
  UsePen(GuiColor::Background);
  FillBox(x1, y1, x2, y2);
  UseTextColors(GuiColor::Text, GuiColor::TextBackground);
  UseFont(PLAIN_FONT);

  rewrapLines();
  // No text leaves just the background and a height of 0.
  if (mLines.empty()) {
    contentHeight = 0;
    return;
  }
  Int32 y = mMarginV;
  for (String const& line : mLines) {
    PutText(line, mMarginH, y);
    y += BaseLine();
  }
  // The last line counts with its font height, those before it with the line distance. Three lines
  // with a font height of 14, a distance of 16 and margins of 15 give 14 + 32 + 30 = 76.
  Int32 const height = FontHeight() + (Int32(mLines.size()) - 1) * BaseLine() + 2 * mMarginV;
  // Storing and comparing in one step starts the timer only for a new height; without the
  // comparison, drawing and layout would set each other off again and again.
  if (std::exchange(contentHeight, height) != height && GetDialog()) GetDialog()->SetTimer(DELAY);
}

// mSize is computed from mArea, so mArea has to stay declared before it.
MultilineStaticText::MultilineStaticText(BaseContainer const& settings, CustomGuiPlugin* plugin)
    : iCustomGui(settings, plugin), mArea(settings), mSize(getSize()) {}

Bool MultilineStaticText::CreateLayout() {
  BeginGroup(All, FILL, 1, 1);
  AddArea(Area, FILL, 0, mSize);
  EndGroup();
  return PlaceArea(mArea, Area);
}

void MultilineStaticText::updateLayout() {
  if (mSize == getSize()) return;
  mSize = getSize();
  if (!ClearGroup(All)) return;
  // Clearing the group took the gadget away, so it is added anew and the same area object is
  // attached to it.
  AddArea(Area, FILL, 0, mSize);
  PlaceArea(mArea, Area);
  Relayout(All);
}

void MultilineStaticText::Timer(BaseContainer const&) {
  // Stops the timer, which makes it fire once for each start by DrawMsg.
  SetTimer(0);
  updateLayout();
}

Bool MultilineStaticText::Message(BaseContainer const& message, BaseContainer& result) {
  constexpr Int32 GET_KEPT_DATA = FourCC("layG"), WAS_LAID_OUT = FourCC("bISI");
  if (message.GetId() == GET_KEPT_DATA) {
    result = BaseContainer(1);
    result.SetInt32(KEPT_HEIGHT, mArea.contentHeight);
    return true;
  }
  // Picks up a height that has changed since the area was added; updateLayout returns at once if
  // it has not.
  if (message.GetId() == WAS_LAID_OUT) updateLayout();
  return iCustomGui::Message(message, result);
}

CustomProperty const* MultilineStaticTextData::GetProperties() { return PROPERTIES; }

Int32 MultilineStaticTextData::GetResourceDataType(Int32 const*& types) {
  static constexpr Int32 TYPES[] = {DataType::StaticText};
  types = TYPES;
  return Int32(std::size(TYPES));
}
