/*
 * Describes the camera to the host and keeps its lens values in step. Writes go through
 * CameraObject::SetClassParameter, which stores the value and works out focal length or angle from
 * the other and the film width. Reads of the preset go through CameraData, which compares the
 * stored choice with the present focal length. So a focal length can change without anybody having
 * to reset the preset.
 */
#include <cmath>
#include <numbers>

#include "cinema/BaseObject.h"
#include "cinema/ObjectData.h"
#include "cinema/src/nodes/ParameterTable.h"

namespace {
using namespace Table;
constexpr Int32 focalLengthId = 500, filmWidthId = 1006, fieldOfViewId = 1008, presetId = 1132;

// Focal lengths of the presets, in millimetres; the first stands for any other.
constexpr Float presets[] = {0, 15, 25, 28, 36, 50, 80, 135, 300};

constexpr Parameter cameraParameters[] = {
    R(focalLengthId, 36, "Focal Length").In("mm"),
    R(1000, 1, "Zoom"),
    I(1001, 0, "Projection", "Perspective|Parallel|Right|Left|Front|Back|Top|Bottom"),
    R(filmWidthId, 36, "Sensor Size").In("mm"),
    Angle(fieldOfViewId, 0.9272952180016122, "Field of View (Horizontal)"),
    B(1009, false),
    Length(1010, 2000, "Focus Distance"),
    R(1118, 0, "Film Offset X").In("percent"),
    R(1119, 0, "Film Offset Y").In("percent"),
    Length(1122, 1, "Near Clipping"),
    B(1123, false, "Enable Near Clipping"),
    Length(1128, 10000, "Far Clipping"),
    B(1129, false, "Enable Far Clipping"),
    L(1130, NodeType::Object, "Focus Object"),
    I(presetId, 4, "Focal Length Preset",
      "Custom|Super Wide (15 mm)|Wide (25 mm)|Moderately Wide (28 mm)|Classic (36 mm)|Normal (50 mm)|Portrait (80 mm)|"
      "Tele (135 mm)|Super Tele (300 mm)"),
    R(1201, 8, "F-Stop"),
    R(1211, 1.0 / 30, "Shutter Speed (s)"),
    R(1231, 200, "ISO"),
    Note(990001,
         "Renders take f-number, shutter speed and ISO from the render settings, unless a tag of the camera has its "
         "own."),
    R(1311, 6500, "White Balance").In("K"),
    B(1312, false),
    B(1344, true),
    R(4600, 31.417),
};

// A preset shows only while the lens has its length.
class CameraData : public ObjectData {
 public:
  Bool GetDParameter(GeListNode* node, DescID const& id, GeData& value, DESCFLAGS_GET& flags) override {
    if (id[0].id != presetId) return ObjectData::GetDParameter(node, id, value, flags);
    BaseContainer const& data = *static_cast<BaseObject*>(node)->GetDataInstance();
    // As an unsigned number a negative index becomes huge, so the one comparison below catches
    // both ends.
    auto const preset = std::size_t(data.GetInt32(presetId));
    // With 5 stored and a length of 50 this answers 5. At 60 it answers 0 while 5 stays stored, so
    // going back to 50 shows the preset again.
    value = Int32(preset < std::size(presets) && presets[preset] == data.GetFloat(focalLengthId) ? preset : 0);
    flags |= DESCFLAGS_GET::Got;
    return true;
  }
};
}

// The angle follows focal length and film width; setting another angle, or a preset, changes the focal length.
Bool CameraObject::SetClassParameter(DescID const& id, GeData const& value, Bool& changed) {
  Int32 const parameter = id[0].id;
  if (parameter == presetId) {
    Int32 const preset = value.GetInt32();
    Bool isLongerOrShorter = false;
    if (preset > 0 && preset < Int32(std::size(presets)))
      SetClassParameter(focalLengthId, presets[preset], isLongerOrShorter);
    // Compares before the new preset is stored. Choosing 5 again after the length went from 50 to
    // 60 counts as a change, though the stored number is the same.
    changed = isLongerOrShorter || GetDataInstance()->GetInt32(presetId) != preset;
    GetDataInstance()->SetInt32(presetId, preset);
    return true;
  }
  if (parameter != focalLengthId && parameter != filmWidthId && parameter != fieldOfViewId)
    return BaseObject::SetClassParameter(id, value, changed);
  BaseContainer& data = *GetDataInstance();
  changed = data.GetFloat(parameter) != value.GetFloat();
  if (parameter == fieldOfViewId && !changed) return true;  // the way back would round the focal length
  data.SetFloat(parameter, value.GetFloat());

  Float const width = data.GetFloat(filmWidthId, 36);
  if (parameter == fieldOfViewId) {
    // Keeps the angle off 0, where the division below would be by zero, and off a half turn, where
    // the tangent grows without limit.
    Float const angle = std::clamp(value.GetFloat(), 1e-4, std::numbers::pi - 1e-4);
    data.SetFloat(fieldOfViewId, angle);
    // A right angle on 36 mm of film gives 36 / (2 * 1) = 18 mm.
    data.SetFloat(focalLengthId, width / (2 * std::tan(angle / 2)));
  } else {
    // A new film width keeps the focal length and moves the angle: 36 mm of film behind 50 mm
    // gives about 0.691 radians. The lower limit avoids a division by zero and applies to this sum
    // alone; the stored focal length stays as it was set.
    data.SetFloat(fieldOfViewId, 2 * std::atan(width / (2 * std::max(1e-6, data.GetFloat(focalLengthId, 36)))));
  }
  return true;
}

// Both classes are needed: CameraObject keeps the values in step when they are set, and CameraData
// answers for the preset when it is read.
void RegisterCameras() {
  RegisterHostNode({.type = Ocamera,
                    .base = NodeType::Object,
                    .name = "Camera",
                    .parameters = cameraParameters,
                    .alloc = Make<CameraData>,
                    .create = Create<CameraObject>});
}
