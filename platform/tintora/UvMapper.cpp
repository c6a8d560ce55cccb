/*
 * Turns a shade point into picture coordinates and the width that a pixel covers in them. map
 * takes the coordinates from the environment direction, a UV channel or the position in space, as
 * the mode says. Pictures go on through mapCoordinates, which transforms and wraps them; positions
 * are transformed but not wrapped. prepareForRendering has to run before, since the mapping reads
 * its copy of the settings.
 */
#include "tintora/UvMapper.h"

#include "tintora/MapMath.h"

namespace Kestal {
namespace {

using MapMath::PI;

// The direction of (u, v) is (cos 2 pi u sin pi v, cos pi v, sin 2 pi u sin pi v).
Pos mapSpherical(Dir const& d) {
  // atan2 gives -0.5 to 0.5 of a turn, and the negative half moves up by one: direction (0, 0, -1)
  // gives -0.25 and so 0.75.
  float u = std::atan2(d.z, d.x) / (2 * PI);
  return {u < 0 ? u + 1 : u, std::atan2(std::sqrt(d.x * d.x + d.z * d.z), d.y) / PI, 0};  // exact near the poles, too
}

// A horizontal cross: four columns, three rows; the middle row holds the sides, the second column top and bottom.
Pos mapCross(Dir const& d) {
  float x = std::abs(d.x), y = std::abs(d.y), z = std::abs(d.z);
  auto cell = [](int column, int row, float s, float t) {
    return Pos((column + (s + 1) / 2) / 4, (row + (t + 1) / 2) / 3, 0);
  };
  // The longest component picks the cell, and dividing by it brings the other two into -1 to 1.
  // Direction (0, 0, 1) lands in the middle of cell (1, 1), at (1.5 / 4, 1.5 / 3) = (0.375, 0.5).
  if (y >= x && y >= z) return d.y > 0 ? cell(1, 2, d.x / y, -d.z / y) : cell(1, 0, d.x / y, d.z / y);
  if (z >= x) return d.z > 0 ? cell(1, 1, d.x / z, d.y / z) : cell(3, 1, -d.x / z, d.y / z);
  return d.x > 0 ? cell(2, 1, -d.z / x, d.y / x) : cell(0, 1, d.z / x, d.y / x);
}

// A photographed mirror ball: the direction behind the ball is its rim.
Pos mapMirrorBall(Dir const& d) {
  // The length of d + (0, 0, 1), the ball's normal halfway between the view and the reflection,
  // for a d of unit length. The lower limit keeps the divisor above 0.
  float length = std::sqrt(std::max(2 * (1 + d.z), 1e-12f));
  return {0.5f + d.x / length / 2, 0.5f + d.y / length / 2, 0};
}

// Brings v into 0 to 1 and says whether the picture has anything there; only NoTiling can say no,
// and it leaves v as it is.
bool wrap(UvMapper::WrapMode mode, float& v) {
  switch (mode) {
    case UvMapper::WrapMode::NoTiling:
      return v >= 0 && v <= 1;
    case UvMapper::WrapMode::Repeat:
      v -= std::floor(v);
      return true;
    case UvMapper::WrapMode::Mirror:
      // Folds with a period of 2: 1.25 becomes |1.25 - 2| = 0.75, and -0.25 becomes 0.25.
      v = std::abs(v - 2 * std::floor(v / 2 + 0.5f));
      return true;
    default:
      v = MapMath::clamp01(v);
      return true;
  }
}

}

void UvMapper::prepareForRendering() const {
  // Lets mapCoordinates skip the matrix where transform would change nothing but the footprint's
  // signs.
  bool const isPlain = data.uvTransform.get() == AffineTm() && data.blur.get() == 1;
  // Values go in by position, so their order has to follow the fields of Prepared.
  mPrepared = {data.wrapU.get(),
               data.wrapV.get(),
               data.enviroMode.get(),
               data.uvTransform.get(),
               data.rotateEnviro.get(),
               data.mode.get(),
               data.blur.get(),
               data.uvwMapChannel.get(),
               data.dome.origin.get(),
               data.dome.radius.get(),
               data.dome.cameraHeight.get(),
               isPlain};
}

Pos UvMapper::mapEnvironment(IShadeContext const& context) const {
  if (mPrepared.enviroMode == EnviroMapping::Screen) {
    Vector2 place = context.unprojectPoint({});
    Pixel size = context.getImageSize();
    return {place.x / float(std::max(size.x, 1)), place.y / float(std::max(size.y, 1)), 0};
  }
  Dir direction = MapMath::normalized(context.getRay().direction);
  if (mPrepared.enviroMode == EnviroMapping::Dome) {
    // The picture covers a ground disc and the half sphere above it, seen from the height of the camera that took it.
    Pos from = vectorCast<Pos>(context.getCameraPosition()) - mPrepared.domeOrigin;
    float radius = mPrepared.domeRadius;
    Dir start = vectorCast<Dir>(from);
    float b = dot(start, direction), c = dot(start, start) - radius * radius;
    // Inside the sphere c is negative, so the root is real and t is the one crossing ahead. With
    // radius 10 and the camera 2 above the origin looking straight down, b = -2, c = -96 and t =
    // 12; the ground at 2 is nearer and wins.
    float t = c < 0 ? -b + std::sqrt(b * b - c) : radius;
    float ground = direction.y < 0 ? -start.y / direction.y : -1;
    Dir hit = start + direction * (ground > 0 && ground < t ? ground : t);
    direction = MapMath::normalized(hit - Dir(0, mPrepared.domeCameraHeight, 0));
  }
  // rotateEnviro counts whole turns: 0.25 takes (1, 0, 0) to (0, 0, 1), which moves u of the
  // spherical picture from 0 to 0.25.
  float turn = 2 * PI * mPrepared.rotateEnviro, s = std::sin(turn), k = std::cos(turn);
  Dir turned(k * direction.x - s * direction.z, direction.y, s * direction.x + k * direction.z);
  switch (mPrepared.enviroMode) {
    case EnviroMapping::Cross:
      return mapCross(turned);
    case EnviroMapping::MirrorBall:
      return mapMirrorBall(turned);
    // Dome ends here as well, with the direction corrected above.
    default:
      return mapSpherical(turned);
  }
}

UvMapper::Result UvMapper::map(IShadeContext const& context) const {
  Mode const mode = mPrepared.mode;
  bool const isSky = context.getHitType() == HitType::Environment, isFiltered = mPrepared.blur > 0;
  // An environment forced onto a surface gets no footprint, and neither does anything at a blur of
  // 0.
  if (mode == Mode::forceEnviro || (mode == Mode::uvw && isSky))
    return mapCoordinates(mapEnvironment(context), isSky && isFiltered ? context.getDUvw(0) : Pos());
  if (mode == Mode::uvw)
    return mapCoordinates(context.getUvw(mPrepared.channel), isFiltered ? context.getDUvw(mPrepared.channel) : Pos());

  // Wrapping belongs to pictures, not to positions in space.
  float const width = isFiltered ? context.getPixelToWorldRatio({}, 1) : 0;
  Pos const place = mode == Mode::local ? context.getLocalPosition() : vectorCast<Pos>(context.getWorldPosition());
  return transform(place, {width, width, width});
}

UvMapper::Result UvMapper::mapCoordinates(Pos const& uvw, Pos const& dUvw) const {
  Result result =
      mPrepared.isPlain ? Result{uvw, {std::abs(dUvw.x), std::abs(dUvw.y), std::abs(dUvw.z)}} : transform(uvw, dUvw);
  // Both calls are made before the results are joined; a direct && would leave v unwrapped where u
  // lies outside.
  bool const inU = wrap(mPrepared.wrapU, result.uvw.x), inV = wrap(mPrepared.wrapV, result.uvw.y);
  result.inside = inU && inV;
  return result;
}

// The footprint has no direction of its own.
UvMapper::Result UvMapper::transform(Pos const& uvw, Pos const& d) const {
  auto const& m = mPrepared.uvTransform.m;
  auto const spread = [&](int row) {
    // Absolute values keep the parts from cancelling: turned by 45 degrees, a footprint of 0.01
    // each way gives 0.014, where signed sums could give 0.
    return (std::abs(m[row][0] * d.x) + std::abs(m[row][1] * d.y) + std::abs(m[row][2] * d.z)) * mPrepared.blur;
  };
  return {mPrepared.uvTransform.transformPoint(uvw), {spread(0), spread(1), spread(2)}};
}

void UvMapper::computeTriangleDUvw(Dir& dU, Dir& dV, StaticArray<Pos, 3> const& vertices,
                                   StaticArray<Pos, 3> const& uvws) {
  Dir e1 = vectorCast<Dir>(vertices[1] - vertices[0]), e2 = vectorCast<Dir>(vertices[2] - vertices[0]);
  Pos t1 = uvws[1] - uvws[0], t2 = uvws[2] - uvws[0];
  // Solves e1 = t1.x * dU + t1.y * dV and the same for e2. Edges of 2 lengths that each cover 0.5
  // of u or v alone give vectors 4 long, the way for a whole unit.
  float determinant = t1.x * t2.y - t2.x * t1.y;
  dU = dV = {};
  // Triangles without area in UV, or with so little that the inverse overflows, keep zero vectors.
  if (determinant == 0 || !std::isfinite(1 / determinant)) return;
  dU = (e1 * t2.y - e2 * t1.y) * (1 / determinant);
  dV = (e2 * t1.x - e1 * t2.x) * (1 / determinant);
}

}
