/*
 * Blends a near and a far side by how the surface lies to a chosen axis, by fresnel, by the light
 * that reaches it or by distance from the camera. prepareForRendering copies the properties into
 * mPrepared, which the evaluating methods read, so it has to run before them. Colour, number and
 * bump take the same path: evalFalloff gives a position, the mixing curve bends it, and the result
 * weighs the two sides.
 */
#include "tintora/MaxFalloffMap.h"

#include "tintora/MapMath.h"

namespace Kestal {

void MaxFalloffMap::prepareForRendering() const {
  // The values stand in the order of Prepared's fields. Neighbours of one type, such as
  // nearDistance, farDistance and ior, could be swapped without a compile error.
  mPrepared = {{ColorOrMap::Evaluator(data.near.map.get()), data.near.color.get(), data.near.amount.get()},
               {ColorOrMap::Evaluator(data.far.map.get()), data.far.color.get(), data.far.amount.get()},
               data.type.get(),
               data.direction.get(),
               data.nearDistance.get(),
               data.farDistance.get(),
               data.fresnel.ior.get(),
               data.extrapolationOn.get(),
               data.fresnel.iorOn.get(),
               data.objectPosition.get(),
               data.mixingCurve.get()};
}

// The axis that the normal is compared with, in world space: surfaces that look against it are near, as in the host.
Dir MaxFalloffMap::getDirection(IShadeContext const& context) const {
  // Takes column i as the direction of axis i. Normalizing removes the transform's scale, which
  // would otherwise stretch the dot product in evalFalloff.
  auto column = [](AffineTm const& t, int i) { return MapMath::normalized({t.m[0][i], t.m[1][i], t.m[2][i]}); };
  switch (mPrepared.direction) {
    case Direction::camera_z:
      // The ray itself, not the camera's axis: a surface that squarely faces the viewer gives -1
      // at the edge of the picture too.
      return context.getRay().direction;
    case Direction::camera_x:
      return column(context.getCameraToWorldTm(), 0);
    case Direction::camera_y:
      return column(context.getCameraToWorldTm(), 1);
    case Direction::object:
      // Runs from objectPosition to the point, so surfaces turned towards that position come out
      // as near.
      return MapMath::normalized(
          vectorCast<Dir>(vectorCast<Pos>(context.getWorldPosition()) - mPrepared.objectPosition));
    case Direction::local_x:
      return column(context.getObjectToWorldTm(), 0);
    case Direction::local_y:
      return column(context.getObjectToWorldTm(), 1);
    case Direction::local_z:
      return column(context.getObjectToWorldTm(), 2);
    case Direction::world_x:
      return {1, 0, 0};
    case Direction::world_y:
      return {0, 1, 0};
    default:
      return {0, 0, 1};
  }
}

float MaxFalloffMap::evalFalloff(IShadeContext const& context) const {
  Dir normal = context.getNormal(NormalType::Shading);
  float along = dot(normal, getDirection(context));
  switch (mPrepared.type) {
    case Type::towards_away:
      // Takes -1..1 to 0..1: facing the axis (-1) gives 0, edge-on (0) gives 0.5, turned away (1)
      // gives 1.
      return MapMath::finite((1 + along) / 2);
    case Type::perpendicular_parallel:
      // Without the sign both faces count alike: -1 and 1 give 0, edge-on gives 1.
      return MapMath::finite(1 - std::abs(along));
    case Type::fresnel:
      return MapMath::getFresnel(along, mPrepared.iorOn ? mPrepared.ior : context.getRefractionIor());
    case Type::shadow_light: {
      // One direction above the surface: does light come from there?
      Vector2 random = context.generateRandom2();
      // An evenly spread point on the unit sphere; max keeps a rounding error from reaching sqrt
      // as a negative number.
      float z = 1 - 2 * random.x, r = std::sqrt(std::max(1 - z * z, 0.f)), angle = 6.2831853f * random.y;
      // Adding the normal favours directions close to it, by the cosine. The factor 1.001 keeps
      // the sum from vanishing when the sphere point lies exactly opposite.
      Dir direction = MapMath::normalized(normal * 1.001f + Dir(r * std::cos(angle), r * std::sin(angle), z));
      Pos size = context.getSceneBbox().max - context.getSceneBbox().min;
      // The box diagonal plus 1 takes the target out of the scene from wherever in the box the
      // point lies.
      WorldPos target = context.getWorldPosition() + vectorCast<WorldPos>(direction * (getLength(size) + 1));
      Float4 free = context.shadowTransmission(target, 1);
      return MapMath::clamp01(MapMath::luminance({free[0], free[1], free[2]}));
    }
    default: {
      WorldPos way = context.getWorldPosition() - context.getCameraPosition();
      float range = mPrepared.farDistance - mPrepared.nearDistance;
      // With near 10 and far 30, a distance of 20 gives 0.5 and one of 50 gives 2, which is cut to
      // 1 unless extrapolation is on. Equal distances would divide by zero, so a tiny range makes
      // a hard step instead.
      float place = (float(getLength(way)) - mPrepared.nearDistance) / (range != 0 ? range : 1e-6f);
      return mPrepared.extrapolationOn ? MapMath::finite(place) : MapMath::clamp01(place);
    }
  }
}

RgbAlpha MaxFalloffMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  float w = mPrepared.curve(evalFalloff(context));
  auto getSide = [&](Side const& side) {
    // At amount 0 the map has no say, so it is not evaluated.
    if (side.amount == 0) return side.color;
    return side.color * (1 - side.amount) + side.map.evalColor(context, cache).getRgb() * side.amount;
  };
  return MapMath::finite(RgbAlpha(MapMath::mix(getSide(mPrepared.near), getSide(mPrepared.far), w), 1));
}
MonoAlpha MaxFalloffMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  float w = mPrepared.curve(evalFalloff(context));
  auto getSide = [&](Side const& side) {
    float mean = side.color.getMean();
    return side.amount == 0 ? mean : mean * (1 - side.amount) + side.map.evalMono(context, cache).value * side.amount;
  };
  return MapMath::finite(MonoAlpha{MapMath::mix(getSide(mPrepared.near), getSide(mPrepared.far), w), 1});
}
Dir MaxFalloffMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  float w = mPrepared.curve(evalFalloff(context));
  auto getSide = [&](Side const& side) {
    return side.amount == 0 ? Dir() : side.map.evalBump(context, cache) * side.amount;
  };
  return MapMath::finite(MapMath::mix(getSide(mPrepared.near), getSide(mPrepared.far), w));
}

}
