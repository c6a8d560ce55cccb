/*
 * Declares a map that fades between two sides, each a plain colour covered by a map to a given
 * amount. The properties in Data are what users set; the evaluating methods work from a flat copy
 * in Prepared, filled by prepareForRendering. A changed property therefore has no effect on the
 * results until the map is prepared again.
 */
#pragma once

#include "kestal/Curve.h"
#include "tintora/IMap.h"

namespace Kestal {
class MaxFalloffMap : public EntityClass<MaxFalloffMap, IMap> {
 public:
  KESTAL_MEMBER_ENUM(Type, int, towards_away, perpendicular_parallel, fresnel, shadow_light, distance_blend)
  KESTAL_MEMBER_ENUM(Direction, int, camera_z, camera_x, camera_y, object, local_x, local_y, local_z, world_x, world_y,
                     world_z)
  struct Data : DataObject<Data> {
    struct NearSlot {
      Property<ColorOrMap> map{"near_map", Rgb()};
      Property<Rgb> color{"near_color", Rgb()};
      // Share of the map over the plain colour: 0 shows the colour alone, 1 the map alone.
      Property<float> amount{"near_amount", 1};
    } near;
    struct FarSlot {
      Property<ColorOrMap> map{"far_map", Rgb(1, 1, 1)};
      Property<Rgb> color{"far_color", Rgb(1, 1, 1)};
      Property<float> amount{"far_amount", 1};
    } far;
    Property<Type> type{"type", Type::towards_away};
    Property<Direction> direction{"direction", Direction::camera_z};
    Property<Pos> objectPosition{"objectPosition", Pos()};
    Property<float> nearDistance{"nearDistance", 0, Quantity(1)};
    Property<float> farDistance{"farDistance", 1, Quantity(1)};
    // Lets distance_blend go below 0 and above 1, so the mixing curve and the blend get values
    // outside the usual range.
    Property<bool> extrapolationOn{"extrapolationOn", false};
    struct {
      // When off, fresnel takes the refraction index from the shade context and ior is ignored.
      Property<bool> iorOn{"fresnel_iorOn", true};
      Property<float> ior{"fresnel_ior", 1.6f};
    } fresnel;
    Property<Curve> mixingCurve{"mixingCurve"};
  } data;
  float evalFalloff(IShadeContext const&) const;  // 0 near, 1 far
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  // What one end of the blend needs while shading; near and far share it, so the same code weighs
  // both.
  struct Side {
    ColorOrMap::Evaluator map;
    Rgb color;
    float amount = 1;
  };
  // Filled by position in prepareForRendering: a field that is moved or inserted here needs the
  // same change there.
  struct Prepared {
    Side near, far;
    Type type = Type::towards_away;
    Direction direction = Direction::camera_z;
    float nearDistance = 0, farDistance = 0, ior = 1;
    bool extrapolationOn = false, iorOn = false;
    Pos objectPosition;
    Curve curve;
  };
  Dir getDirection(IShadeContext const&) const;
  // Mutable because prepareForRendering is const and still has to fill it.
  mutable Prepared mPrepared;
};
}
