#pragma once

#include "cinema/Vector.h"
#include "gui/NubrixDataTypePlugin.h"

// A distance that is typed in, or measured from the scene when it is needed: along the view, to an object or to all of
// them, or the clipping distance of the camera.
class DistanceDataType : public CustomDataType {
 public:
  static constexpr Int32 ID = 1033966;
  enum class Mode : Int32 { Value = 0, Object = 1, Scene = 2, CameraClipping = 3 };
  enum class MinMaxMode : Int32 { Min = -1, Center = 0, Max = 1 };  // the point of a box that is measured

  void SetValueDistance(Float);
  void SetSceneDistance() { mode = Mode::Scene; }
  void SetObjectDistance(BaseObject*, Bool useBoundingBox);  // null keeps the former object

  // From a point along a unit vector; behind the point: 0. Without a document only values and objects are known.
  Float EvaluateDistance(BaseDocument const*, Vector const& origin, Vector const& direction, MinMaxMode) const;
  Float EvaluateActiveCameraDistance(BaseDocument const*, MinMaxMode) const;  // null: the host's active document

  Bool CopyTo(DistanceDataType& dest, AliasTrans*) const;
  Int32 Compare(DistanceDataType const&) const;  // 0: equal
  Bool Write(HyperFile&) const;
  Bool Read(HyperFile&);  // false: damaged

  Float value = 0;
  Mode mode = Mode::Value;
  BaseLink target;
  Bool useBoundingBox = true;  // off: the centre
};

class DistanceDataTypeClass final
    : public NubrixDataTypePlugin<DistanceDataTypeClass, DistanceDataType, DistanceDataType::ID> {
 public:
  static Bool registerPlugin() { return NubrixDataTypePlugin::registerPlugin("NubrixDistance", 0, 0); }
  Bool CopyData(CustomDataType const* src, CustomDataType* dst, AliasTrans*) override;
  Int32 Compare(CustomDataType const* a, CustomDataType const* b) override;
  Bool WriteData(CustomDataType const*, HyperFile*) override;
  Bool ReadData(CustomDataType*, HyperFile*, Int32 level) override;
  char const* GetResourceSym() override { return "NUBRIXDISTANCE"; }
  CustomProperty const* GetProperties() override;
};
