/*
 * Reads its inputs at a surface point through projections along three axes and blends them by how
 * squarely the surface faces each axis. prepareForRendering folds size, offset, rotation and
 * reference into matrices and has to run before the evaluations. These go through blendInputs,
 * which builds a Surface, weighs the axes and asks the inputs with projected coordinates in place
 * of the point's own.
 */
#include "tintora/TriplanarMap.h"

#include "tintora/MapMath.h"
#include "tintora/UvwShadeContext.h"

namespace Kestal {

namespace {

// As the host turns its objects.
AffineTm makeRotation(Dir const& angles) {
  float const ch = std::cos(angles.x), sh = std::sin(angles.x), cp = std::cos(angles.y), sp = std::sin(angles.y);
  float const cb = std::cos(angles.z), sb = std::sin(angles.z);
  Dir const right(ch, 0, sh), up(sh * sp, cp, -ch * sp);  // before the bank turns them
  Dir const x = right * cb - up * sb, y = right * sb + up * cb, z(-sh * cp, sp, ch * cp);
  // The turned axes are the columns: a heading of 90 degrees takes x to (0, 0, 1) and z to (-1, 0,
  // 0).
  return {{{x.x, y.x, z.x, 0}, {x.y, y.y, z.y, 0}, {x.z, y.z, z.z, 0}}};
}

// What a direction across planes becomes in the space that the inverse of this matrix leads to.
Dir transformNormal(AffineTm const& inverse, Dir const& n) {
  // Summing down the columns multiplies by the transpose, which keeps a normal perpendicular to
  // its plane under uneven scaling. The length is not restored, so callers may rely on signs and
  // proportions alone.
  auto const& m = inverse.m;
  auto const column = [&](int i) { return m[0][i] * n.x + m[1][i] * n.y + m[2][i] * n.z; };
  return {column(0), column(1), column(2)};
}

float getComponent(Dir const& d, TriplanarMap::Axis axis) {
  switch (axis) {
    case TriplanarMap::Axis::X:
      return d.x;
    case TriplanarMap::Axis::Y:
      return d.y;
    case TriplanarMap::Axis::Z:
      return d.z;
    case TriplanarMap::Axis::NegX:
      return -d.x;
  }
  return 0;
}

}

void TriplanarMap::prepareForRendering() const {
  StaticArray<ColorOrMap, 3> const inputs = data.inputs.get();
  bool const isSingle = data.singleInput.get();
  for (int i = 0; i < 3; ++i) mPrepared.inputs[i] = ColorOrMap::Evaluator(inputs[isSingle ? 0 : i]);
  mPrepared.axes = data.projectedAxes.get();
  mPrepared.blend = ColorOrMap::Evaluator(data.blend.get());
  mPrepared.space = data.space.get();

  // A texture of no size shows one place everywhere.
  float const size = data.size.get(), scale = size != 0 ? 1 / size : 0;
  Dir const offset = data.offset.get();
  AffineTm place = makeRotation(data.rotation.get());
  place.m[0][3] = offset.x, place.m[1][3] = offset.y, place.m[2][3] = offset.z;
  if (mPrepared.space == Space::World) place = data.reference.get() * place;
  // Undoes the placement first, then scales: with size 100, offset 50 along x and no rotation, x =
  // 300 becomes (300 - 50) / 100 = 2.5.
  mPrepared.toTexture = AffineTm{{{scale, 0, 0, 0}, {0, scale, 0, 0}, {0, 0, scale, 0}}} * place.inverse();
  // Kept without the scale, which changes no proportions of a normal and may be 0.
  mPrepared.fromTexture = place;
}

// The shade point as the texture's space sees it.
struct TriplanarMap::Surface {
  Surface(IShadeContext const& context, Prepared const& p) {
    bool const isLocal = p.space == Space::Local;
    toTexture = isLocal ? p.toTexture * context.getWorldToObjectTm() : p.toTexture;
    position = vectorCast<Dir>(isLocal ? p.toTexture.transformPoint(context.getLocalPosition())
                                       : p.toTexture.transformPoint(vectorCast<Pos>(context.getWorldPosition())));
    // The side that the surface faces itself, whatever side is seen.
    Dir n = context.getNormal(NormalType::Host);
    if (std::isnan(n.x)) n = context.getNormal(NormalType::Shading);
    if (dot(n, context.getNormal(NormalType::Geometry)) < 0) n = -n;
    // Object to world is the inverse of the way the normal goes here, as transformNormal expects.
    if (isLocal) n = transformNormal(context.getObjectToWorldTm(), n);
    normal = transformNormal(p.fromTexture, n);
    pixel = context.getPixelToWorldRatio({}, 1);
  }

  TexturePlace project(StaticArray<Axis, 3> const& axes) const {
    // The same sign goes into u's position and its slope, so that bumps agree with the image on
    // both sides. For axes (Z, Y, X) and z = 0.3, u is 0.3 on a surface facing +X and -0.3 on one
    // facing -X.
    float const side = getComponent(normal, axes[2]) < 0 ? -1 : 1;
    auto const getSlope = [&](Axis axis) {  // how the coordinate grows in the world
      // The chosen row of the matrix is the gradient of that coordinate; its length times the
      // pixel's width gives the footprint.
      auto const& m = toTexture.m;
      return Dir(getComponent({m[0][0], m[1][0], m[2][0]}, axis), getComponent({m[0][1], m[1][1], m[2][1]}, axis),
                 getComponent({m[0][2], m[1][2], m[2][2]}, axis));
    };
    Dir const u = getSlope(axes[0]) * side, v = -getSlope(axes[1]);
    return {{getComponent(position, axes[0]) * side, -getComponent(position, axes[1]), 0},
            {getLength(u) * pixel, getLength(v) * pixel, 0},
            u,
            v};
  }

  AffineTm toTexture;  // from the world
  Dir position, normal;
  float pixel = 0;
};

template<class Value>
Value TriplanarMap::blendInputs(IShadeContext const& context, MapCache* cache, Query<Value> query) const {
  Prepared const& p = mPrepared;
  if (context.getHitType() != HitType::Surface) return (p.inputs[0].*query)(context, cache);

  // An input begins where the surface turns to its axis, so nothing jumps where the surface turns away.
  Surface const surface(context, p);
  float facing[3], most = 0;
  for (int i = 0; i < 3; ++i) {
    facing[i] = std::abs(getComponent(surface.normal, p.axes[i][2]));
    most = std::max(most, facing[i]);
  }
  // The axis faced most gets exactly this width as its share, so the lower limit keeps the sum
  // above 0 even for a blend of 0.
  float const width = std::max(MapMath::clamp01(p.blend.evalMono(context, cache).value), 1e-4f);
  Value result{};
  float sum = 0;
  for (int i = 0; i < 3; ++i) {
    // Facings 0.8, 0.6 and 0 with a blend of 0.5 give shares 0.5, 0.25 and 0; squared and divided
    // by their sum they weigh 0.8, 0.2 and 0. Without a usable normal all three count alike.
    float const share = most > 0 ? std::max(facing[i] / most - 1 + width, 0.f) : 1;
    if (share == 0) continue;
    sum += share * share;
    UvwShadeContext const point(context, surface.project(p.axes[i]));
    // Dividing by the sum so far makes a running weighted mean: the first input that counts enters
    // with weight 1, the second in the example above with 0.0625 / 0.3125 = 0.2. The caller's
    // cache is not handed on, as one input may be read at several places here.
    result = MapMath::mix(result, (p.inputs[i].*query)(point, nullptr), share * share / sum);
  }
  return MapMath::finite(result);
}

RgbAlpha TriplanarMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  return blendInputs(context, cache, &ColorOrMap::Evaluator::evalColor);
}
MonoAlpha TriplanarMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return blendInputs(context, cache, &ColorOrMap::Evaluator::evalMono);
}
Dir TriplanarMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  Dir const bump = blendInputs(context, cache, &ColorOrMap::Evaluator::evalBump);
  // Planes lie askew to the surface; only what runs along it bends the normal.
  Dir const normal = context.getNormal(NormalType::Shading);
  return bump - normal * dot(normal, bump);
}

}
