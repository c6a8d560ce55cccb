/*
 * Answers a core map's questions about a shade point from texture coordinates and flags, with no
 * scene behind it. Without the environment flag the point lies on a flat unit square; with it, the
 * coordinates become a direction and the point lies on a unit sphere. Host volume data, when
 * present, takes over the position and the hit type and ends the isolated state. Questions about
 * mesh, material and light get fixed, neutral answers.
 */
#include "materials/maps/C4DPreviewShadeContext.h"

#include <cmath>
#include <numbers>

#include "cinema/VolumeData.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {
constexpr int PREVIEW_SIZE = 256;

// The offset goes into the fourth column, narrowed from world precision to float.
AffineTm makeTranslation(WorldPos const& offset) {
  AffineTm matrix;
  matrix.m[0][3] = float(offset.x);
  matrix.m[1][3] = float(offset.y);
  matrix.m[2][3] = float(offset.z);
  return matrix;
}
}

// Volume data is taken from the channel only if the flag asks for it; otherwise the pointer is
// null and the coordinates decide. It is a bare pointer, so the context must not outlive the data.
C4DPreviewShadeContext::C4DPreviewShadeContext(ChannelData const& channel, Flags<Flag> flags)
    : mUvw(Converter::toPos(channel.position)),
      mDuvw(Converter::toPos(channel.delta)),
      mFlags(flags),
      mVolumeData(flags.has(Flag::HostVolumeData) ? channel.vd : nullptr) {}
C4DPreviewShadeContext::C4DPreviewShadeContext(Pos const& uvw, Dir const& duvw, Flags<Flag> flags)
    : mUvw(uvw), mDuvw(vectorCast<Pos>(duvw)), mFlags(flags) {}

bool C4DPreviewShadeContext::isEnvironment() const { return mFlags.has(Flag::Environment); }

// The texture coordinates are longitude and latitude of a look into the environment.
Dir C4DPreviewShadeContext::getEnvironmentDirection() const {
  // The first coordinate goes once around, the second from pole to pole. (0.25, 0.5) gives
  // longitude and latitude of half pi and so the direction (0, 0, 1); a second coordinate of 0
  // gives (0, 1, 0) whatever the first one is.
  constexpr float PI = std::numbers::pi_v<float>;
  float const longitude = 2 * PI * mUvw.x, latitude = PI * mUvw.y, across = std::sin(latitude);
  return {std::cos(longitude) * across, std::cos(latitude), std::sin(longitude) * across};
}

// --- the ray and the hit ---

WorldRay C4DPreviewShadeContext::getRay() const { return {getWorldPosition(), -getNormal(NormalType::Shading)}; }
RayType C4DPreviewShadeContext::getRayType() const { return RayType::direct; }
int C4DPreviewShadeContext::getRayDepth() const { return 0; }
Float4 C4DPreviewShadeContext::getWeight() const { return {{1, 1, 1, 1}}; }
// With volume data the point counts as part of a larger hit, and the flag has no effect.
bool C4DPreviewShadeContext::isIsolatedMapRender() const { return mFlags.has(Flag::IsolatedMap) && !mVolumeData; }
bool C4DPreviewShadeContext::isIsolatedMapRenderStrict() const { return isIsolatedMapRender(); }

int C4DPreviewShadeContext::getHitType() const {
  // Volume data decides alone when it is there: a missing hit object then means a surface, even if
  // the environment flag is set.
  bool const isSky =
      mVolumeData ? mVolumeData->hitObject && mVolumeData->hitObject->type == RayObjectType::Sky : isEnvironment();
  return isSky ? HitType::Environment : HitType::Surface;
}
bool C4DPreviewShadeContext::isBacksideHit() const { return false; }
float C4DPreviewShadeContext::getRefractionIor() const { return 1; }
bool C4DPreviewShadeContext::isFiltered() const { return true; }

WorldPos C4DPreviewShadeContext::getWorldPosition() const {
  // The host's position comes before the flag. The environment direction has length 1, so it
  // serves as a point on the sphere; on the square the coordinates are the position.
  if (mVolumeData) return vectorCast<WorldPos>(mVolumeData->position);
  return isEnvironment() ? vectorCast<WorldPos>(getEnvironmentDirection()) : vectorCast<WorldPos>(mUvw);
}
Pos C4DPreviewShadeContext::getLocalPosition() const { return vectorCast<Pos>(getWorldPosition()); }
Pos C4DPreviewShadeContext::getLocalCoords() const { return getLocalPosition(); }
Pos C4DPreviewShadeContext::getPositionRelativeToObj() const {
  if (!isEnvironment()) return getLocalCoords();
  // Brings the sphere from -1..1 to 0..1. The normal points against the look, so looking along (0,
  // 1, 0) gives (0.5, 1, 0.5).
  return Pos(0.5f, 0.5f, 0.5f) - vectorCast<Pos>(getNormal(NormalType::Shading)) * 0.5f;
}
Dir C4DPreviewShadeContext::getNormal(int) const {
  // Faces the viewer in both cases: inwards on the sphere, towards negative z on the square.
  // getRay negates it to get the direction of the look.
  return isEnvironment() ? -getEnvironmentDirection() : Dir(0, 0, -1);
}
Matrix33 C4DPreviewShadeContext::getBumpBase(int) const {
  // The columns are u, v and the normal, here as in the environment case, so the last one has to
  // agree with getNormal.
  if (!isEnvironment()) return {{{-1, 0, 0}, {0, 1, 0}, {0, 0, -1}}};
  Dir const normal = getNormal(NormalType::Shading);
  // A cross product of parallel vectors vanishes and could not be normalised, so near the z axis
  // the x axis helps out. For the normal (0, 0, 1) this gives v = (0, 1, 0) and u = (1, 0, 0).
  Dir const helper = std::abs(normal.z) > 0.999f ? Dir(1, 0, 0) : Dir(0, 0, 1);
  Dir const v = getNormalized(cross(normal, helper)), u = getNormalized(cross(v, normal));
  return {{{u.x, v.x, normal.x}, {u.y, v.y, normal.y}, {u.z, v.z, normal.z}}};
}
Pos C4DPreviewShadeContext::getUvw(int) const { return mUvw; }
Pos C4DPreviewShadeContext::getDUvw(int) const { return mDuvw; }

// --- there is no mesh, no material and no light ---

int C4DPreviewShadeContext::getPrimitiveIndex() const { return 0; }
int C4DPreviewShadeContext::getSubPrimitiveIndex() const { return 0; }
Optional<int> C4DPreviewShadeContext::getMeshComponentId() const { return {}; }
Optional<StaticArray<Pos, 3>> C4DPreviewShadeContext::getTriangleVertices() const { return {}; }
Optional<StaticArray<Pos, 3>> C4DPreviewShadeContext::getTriangleUvws(int) const { return {}; }
int C4DPreviewShadeContext::getRayIntersections(WorldRay const&, float, int, ExcludedNodes const*,
                                                Stack<RayIntersection>&) const {
  // Nothing is ever hit, and the output stack stays as it was.
  return 0;
}
Float4 C4DPreviewShadeContext::shadowTransmission(WorldPos const&, int) const { return {{1, 1, 1, 1}}; }
int C4DPreviewShadeContext::getMaterialId() const { return 0; }
String C4DPreviewShadeContext::getMaterialName() const { return "PreviewMaterial"; }
int C4DPreviewShadeContext::getMaterialGBufferId() const { return 0; }
BsdfComponents C4DPreviewShadeContext::forwardBsdfCos(Dir const&) const { return {}; }
OpaqueHandle C4DPreviewShadeContext::getSourceNode() const { return NO_SOURCE; }
IGeometryObject const* C4DPreviewShadeContext::getObject() const { return nullptr; }
IInstance const* C4DPreviewShadeContext::getInstance() const { return nullptr; }
void const* C4DPreviewShadeContext::getUserPropertyImpl(int, uint64_t) const { return nullptr; }
// The colour comes back unchanged, whatever is excluded.
Rgb C4DPreviewShadeContext::colorUnMap(Rgb const& color, Flags<ColorUnMap>) const { return color; }
float C4DPreviewShadeContext::getTime() const { return 0; }
// A constant, so that maps which draw random numbers give the same result at each sampling.
float C4DPreviewShadeContext::generateRandom() const { return 0; }
Vector2 C4DPreviewShadeContext::generateRandom2() const { return {}; }

// --- a unit square, or a unit sphere around the camera ---

Vector2 C4DPreviewShadeContext::unprojectPoint(Optional<WorldPos> const& point) const {
  // Without a point the texture coordinates stand in. (0.5, 0.25) lands on pixel (128, 64); the
  // third component is ignored.
  Pos const shown = point ? vectorCast<Pos>(*point) : mUvw;
  return {shown.x * PREVIEW_SIZE, shown.y * PREVIEW_SIZE};
}
float C4DPreviewShadeContext::getPixelToWorldRatio(Optional<WorldPos> const&, float) const {
  // One pixel of the image spread over a length of 1, to match unprojectPoint. Neither the point
  // nor the scale changes it.
  return 1.f / PREVIEW_SIZE;
}
Pixel C4DPreviewShadeContext::getImageSize() const { return {PREVIEW_SIZE, PREVIEW_SIZE}; }
WorldPos C4DPreviewShadeContext::getCameraPosition() const {
  // In front of the middle of the square, or in the centre of the sphere.
  return isEnvironment() ? WorldPos() : WorldPos(0.5, 0.5, -1);
}
// The camera is never turned, so the two matrices are opposite shifts.
AffineTm C4DPreviewShadeContext::getWorldToCameraTm() const { return makeTranslation(-getCameraPosition()); }
AffineTm C4DPreviewShadeContext::getCameraToWorldTm() const { return makeTranslation(getCameraPosition()); }
AffineTm C4DPreviewShadeContext::getWorldToObjectTm() const { return {}; }
AffineTm C4DPreviewShadeContext::getObjectToWorldTm() const { return {}; }
BoundingBox<Pos> C4DPreviewShadeContext::getObjectBbox() const {
  return {isEnvironment() ? Pos(-1, -1, -1) : Pos(), Pos(1, 1, 1)};
}
BoundingBox<Pos> C4DPreviewShadeContext::getSceneBbox() const { return getObjectBbox(); }

}
