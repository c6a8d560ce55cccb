/*
 * Computes the colour and opacity of single pixels of a surface, one triangle at a time. Take must
 * come before Shade: it turns the triangle's positions, normals and even texture coordinates into
 * linear functions of the pixel, and collects the coats that cover the side being seen. Shade
 * evaluates these at a pixel, mixes the coats in GetLook, where Find gives the texture's place,
 * and applies the lights. The results of Take are members, so an object serves one thread and one
 * face at a time, and the surface must live as long as it is shaded.
 */
#include "cinema/src/views/FaceShader.h"

#include <algorithm>
#include <cmath>

namespace {
constexpr Int32 Flat = 2, Cubic = 3, FlatToo = 5, Uvw = 6;  // projections

// Beside the bounds of a texture that does not repeat there is none.
Bool IsThere(ViewCoat const& coat, Vector const& uv) {
  return coat.IsTiled() || (uv.x >= 0 && uv.x <= 1 && uv.y >= 0 && uv.y <= 1);
}
}

static Vector GetWayToEye(BaseView::Projection const& view, Vector const& position) {
  return view.parallel ? -view.camera.zAxis : (view.camera.offset - position).GetNormalized();
}

// Black things reflect a bright ceiling and a dark floor a little, so that one sees their shape.
static Vector GetSheen(BaseView::Projection const& view, Vector const& color, Vector const& position,
                       Vector const& normal) {
  constexpr Float Dark = 0.06;
  Float const part = 1 - std::max({color.x, color.y, color.z}) / Dark;
  if (part <= 0) return {};
  Vector const toEye = GetWayToEye(view, position);
  Float const facing = std::max(0.0, Dot(normal, toEye)), slope = 1 - facing;
  Float const mirrored = 2 * facing * normal.y - toEye.y;  // how far up the reflected ray goes
  Float const room = 0.1 + 0.9 * std::clamp(0.5 + mirrored, 0.0, 1.0);
  Float const sheen = part * room * (0.025 + 0.15 * slope * slope * slope * slope);
  return {sheen, sheen, sheen};
}

// Where the preview of a material, a ball, shows a surface that stands as this one to the viewer.
static Vector GetPlaceOnBall(BaseView::Projection const& view, Vector const& position, Vector const& normal) {
  constexpr Float Radius = 1 / 2.4;  // of the side of the picture
  Vector const toEye = GetWayToEye(view, position), right = Cross(view.camera.yAxis, -toEye).GetNormalized();
  // A surface facing the eye lands in the middle, 0.5 and 0.5. One turned upwards gets a smaller
  // second value, because rows count downwards.
  return Vector(0.5 + Dot(normal, right) * Radius, 0.5 - Dot(normal, Cross(-toEye, right)) * Radius, 0);
}

// Faces count two per polygon: face 5 is the second half of polygon 2, with corners 0, 2 and 3.
ViewFace::ViewFace(ViewSurface const& surface, UInt32 face)
    : polygon(Int32(face / 2)), corners(face % 2 ? std::array{0, 2, 3} : std::array{0, 1, 2}) {
  ViewShape const& shape = *surface.shape;
  auto const& [a, b, c, d] = shape.polygons[polygon];
  Int32 const all[] = {a, b, c, d};
  for (Int32 i = 0; i < 3; ++i) points[i] = surface.place * shape.points[all[corners[i]]];
  normal = Cross(points[1] - points[0], points[2] - points[0]).GetNormalized();
  std::fill_n(normals, 3, normal);
  if (shape.normals.empty()) return;

  // They stay perpendicular under any scale.
  Matrix const& place = surface.place;
  // The cross products of the axes carry normals, since the matrix itself would tilt them. With x
  // stretched by 2 a normal (1, 1, 0) becomes (1, 2, 0), still perpendicular to the edge (1, -1,
  // 0), which is now (2, -1, 0).
  Vector const x = Cross(place.yAxis, place.zAxis), y = Cross(place.zAxis, place.xAxis),
               z = Cross(place.xAxis, place.yAxis);
  for (Int32 i = 0; i < 3; ++i) {
    auto const& own = shape.normals[std::size_t(polygon) * 4 + corners[i]];
    normals[i] = (x * own.x + y * own.y + z * own.z).GetNormalized();
  }
}

Bool ViewFace::IsCoveredBy(ViewCoat const& coat) const {
  // One bit per polygon, 32 to an entry: polygon 37 is bit 5 of entry 1. An empty set means all
  // polygons.
  return coat.polygons.empty() || (coat.polygons[polygon / 32] >> (polygon % 32) & 1);
}

Bool ViewFace::GetEvenUvs(ViewCoat const& coat, VolumeData const& volume, Vector uvs[3]) const {
  TexData const& place = coat.place;
  if (place.projection == Uvw) {
    if (!coat.uvws) return std::fill_n(uvs, 3, Vector()), true;
    auto const& [a, b, c, d] = coat.uvws[polygon];
    Vector const all[] = {a, b, c, d};
    for (Int32 i = 0; i < 3; ++i) {
      Vector const& uvw = all[corners[i]];
      uvs[i] = {place.lenx != 0 ? (uvw.x - place.ox) / place.lenx : 0,
                place.leny != 0 ? (uvw.y - place.oy) / place.leny : 0, 0};
    }
    return true;
  }
  // Other projections need not run evenly between the corners, so Find has to project each pixel
  // by itself.
  if (place.projection != Flat && place.projection != FlatToo && place.projection != Cubic) return false;
  for (Int32 i = 0; i < 3; ++i) volume.ProjectPoint(&place, {}, points[i], normal, uvs[i]);
  return true;
}

FaceShader::FaceShader(BaseView::Projection const& view, ViewLights const& lights) : mView(view), mLights(lights) {}

void FaceShader::Take(ViewSurface const& surface, UInt32 number) {
  mSurface = &surface;
  ViewFace const face(surface, number);

  // The corners as seen: columns and rows times the distance, and the distance.
  Vector seen[3];
  for (Int32 i = 0; i < 3; ++i) {
    Vector const p = mView.toCamera * face.points[i];
    Float const distance = mView.parallel ? 1 : p.z;
    seen[i] = {mView.centreX * distance + p.x * mView.pixelsPerUnit,
               mView.centreY * distance - p.y * mView.pixelsPerUnit, distance};
  }
  // Each weight is zero along the opposite edge, so the sum of weight times value, divided by the
  // same sum for 1, gives the corner's value at a corner and the right perspective between. The
  // common factor cancels in that division, and nothing is divided by a corner's distance, which
  // may be zero or negative.
  Vector const weights[] = {Cross(seen[1], seen[2]), Cross(seen[2], seen[0]), Cross(seen[0], seen[1])};
  auto const run = [&](Vector const(&values)[3], Float Vector::*part) {
    Run result;
    for (Int32 i = 0; i < 3; ++i) result.Add(weights[i], values[i].*part);
    return result;
  };
  mOne = {weights[0].x + weights[1].x + weights[2].x, weights[0].y + weights[1].y + weights[2].y,
          weights[0].z + weights[1].z + weights[2].z};
  constexpr Float Vector::*Parts[] = {&Vector::x, &Vector::y, &Vector::z};
  for (Int32 i = 0; i < 3; ++i) mPosition[i] = run(face.points, Parts[i]);

  // Normals point to the viewer.
  Vector const toViewer = mView.parallel ? -mView.camera.zAxis : mView.camera.offset - face.points[0];
  mSide = Dot(face.normal, toViewer) < 0 ? -1 : 1;
  mFlatNormal = face.normal * mSide;
  if (!surface.shape->normals.empty())
    for (Int32 i = 0; i < 3; ++i) mNormal[i] = run(face.normals, Parts[i]);

  constexpr UChar FrontOnly = 1, BackOnly = 2;
  mCoats.clear();
  for (ViewCoat const& coat : surface.coats) {
    if (!face.IsCoveredBy(coat) || coat.place.side == (mSide > 0 ? BackOnly : FrontOnly)) continue;
    Coat& worn = mCoats.emplace_back(Coat{&coat, false, {}, {}});
    Vector uvs[3];
    worn.isEven = face.GetEvenUvs(coat, *mVolume.data, uvs);
    if (worn.isEven) worn.u = run(uvs, &Vector::x), worn.v = run(uvs, &Vector::y);
  }
}

Vector FaceShader::GetPosition(Float x, Float y) const {
  Float const scale = 1 / mOne.At(x, y);
  return {mPosition[0].At(x, y) * scale, mPosition[1].At(x, y) * scale, mPosition[2].At(x, y) * scale};
}

// Where the texture is at a pixel, and how much of it the pixel covers.
Bool FaceShader::Find(Coat const& coat, Float x, Float y, Float scale, Vector& uv, Float& reach) const {
  Vector column, row;  // from this pixel to the next
  if (coat.isEven) {
    uv = {coat.u.At(x, y) * scale, coat.v.At(x, y) * scale, 0};
    // The quotient rule: u / one changes per column by (u' - uv * one') / one, and scale is 1 /
    // one.
    column = Vector(coat.u.perColumn - uv.x * mOne.perColumn, coat.v.perColumn - uv.y * mOne.perColumn, 0) * scale;
    row = Vector(coat.u.perRow - uv.x * mOne.perRow, coat.v.perRow - uv.y * mOne.perRow, 0) * scale;
  } else {
    TexData const& place = coat.coat->place;
    if (!mVolume.data->ProjectPoint(&place, {}, GetPosition(x, y), mFlatNormal, uv)) return false;
    mVolume.data->ProjectPoint(&place, {}, GetPosition(x + 1, y), mFlatNormal, column);
    mVolume.data->ProjectPoint(&place, {}, GetPosition(x, y + 1), mFlatNormal, row);
    auto const toStep = [&uv](Vector const& next) {  // across the seam, too
      // Taking off whole turns: from 0.99 to 0.01 is -0.98, and minus its rounded value -1 that is
      // a step of 0.02.
      return Vector(next.x - uv.x - std::round(next.x - uv.x), next.y - uv.y - std::round(next.y - uv.y), 0);
    };
    column = toStep(column), row = toStep(row);
  }
  // The side of a square as large as the pixel's area in the texture: steps (0.01, 0) and (0,
  // 0.04) give 0.02.
  reach = std::sqrt(std::abs(column.x * row.y - column.y * row.x));
  return IsThere(*coat.coat, uv);
}

FaceShader::Look FaceShader::GetLook(Float x, Float y, Float scale, Vector const& position,
                                     Vector const& normal) const {
  Look look{};
  Float open = 1;
  for (Coat const& coat : mCoats) {
    ViewCoat const& worn = *coat.coat;
    Bool const isPlain = !worn.texture || worn.texture->IsPlain();
    Vector uv, own = worn.color;
    Float reach = 0, ownAlpha = worn.alpha;
    // A plain coat that repeats looks the same everywhere and needs no place; a plain one that
    // does not repeat must still be tested for its bounds.
    if (!(worn.IsTiled() && isPlain) && !Find(coat, x, y, scale, uv, reach)) continue;
    if (worn.texture) own = worn.texture->Look(uv.x, uv.y, reach, ownAlpha);
    // The coats run from front to back, and open is what still shows through: an alpha of 0.5 over
    // an opaque coat gives each half the weight.
    look.color += own * (open * ownAlpha);
    if (worn.ball) {
      constexpr Float Smooth = 0.03;  // previews are noisy
      Vector const at = GetPlaceOnBall(mView, position, normal);
      Float unused;
      look.mirrored += worn.ball->Look(at.x, at.y, Smooth, unused) * (open * ownAlpha);
    }
    open *= 1 - ownAlpha;
    if (open <= 0 || !worn.isCut) break;
  }
  // No coat left a mark: without coats the surface's own colour is opaque, with coats that all
  // miss this pixel it is transparent.
  if (open == 1) return {mSurface->color, {}, mCoats.empty() ? 1.0 : 0.0};
  Float const alpha = 1 - open;
  return {look.color / alpha, look.mirrored / alpha, alpha};
}

Vector FaceShader::Shade(Float x, Float y, Float& alpha) {
  Float const scale = 1 / mOne.At(x, y);
  Vector normal = mFlatNormal;
  // The corner normals were stored unflipped, so the seen side is applied here.
  if (!mSurface->shape->normals.empty())
    normal = (Vector(mNormal[0].At(x, y), mNormal[1].At(x, y), mNormal[2].At(x, y)) * (scale * mSide)).GetNormalized();
  Vector const position(mPosition[0].At(x, y) * scale, mPosition[1].At(x, y) * scale, mPosition[2].At(x, y) * scale);
  Look const look = GetLook(x, y, scale, position, normal);
  alpha = look.alpha;
  // From 0.6 of the ambient light on a surface facing down to all of it on one facing up.
  Float const above = mLights.ambient * (0.8 + 0.2 * normal.y);
  Vector light(above, above, above);
  for (RayLight const& each : mLights.lights) {
    Vector shining, direction;
    if (!mVolume.data->IlluminateAnyPoint(&each, shining, direction, position, 0)) continue;
    light += shining * std::max(0.0, Dot(normal, direction));
  }
  if (look.mirrored != Vector()) return look.color * light + look.mirrored;
  return look.color * light + GetSheen(mView, look.color, position, normal);
}
