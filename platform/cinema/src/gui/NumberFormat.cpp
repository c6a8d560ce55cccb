/*
 * Turns stored numbers into text and back, and reads range, step and unit from a description
 * entry. Write multiplies by the factor and Parse divides by it, so 0.35 appears as "35 %" and is
 * read back as 0.35. Ranges and step are in stored values.
 */
#include "cinema/src/gui/NumberFormat.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <string_view>

#include "cinema/Description.h"

namespace {

struct UnitRow {
  char const* name;  // in descriptions
  Int32 format;      // in dialogs
  Float factor;
  char const* sign;
};
constexpr UnitRow Units[] = {{"percent", FourCC("fpct"), 100, " %"},
                             {"degree", FourCC("fdgr"), 180 / std::numbers::pi, " °"},
                             {"length", FourCC("fmet"), 1, " cm"}};

constexpr Int32 Digits = 7;  // that a user may care for

// A place that the mouse has found has all decimals there are, and its field is short.
Int32 CountDecimals(Int32 before, Bool isLength) {
  if (!isLength) return std::clamp(Digits - before, 0, 12);
  return std::clamp(std::min(Digits - 1 - before, 3 - std::min(before, 0)), 0, 5);
}
}

// Sets everything back except isWhole, so that nothing of an earlier entry remains. The caller has
// to set isWhole before, since the step depends on it.
void NumberFormat::Read(BaseContainer const& entry) {
  *this = {.isWhole = isWhole};
  auto const read = [&](Int32 key, Float& value) {
    if (entry.GetType(key) != DataType::None) value = entry.GetFloat(key);
  };
  String const name = entry.GetString(DescKey::Unit);
  if (!name.IsEmpty()) unit = " " + name;  // as it is, unless it says how the value is stored
  for (UnitRow const& row : Units) {
    if (!(name == row.name) && entry.GetInt32(DescKey::Unit) != row.format) continue;
    factor = row.factor;
    unit = row.sign;
  }
  read(DescKey::Minimum, hardMin);
  read(DescKey::Maximum, hardMax);
  // Arrows and slider take the hard range unless the entry has limits of their own, which are
  // therefore read after it.
  softMin = hardMin;
  softMax = hardMax;
  read(DESC_MINSLIDER, softMin);
  read(DESC_MAXSLIDER, softMax);
  // One shown unit per step: 0.01 for percent, a degree in radians for angles.
  step = isWhole || !unit.IsEmpty() ? 1 / factor : 0.01;
  read(DescKey::Step, step);
}

String NumberFormat::Write(Float value) const {
  Float const shown = value * factor;
  if (isWhole) return IntToString(std::llround(shown)) + unit;
  // The logarithm of zero or of infinity gives no count of digits, so these are taken as having
  // one.
  Bool const hasDigits = std::isfinite(shown) && shown != 0;
  Int32 const before = hasDigits ? Int32(std::floor(std::log10(std::abs(shown)))) + 1 : 1;
  std::string text = FloatToString(shown, CountDecimals(before, unit == " cm")).ToUtf8();
  // Only behind a point are zeros superfluous; without the test 100 would become 1.
  if (text.find('.') != std::string::npos) {
    text.erase(text.find_last_not_of('0') + 1);
    if (text.back() == '.') text.pop_back();
  }
  return String(text == "-0" ? "0" : text.c_str()) + unit;
}

// Leaves `value` untouched when it returns false. A comma counts as a point, so "12,5 cm" gives
// 12.5, while "1,234.5" is refused because digits remain after 1.234.
Bool NumberFormat::Parse(String const& text, Float& value) const {
  std::string number = text.ToUtf8();
  std::ranges::replace(number, ',', '.');
  char* end = nullptr;
  Float const shown = std::strtod(number.c_str(), &end);
  // Behind the number only a unit makes sense.
  Bool const isNumber = end != number.c_str() && std::isfinite(shown);
  if (!isNumber || std::string_view(end).find_first_of("0123456789") != std::string_view::npos) return false;
  value = (isWhole ? std::round(shown) : shown) / factor;
  return true;
}
