#include <cmath>
#include <numbers>

#include "cinema/BaseObject.h"
#include "cinema/src/nodes/ParameterTable.h"

namespace {
using namespace Table;
constexpr Int32 focalLengthId = 500, filmWidthId = 1006, fieldOfViewId = 1008;

constexpr Parameter cameraParameters[] = {
    R(focalLengthId, 36, "Focal Length"),
    R(1000, 1, "Zoom"),
    I(1001, 0, "Projection", "Perspective|Parallel|Right|Left|Front|Back|Top|Bottom"),
    R(filmWidthId, 36, "Sensor Size"),
    R(fieldOfViewId, 0.9272952180016122, "Field of View (Horizontal)"),
    B(1009, false),
    R(1010, 2000, "Focus Distance"),
    R(1118, 0, "Film Offset X"),
    R(1119, 0, "Film Offset Y"),
    R(1122, 1, "Near Clipping"),
    B(1123, false, "Enable Near Clipping"),
    R(1128, 10000, "Far Clipping"),
    B(1129, false, "Enable Far Clipping"),
    L(1130, NodeType::Object, "Focus Object"),
    I(1132, 4, "Focal Length Preset"),
    R(1201, 8, "F-Stop"),
    R(1211, 1.0 / 30, "Shutter Speed (s)"),
    R(1231, 200, "ISO"),
    R(1311, 6500, "White Balance (K)"),
    B(1312, false),
    B(1344, true),
    R(4600, 31.417),
};
}

// The angle follows focal length and film width; setting another angle changes the focal length.
Bool CameraObject::SetClassParameter(DescID const& id, GeData const& value, Bool& changed) {
  Int32 const parameter = id[0].id;
  if (parameter != focalLengthId && parameter != filmWidthId && parameter != fieldOfViewId)
    return BaseObject::SetClassParameter(id, value, changed);
  BaseContainer& data = *GetDataInstance();
  changed = data.GetFloat(parameter) != value.GetFloat();
  if (parameter == fieldOfViewId && !changed) return true;  // the way back would round the focal length
  data.SetFloat(parameter, value.GetFloat());

  Float const width = data.GetFloat(filmWidthId, 36);
  if (parameter == fieldOfViewId) {
    Float const angle = std::clamp(value.GetFloat(), 1e-4, std::numbers::pi - 1e-4);
    data.SetFloat(focalLengthId, width / (2 * std::tan(angle / 2)));
  } else {
    data.SetFloat(fieldOfViewId, 2 * std::atan(width / (2 * std::max(1e-6, data.GetFloat(focalLengthId, 36)))));
  }
  return true;
}

void RegisterCameras() {
  RegisterHostNode({.type = Ocamera,
                    .base = NodeType::Object,
                    .name = "Camera",
                    .parameters = cameraParameters,
                    .create = Create<CameraObject>});
}
