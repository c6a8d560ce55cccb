// What the host's lights give: VolumeData::IlluminateSurfacePoint and IlluminateAnyPoint.

#include <algorithm>
#include <cmath>

#include "cinema/VolumeData.h"

namespace {
enum LightType : Int32 { Omni = 0, Spot = 1, Distant = 3, Parallel = 4, Area = 8 };

Float SmoothStep(Float from, Float to, Float x) {
  // Equal ends would divide by zero; they make a hard edge instead.
  if (from == to) return x <= to ? 1 : 0;
  const Float t = std::clamp((x - from) / (to - from), 0.0, 1.0);
  return t * t * (3 - 2 * t);
}

// The share of the light's colour that reaches a point, and the direction towards the light.
Float ReachOf(RayLight const& light, Vector const& position, Vector& direction) {
  Matrix const& place = light.transformation;
  const Vector axis = place.zAxis.GetNormalized(), way = place.offset - position;
  if (light.type == Distant || light.type == Parallel) {
    direction = -axis;
    // A parallel light reaches only points on or in front of the plane through its origin; a
    // distant one has no such limit.
    return light.type == Distant || Dot(way, axis) <= 0 ? 1 : 0;
  }

  const Float distance = way.GetLength();
  // Written as a negation so that NaN is refused too.
  if (!(distance > 0)) return 0;
  direction = way / distance;
  // Rounding can push the product just past 1, where acos gives NaN.
  const Float cosine = std::clamp(-Dot(axis, direction), -1.0, 1.0);
  Float reach = 1;
  if (light.type == Spot) reach = SmoothStep(light.outerAngle, light.innerAngle, std::acos(cosine));
  if (light.type == Area) reach = light.oneSided ? std::max(0.0, cosine) : std::abs(cosine);
  // Inverse square: with a nominal distance of 100, a point at 200 gets a quarter and one at 50
  // four times the colour.
  if (light.nominalDistance > 0) reach *= std::pow(light.nominalDistance / distance, 2);
  return reach;
}
}

Bool VolumeData::IlluminateSurfacePoint(RayLight const* light, Vector& lightColour, Vector& direction,
                                        Vector const& point, Vector const& surfaceNormal, Vector const&, Vector const&,
                                        Vector const&, Int32, RayHitID const&, Int32, Bool cosineCutOff,
                                        Vector* extraShadow) {
  lightColour = direction = Vector();
  if (extraShadow) *extraShadow = Vector();
  if (!light) return false;
  const Float reach = ReachOf(*light, point, direction);
  // On this way out the colour is zero, but the direction may already be set.
  if (!(reach > 0) || (cosineCutOff && Dot(surfaceNormal, direction) <= 0)) return false;
  lightColour = light->colour * reach;
  return true;
}

Bool VolumeData::IlluminateAnyPoint(RayLight const* light, Vector& lightColour, Vector& direction, Vector const& point,
                                    Int32 bits) {
  // Without the cosine test the empty normal plays no part.
  return IlluminateSurfacePoint(light, lightColour, direction, point, {}, {}, {}, {}, 0, {}, bits, false, nullptr);
}
