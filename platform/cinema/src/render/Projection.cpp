// How textures lie on surfaces: VolumeData::ProjectPoint and GetDerivatives.

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "cinema/PolygonObject.h"
#include "cinema/VolumeData.h"
#include "cinema/src/render/TriangleWeights.h"

namespace {
// Numbers without a case in ProjectPoint are projected flat. A projector shader's 53 is 47 + 6 and
// thus means Uvw.
enum Projection : Int32 {
  Spherical = 0,
  Cylindrical = 1,
  Flat = 2,
  Cubic = 3,
  Frontal = 4,
  FlatToo = 5,
  Uvw = 6,
  ShrinkWrap = 7,
  Camera = 8,
  Volume = 10,
  FirstProjector = 47  // projector shaders: this plus one of the above
};

// The turn round the y axis as 0 to 1: -z gives 0.5, +x 0.75, -x 0.25, and the seam lies at +z.
Float Longitude(Vector const& q) { return std::atan2(q.x, -q.z) / (2 * std::numbers::pi) + 0.5; }
Float Latitude(Vector const& q) {
  const Float length = q.GetLength();
  // From 0 at +y over 0.5 at the equator to 1 at -y. The clamp keeps rounding from pushing acos
  // out of its range; the origin has no direction and answers 0.
  return length > 0 ? std::acos(std::clamp(q.y / length, -1.0, 1.0)) / std::numbers::pi : 0;
}

// Maps -1 to 1 onto 0 to 1 and turns y round, so y = 1 is the top row with v = 0.
Vector ProjectFlat(Float x, Float y) { return {(1 + x) / 2, (1 - y) / 2, 0}; }

Vector ProjectCubic(Vector const& q, Vector const& n) {
  const Float x = std::abs(n.x), y = std::abs(n.y), z = std::abs(n.z);
  // The axis that the normal follows most is dropped; a tie goes to z, then to x. A normal of
  // (0.2, 0.9, 0.1) takes x and z.
  if (z >= x && z >= y) return ProjectFlat(q.x, q.y);
  return x >= y ? ProjectFlat(q.z, q.y) : ProjectFlat(q.x, q.z);
}

Vector ProjectShrinkWrap(Vector const& q) {
  // The +y pole lies in the middle of the texture, the equator on a circle of radius 0.25, and the
  // -y pole is stretched along the circle of radius 0.5.
  const Float angle = 2 * std::numbers::pi * Longitude(q), radius = 0.5 * Latitude(q);
  return {0.5 + radius * std::cos(angle), 0.5 + radius * std::sin(angle), 0};
}

Bool ProjectThroughCamera(TexData const& tex, Vector const& position, Vector& uvw) {
  const Vector p = tex.worldToCamera * position;
  // Kind 1 divides by the depth, so distant things shrink; other kinds but 0 project in parallel.
  // Kind 0 and a depth of 0 have no answer.
  const Float depth = tex.cameraKind == 1 ? p.z : 1;
  if (tex.cameraKind == 0 || depth == 0) return false;
  uvw = {0.5 + tex.cameraScaleX * p.x / depth - tex.cameraShiftX,
         0.5 - tex.cameraScaleY * p.y / depth - tex.cameraShiftY, 0};
  return true;
}

// The UVWs of the hit polygon at a point.
Bool ProjectUvw(VolumeData const& vd, Int32 channel, RayHitID const& hit, Vector position, Vector& uvw) {
  RayObject const* object = VolumeData::GetObjectOfHit(&vd, hit);
  // Sets count from 1, and a channel of 0 or less means the first.
  const Int32 polygon = hit.GetPolygon(), set = std::max(1, channel);
  if (!object || !object->points || polygon < 0 || polygon >= object->polygonCount) return false;
  if (set >= object->uvwCount || !object->uvws[set]) return false;
  if (object->instance) position = object->instance->reverse * position;  // the arrays are those of its source

  PolygonCorners const& corners = object->polygons[polygon];
  const std::array points = {corners.a, corners.b, corners.c, corners.d};
  // A quadrangle is cut from a to c. Points and UVWs are picked by the same three numbers, so each
  // weight meets its own corner.
  const std::array triangle = hit.IsSecond() ? std::array{0, 2, 3} : std::array{0, 1, 2};
  Vector weights, uvws[4];
  auto const point = [&](Int32 k) { return object->points[points[triangle[k]]]; };
  if (!GetTriangleWeights(point(0), point(1), point(2), position, weights)) return false;
  vd.GetUvws(object, set, polygon, uvws);
  uvw = uvws[triangle[0]] * weights.x + uvws[triangle[1]] * weights.y + uvws[triangle[2]] * weights.z;
  return true;
}
}

Bool VolumeData::ProjectPoint(TexData const* tex, RayHitID const& hitId, Vector const& point, Vector const& direction,
                              Vector& result) const {
  if (!tex) return false;
  // The point is moved and turned into the texture's space, the direction merely turned, without
  // the offset.
  const Vector q = tex->inverse * point, n = tex->inverse.TransformVector(direction);
  Vector projected;
  switch (tex->projection >= FirstProjector ? tex->projection - FirstProjector : tex->projection) {
    case Spherical:
      projected = {Longitude(q), Latitude(q), 0};
      break;
    case Cylindrical:
      projected = {Longitude(q), (1 - q.y) / 2, 0};
      break;
    case Cubic:
      projected = ProjectCubic(q, n);
      break;
    case Frontal: {
      // Frontal ignores the point: pixel 400 of 800 gives 0.5 wherever the surface lies.
      RayParameters const& image = GetRayParameters();
      if (image.width < 1 || image.height < 1) return false;
      projected = {pixelX / image.width, pixelY / image.height, 0};
      break;
    }
    case Uvw:
      if (!ProjectUvw(*this, tex->uvwChannel, hitId, point, projected)) return false;
      break;
    case ShrinkWrap:
      projected = ProjectShrinkWrap(q);
      break;
    case Camera:
      if (!ProjectThroughCamera(*tex, point, projected)) return false;
      break;
    case Volume:
      // Volume answers in texture space and leaves out the offset and length applied below.
      result = q;
      return true;
    case Flat:
    case FlatToo:
    default:
      projected = ProjectFlat(q.x, q.y);
      break;
  }
  // Offset and length of the tile: 0.5 with offset 0.25 and length 0.5 gives 0.5. A length of 0
  // answers 0 instead of dividing by it.
  result = {tex->lenx != 0 ? (projected.x - tex->ox) / tex->lenx : 0,
            tex->leny != 0 ? (projected.y - tex->oy) / tex->leny : 0, 0};
  return true;
}

Bool VolumeData::GetDerivatives(TexData const* tex, Vector const& point, Vector const& surfaceNormal, Vector const&,
                                RayHitID const& hitId, Bool forceUvw, Vector& resultU, Vector& resultV, Bool,
                                PolygonCorners const*) const {
  // Cleared before the first return, so a failure leaves zero vectors behind.
  resultU = resultV = Vector();
  RayObject const* object = GetObjectOfHit(this, hitId);
  if (!tex || !object || hitId.GetPolygon() < 0 || hitId.GetPolygon() >= object->polygonCount) return false;
  TexData mapping = *tex;
  if (forceUvw) mapping.projection = Uvw;

  // Two steps along the surface, and how far the texture moves with each.
  const Vector n = surfaceNormal.GetNormalized();
  // The helper axis is chosen away from the normal; one nearly parallel to it would make the cross
  // product too short to normalise well.
  const Vector side = Cross(n, std::abs(n.x) < 0.7 ? Vector(1, 0, 0) : Vector(0, 1, 0)).GetNormalized();
  const std::array steps = {side, Cross(n, side)};
  // The step grows with the object: a bounds radius of 200 gives 0.02.
  const Float length = 1e-4 * std::max(1.0, object->boundsRadius.GetLength());
  Vector uvw, moved[2];
  if (!ProjectPoint(&mapping, hitId, point, surfaceNormal, uvw)) return false;
  for (Int32 k = 0; k < 2; k++) {
    // The same normal goes into all three calls, so a cubic projection cannot change its side
    // between them.
    if (!ProjectPoint(&mapping, hitId, point + steps[k] * length, surfaceNormal, moved[k])) return false;
    moved[k] = (moved[k] - uvw) / length;
  }

  // Turned round: how far the surface goes per unit of the texture.
  const Float determinant = moved[0].x * moved[1].y - moved[1].x * moved[0].y;
  // Near 0 the texture stands still along some direction, as Frontal does, and cannot be turned
  // round. Written as a negation, the test refuses NaN, too.
  if (!(std::abs(determinant) > 1e-30)) return false;
  // The inverse of a 2 by 2 matrix. With moves of (2, 0) and (0, 4) the determinant is 8, and the
  // results are half of the first step and a quarter of the second.
  resultU = (steps[0] * moved[1].y - steps[1] * moved[0].y) / determinant;
  resultV = (steps[1] * moved[0].x - steps[0] * moved[1].x) / determinant;
  return true;
}
