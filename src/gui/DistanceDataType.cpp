/*
 * Keeps a distance as a typed number or as a rule for measuring one, and works it out on request.
 * EvaluateActiveCameraDistance finds the camera and passes its place and view direction to
 * EvaluateDistance, which chooses a box by the mode and has getDepth project it on that direction.
 * Measured results are not stored, so they follow the scene. The class at the end offers copying,
 * comparing, writing and reading to the host, testing its pointers for null first.
 */
#include "gui/DistanceDataType.h"

#include <cfloat>
#include <cmath>

#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/HyperFile.h"
#include "cinema/NodeTypes.h"
#include "tags/CameraParameters.h"

using namespace Kestal::Nubrix;

namespace {

// Entries of the container in files.
constexpr Int32 STORED_MODE = 0, STORED_VALUE = 1, STORED_TARGET = 2, STORED_USE_BOX = 3;

Vector getAbsolute(Vector const& v) { return {std::abs(v.x), std::abs(v.y), std::abs(v.z)}; }

// Along the axes of the world.
struct Box {
  Vector centre, halfExtent;
};

// The box around an object's own one, which may be turned.
Box getWorldBox(BaseObject const& object) {
  // A turned box needs more room along the world's axes, so the absolute axes are weighted with
  // the radii and summed. Radii of 10, turned by 45 degrees about y, give about 14.1 along x and z
  // and 10 along y.
  Matrix const m = object.GetMg();
  Vector const r = getAbsolute(object.GetBoxRadius());
  return {m * object.GetBoxCentre(),
          getAbsolute(m.xAxis) * r.x + getAbsolute(m.yAxis) * r.y + getAbsolute(m.zAxis) * r.z};
}

// Around all objects at the top of the document.
Box getSceneBox(BaseDocument const& document) {
  BaseObject const* object = document.GetFirstObject();
  if (!object) return {};
  Vector low(DBL_MAX, DBL_MAX, DBL_MAX), high = -low;
  for (; object; object = object->GetNext()) {
    Box const box = getWorldBox(*object);
    Vector const from = box.centre - box.halfExtent, to = box.centre + box.halfExtent;
    low = {std::min(low.x, from.x), std::min(low.y, from.y), std::min(low.z, from.z)};
    high = {std::max(high.x, to.x), std::max(high.y, to.y), std::max(high.z, to.z)};
  }
  Vector const centre = (low + high) / 2;
  return {centre, high - centre};
}

// Depth of the box's centre, or of its nearest or farthest corner.
Float getDepth(Box const& box, Vector const& origin, Vector const& direction, DistanceDataType::MinMaxMode mode) {
  // How far the box reaches from its centre along the direction, which must have length 1; without
  // signs the three parts add up instead of cancelling. With the centre 10 ahead and a reach of 3,
  // the mode's -1, 0 or 1 gives 7, 10 or 13. From inside the box the nearest corner gives 0.
  Float const toCorner = Dot(getAbsolute(direction), box.halfExtent);
  return std::max(0.0, Dot(box.centre - origin, direction) + Int32(mode) * toCorner);
}

BaseObject* getActiveCamera(BaseDocument const& document) {
  BaseDraw const* const view = document.GetActiveView();
  if (!view) return nullptr;
  BaseObject* const camera = view->GetSceneCamera(&document);
  return camera ? camera : view->GetEditorCamera();
}

}

void DistanceDataType::SetValueDistance(Float distance) {
  value = distance;
  mode = Mode::Value;
}

void DistanceDataType::SetObjectDistance(BaseObject* object, Bool toBox) {
  if (object) target.SetLink(object);
  useBoundingBox = toBox;
  mode = Mode::Object;
}

Float DistanceDataType::EvaluateDistance(BaseDocument const* document, Vector const& origin, Vector const& direction,
                                         MinMaxMode minMaxMode) const {
  if (mode == Mode::Value) return value;
  if (mode == Mode::Object) {
    BaseList2D const* const node = document ? target.GetLink(document) : target.ForceGetLink();
    if (!node || !node->IsInstanceOf(NodeType::Object)) return 0;
    auto const& object = static_cast<BaseObject const&>(*node);
    // Without the box the object's own origin counts, not the middle of its box. The extent is
    // then zero, so the nearest and farthest point are the same.
    return getDepth(useBoundingBox ? getWorldBox(object) : Box{object.GetMg().offset, {}}, origin, direction,
                    minMaxMode);
  }
  if (!document) return 0;
  // There is a near and a far clipping distance but no middle one. For Center, without a camera,
  // or with that clipping switched off, the box of the scene is measured instead.
  if (mode == Mode::CameraClipping && minMaxMode != MinMaxMode::Center) {
    bool const isNear = minMaxMode == MinMaxMode::Min;
    BaseObject* const camera = getActiveCamera(*document);
    BaseContainer const* const c = camera ? camera->GetDataInstance() : nullptr;
    if (c && c->GetBool(isNear ? HostCamera::NearClipOn : HostCamera::FarClipOn))
      return c->GetFloat(isNear ? HostCamera::NearClip : HostCamera::FarClip);
  }
  if (mode != Mode::Scene && mode != Mode::CameraClipping) return 0;
  Box box = getSceneBox(*document);
  if (!useBoundingBox) box.halfExtent = {};
  return getDepth(box, origin, direction, minMaxMode);
}

Float DistanceDataType::EvaluateActiveCameraDistance(BaseDocument const* document, MinMaxMode minMaxMode) const {
  if (mode == Mode::Value) return value;
  if (!document) document = GetActiveDocument();
  BaseObject const* const camera = document ? getActiveCamera(*document) : nullptr;
  if (!camera) return 0;
  Matrix const cameraToWorld = camera->GetMg();
  // The axis of a scaled camera is not of length 1 and would stretch the depth.
  return EvaluateDistance(document, cameraToWorld.offset, cameraToWorld.zAxis.GetNormalized(), minMaxMode);
}

Bool DistanceDataType::CopyTo(DistanceDataType& dest, AliasTrans* translation) const {
  dest.value = value;
  dest.mode = mode;
  dest.useBoundingBox = useBoundingBox;
  return target.CopyTo(&dest.target, {}, translation);
}

// Differing modes give 1 whichever side is asked, so this tells equal from unequal but is no order
// to sort by. With Object, a typed value left over from before does not count.
Int32 DistanceDataType::Compare(DistanceDataType const& other) const {
  if (mode != other.mode) return 1;
  switch (mode) {
    case Mode::Value:
      return value > other.value ? 1 : value < other.value ? -1 : 0;
    case Mode::Object:
      if (useBoundingBox != other.useBoundingBox) return Int32(useBoundingBox) - Int32(other.useBoundingBox);
      return target.ForceGetLink() == other.target.ForceGetLink() ? 0 : 1;
    case Mode::Scene:
    case Mode::CameraClipping:
      return 0;
  }
  return 1;
}

Bool DistanceDataType::Write(HyperFile& file) const {
  BaseContainer c;
  c.SetInt32(STORED_MODE, Int32(mode));
  c.SetFloat(STORED_VALUE, value);
  c.SetBool(STORED_USE_BOX, useBoundingBox);
  c.SetData(STORED_TARGET, GeData(target));
  return file.WriteContainer(c);
}

Bool DistanceDataType::Read(HyperFile& file) {
  BaseContainer c;
  if (!file.ReadContainer(&c)) return false;
  mode = Mode(c.GetInt32(STORED_MODE));
  value = c.GetFloat(STORED_VALUE);
  useBoundingBox = c.GetBool(STORED_USE_BOX, true);
  BaseLink const* const stored = c.GetBaseLink(STORED_TARGET);
  if (stored) target = *stored;
  // A mode outside 0 to 3 means damage, and so does Object without a stored link. The fields are
  // already filled by then, also when the result is false.
  return mode == Mode::Object ? stored != nullptr : mode >= Mode::Value && mode <= Mode::CameraClipping;
}

Bool DistanceDataTypeClass::CopyData(CustomDataType const* src, CustomDataType* dst, AliasTrans* translation) {
  return src && dst &&
         static_cast<DistanceDataType const*>(src)->CopyTo(*static_cast<DistanceDataType*>(dst), translation);
}

Int32 DistanceDataTypeClass::Compare(CustomDataType const* a, CustomDataType const* b) {
  // The same pointer, or null on both sides, is equal; a single null is not.
  if (a == b) return 0;
  return a && b ? static_cast<DistanceDataType const*>(a)->Compare(*static_cast<DistanceDataType const*>(b)) : 1;
}

Bool DistanceDataTypeClass::WriteData(CustomDataType const* data, HyperFile* file) {
  return data && file && static_cast<DistanceDataType const*>(data)->Write(*file);
}

Bool DistanceDataTypeClass::ReadData(CustomDataType* data, HyperFile* file, Int32) {
  return data && file && static_cast<DistanceDataType*>(data)->Read(*file);
}

// For the field that shows the distance: which point of a box it measures.
CustomProperty const* DistanceDataTypeClass::GetProperties() {
  // DistanceGui looks for these same codes in its settings. The entry with -1 ends the list.
  static constexpr CustomProperty PROPERTIES[] = {
      {FourCC("bbmn"), "MINBBDISTANCE", 1}, {FourCC("bbmx"), "MAXBBDISTANCE", 1}, {-1, nullptr, 0}};
  return PROPERTIES;
}
