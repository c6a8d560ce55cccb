/*
 * Carries a core's post-processing settings into a container and back, each value under its core
 * id. Both directions walk the same table rows, so a value is written and read with the same type.
 * On the way in a value must be there, finite, within its descriptor's limits and different from
 * the current one before it is set.
 */
#include "renderer/tr/PostProcessValues.h"

#include <cmath>

#include "renderer/utils/CameraPostProcessing.h"

namespace Kestal::Nubrix::TeamRender {

namespace {

// Those that cameras can override.
template<class Visit> void visitRows(Visit visit) {
  for (PostProcessPropertyInfo const& row : PostProcessPropertyInfo::getProperties()) {
    bool const isNumber =
        row.type == PropertyType::Int || row.type == PropertyType::Float || row.type == PropertyType::Bool;
    // One id of the two is enough; a row where both are negative is left out in both directions.
    if (isNumber && (row.tagId >= 0 || row.cameraId >= 0)) visit(row);
  }
}

Property read(BaseContainer const& values, PostProcessPropertyInfo const& row) {
  if (row.type == PropertyType::Int) return int(values.GetInt32(row.coreId));
  if (row.type == PropertyType::Bool) return bool(values.GetBool(row.coreId));
  return float(values.GetFloat(row.coreId));
}

bool isAllowed(int coreId, Property const& value) {
  PropertyDescriptor const* const descriptor = PropertyDescriptor::get(coreId);
  auto const has = [](Property const& limit) { return limit.getType() != PropertyType::Empty; };
  float const number = value.toFloat();
  // Without limits no comparison runs, so isfinite has to stop NaN and infinity. An Empty limit
  // leaves its side open: with a minimum of 0 and no maximum, 1e9 passes and -1 does not.
  return descriptor && std::isfinite(number) &&
         (!has(descriptor->minimum) || number >= descriptor->minimum.toFloat()) &&
         (!has(descriptor->maximum) || number <= descriptor->maximum.toFloat());
}

}

BaseContainer getPostProcessValues(ISettings const& settings) {
  BaseContainer values;
  visitRows([&](PostProcessPropertyInfo const& row) {
    Property const value = settings.get(row.coreId);
    if (row.type == PropertyType::Int)
      values.SetInt32(row.coreId, value.toInt());
    else if (row.type == PropertyType::Bool)
      values.SetBool(row.coreId, value.toBool());
    else
      values.SetFloat(row.coreId, value.toFloat());
  });
  return values;
}

bool setPostProcessValues(ISettings& settings, BaseContainer const& values) {
  bool differs = false;
  visitRows([&](PostProcessPropertyInfo const& row) {
    // Absent values must not be read: the default that came back would overwrite the setting.
    if (values.GetType(row.coreId) == DataType::None) return;
    Property const value = read(values, row);
    if (!isAllowed(row.coreId, value) || value == settings.get(row.coreId)) return;
    settings.set(row.coreId, value);
    differs = true;
  });
  return differs;
}

}
