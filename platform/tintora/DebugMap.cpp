/*
 * Shows one property of the hit, such as an id, a normal or a distance, as a colour for
 * inspection. Preparation copies the mode and the channel; evalColorImpl then picks the value by
 * mode, and the mono result is the mean of that colour. Ids are hashed to colours, directions are
 * either halved into 0 to 1 or shown raw, and bump is zero.
 */
#include "tintora/DebugMap.h"

#include "tintora/MapMath.h"
#include "tintora/Randomizer.h"

namespace Kestal {
namespace {

constexpr uint64_t WIRE_COLOR = 0x2dd2393af242361b;  // instance property

Rgb toColor(Pos const& p) { return {p.x, p.y, p.z}; }
Rgb toColor(Dir const& d) { return {d.x, d.y, d.z}; }
// Moves -1 to 1 into 0 to 1, so a component of -1 shows as 0 and one of 0 as 0.5.
Rgb toHalfColor(Dir const& d) { return {(d.x + 1) / 2, (d.y + 1) / 2, (d.z + 1) / 2}; }
// Sign extension comes first, so -1 is hashed as eight bytes of 0xff.
Rgb idColor(int id) { return MapMath::hashColor(uint64_t(int64_t(id))); }

// The normal in object space, its last axis turned around.
Rgb getObjectNormal(IShadeContext const& context) {
  AffineTm const worldToObject = context.getWorldToObjectTm();
  auto const& m = worldToObject.m;
  Dir rows[3] = {{m[0][0], m[0][1], m[0][2]}, {m[1][0], m[1][1], m[1][2]}, {m[2][0], m[2][1], m[2][2]}};
  // Columns of the adjugate are the cross products of the rows; transposed they multiply the normal.
  Dir columns[3] = {cross(rows[1], rows[2]), cross(rows[2], rows[0]), cross(rows[0], rows[1])};
  // The result is normalised later, so of the determinant only its sign matters: it turns the
  // normal round for a mirrored object. A flattened object has determinant 0 and keeps the scale
  // 1, which avoids a division by zero.
  float determinant = dot(rows[0], columns[0]), scale = determinant != 0 ? 1 / determinant : 1;
  Dir normal = context.getNormal(NormalType::Shading);
  Dir local =
      MapMath::normalized(Dir(dot(columns[0], normal), dot(columns[1], normal), dot(columns[2], normal)) * scale);
  return toHalfColor({local.x, local.y, -local.z});
}

}

void DebugMap::prepareForRendering() const {
  mMode = data.mode.get();
  mChannel = data.uvwChannel.get();
}

RgbAlpha DebugMap::evalColorImpl(IShadeContext const& context, MapCache*) const {
  using MapMath::grey;
  // Off a surface there is nothing to inspect: opaque black.
  if (context.getHitType() != HitType::Surface) return {{}, 1};
  auto getColor = [&]() -> Rgb {
    switch (mMode) {
      case Mode::primitiveType:
        return context.getTriangleVertices() ? Rgb(0, 1, 0) : Rgb(1, 0, 0);
      case Mode::meshComponent: {
        auto id = context.getMeshComponentId();
        // Red marks a hit without a component id; an id of 0 is a real one and gets its hash.
        return id ? idColor(*id) : Rgb(1, 0, 0);
      }
      case Mode::materialId:
        return MapMath::hashColor(MapMath::hashText(context.getMaterialName()));
      case Mode::primitiveId:
        return idColor(context.getPrimitiveIndex());
      case Mode::sourceNode: {
        auto* number = static_cast<uint64_t const*>(context.getUserPropertyImpl(0, Randomizer::SOURCE_NUMBER));
        return number ? MapMath::hashColor(*number) : Rgb();
      }
      case Mode::dUvw:
        return toColor(context.getDUvw(mChannel));
      case Mode::absDUvw:
        return grey(getLength(context.getDUvw(mChannel)));
      case Mode::pixelToWorld: {
        float ratio = context.getPixelToWorldRatio({}, 3);
        // A ratio of 0 makes the logarithm minus infinity, which the floor turns into -20. A
        // negative ratio gives NaN, which passes std::max and ends as 0 in finite.
        return {ratio, ratio / 100, std::max(std::log(ratio) / 5.2983174f, -20.f)};
      }
      case Mode::worldPosition:
        return toColor(vectorCast<Pos>(context.getWorldPosition()));
      case Mode::shadingNormal:
        return toHalfColor(context.getNormal(NormalType::Shading));
      case Mode::geometryNormal:
        return toHalfColor(context.getNormal(NormalType::Geometry));
      case Mode::dotProductShading: {
        // The difference is taken before the cast to Dir, so large coordinates cancel out while
        // they are still WorldPos.
        WorldPos way = context.getCameraPosition() - context.getWorldPosition();
        return grey(std::abs(dot(context.getNormal(NormalType::Shading), MapMath::normalized(vectorCast<Dir>(way)))));
      }
      case Mode::zDepth:
        return grey(float(getLength(context.getCameraPosition() - context.getWorldPosition())));
      case Mode::backsideHit:
        return grey(context.isBacksideHit() ? 1 : 0);
      case Mode::tangent:
        // Not halved like the normals: negative components stay negative in the result.
        return toColor(MapMath::normalized(context.getBumpBase(mChannel).getColumn(0)));
      case Mode::objectSpaceNormal:
        return getObjectNormal(context);
      case Mode::objectGradient: {
        Pos place = context.getPositionRelativeToObj();
        return {1 - place.x, place.y, 1 - place.z};
      }
      case Mode::wireColor: {
        auto* color = static_cast<Rgb const*>(context.getUserPropertyImpl(0, WIRE_COLOR));
        return color ? *color : Rgb();
      }
      case Mode::uvw:
        return toColor(context.getUvw(mChannel));
      case Mode::subPrimitiveId:
        return idColor(context.getSubPrimitiveIndex());
    }
    KESTAL_STOP();
  };
  // Each channel that is NaN or infinite becomes 0 by itself; the others keep their values, which
  // may lie outside 0 to 1.
  return MapMath::finite(RgbAlpha(getColor(), 1));
}
MonoAlpha DebugMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return MapMath::meanOf(evalColorImpl(context, cache));
}
Dir DebugMap::evalBumpImpl(IShadeContext const&, MapCache*) const { return {}; }

}
