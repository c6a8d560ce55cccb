#pragma once

#include "tintora/IMap.h"

namespace Kestal {
// world space; zero edge1: segment, both zero: point
struct TriangleGeometry {
  Pos corner, edge1, edge2;
  bool operator==(TriangleGeometry const&) const = default;
};
class SurfaceTree;

// Blends two colours by the distance to a geometry of its own. Without one, and where there is no world, as in a
// preview, everything is far away.
class DistanceMap : public EntityClass<DistanceMap, IMap> {
 public:
  // A point is inside when the nearest surface shows it its back, or when closed surfaces are around it.
  enum class InsideDetectionMode : int { NearestFacing = 0, RayParity = 1 };
  struct Data : DataObject<Data> {
    ListProperty<TriangleGeometry> geometry{"geometry"};
    Property<float> nearDistance{"nearDistance", 0};
    Property<float> farDistance{"farDistance", 100};              // the same as the near one: a sharp border
    Property<ColorOrMap> modulation{"modulation", Rgb(1, 1, 1)};  // multiplies both
    Property<ColorOrMap> nearColor{"nearColor", Rgb()};
    Property<ColorOrMap> farColor{"farColor", Rgb(1, 1, 1)};
    Property<ColorOrMap> insideColor{"insideColor", Rgb()};
    Property<bool> useInside{"useInside", false};
    Property<InsideDetectionMode> insideMode{"insideMode", InsideDetectionMode::NearestFacing};
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  struct Prepared {
    SharedPtr<SurfaceTree const> surfaces;  // null: no geometry
    ColorOrMap::Evaluator modulation, nearColor, farColor, insideColor;
    float nearDistance = 0, farDistance = 0;
    bool useInside = false;
    InsideDetectionMode insideMode = InsideDetectionMode::NearestFacing;
  };
  static constexpr float INSIDE = -1;
  float getFarness(IShadeContext const&, MapCache*) const;  // 0 the near colour … 1 the far one, or INSIDE
  float findFarness(Pos const&, float scale) const;
  mutable Prepared mPrepared;
};
}
