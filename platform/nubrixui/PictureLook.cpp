/*
 * Captures a chosen set of render settings and the names of the light select elements, and keeps
 * them in a JSON file. Each setting is stored under its id as text, the names under "lights". The
 * file holds no types: load asks each setting's descriptor, so toJson and fromJson must agree on
 * the form of every type. Reading from the core and loading from a file go through the same ranges
 * of ids.
 */
#include "nubrixui/PictureLook.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QSaveFile>

#include "nubrixui/src/QtText.h"

namespace Kestal::Nubrix {

namespace {

using namespace Setting;

// Both ends belong to the range, so a pair of equal ids means a single setting.
struct Ids {
  int first, last;
};
// The order here is also the order of the captured settings. Ids without a descriptor are passed
// over, so a range may have holes.
constexpr Ids SHOWN[] = {
    {ToneMapping, Vignette},     {BloomIntensity, LutFile},          {BloomSize, BloomSize},
    {AdvancedGlare, Glare435},   {RemoveFireflies, RemoveFireflies}, {DenoiseAmount, DenoiseAmount},
    {BakedColor, BakedIntensity}};

// The writer may append several values for an item, which keeps the array flat: two colours become
// six numbers, not two arrays.
template<class List, class Write> QJsonArray toArray(List const& list, Write const& write) {
  QJsonArray array;
  for (auto const& item : list) write(array, item);
  return array;
}
void write(QJsonArray& array, Rgb const& color) {
  for (float const value : {color.r, color.g, color.b}) array.append(value);
}

QJsonValue toJson(Property const& value) {
  switch (value.getType()) {
    case PropertyType::Int:
      return value.toInt();
    case PropertyType::Float:
      return value.toFloat();
    case PropertyType::Bool:
      return value.toBool();
    case PropertyType::Vec3:
      // Put into a list of one to share the writer for colours; the result is three plain numbers.
      return toArray(Stack<Rgb>{value.toRgb()}, [](QJsonArray& array, Rgb const& color) { write(array, color); });
    case PropertyType::String:
      return toQt(value.toString());
    case PropertyType::Vec2Array:
      return toArray(value.toVec2Array(), [](QJsonArray& array, Vector2 const& point) {
        array.append(point.x);
        array.append(point.y);
      });
    case PropertyType::BoolArray:
      return toArray(value.toBoolArray(), [](QJsonArray& array, bool on) { array.append(on); });
    case PropertyType::FloatArray:
      return toArray(value.toFloatArray(), [](QJsonArray& array, float number) { array.append(number); });
    case PropertyType::RgbArray:
      return toArray(value.toRgbArray(), [](QJsonArray& array, Rgb const& color) { write(array, color); });
    case PropertyType::Empty:
      break;
  }
  return {};
}

// Values of the wrong kind become Qt's defaults, such as 0, false or an empty list, and not an
// error. Only a colour of the wrong length gives an empty property.
Property fromJson(QJsonValue const& value, PropertyType type) {
  QJsonArray const array = value.toArray();
  auto const getNumber = [&](int i) { return float(array[i].toDouble()); };
  auto const getColors = [&] {
    Stack<Rgb> colors;
    // Numbers that do not fill a colour are dropped: 7 of them give 2 colours.
    for (int i = 0; i + 2 < array.size(); i += 3) colors.push_back({getNumber(i), getNumber(i + 1), getNumber(i + 2)});
    return colors;
  };
  switch (type) {
    case PropertyType::Int:
      return value.toInt();
    case PropertyType::Float:
      return float(value.toDouble());
    case PropertyType::Bool:
      return value.toBool();
    case PropertyType::Vec3:
      return array.size() == 3 ? getColors()[0] : Property();
    case PropertyType::String:
      return toKestal(value.toString());
    case PropertyType::Vec2Array: {
      Stack<Vector2> points;
      // Pairs work alike: 5 numbers give 2 points.
      for (int i = 0; i + 1 < array.size(); i += 2) points.push_back({getNumber(i), getNumber(i + 1)});
      return points;
    }
    case PropertyType::BoolArray: {
      Stack<bool> list;
      for (QJsonValue const& on : array) list.push_back(on.toBool());
      return list;
    }
    case PropertyType::FloatArray: {
      Stack<float> list;
      for (int i = 0; i < array.size(); ++i) list.push_back(getNumber(i));
      return list;
    }
    case PropertyType::RgbArray:
      return getColors();
    case PropertyType::Empty:
      break;
  }
  return {};
}

}

// The type may be held as the enum or as a plain number, so both forms are compared.
bool isLightSelect(RenderElementData const& element) {
  auto const type = element.elementType.get();
  if (auto const* const named = type.getIf<RenderElementType>()) return *named == RenderElementType::LightSelect;
  auto const* const code = type.getIf<int>();
  return code && *code == int(RenderElementType::LightSelect);
}

PictureLook PictureLook::read(IRenderingCore& core) {
  PictureLook look;
  for (Ids const& ids : SHOWN)
    for (int id = ids.first; id <= ids.last; ++id)
      if (PropertyDescriptor::get(id)) look.settings.push_back({id, core.getSettings().get(id)});
  IFrameBuffer const& frame = core.getFrameBuffer();
  for (int i = 0; i < frame.getElementCount(); ++i)
    if (isLightSelect(frame.getElement(i))) look.lights.push_back(frame.getElementName(i));
  return look;
}

Optional<PictureLook> PictureLook::load(std::string const& name) {
  QFile file(QString::fromStdString(name));
  if (!file.open(QIODevice::ReadOnly)) return {};
  // Text that is not JSON yields an empty object, and so ends in the empty result below.
  QJsonObject const stored = QJsonDocument::fromJson(file.readAll()).object();
  PictureLook look;
  for (Ids const& ids : SHOWN)
    for (int id = ids.first; id <= ids.last; ++id) {
      PropertyDescriptor const* const descriptor = PropertyDescriptor::get(id);
      QJsonValue const value = stored[QString::number(id)];
      // A setting absent from the file is left out of the look rather than given a default.
      if (!descriptor || value.isUndefined()) continue;
      Property const read = fromJson(value, descriptor->type);
      if (read.getType() != PropertyType::Empty) look.settings.push_back({id, read});
    }
  for (QJsonValue const& light : stored["lights"].toArray()) look.lights.push_back(toKestal(light.toString()));
  // Without a single readable setting the load counts as failed, even if there are names of
  // lights.
  return look.settings.empty() ? Optional<PictureLook>() : look;
}

bool PictureLook::save(std::string const& name) const {
  QJsonObject stored;
  for (auto const& [id, value] : settings) stored[QString::number(id)] = toJson(value);
  // Cannot clash with a setting, as those keys are numbers.
  stored["lights"] = toArray(lights, [](QJsonArray& array, String const& light) { array.append(toQt(light)); });
  // QSaveFile writes beside the target and replaces it only on commit, so a failed save leaves the
  // former file as it was.
  QSaveFile file(QString::fromStdString(name));
  return file.open(QIODevice::WriteOnly) && file.write(QJsonDocument(stored).toJson()) > 0 && file.commit();
}

// Searches from the front; a setting that was not captured gives a default property, which callers
// must expect.
Property PictureLook::find(int setting) const {
  for (auto const& [id, value] : settings)
    if (id == setting) return value;
  return {};
}

}
