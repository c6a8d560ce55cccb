/*
 * Converts settings between the core's Property and the host's GeData, and with this gives the
 * parameters of the renderer's node their limits and defaults. The GUI id in a parameter's
 * description is looked up as a host data type, and that kind decides in which form a value is
 * written. Setting up the description and resetting the node both walk the id table and then the
 * post-processing properties. Times are milliseconds in the core and seconds in the host; curve
 * tangents are points in the core and offsets from their knot in the host.
 */
#include "renderer/utils/RenderSettingSynchronizer.h"

#include "cinema/CustomData.h"
#include "kestal/Curve.h"
#include "nubrixcore/SettingIds.h"
#include "renderer/RenderParameters.h"
#include "renderer/utils/CameraPostProcessing.h"
#include "renderer/utils/RenderSettingIds.h"
#include "utils/Converter.h"
#include "utils/CustomTypes.h"

namespace Kestal::Nubrix {

namespace {

// Groups of parameter GUIs that take the same kind of value.
struct GuiKind {
  int guiId, kind;
};
constexpr GuiKind GUI_KINDS[] = {
    {12, DataType::String},        {130, DataType::String},        {200000007, DataType::String},
    {15, DataType::Integer},       {1000490, DataType::Integer},   {200000180, DataType::Integer},
    {1032507, DataType::Integer},  {400006001, DataType::Integer}, {19, DataType::Real},
    {1000489, DataType::Real},     {200000006, DataType::Real},    {22, DataType::Time},
    {1058336, DataType::Time},     {23, DataType::Vector},         {1000492, DataType::Vector},
    {1000478, DataType::Filename}, {1039006, DataType::Filename},  {1009383, CustomType::DateTime},
};
// Both ids are listed as integers above; a switch differs in that its value is reduced to 0 or 1.
bool isSwitch(int guiId) { return guiId == 1032507 || guiId == 400006001; }
// These ids are missing from GUI_KINDS on purpose of the lookup: their kind is 0, and the type of
// the value itself decides what is shown.
bool isLinkedField(int guiId) { return guiId == 1037880 || guiId == 1037883; }

// GUI_KINDS has no entry for splines, so the reset has to recognise these settings by their core
// id.
bool isCurve(int coreId) {
  return coreId == Setting::Curve0 || coreId == Setting::Curve1 || coreId == Setting::Curve2 ||
         coreId == Setting::Curve3;
}

::String toHostString(String const& text) {
  ::String result;
  Converter::ConvertString(text, result);
  return result;
}

Filename toFilename(String const& path) {
  Filename result;
  Converter::convertPath(Io::Path(path), result);
  return result;
}

// The core counts in milliseconds, the host in seconds.
BaseTime toTime(double ms) { return BaseTime(ms / 1000, 1); }

// Splits a time of day: 3723000 ms become 1:02:03, and parts of a second are dropped. The date is
// a fixed filler; geDataToProperty ignores it when reading back.
GeData toDateTime(int ms, bool withDate) {
  DateTimeData data;
  data.Set({2000, 1, 1, ms / 3600000, ms / 60000 % 60, ms / 1000 % 60}, withDate, true);
  return GeData(CustomType::DateTime, data);
}

// The core's tangents are points on the plane, the host's are relative to the knot, hence the
// subtraction: for a knot at (0.5, 0.5) the left tangent point (0.25, 0.5) becomes (-0.25, 0). A
// curve without tangents gets linear knots.
GeData toSpline(ArrayView<Vector2 const> list) {
  constexpr int KNOT_FLAGS = 0x80 | 0x100;
  Curve const curve = Curve::fromList(list, Curve::Interpolation::Bezier);
  ArrayView<StaticArray<Vector2, 2> const> const tangentPoints = curve.getTangentPoints();
  auto const toVector = [](Vector2 const& point) { return ::Vector(point.x, point.y, 0); };
  SplineData spline;
  spline.FlushKnots();
  for (size_t i = 0; i < curve.getPoints().size(); ++i) {
    SplineKnot knot;
    knot.position = toVector(curve.getPoints()[i]);
    knot.flags |= KNOT_FLAGS;
    knot.interpolation = CustomSplineKnotInterpolation::Linear;
    if (!tangentPoints.empty()) {
      knot.interpolation = CustomSplineKnotInterpolation::Bezier;
      knot.leftTangent = toVector(tangentPoints[i][0]) - knot.position;
      knot.rightTangent = toVector(tangentPoints[i][1]) - knot.position;
    }
    spline.InsertKnot(knot);
  }
  return GeData(CustomType::Spline, spline);
}

// The reverse of toSpline: offsets are added to the knot again. Tangents are gathered for all
// knots but count only if some knot needs them; otherwise the plain points are returned. A value
// without spline data gives an empty list.
Property fromSpline(GeData const& value) {
  Stack<Vector2> points;
  Stack<StaticArray<Vector2, 2>> tangentPoints;
  bool hasTangents = false;
  auto const toPoint = [](::Vector const& v) { return Vector2(float(v.x), float(v.y)); };
  if (auto* spline = static_cast<SplineData*>(value.GetCustomData(CustomType::Spline)))
    for (int i = 0; i < spline->GetKnotCount(); ++i) {
      SplineKnot const knot = spline->GetKnot(i);
      points.push_back(toPoint(knot.position));
      tangentPoints.push_back(
          {{toPoint(knot.position + knot.leftTangent), toPoint(knot.position + knot.rightTangent)}});
      // A Bezier knot with both tangents zero does not count as having any.
      hasTangents |= knot.interpolation == CustomSplineKnotInterpolation::Bezier &&
                     !(knot.leftTangent == ::Vector() && knot.rightTangent == ::Vector());
    }
  if (!hasTangents) return Property(std::move(points));
  return Property(Curve(points, tangentPoints, Curve::Interpolation::Bezier).toList());
}

String getNativePath(GeData const& value) {
  Io::Path path;
  Converter::convertPath(value.GetFilename(), path);
  return path.nativeStr();
}

bool isNumber(PropertyType type) {
  return type == PropertyType::Int || type == PropertyType::Float || type == PropertyType::Bool;
}

// A value as a description of this GUI shows it; empty when the GUI takes no such value.
GeData toDescriptionValue(Property const& value, int guiId) {
  // An empty result has the type None, by which initPropertyDescription knows to leave the entry
  // as it was.
  int const kind = RenderSettingSynchronizer::getTypeFromCustomGuiId(guiId);
  PropertyType const type = value.getType();
  switch (kind) {
    case DataType::String:
      return type == PropertyType::String ? GeData(toHostString(value.toString())) : GeData();
    case DataType::Filename:
      return type == PropertyType::String ? GeData(toFilename(value.toString())) : GeData();
    case DataType::Integer:
      // A switch shows an integer 5 as 1 and takes no fractions; other integer GUIs accept them
      // and convert.
      if (isSwitch(guiId))
        return isNumber(type) && type != PropertyType::Float ? GeData(Int32(value.toBool())) : GeData();
      return isNumber(type) ? GeData(Int32(value.toInt())) : GeData();
    case DataType::Real:
      return type == PropertyType::Int || type == PropertyType::Float ? GeData(Float(value.toFloat())) : GeData();
    case DataType::Time:
      return type == PropertyType::Int || type == PropertyType::Float ? GeData(toTime(value.toFloat())) : GeData();
    case DataType::Vector:
      return type == PropertyType::Vec3 ? GeData(Converter::toVector(value.toRgb())) : GeData();
    case CustomType::DateTime:
      return isNumber(type) ? toDateTime(value.toInt(), true) : GeData();
  }
  if (!isLinkedField(guiId)) return {};
  if (type == PropertyType::Vec3) return Converter::toVector(value.toRgb());
  if (type == PropertyType::Float) return Float(value.toFloat());
  return type == PropertyType::Int ? GeData(Int32(value.toInt())) : GeData();
}

}

// An unlisted GUI gives 0. storeInContainer then goes by the type of the value, and
// toDescriptionValue gives nothing unless the GUI is a linked field.
int RenderSettingSynchronizer::getTypeFromCustomGuiId(int guiId) {
  for (GuiKind const& entry : GUI_KINDS)
    if (entry.guiId == guiId) return entry.kind;
  return 0;
}

// A negative settings id marks a post-processing property without a parameter in the node; it is
// skipped here and in the reset.
void RenderSettingSynchronizer::setupDescriptionBounds(Description& description) {
  for (RenderSettingsIdMapping const& ids : RENDER_SETTINGS_IDS)
    initPropertyDescription(description, ids.coreId, ids.containerId);
  for (PostProcessPropertyInfo const& info : PostProcessPropertyInfo::getProperties())
    if (info.settingsId >= 0) initPropertyDescription(description, info.coreId, info.settingsId);
}

// Writes straight into the entry of the description, whose GUI id must already be set because it
// decides the form of the values. Without a descriptor in the core or an entry in the description
// nothing happens.
void RenderSettingSynchronizer::initPropertyDescription(Description& description, int coreId, int containerId) {
  PropertyDescriptor const* descriptor = PropertyDescriptor::get(coreId);
  BaseContainer* entry = descriptor ? description.GetParameterI(DescID(containerId)) : nullptr;
  if (!entry) return;
  int const guiId = entry->GetInt32(DescKey::Gui);
  int const kind = getTypeFromCustomGuiId(guiId);
  bool const isText = kind == DataType::String || kind == DataType::Filename;
  bool const hasSlider = kind != DataType::Vector && kind != CustomType::DateTime;
  auto write = [&](Property const& value, int key, int sliderKey) {
    if (value.getType() == PropertyType::Empty) return;
    GeData const data = toDescriptionValue(value, guiId);
    if (data.GetType() == DataType::None) return;
    // The limit replaces what the description had, but a slider end given there stays: with a core
    // maximum of 100 and a slider end of 20, typing reaches 100 and the slider stops at 20.
    entry->SetData(key, data);
    // A slider may end where the usual values do.
    if (sliderKey && hasSlider && entry->GetType(sliderKey) == DataType::None) entry->SetData(sliderKey, data);
  };
  // Texts have no range, and neither does a linked field that holds a colour or vector; both still
  // get their default below.
  if (!isText && !(isLinkedField(guiId) && descriptor->type == PropertyType::Vec3)) {
    write(descriptor->minimum, DescKey::Minimum, DESC_MINSLIDER);
    write(descriptor->maximum, DescKey::Maximum, DESC_MAXSLIDER);
  }
  write(descriptor->defaultValue, DESC_DEFAULT, 0);
}

// The description is needed just to learn each parameter's GUI and so the kind to store. If it
// cannot be had, the node keeps its values; it is freed either way.
void RenderSettingSynchronizer::resetNodeToDefaults(GeListNode& node) {
  auto& list = static_cast<BaseList2D&>(node);
  Description* description = Description::Alloc();
  BaseContainer* container = list.GetDataInstance();
  if (description && container && node.GetDescription(description)) {
    auto reset = [&](int coreId, int containerId) {
      BaseContainer const* entry = description->GetParameterI(DescID(containerId));
      int kind = entry ? getTypeFromCustomGuiId(entry->GetInt32(DescKey::Gui)) : 0;
      if (isCurve(coreId)) kind = CustomType::Spline;
      // Texts are the one type that storeInContainer refuses for kind 0, so the file's kind is
      // named here and does not depend on the GUI lookup.
      if (coreId == Setting::LutFile) kind = DataType::Filename;
      if (PropertyDescriptor const* descriptor = PropertyDescriptor::get(coreId))
        storeInContainer(descriptor->defaultValue, container, containerId, kind);
    };
    for (RenderSettingsIdMapping const& ids : RENDER_SETTINGS_IDS) reset(ids.coreId, ids.containerId);
    // Render regions are left as they are by a reset.
    for (PostProcessPropertyInfo const& info : PostProcessPropertyInfo::getProperties())
      if (info.settingsId >= 0 && info.settingsId != RenderParameters::RenderRegions)
        reset(info.coreId, info.settingsId);
  }
  Description::Free(description);
}

// Kind 0 means the natural form of the value's type. A value that does not fit the kind returns
// false and leaves the container unchanged, as does an empty one, so a setting without a default
// keeps its value in a reset.
bool RenderSettingSynchronizer::storeInContainer(Property const& value, ContainerWrapper container, int id, int kind) {
  bool const integer = kind == DataType::Integer || kind == DataType::Integer64;
  GeData data;
  switch (value.getType()) {
    case PropertyType::Int:
      // The kind picks the unit as well: 1500 is stored as 1500 for an integer or real, as 1.5 s
      // for a time, and as 0:00:01 for a time of day.
      if (!kind || integer)
        data = Int32(value.toInt());
      else if (kind == DataType::Real)
        data = Float(value.toInt());
      else if (kind == DataType::Time)
        data = toTime(value.toInt());
      else if (kind == CustomType::DateTime)
        data = toDateTime(value.toInt(), false);
      break;
    case PropertyType::Float:
      // An integer kind cuts the fraction off: 2.7 is stored as 2.
      if (!kind || kind == DataType::Real)
        data = Float(value.toFloat());
      else if (integer)
        data = Int32(value.toFloat());
      else if (kind == DataType::Time)
        data = toTime(value.toFloat());
      break;
    case PropertyType::Bool:
      if (!kind || integer) data = Int32(value.toBool());
      break;
    case PropertyType::Vec3:
      if (!kind || kind == DataType::Vector) data = Converter::toVector(value.toRgb());
      break;
    case PropertyType::String:
      // Kind 0 matches neither case, because a text could be a path or plain words.
      if (kind == DataType::Filename)
        data = toFilename(value.toString());
      else if (kind == DataType::String)
        data = toHostString(value.toString());
      break;
    case PropertyType::Vec2Array:
      // The kind is not asked here: a list of points is stored as a spline in any case.
      data = toSpline(value.toVec2Array());
      break;
    default:
      break;
  }
  if (data.GetType() == DataType::None) return false;
  container->SetData(id, data);
  return true;
}

// Goes by the type the host holds and converts numbers and times just to the types listed; another
// wanted type gives an empty Property. For vectors, texts, paths, splines and times of day the
// wanted type is not looked at.
Property geDataToProperty(WrappedGeData const& value, PropertyType type) {
  if (!value) return {};
  switch (value->GetType()) {
    case DataType::Integer:
      if (type == PropertyType::Int) return value->GetInt32();
      if (type == PropertyType::Float) return float(value->GetInt32());
      if (type == PropertyType::Bool) return value->GetInt32() != 0;
      return {};
    case DataType::Real:
      if (type == PropertyType::Float) return float(value->GetFloat());
      if (type == PropertyType::Int) return int(value->GetFloat());
      return {};
    case DataType::Time: {
      // Seconds to milliseconds, the reverse of toTime: 1.5 s give 1500.
      double const ms = value->GetTime().Get() * 1000;
      if (type == PropertyType::Float) return float(ms);
      if (type == PropertyType::Int) return int(ms);
      return {};
    }
    case DataType::Vector:
      return Converter::toRgb(value->GetVector());
    case DataType::String:
      return Converter::convertString(value->GetString());
    case DataType::Filename:
      return getNativePath(*value);
    case CustomType::Spline:
      return fromSpline(*value);
    case CustomType::DateTime: {
      auto const* data = static_cast<DateTimeData*>(value->GetCustomData(CustomType::DateTime));
      DateTime const time = data ? data->Get() : DateTime();
      // The reverse of toDateTime: 1:02:03 gives (62 * 60 + 3) * 1000 = 3723000.
      return ((time.hour * 60 + time.minute) * 60 + time.second) * 1000;
    }
  }
  return {};
}

// Unlike geDataToProperty this goes by the wanted type first and leaves number conversions to the
// host's getters. The stored kind decides when a text or no particular type is wanted.
template<> Property reinterpret<Property>(GeData const& value, PropertyType type) {
  int const kind = value.GetType();
  switch (type) {
    case PropertyType::Int:
      return value.GetInt32();
    case PropertyType::Float:
      return float(value.GetFloat());
    case PropertyType::Bool:
      return value.GetInt32() != 0;
    case PropertyType::Vec3:
      return Converter::toRgb(value.GetVector());
    case PropertyType::Vec2Array:
      return fromSpline(value);
    case PropertyType::String:
      // A text is wanted but none is stored: the answer is an empty text, not an empty Property.
      // Real texts and paths are converted in the switch below.
      if (kind != DataType::String && kind != DataType::Filename) return String();
      break;
    default:
      break;
  }
  switch (kind) {
    case CustomType::Spline:
      // With no wanted type a spline is read as points; any other type that gets here receives an
      // empty Property.
      return type == PropertyType::Empty ? fromSpline(value) : Property();
    case DataType::Integer:
      return value.GetInt32();
    case DataType::Real:
      return float(value.GetFloat());
    case DataType::Vector:
      return Converter::toRgb(value.GetVector());
    case DataType::String:
      return Converter::convertString(value.GetString());
    case DataType::Filename:
      return getNativePath(value);
  }
  return {};
}

// The value's own type decides the result; hostKind only tells whether a text becomes a path or a
// string. An Int stays an integer even if the host kind is a real.
template<> GeData reinterpret<GeData>(Property const& value, int hostKind) {
  switch (value.getType()) {
    case PropertyType::Int:
      return Int32(value.toInt());
    case PropertyType::Float:
      return Float(value.toFloat());
    case PropertyType::Bool:
      return Int32(value.toBool());
    case PropertyType::Vec3:
      return Converter::toVector(value.toRgb());
    case PropertyType::String:
      return hostKind == DataType::Filename ? GeData(toFilename(value.toString()))
                                            : GeData(toHostString(value.toString()));
    case PropertyType::Vec2Array:
      return toSpline(value.toVec2Array());
    default:
      return {};
  }
}

// Keeps the number of points under id 0 and the points from id 1 on: (0, 0) and (1, 1) are stored
// as 2, (0, 0, 0) and (1, 1, 0). The other overload relies on this layout.
BaseContainer reinterpretVec2Array(Property const& value) {
  BaseContainer list;
  ArrayView<Vector2 const> const points = value.toVec2Array();
  list.SetInt32(0, Int32(points.size()));
  for (int i = 0; i < int(points.size()); ++i) list.SetVector(i + 1, ::Vector(points[i].x, points[i].y, 0));
  return list;
}

Property reinterpretVec2Array(int id, ConstContainerWrapper container, PropertyType) {
  Stack<Vector2> points;
  // Reading ends at the stored count or at the first missing entry, so a count that is too high
  // adds no points. Without a container or a list under the id the result is an empty list.
  if (BaseContainer const* list = container ? container->FindContainer(id) : nullptr)
    for (int i = 1; i <= list->GetInt32(0) && list->GetType(i) != DataType::None; ++i) {
      ::Vector const point = list->GetVector(i);
      points.push_back(Vector2(float(point.x), float(point.y)));
    }
  return Property(std::move(points));
}

ArrayView<PropertyDescriptor const> AdditionalSettings::getAdditionalSettings() {
  // Static, because the returned view refers to this array and is used after the call ends.
  static PropertyDescriptor const settings[] = {
      {PropertyType::Bool, CLEAR_FRAME_BUFFER, "c4d.clearFB", true, {}, {}},
  };
  return settings;
}

}
