/*
 * Turns the colours of a normal texture into a change of the surface normal. evalBumpImpl decodes
 * the colour, lets toWorld bring it from its space into the world, and returns the difference to
 * the surface normal, added to that of an ordinary bump map. For tangent space, findTangents
 * supplies the directions of the texture. evalColorImpl gives the decoded normal as a colour
 * instead.
 */
#include "materials/maps/NormalMap.h"

#include <cmath>

#include "materials/maps/TextureSteps.h"
#include "renderer/MaterialPool.h"
#include "tintora/MapMath.h"

namespace Kestal::Nubrix {

namespace {

// Along growing u and v.
struct Tangents {
  Dir u, v;
};

// With host shading the directions come from the texture mapping, otherwise from the context's
// bump base. They are normalised so that the scale of the texture does not change the strength.
Tangents findTangents(IShadeContext const& context, MaterialPool* pool) {
  if (pool && !pool->getFlags().has(MaterialPool::Flag::NoHostShading)) {
    ShaderMapper mapper(*pool, context, nullptr);
    TexturePlace const place = findTexturePlace(context, mapper, true);
    return {MapMath::normalized(place.tangentU), MapMath::normalized(place.tangentV)};
  }
  Matrix33 const base = context.getBumpBase(0);
  return {MapMath::normalized(base.getColumn(0)), MapMath::normalized(base.getColumn(1))};
}

// Normals go the way of planes, not of directions. Their length, the strength of the bump, stays.
Dir transformNormal(Dir const& normal, AffineTm const& worldToObject) {
  // Multiplies by the transpose of the matrix. For an object stretched to twice its size in x,
  // m[0][0] is 0.5, so (1, 1, 0) turns towards (0.5, 1, 0) and keeps its length of about 1.41.
  auto const& m = worldToObject.m;
  Dir const turned(m[0][0] * normal.x + m[1][0] * normal.y + m[2][0] * normal.z,
                   m[0][1] * normal.x + m[1][1] * normal.y + m[2][1] * normal.z,
                   m[0][2] * normal.x + m[1][2] * normal.y + m[2][2] * normal.z);
  return MapMath::normalized(turned) * getLength(normal);
}

}

Dir NormalMap::decode(Rgb const& color) const {
  // With a scale of 2 and an offset of -1, a channel of 0.5 becomes 0 and 1 stays 1. The swap
  // comes last, so scale and offset belong to the colour channels, not to the axes.
  Float4 const &scale = mData.scale, &offset = mData.offset;
  Dir normal(color.r * scale[0] + offset[0], color.g * scale[1] + offset[1], color.b * scale[2] + offset[2]);
  if (mData.swap) std::swap(normal.x, normal.y);
  return normal;
}

RgbAlpha NormalMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  if (!mData.normals.map) return {{0.5f, 0.5f, 1}, 1};
  Rgb const color = mData.normals.evalColor(context, cache).getRgb();
  Dir const normal = decode(color);
  // x and y go from the range -1 to 1 back to 0 to 1; blue is taken from the texture unchanged.
  return MapMath::finite(RgbAlpha({(normal.x + 1) / 2, (normal.y + 1) / 2, color.b}, 1));
}
MonoAlpha NormalMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return {evalColorImpl(context, cache).getRgb().getMean(), 1};
}

Dir NormalMap::toWorld(Dir const& decoded, Dir const& normal, IShadeContext const& context) const {
  if (mData.space == NormalMapData::Tangent) {
    Tangents const tangents = findTangents(context, mPool);
    return tangents.u * decoded.x + tangents.v * decoded.y + normal * decoded.z;
  }
  // The texture tells the normals of the front; the point has that of the side that is seen.
  Dir const seen = context.isBacksideHit() ? -decoded : decoded;
  return mData.space == NormalMapData::Object ? transformNormal(seen, context.getWorldToObjectTm()) : seen;
}

Dir NormalMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  Dir const bump = mData.bump.evalBump(context, cache) * mData.bumpMultiplier;
  if (!mData.normals.map || context.getHitType() != HitType::Surface) return MapMath::finite(bump);

  Dir normal = context.getNormal(NormalType::Host);
  // A host normal that is not a number would spoil the whole sum, so the shading normal takes its
  // place.
  if (std::isnan(normal.x)) normal = context.getNormal(NormalType::Shading);
  Dir const decoded = decode(mData.normals.evalColor(context, cache).getRgb());
  // A decoded (0, 0, 1) in tangent space gives the normal itself, so the difference is 0 and just
  // the bump remains.
  return MapMath::finite(bump + toWorld(decoded, normal, context) - normal);
}

void NormalMap::detachFromRenderContext(MaterialPool* pool) {
  AbstractCinemaMap::detachFromRenderContext(pool);
  mData.normals = mData.bump = ColorOrMap::Evaluator(ColorOrMap());
}

}
