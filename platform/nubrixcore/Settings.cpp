/*
 * Holds setting values of several types, describes each known setting by type, default and bounds,
 * and turns a set of stored values into the plain fields the renderer works with. A text line
 * passes through Conf::parseLine, which looks up the descriptor, parses the value by its type and
 * stores it without checking bounds. RenderSettings::read then fetches the numbers through
 * SettingsReader, which puts defaults in place of absent values and applies the bounds. Both paths
 * share one process-wide descriptor registry, filled from the settings table on first use and
 * guarded by a reader-writer lock.
 */
#include "nubrixcore/Settings.h"

#include <charconv>
#include <map>

#include "foundation/StringUtils.h"
#include "kestal/Locks.h"
#include "nubrixcore/Conf.h"
#include "nubrixcore/src/basics/RenderSettings.h"

namespace Kestal::Nubrix {

Property::Property(int value) : mValue(value) {}
Property::Property(float value) : mValue(value) {}
Property::Property(bool value) : mValue(value) {}
// A colour is kept as a Dir, so it reports Vec3 and equals a vector with the same three numbers.
Property::Property(Rgb const& value) : mValue(Dir(value.r, value.g, value.b)) {}
Property::Property(Dir const& value) : mValue(value) {}
Property::Property(String value) : mValue(std::move(value)) {}
// Without this overload a literal would pick the bool constructor, because a pointer converts to
// bool before any class conversion is tried.
Property::Property(char const* value) : mValue(String::fromUtf8(value)) {}
Property::Property(Io::Path const& value) : mValue(value.genericStr()) {}
Property::Property(Stack<Vector2> value) : mValue(std::move(value)) {}
Property::Property(Stack<bool> value) : mValue(std::move(value)) {}
Property::Property(Stack<float> value) : mValue(std::move(value)) {}
Property::Property(Stack<Rgb> value) : mValue(std::move(value)) {}

PropertyType Property::getType() const {
  using enum PropertyType;
  // The position in this list must match the position of the type in the variant, since index()
  // picks the entry. A type added to one must be added to the other at the same place.
  static constexpr PropertyType TYPES[] = {Int,       Float,     Bool,       Vec3,     String,
                                           Vec2Array, BoolArray, FloatArray, RgbArray, Empty};  // as in the variant
  return TYPES[mValue.index()];
}

// Fractions are cut towards zero, so 3.9 gives 3 and -3.9 gives -3. A bool gives 0 or 1.
int Property::toInt() const {
  if (auto* number = mValue.getIf<int>()) return *number;
  if (auto* number = mValue.getIf<float>()) {
    if (std::isnan(*number)) return 0;
    // The clamp runs in double because float cannot hold 2147483647: it would round up to
    // 2147483648, and converting that to int is undefined. NaN is caught before, as clamping does
    // not remove it.
    return int(std::clamp(double(*number), -2147483648.0, 2147483647.0));
  }
  if (auto* flag = mValue.getIf<bool>()) return *flag;
  throw Exception("The setting is not a number");
}

// Whole numbers beyond 16777216 may be rounded here, since a float has 24 bits of precision.
float Property::toFloat() const {
  if (auto* number = mValue.getIf<float>()) return *number;
  return float(toInt());
}

bool Property::toBool() const {
  // Floats are compared directly, because toInt would cut 0.5 to 0 and turn it into false.
  if (auto* number = mValue.getIf<float>()) return *number != 0;
  return toInt() != 0;
}

// Numbers are not spread into a vector: a single float throws here just as a text does.
Dir Property::toDir() const {
  if (auto* vector = mValue.getIf<Dir>()) return *vector;
  throw Exception("The setting is not a vector");
}

Rgb Property::toRgb() const {
  Dir vector = toDir();
  return {vector.x, vector.y, vector.z};
}

String Property::toString() const {
  if (auto* text = mValue.getIf<String>()) return *text;
  throw Exception("The setting is not a text");
}

// The view refers to the list inside this property, so the property has to stay alive and
// unchanged while the view is in use. The same holds for the three methods below.
ArrayView<Vector2 const> Property::toVec2Array() const {
  auto* list = mValue.getIf<Stack<Vector2>>();
  return list ? ArrayView<Vector2 const>(*list) : ArrayView<Vector2 const>();
}
ArrayView<bool const> Property::toBoolArray() const {
  auto* list = mValue.getIf<Stack<bool>>();
  return list ? ArrayView<bool const>(*list) : ArrayView<bool const>();
}
ArrayView<float const> Property::toFloatArray() const {
  auto* list = mValue.getIf<Stack<float>>();
  return list ? ArrayView<float const>(*list) : ArrayView<float const>();
}
ArrayView<Rgb const> Property::toRgbArray() const {
  auto* list = mValue.getIf<Stack<Rgb>>();
  return list ? ArrayView<Rgb const>(*list) : ArrayView<Rgb const>();
}

namespace {

// Marks a missing bound in a table row; makeBound turns it into an Empty property.
constexpr double UNBOUNDED = std::numeric_limits<double>::infinity();

// One row of the table. A single double serves the Int, Float, Bool and Vec3 defaults, and it
// holds every int exactly; text counts for String rows only.
struct SettingRow {
  int id;
  char const* name;
  PropertyType type;
  double value = 0, minimum = -UNBOUNDED, maximum = UNBOUNDED;
  char const* text = "";
};

// The short macros exist for the included rows only. They must be undefined right after, or the
// PropertyType::Int in the functions below would expand once more and no longer compile.
constexpr SettingRow SETTING_ROWS[] = {
#define Int PropertyType::Int
#define Float PropertyType::Float
#define Bool PropertyType::Bool
#define Vec3 PropertyType::Vec3
#define Text PropertyType::String
#define Points PropertyType::Vec2Array
#define Switches PropertyType::BoolArray
#define Numbers PropertyType::FloatArray
#define Colors PropertyType::RgbArray
#include "nubrixcore/src/basics/SettingsTable.inc"
#undef Int
#undef Float
#undef Bool
#undef Vec3
#undef Text
#undef Points
#undef Switches
#undef Numbers
#undef Colors
};

// Brings the number or text of a row into the declared type, so that the default's type agrees
// with the descriptor's.
Property makeDefault(SettingRow const& row) {
  switch (row.type) {
    case PropertyType::Int:
      return int(row.value);
    case PropertyType::Float:
      return float(row.value);
    case PropertyType::Bool:
      return row.value != 0;
    case PropertyType::Vec3:
      return Dir(row.value, row.value, row.value);
    case PropertyType::String:
      return row.text;
    case PropertyType::Vec2Array:
      // Any number but 0 asks for the straight line from (0, 0) to (1, 1), which as a curve
      // changes nothing; 0 gives no points.
      return row.value ? Stack<Vector2>{{0, 0}, {1, 1}} : Stack<Vector2>();
    case PropertyType::BoolArray:
      return Stack<bool>();
    case PropertyType::FloatArray:
      return Stack<float>();
    case PropertyType::RgbArray:
      return Stack<Rgb>();
    case PropertyType::Empty:
      break;
  }
  return {};
}

// Only Int and Float rows can have bounds; for other types the numbers in the row are dropped and
// the bound is Empty.
Property makeBound(SettingRow const& row, double bound) {
  if (std::isinf(bound)) return {};
  if (row.type == PropertyType::Int) return int(bound);
  if (row.type == PropertyType::Float) return float(bound);
  return {};
}

// Descriptors are added and never removed, so their addresses stay valid for the process.
struct DescriptorRegistry {
  // Lookups share the lock, addDescriptors takes it alone.
  ReaderWriterLock lock;
  // A map leaves its entries in place when others are added, which the handed-out pointers rely
  // on, and its order gives enumerate the ascending ids.
  std::map<int, PropertyDescriptor> descriptors;

  // If the table has an id twice, the later row replaces the earlier one, unlike in
  // addDescriptors, where the first stays.
  DescriptorRegistry() {
    for (SettingRow const& row : SETTING_ROWS)
      descriptors[row.id] = {row.type,
                             row.id,
                             String::fromAscii(row.name),
                             makeDefault(row),
                             makeBound(row, row.minimum),
                             makeBound(row, row.maximum)};
  }
  static DescriptorRegistry& get() {
    static auto* registry = new DescriptorRegistry;  // outlives every library that still asks at the end
    return *registry;
  }
};

}

// The pointer may be used after the lock is released, because an entry is neither changed nor
// removed once the registry is built.
PropertyDescriptor const* PropertyDescriptor::get(int id) {
  DescriptorRegistry& registry = DescriptorRegistry::get();
  std::shared_lock guard(registry.lock);
  auto at = registry.descriptors.find(id);
  return at == registry.descriptors.end() ? nullptr : &at->second;
}

// Pointers are gathered under the lock and the callback runs after its release, so a callback may
// call get or addDescriptors without blocking itself. Descriptors added meanwhile are not visited.
void PropertyDescriptor::enumerate(Function<void(PropertyDescriptor const&)> const& callback) {
  DescriptorRegistry& registry = DescriptorRegistry::get();
  Stack<PropertyDescriptor const*> all;
  {
    std::shared_lock guard(registry.lock);
    for (auto const& [id, descriptor] : registry.descriptors) all.push_back(&descriptor);
  }
  for (PropertyDescriptor const* descriptor : all) callback(*descriptor);
}

void PropertyDescriptor::addDescriptors(ArrayView<PropertyDescriptor const> added) {
  DescriptorRegistry& registry = DescriptorRegistry::get();
  std::lock_guard guard(registry.lock);
  // try_emplace leaves a known id as it is. Overwriting it would change a descriptor that other
  // threads may be reading without the lock.
  for (PropertyDescriptor const& descriptor : added) registry.descriptors.try_emplace(descriptor.id, descriptor);
}

namespace {

// Takes the text as a number if all of it is one, otherwise as a name: "117" looks up id 117,
// while "117a" is compared with the names. A number too large for int also ends up in the name
// search. Null means that nothing matches.
PropertyDescriptor const* findDescriptor(StringView nameOrId) {
  std::string text = String(nameOrId).toUtf8();
  int id = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), id);
  if (error == std::errc() && end == text.data() + text.size()) return PropertyDescriptor::get(id);

  PropertyDescriptor const* found = nullptr;
  PropertyDescriptor::enumerate([&](PropertyDescriptor const& descriptor) {
    // The enumeration cannot be stopped early, so the check of found keeps the first match, the
    // one with the lowest id.
    if (!found && descriptor.name == nameOrId) found = &descriptor;
  });
  return found;
}

// Numbers separated by commas; empty when one of them is none.
Optional<Stack<float>> parseNumbers(StringView text) {
  Stack<float> numbers;
  // Empty text is a valid list of no numbers, which lets a line clear an array setting. Single
  // values refuse it later by their count.
  if (text.empty()) return numbers;
  for (StringView part : text.explode(L",")) {
    std::string digits = String(part.getTrimmed()).toUtf8();
    // The words become 1 and 0, so they work for Bool settings and inside lists as well.
    if (digits == "true" || digits == "false") {
      numbers.push_back(digits == "true");
      continue;
    }
    float number = 0;
    auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    // The whole part has to be used up, so "1.5x" fails. The finite check is needed because
    // from_chars also reads "inf" and "nan".
    if (error != std::errc() || end != digits.data() + digits.size() || !std::isfinite(number)) return {};
    numbers.push_back(number);
  }
  return numbers;
}

// Returns an Empty property when the text does not fit the type, which parseLine reports as a
// failed line.
Property parseValue(PropertyType type, StringView text) {
  if (type == PropertyType::String) return String(text);
  // As a float, 16777217 would turn into 16777216. This path also refuses "1.5" and "true".
  if (type == PropertyType::Int) {  // all digits count: a float would lose the last ones
    std::string digits = String(text).toUtf8();
    int number = 0;
    auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    return error == std::errc() && end == digits.data() + digits.size() ? Property(number) : Property();
  }
  Optional<Stack<float>> numbers = parseNumbers(text);
  if (!numbers) return {};
  Stack<float> const& n = *numbers;
  int count = n.size();
  switch (type) {
    case PropertyType::Float:
      return count == 1 ? Property(n[0]) : Property();
    case PropertyType::Bool:
      return count == 1 ? Property(n[0] != 0) : Property();
    case PropertyType::Vec3:
      return count == 3 ? Property(Dir(n[0], n[1], n[2])) : Property();
    case PropertyType::FloatArray:
      return n;
    case PropertyType::BoolArray: {
      Stack<bool> list;
      for (float number : n) list.push_back(number != 0);
      return list;
    }
    case PropertyType::Vec2Array: {
      // The numbers are taken in pairs: "0,0,0.5,0.7,1,1" gives three points, and five numbers are
      // refused rather than cut to two points.
      if (count % 2) return {};
      Stack<Vector2> list;
      for (int i = 0; i < count; i += 2) list.push_back({n[i], n[i + 1]});
      return list;
    }
    case PropertyType::RgbArray: {
      // Three numbers make one colour, so the count must divide by three; zero numbers pass and
      // give an empty list.
      if (count % 3) return {};
      Stack<Rgb> list;
      for (int i = 0; i < count; i += 3) list.push_back({n[i], n[i + 1], n[i + 2]});
      return list;
    }
    default:
      return {};
  }
}

}

// Returns true for a stored value and also for blank lines and comments, which need no action.
// False means no equals sign, an unknown setting or an unfit value, and then the settings are
// untouched. For example, "117 = 8" stores the int 8 under SamplesPerPass if its type is Int.
bool Conf::parseLine(StringView line, ISettings& settings) {
  line = line.getTrimmed();
  // Only a # at the start makes a comment; further on it belongs to the value.
  if (line.empty() || line[0] == L'#') return true;
  // The first equals sign splits the line, so a text value may contain more of them.
  int equals = 0;
  while (equals < line.size() && line[equals] != L'=') ++equals;
  if (equals == line.size()) return false;

  PropertyDescriptor const* descriptor = findDescriptor(line.substr(0, equals).getTrimmed());
  if (!descriptor) return false;
  Property value = parseValue(descriptor->type, line.substr(equals + 1).getTrimmed());
  if (value.getType() == PropertyType::Empty) return false;
  settings.set(descriptor->id, value);
  return true;
}

SettingsReader::SettingsReader(ISettings const& settings) : mSettings(settings) {}

// A stored Empty counts as not set and yields the default. For an id without descriptor the stored
// value comes back as it is, possibly Empty, and the number getters then throw on it.
Property SettingsReader::get(int id) const {
  PropertyDescriptor const* descriptor = PropertyDescriptor::get(id);
  Property value = mSettings.get(id);
  if (!descriptor) return value;
  return value.getType() == PropertyType::Empty ? descriptor->defaultValue : value;
}

// Bounds are applied on reading, not on storing, so the source may hold a number outside them.
int SettingsReader::getInt(int id) const {
  int value = get(id).toInt();
  PropertyDescriptor const* descriptor = PropertyDescriptor::get(id);
  if (!descriptor) return value;
  if (descriptor->minimum.getType() != PropertyType::Empty) value = std::max(value, descriptor->minimum.toInt());
  if (descriptor->maximum.getType() != PropertyType::Empty) value = std::min(value, descriptor->maximum.toInt());
  return value;
}

float SettingsReader::getFloat(int id) const {
  float value = get(id).toFloat();
  PropertyDescriptor const* descriptor = PropertyDescriptor::get(id);
  if (!descriptor) return value;
  // This must come before the bounds: std::max and std::min with NaN as first argument return NaN,
  // so it would slip through both.
  if (!std::isfinite(value)) value = descriptor->defaultValue.toFloat();
  if (descriptor->minimum.getType() != PropertyType::Empty) value = std::max(value, descriptor->minimum.toFloat());
  if (descriptor->maximum.getType() != PropertyType::Empty) value = std::min(value, descriptor->maximum.toFloat());
  return value;
}

// Copies the settings into plain fields, so later changes in the source do not reach the result. A
// stored text where a number is expected throws an Exception from the conversions.
RenderSettings RenderSettings::read(ISettings const& source) {
  SettingsReader settings(source);
  RenderSettings result;
  // These settings are read as numbers and any value but 0 switches them on.
  result.directLighting = settings.getInt(Setting::DirectLighting) != 0;
  result.indirectLight = settings.getInt(Setting::PrimaryGi) != 0;
  result.fullIndirectDepth = settings.getInt(Setting::SecondaryGi) != 0;
  result.clampIndirect = settings.getFloat(Setting::MaxSampleIntensity);
  result.clampDirect = settings.getFloat(Setting::ClampDirect);
  result.lightCalculation = settings.getInt(Setting::LightSolver) != 0;
  result.maxRayDepth = settings.getInt(Setting::MaxRayDepth);
  // Read as a float and rounded to the nearest whole number, with at least one sample: 2.5 gives
  // 3, and 0.3 would give 0 but becomes 1.
  result.lightSamples = std::max(1, int(std::lround(settings.getFloat(Setting::LightSamples))));
  // The casts here and in the next two lines check nothing themselves; only the bounds applied by
  // getInt can keep a number within the choice list.
  result.lightSamplingMode = LightSamplingMode(settings.getInt(Setting::LightSamplingMode));
  result.lightSolverType = LightSolverType(settings.getInt(Setting::LightSolverType));
  result.enviroLightType = EnviroLightType(settings.getInt(Setting::EnviroLightType));
  result.rouletteStart = settings.getInt(Setting::RouletteStart);
  result.rayEpsilon = settings.getFloat(Setting::RayEpsilon);
  result.maxVolumeDepth = settings.getInt(Setting::MaxVolumeDepth);
  result.maxTransparencyDepth = settings.getInt(Setting::MaxTransparencyDepth);
  result.caustics = settings.getBool(Setting::Caustics);
  result.causticsInReflections = settings.getBool(Setting::CausticsInReflections);
  result.environmentCaustics = settings.getBool(Setting::EnvironmentCaustics);
  result.causticElements = settings.getBool(Setting::CausticElements);
  result.roughenAfterDiffuse = settings.getFloat(Setting::RoughenAfterDiffuse);
  result.legacyMedia = settings.getBool(Setting::LegacyMedia);

  result.samplerKind = settings.getInt(Setting::SamplerKind);
  // A negative seed wraps around, so -1 becomes 4294967295.
  result.seed = uint32_t(settings.getInt(Setting::RandomSeed));
  // Unless sampling is locked, the frame text is mixed into the seed, so frames with different
  // texts normally get different noise, while the same frame repeats its own. With the lock the
  // seed depends on RandomSeed alone.
  if (!settings.getBool(Setting::LockSampling)) {
    String frame = settings.getString(Setting::FrameText);
    result.seed ^= uint32_t(HashBuilder().addBytes(frame.data(), int64_t(frame.size()) * sizeof(wchar_t)).value);
  }
  result.samplesPerPass = settings.getInt(Setting::SamplesPerPass);
  result.pixelFilter = settings.getInt(Setting::PixelFilter);
  result.filterWidth = settings.getFloat(Setting::FilterWidth);
  result.adaptiveSampling = settings.getBool(Setting::AdaptiveSampling);
  result.adaptivity = settings.getFloat(Setting::Adaptivity);
  result.adaptiveInterval = settings.getInt(Setting::AdaptiveInterval);

  result.timeLimitMs = settings.getInt(Setting::TimeLimit);
  result.passLimit = settings.getInt(Setting::PassLimit);
  // Uses result.adaptiveSampling, so it has to stay below the line that reads it. If either switch
  // is off, the limit is 0 whatever NoiseLimit holds.
  result.noiseLimit = settings.getBool(Setting::NoiseStopAllowed) && result.adaptiveSampling
                          ? settings.getFloat(Setting::NoiseLimit)
                          : 0;
  result.noiseCheckInterval = settings.getInt(Setting::NoiseCheckInterval);
  result.threads = settings.getInt(Setting::ThreadCount);
  // Only 1 counts as on here; other numbers do not, unlike in the comparisons with 0 above.
  result.holdAtEnd = settings.getInt(Setting::HoldAtEnd) == 1;

  result.bvhQuality = settings.getInt(Setting::BvhQuality);
  result.displacementPixels = settings.getFloat(Setting::DisplacementPixels);
  result.displacementWorldSize = settings.getFloat(Setting::DisplacementWorldSize);
  result.displacementInWorldSize = settings.getBool(Setting::DisplacementInWorldSize);
  result.autoBump = settings.getBool(Setting::AutoBump);

  // An interval of 0 means a refresh after every pass; the length of other intervals is not kept
  // here.
  result.refreshesEveryPass = settings.getInt(Setting::RefreshInterval) == 0;
  result.interactive = settings.getBool(Setting::Interactive);
  result.interactiveScale = settings.getInt(Setting::InteractiveScale);
  result.denoiseMode = settings.getInt(Setting::DenoiseMode);
  result.denoiseRadius = settings.getFloat(Setting::DenoiseRadius);
  result.removeFireflies = settings.getBool(Setting::RemoveFireflies);
  return result;
}

}
