/*
 * Measures how a texture lies around a shading point: its coordinates, how far they move across a
 * pixel, and the directions in which u and v grow. findPlaceOnMesh answers for coordinates of a
 * mesh without a mapper. findTexturePlace works with a mapper, which has to resolve the
 * coordinates first, because the measuring reads its flags and channel data. Where no formula
 * serves, TextureSteps tells how the coordinates change with a small step along the surface, and
 * two such steps yield width and tangents.
 */
#include "materials/maps/TextureSteps.h"

#include <cmath>

#include "renderer/MaterialPool.h"

namespace Kestal::Nubrix {

namespace {

enum Projection : int { Spherical = 0, Cylindrical = 1, Flat = 2, Cubic = 3, Spatial = 5, Uvw = 6 };

// The step counts from the mapper's position. False means that there is no volume data or that the
// projection failed, and uvw is not to be used then.
bool project(ShaderMapper const& mapper, ::Vector const& step, ::Vector& uvw) {
  VolumeData const* const vd = mapper.getVolumeData();
  return vd && vd->ProjectPoint(mapper.getTexData(), mapper.getHitId(), mapper.getPosition() + step,
                                mapper.getChannelData().normal, uvw);
}

float invert(double length) { return length != 0 ? float(1 / length) : 0; }

// For coordinates of a mesh, which the texture's own are a multiple of.
void measureOnMesh(TexturePlace& place, IShadeContext const& context, int set, float scaleU, float scaleV,
                   bool needsTangents) {
  // A texture length of 0.5 arrives as scale 2 and doubles the width. The width drops the sign of
  // a mirrored texture, while the tangents keep it.
  Pos const width = context.getDUvw(set);
  place.width = {width.x * std::abs(scaleU), width.y * std::abs(scaleV), 0};
  if (!needsTangents) return;
  Matrix33 const base = context.getBumpBase(set);
  place.tangentU = base.getColumn(0) * scaleU;
  place.tangentV = base.getColumn(1) * scaleV;
}

// How far u and v move at most with a step of one unit where the texture lies on planes. Most textures do, and two
// steps would cost more than the look at the image.
Optional<Pos> getSlopeOnPlanes(TexData const& texData, ::Vector const& normal) {
  if (texData.projection != Flat && texData.projection != Cubic && texData.projection != Spatial) return {};
  // x, y and z below are the rows of the matrix: the dot product of a row with a step tells how
  // far the step moves along that axis of the texture.
  Matrix const& m = texData.inverse;
  ::Vector const x(m.xAxis.x, m.yAxis.x, m.zAxis.x), y(m.xAxis.y, m.yAxis.y, m.zAxis.y),
      z(m.xAxis.z, m.yAxis.z, m.zAxis.z);
  ::Vector const *u = &x, *v = &y;
  if (texData.projection == Cubic) {  // on the side that the surface faces
    // The axis nearest the normal drops out: a side that faces x takes u from z, one that faces y
    // takes v from z, and the rest keep x and y. On a tie of x and y, x wins, so z never serves
    // both.
    double const nx = std::abs(Dot(normal, x)), ny = std::abs(Dot(normal, y)), nz = std::abs(Dot(normal, z));
    if (nx > nz && nx >= ny) u = &z;
    if (ny > nz && ny > nx) v = &z;
  }
  auto const getSlope = [](::Vector const& row, double length) {
    // The length of a row is the steepest change per unit. A row of length 0.01 and a texture
    // length of 1 give 0.005.
    return length != 0 ? float(std::sqrt(Dot(row, row)) / (2 * std::abs(length))) : 0;
  };
  return Pos(getSlope(*u, texData.lenx), getSlope(*v, texData.leny), 0);
}

}

// Prepares one of three ways for get: slopes from the core's coordinates, a projected starting
// point, or the triangle under the point. The mapper is held by reference and must outlive this
// object.
TextureSteps::TextureSteps(IShadeContext const& context, ShaderMapper const& mapper) : mMapper(mapper) {
  TexData const* const texData = mapper.getTexData();
  if (!texData) return;
  if (mapper.getResolver().flags & ObjectTexDataResolver::UvwFromCore) {
    int const set = getUvwSet(*texData);
    Matrix33 const base = context.getBumpBase(set);
    Pos const width = context.getDUvw(set);
    double const pixel = context.getPixelToWorldRatio({}, 1);
    // Width per pixel divided by the pixel's size is the change per unit: 0.02 across a pixel of
    // 0.1 units makes 0.2.
    mAcrossA = vectorCast<::Vector>(base.getColumn(0)).GetNormalized() * (width.x / pixel);
    mAcrossB = vectorCast<::Vector>(base.getColumn(1)).GetNormalized() * (width.y / pixel);
    // A pixel without size leaves the divisions above meaningless, so get then reports no change.
    mIsKnown = mIsFromCore = pixel > 0;
    return;
  }
  if (texData->projection != Uvw) {
    // The starting point is projected in the same way as the steps, so that get can subtract the
    // two.
    mIsKnown = project(mapper, {}, mStart);
    return;
  }
  Optional<StaticArray<Pos, 3>> const vertices = context.getTriangleVertices();
  Optional<StaticArray<Pos, 3>> const uvws = context.getTriangleUvws(getUvwSet(*texData));
  if (!vertices || !uvws) return;
  mIsKnown = mIsTriangle = true;
  for (int i = 0; i < 3; ++i) mUvws[i] = vectorCast<::Vector>((*uvws)[i]);
  ::Vector const last = vectorCast<::Vector>((*vertices)[2]);
  ::Vector const a = vectorCast<::Vector>((*vertices)[0]) - last, b = vectorCast<::Vector>((*vertices)[1]) - last;
  // Edge a without its part along b, and below the reverse. A step along b then has no share in a:
  // for a = (2, 0, 0) and b = (2, 2, 0) this is (1, -1, 0), whose product with b is 0.
  mAcrossB = a - b * (Dot(a, b) / b.GetSquaredLength());
  mAcrossA = b - a * (Dot(a, b) / a.GetSquaredLength());
}

::Vector TextureSteps::get(::Vector const& step) const {
  if (!mIsKnown) return {};
  if (mIsFromCore) return {Dot(step, mAcrossA), Dot(step, mAcrossB), 0};
  TexData const& texData = *mMapper.getTexData();
  if (mIsTriangle) {
    // The step is split into shares of the two edges. What the first two corners gain the third
    // one loses, so a step along the whole edge a changes the coordinates by mUvws[0] - mUvws[2].
    double const first = Dot(step, mAcrossB) / mAcrossB.GetSquaredLength(),
                 second = Dot(step, mAcrossA) / mAcrossA.GetSquaredLength();
    ::Vector const change = mUvws[0] * first + mUvws[1] * second - mUvws[2] * (first + second);
    auto scale = [](double value, double length) { return length != 0 ? value / length : 0; };
    return {scale(change.x, texData.lenx), scale(change.y, texData.leny), 0};
  }
  ::Vector change;
  if (!project(mMapper, step, change)) return {};
  // Across the seam of a texture of length 1, a step from 0.98 to 0.01 looks like -0.97. Rounding
  // finds the full turn of -1, and taking it away leaves 0.03.
  change = change - mStart;
  // Where a texture closes around the object, it begins again.
  if ((texData.projection == Spherical || texData.projection == Cylindrical) && texData.lenx != 0)
    change.x -= std::round(change.x * texData.lenx) / texData.lenx;
  return change;
}

TexturePlace findTexturePlace(IShadeContext const& context, ShaderMapper& mapper, bool needsTangents) {
  TexturePlace place;
  // Has to come first: it fills the channel data, on which the measuring below relies.
  place.uvw = mapper.resolveTextureMapping(context);
  TexData const* const texData = mapper.getTexData();
  if (!texData) return place;
  if (context.getHitType() == HitType::Environment) {
    Pos const width = context.getDUvw(0);  // of the whole sphere
    place.width = {width.x * std::abs(invert(texData->lenx)), width.y * std::abs(invert(texData->leny)), 0};
  }
  // An environment leaves here with a width but no tangents, points in a volume with coordinates
  // alone.
  if (context.getHitType() != HitType::Surface) return place;

  if (mapper.getResolver().flags & ObjectTexDataResolver::UvwFromCore) {
    // The scale is 1 because the mapper takes the core's coordinates over without the texture's
    // offset and length.
    measureOnMesh(place, context, getUvwSet(*texData), 1, 1, needsTangents);
    return place;
  }
  if (texData->projection == Uvw) {
    measureOnMesh(place, context, getUvwSet(*texData), invert(texData->lenx), invert(texData->leny), needsTangents);
    return place;
  }

  // Other projections are measured by two steps of a pixel along the surface. A texture in a space of its own is
  // measured there in other units.
  if (!needsTangents && mapper.hasOwnSpace()) return place;
  double const pixel = context.getPixelToWorldRatio({}, 1);
  // The formula gives a width but no tangents, so the steps are still needed for those. A slope of
  // 0.005 and a pixel of 2 units make a width of 0.01.
  if (Optional<Pos> const slope = getSlopeOnPlanes(*texData, mapper.getChannelData().normal); slope && !needsTangents) {
    place.width = *slope * float(pixel);
    return place;
  }
  ::Vector const normal = mapper.getChannelData().normal.GetNormalized();
  ::Vector const side = Cross(normal, std::abs(normal.x) < 0.7 ? ::Vector(1, 0, 0) : ::Vector(0, 1, 0)).GetNormalized();
  ::Vector const across = Cross(normal, side);
  // side and across are unit vectors at right angles to the normal and each other. The helper axis
  // changes when the normal comes close to x, since the cross product of nearly parallel vectors
  // almost vanishes.
  TextureSteps const steps(context, mapper);
  ::Vector const a = steps.get(side * pixel), b = steps.get(across * pixel);
  // Both steps count towards each coordinate: changes in u of 0.003 and 0.004 make a width of
  // 0.005.
  if (!mapper.hasOwnSpace())
    place.width = {float(std::sqrt(a.x * a.x + b.x * b.x)), float(std::sqrt(a.y * a.y + b.y * b.y)), 0};
  if (needsTangents) {
    // Along tangentU v stands still, along tangentV u does. The sign makes each point to where its
    // own coordinate grows: if u falls along side and v rises along across, tangentU is turned to
    // -side and tangentV stays with across.
    double const turn = a.x * b.y - b.x * a.y < 0 ? -1 : 1;
    place.tangentU = vectorCast<Dir>((side * b.y - across * a.y) * turn);
    place.tangentV = vectorCast<Dir>((across * a.x - side * b.x) * turn);
  }
  return place;
}

// On false the place is unchanged and the caller has to go through a mapper.
bool findPlaceOnMesh(MaterialPool const& pool, IShadeContext const& context, PlaceDetail detail, TexturePlace& place) {
  SharedMaterialTLS::SharedData const* const thread = pool.getSharedTls().getCurrentThreadData();
  // A set flag means that the thread's state is in use for some point, perhaps with coordinates
  // already resolved; only a mapper takes these into account.
  if (!thread || thread->resolver->flags || context.getHitType() != HitType::Surface) return false;
  TexData const* const texData = ShaderMapper::resolveTexData(pool, context, *thread->resolver);
  if (!texData || texData->projection != Uvw) return false;

  int const set = getUvwSet(*texData);
  float const scaleU = invert(texData->lenx), scaleV = invert(texData->leny);
  Pos const uvw = context.getUvw(set);
  // Must agree with what ShaderMapper stores for the same texture, or the image would shift
  // between the two ways. With offset 0.25 and length 0.5, 0.5 stays 0.5.
  place.uvw = {(uvw.x - float(texData->ox)) * scaleU, (uvw.y - float(texData->oy)) * scaleV, 0};
  if (detail != PlaceDetail::Coordinates)
    measureOnMesh(place, context, set, scaleU, scaleV, detail == PlaceDetail::Tangents);
  return true;
}

}
