/*
 * Reads a colour table from a text file and looks colours up in it with linear interpolation. The
 * constructor catches every standard exception of read and falls back to size 0, which both
 * lookups treat as the identity, so callers need to check only the warning. A 1D table holds a
 * curve for each channel, a 3D table a lattice of colours; inputs are first scaled from the domain
 * to 0 to 1.
 */
#include "tintora/Lut.h"

#include <charconv>
#include <cmath>
#include <cstring>
#include <fstream>
#include <sstream>

#include "kestal/Exception.h"
#include "kestal/FileUtils.h"
#include "tintora/MapMath.h"

namespace Kestal {

// Large tables have hundreds of thousands of lines: streams would take ten times as long.
static bool readColor(std::string_view text, Rgb& color) {
  for (float* const channel : {&color.r, &color.g, &color.b}) {
    // std::from_chars accepts neither leading blanks nor a plus sign. At the end of the line npos
    // is cut to the text's size, and the empty rest then fails as a missing number.
    text.remove_prefix(std::min(text.find_first_not_of(" \t+"), text.size()));
    double value = 0;
    auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    *channel = float(value);
    // from_chars also reads words such as "inf" and "nan"; the finite test keeps them out of the
    // table.
    if (error != std::errc() || !std::isfinite(*channel)) return false;
    text.remove_prefix(end - text.data());
  }
  return true;
}

Lut::Lut(Io::Path const& path) {
  try {
    read(path);
  } catch (std::exception const& problem) {
    // read may stop halfway, so what it has stored is dropped before the table counts as the
    // identity.
    mSize = 0;
    mColors.clear();
    mWarning = "The colour table " + path.genericStr() + String(" cannot be used: ") + String::fromUtf8(problem.what());
  }
}
String const& Lut::getWarning() const { return mWarning; }

void Lut::read(Io::Path const& path) {
  if (!Io::fileExists(path)) throw Exception("there is no such file");
  std::ifstream file(path.nativeStr().toUtf8());
  if (!file) throw Exception("the file cannot be opened");
  constexpr int MOST_3D = 129, MOST_1D = 65536;
  std::string line;
  while (std::getline(file, line)) {
    // One keyword or three numbers per line.
    size_t const start = line.find_first_not_of(" \t\r");
    if (start == std::string::npos || line[start] == '#') continue;
    if (std::isdigit(uint8_t(line[start])) || std::strchr("-+.", line[start])) {
      Rgb color;
      if (!readColor(line, color)) throw Exception("a colour is damaged");
      // The capacity comes from the size line, so a colour before that line fails here too.
      // reserve may grant more than asked; the exact count is checked after the loop.
      if (mColors.size() == mColors.capacity()) throw Exception("it has more colours than it says");
      mColors.push_back(color);
      continue;
    }
    std::istringstream words(line);
    std::string key;
    words >> key;
    if (key == "LUT_3D_SIZE" || key == "LUT_1D_SIZE") {
      mIsCube = key == "LUT_3D_SIZE";
      // A second size line is refused because mSize is already set. Two points are the least,
      // since a lookup needs a cell with two ends.
      if (mSize || !(words >> mSize) || mSize < 2 || mSize > (mIsCube ? MOST_3D : MOST_1D))
        throw Exception("its size is not possible");
      mColors.reserve(mIsCube ? size_t(mSize) * mSize * mSize : mSize);
    } else if (key == "DOMAIN_MIN" || key == "DOMAIN_MAX") {
      Rgb& bound = key == "DOMAIN_MIN" ? mLow : mHigh;
      if (!(words >> bound.r >> bound.g >> bound.b)) throw Exception("its domain is damaged");
    }
  }
  // A cube of size 33 needs 33 * 33 * 33 = 35937 colours.
  size_t expected = mIsCube ? size_t(mSize) * mSize * mSize : size_t(mSize);
  if (!mSize || mColors.size() != expected) throw Exception("colours are missing");
  // Checked last because the bounds may come anywhere in the file. The lookup divides by these
  // differences.
  if (!(mHigh.r > mLow.r && mHigh.g > mLow.g && mHigh.b > mLow.b)) throw Exception("its domain is empty");
}

Rgb Lut::mapLog(Rgb const& color) const {
  if (!mSize) return color;
  auto const encode = [](float v) {
    constexpr float MIDDLE_GREY = 0.18f, DARKEST = 1e-8f, STOPS = 14, STOPS_BELOW = 8;
    // Middle grey 0.18 gives (0 + 8) / 14, about 0.57; six stops above it, 11.52, gives 1, and
    // eight below gives 0. The lower limit keeps zero and negative values out of the logarithm.
    return MapMath::clamp01((std::log2(std::max(v, DARKEST) / MIDDLE_GREY) + STOPS_BELOW) / STOPS);
  };
  return (*this)({encode(color.r), encode(color.g), encode(color.b), color.a});
}

// With size 33, the point r 1, g 2, b 3 is at (3 * 33 + 2) * 33 + 1 = 3334.
Rgb Lut::at(int r, int g, int b) const { return mColors[(size_t(b) * mSize + g) * mSize + r]; }

Rgb Lut::operator()(Rgb const& color) const {
  if (!mSize) return color;
  float const value[3] = {(color.r - mLow.r) / (mHigh.r - mLow.r), (color.g - mLow.g) / (mHigh.g - mLow.g),
                          (color.b - mLow.b) / (mHigh.b - mLow.b)};
  int cell[3];
  float part[3];
  for (int i = 0; i < 3; ++i) {
    float place = MapMath::clamp01(value[i]) * float(mSize - 1);
    // At the upper end of size 33, place is 32: cell stays 31 and part becomes 1, so cell + 1 is
    // still a valid point. Inside, 0.3 gives place 9.6, cell 9 and part 0.6.
    cell[i] = std::min(int(place), mSize - 2);
    part[i] = place - float(cell[i]);
  }
  if (!mIsCube) {
    auto curve = [&](int i, float Rgb::*channel) {
      return MapMath::mix(mColors[cell[i]].*channel, mColors[cell[i] + 1].*channel, part[i]);
    };
    return {curve(0, &Rgb::r), curve(1, &Rgb::g), curve(2, &Rgb::b), color.a};
  }
  // Eight corners become four by mixing along red, two along green and one along blue.
  Rgb planes[2];
  for (int b = 0; b < 2; ++b) {
    Rgb rows[2];
    for (int g = 0; g < 2; ++g)
      rows[g] = MapMath::mix(at(cell[0], cell[1] + g, cell[2] + b), at(cell[0] + 1, cell[1] + g, cell[2] + b), part[0]);
    planes[b] = MapMath::mix(rows[0], rows[1], part[1]);
  }
  Rgb result = MapMath::mix(planes[0], planes[1], part[2]);
  // Alpha takes no part in the table; the input's own is put back over the mixed one.
  result.a = color.a;
  return result;
}

}
