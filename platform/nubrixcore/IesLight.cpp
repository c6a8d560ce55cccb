/*
 * Reads IES light profiles and tells how strongly a light shines in a given direction. Loading a
 * file checks its size and passes the bytes to the parser, which skips the free text, reads the
 * numbers strictly in sequence and builds an IesLight. The constructor scales the candela values
 * to 0 … 1, and evaluate then folds a direction into the listed angles and interpolates between
 * four values. Stored profiles bypass the parser, so loading them repeats the checks on sizes and
 * angle order.
 */
#include "nubrixcore/IesLight.h"

#include <charconv>
#include <fstream>

#include "kestal/Serializer.h"

namespace Kestal::Nubrix::Io {
namespace {

// 67,108,864 bytes, tested before memory for the file is allocated.
constexpr int64_t LARGEST_FILE = 64 << 20;
// Also keeps the product of both counts within an int: 4000 x 4000 is 16,000,000.
constexpr int MOST_ANGLES = 4000;

// The numbers of the data part, separated by blanks, commas and line ends.
class IesNumbers {
 public:
  explicit IesNumbers(std::string_view text) : mText(text) {}
  // Takes one number off the front of the text, so the order of calls is the order of the file.
  // The parameter only names the missing value in the error message.
  float next(char const* what) {
    while (!mText.empty() && (std::isspace(uint8_t(mText[0])) || mText[0] == ',')) mText.remove_prefix(1);
    // std::from_chars does not accept a leading plus sign.
    if (!mText.empty() && mText[0] == '+') mText.remove_prefix(1);
    float value = 0;
    auto [end, problem] = std::from_chars(mText.data(), mText.data() + mText.size(), value);
    // std::from_chars reads "inf" and "nan" as numbers, so these have to be refused separately.
    if (problem != std::errc() || !std::isfinite(value))
      throw Exception(
          (std::string("The light profile ") + (mText.empty() ? "ends before " : "has no number for ") + what).c_str());
    mText.remove_prefix(end - mText.data());
    return value;
  }
  // Counts are read as floats because a file may write 19 as "19.0"; 3.5, 0 and anything above the
  // limit are refused, so the conversion to int is exact.
  int nextCount(char const* what, int most) {
    float value = next(what);
    if (!(value >= 1 && value <= float(most)) || value != std::floor(value))
      throw Exception((std::string("The light profile has an impossible number of ") + what).c_str());
    return int(value);
  }
  Stack<float> nextAngles(int count, char const* what) {
    Stack<float> angles;
    for (int i = 0; i < count; ++i) {
      angles.push_back(next(what));
      // Equal neighbours are refused too, since IesPlace divides by their difference.
      if (i && angles[i] <= angles[i - 1])
        throw Exception((std::string("The light profile's ") + what + " are not in order").c_str());
    }
    return angles;
  }

 private:
  std::string_view mText;
};

// The line that names the tilt block ends the free text before the numbers.
std::string_view findNumbers(std::string_view text, bool& hasTilt) {
  // Carriage returns and line feeds each end a line; the pair of both merely yields an empty line
  // in between.
  for (size_t start = 0; start < text.size();) {
    size_t end = std::min(text.find_first_of("\r\n", start), text.size());
    std::string_view line = text.substr(start, end - start);
    while (!line.empty() && std::isspace(uint8_t(line[0]))) line.remove_prefix(1);
    if (line.starts_with("TILT=")) {
      // Only INCLUDE puts a tilt table into the file itself. After any other value the lamp data
      // follow directly.
      hasTilt = line.substr(5).starts_with("INCLUDE");
      return text.substr(end);
    }
    start = end + 1;
  }
  throw Exception("This is no IES light profile: its TILT line is missing");
}

// Where a value falls in an ascending list.
struct IesPlace {
  int low = 0, high = 0;
  float part = 0;
  // In the list 0, 45, 90 the value 30 gives low 0, high 1 and part 0.667. A value at or beyond
  // the last angle, or below the first, gives low = high and part 0, so nothing is read outside
  // the list. The list must not be empty.
  IesPlace(Stack<float> const& list, float value) {
    high = int(std::upper_bound(list.begin(), list.end(), value) - list.begin());
    low = std::max(high - 1, 0);
    high = std::min(high, list.size() - 1);
    if (high > low) part = std::clamp((value - list[low]) / (list[high] - list[low]), 0.f, 1.f);
  }
};

}

// Needs at least one value above zero, which createIesLightFromMemory checks, because the largest
// is the divisor. The values -5, 500 and 1000 become 0, 0.5 and 1.
IesLight::IesLight(Stack<float> vertical, Stack<float> horizontal, Stack<float> candela)
    : mVertical(std::move(vertical)), mHorizontal(std::move(horizontal)), mValues(std::move(candela)) {
  float largest = *std::max_element(mValues.begin(), mValues.end());
  for (float& value : mValues) value = std::max(value, 0.f) / largest;
}

float IesLight::evaluate(Dir const& d) const {
  constexpr float DEGREES = 57.29578f;
  // A default-constructed profile has no values and leaves the light unchanged.
  if (mValues.empty()) return 1;
  float length = getLength(d);
  // Written this way round so that a NaN length is caught along with zero.
  if (!(length > 0)) return 0;
  // 0 degrees lies along +z and 180 opposite. The clamp keeps rounding from pushing the cosine
  // past 1, where acos returns NaN.
  float down = std::acos(std::clamp(d.z / length, -1.f, 1.f)) * DEGREES;
  // A hair of tolerance: rounding must not put the last angle outside.
  if (down < mVertical.front() - 0.01f || down > mVertical.back() + 0.01f) return 0;

  // Symmetric profiles list a part of the circle only.
  float around = std::atan2(d.y, d.x) * DEGREES, first = mHorizontal.front(), last = mHorizontal.back();
  // atan2 returns -180 … 180, while profiles count from 0 to 360.
  if (around < 0) around += 360;
  // A profile for 90 … 270 is mirrored into its own half: 30 becomes 150, and 300 becomes 240.
  if (first >= 90 && last <= 270) {
    if (around < 90)
      around = 180 - around;
    else if (around > 270)
      around = 540 - around;
  } else if (last <= 180) {
    // Half profiles mirror once, quarter profiles twice: 200 becomes 160 and then, if the list
    // ends at 90, 20. A single horizontal angle needs no exact fold, since IesPlace has just one
    // row to choose.
    if (around > 180) around = 360 - around;
    if (last <= 90 && around > 90) around = 180 - around;
  }
  IesPlace v(mVertical, down), h(mHorizontal, around);
  auto row = [&](int i) {
    float const* values = &mValues[i * mVertical.size()];
    return values[v.low] * (1 - v.part) + values[v.high] * v.part;
  };
  // Each row is first interpolated over the vertical angles, then the two rows are mixed: 1 and
  // 0.5 with part 0.25 give 0.875.
  return row(h.low) * (1 - h.part) + row(h.high) * h.part;
}

void IesLight::copyStateFrom(Entity const& other) {
  // An entity of another type throws std::bad_cast here, before anything is changed.
  auto const& source = dynamic_cast<IesLight const&>(other);
  mVertical = source.mVertical;
  mHorizontal = source.mHorizontal;
  mValues = source.mValues;
}

// Saving and loading share this function, so names and order cannot drift apart.
static void exchange(SerializationVisitor visitor, Stack<float>& vertical, Stack<float>& horizontal,
                     Stack<float>& values) {
  visitor.value(L"vertical", vertical);
  visitor.value(L"horizontal", horizontal);
  visitor.value(L"values", values);
}

void IesLight::saveInternalData(ISerializer& serializer) const {
  // The visitor takes changeable references, which a const object cannot give, so a copy is
  // passed.
  IesLight copy;
  copy.copyStateFrom(*this);
  exchange(SerializationVisitor(serializer), copy.mVertical, copy.mHorizontal, copy.mValues);
}

void IesLight::loadInternalData(IDeserializer& deserializer) {
  // Read into a temporary first: a damaged profile throws and leaves this object as it was.
  IesLight read;
  exchange(SerializationVisitor(deserializer), read.mVertical, read.mHorizontal, read.mValues);
  // With less_equal as the order, equal neighbours also count as unsorted, so the angles must rise
  // strictly, as in nextAngles.
  auto isAscending = [](Stack<float> const& angles) { return std::ranges::is_sorted(angles, std::less_equal()); };
  bool const fits = int64_t(read.mVertical.size()) * read.mHorizontal.size() == read.mValues.size() &&
                    isAscending(read.mVertical) && isAscending(read.mHorizontal);
  if (!fits) throw Exception("A stored light profile is damaged");
  copyStateFrom(read);
}

EntityHolder<IesLight> createIesLightFromMemory(ArrayView<uint8_t const> bytes) {
  // Skip the names and, when there is one, the tilt block.
  bool hasTilt = false;
  IesNumbers numbers(findNumbers({reinterpret_cast<char const*>(bytes.data()), bytes.size()}, hasTilt));
  if (hasTilt) {
    numbers.next("the lamp's position");
    // Each pair is an angle and a factor, all angles first, so 7 pairs are 14 numbers. They are
    // read only to get past them.
    int pairs = numbers.nextCount("tilt angles", MOST_ANGLES);
    for (int i = 0; i < 2 * pairs; ++i) numbers.next("the tilt table");
  }

  // lamps, lumens, multiplier, counts, type, units, three sizes, two factors, watts
  numbers.next("the lamps");
  // Lumens and multiplier are dropped: they would scale all candela values alike, and the
  // constructor divides by the largest anyway.
  numbers.next("the lumens");
  numbers.next("the multiplier");
  int verticalCount = numbers.nextCount("vertical angles", MOST_ANGLES);
  int horizontalCount = numbers.nextCount("horizontal angles", MOST_ANGLES);
  if (numbers.next("the photometric type") != 1)
    throw Exception("The light profile is not of type C, the only one supported");
  for (char const* what :
       {"the units", "the width", "the length", "the height", "the ballast factor", "the second factor", "the watts"})
    numbers.next(what);

  Stack<float> vertical = numbers.nextAngles(verticalCount, "vertical angles");
  Stack<float> horizontal = numbers.nextAngles(horizontalCount, "horizontal angles");
  Stack<float> candela;
  // All vertical angles of the first horizontal angle come first, which is the row layout evaluate
  // indexes.
  for (int i = 0; i < verticalCount * horizontalCount; ++i) candela.push_back(numbers.next("a candela value"));
  if (!(*std::max_element(candela.begin(), candela.end()) > 0))
    throw Exception("The light profile is dark in every direction");
  return makeEntity<IesLight>(std::move(vertical), std::move(horizontal), std::move(candela));
}

EntityHolder<IesLight> createIesLightFromFile(Path const& path) {
  std::string name = path.nativeStr().toUtf8();
  // Opened at the end so that tellg returns the size; the seek to 0 below is needed before
  // reading.
  std::ifstream file(name, std::ios::binary | std::ios::ate);
  int64_t size = file ? int64_t(file.tellg()) : -1;
  if (size < 0) throw Exception(("The light profile cannot be opened: " + name).c_str());
  if (size > LARGEST_FILE) throw Exception(("This file is too large for a light profile: " + name).c_str());
  std::vector<uint8_t> bytes(size);
  file.seekg(0);
  if (!file.read(reinterpret_cast<char*>(bytes.data()), size))
    throw Exception(("The light profile cannot be read: " + name).c_str());
  // The parser does not know where its bytes came from, so the file name is added to its message
  // here.
  try {
    return createIesLightFromMemory({bytes.data(), bytes.size()});
  } catch (Exception const& problem) { throw Exception((std::string(problem.what()) + ": " + name).c_str()); }
}

}
