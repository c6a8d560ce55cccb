#pragma once

#include "tintora/IMap.h"

namespace Kestal {
// world space; zero edge1: segment, both zero: point
struct TriangleGeometry {
  Pos corner, edge1, edge2;
  bool operator==(TriangleGeometry const&) const = default;
};
class DistanceMap : public EntityClass<DistanceMap, IMap> {
 public:
  enum class InsideDetectionMode : int { NearestFacing = 0, RayParity = 1 };
  struct Data : DataObject<Data> {
    ListProperty<TriangleGeometry> geometry{"geometry"};
    Property<float> nearDistance{"nearDistance", 0};
    Property<float> farDistance{"farDistance", 100};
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
};
}
