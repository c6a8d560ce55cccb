/*
 * Answers the questions of maps and shaders about one point from the hit, the ray, the instance
 * and the frozen scene. Surface points carry a hit; environment lookups and points in a volume do
 * not, and nearly each answer has a fallback for them, with a second one where there is no
 * instance either. Questions about light go to the integrator's services when they were set, and
 * get a simple answer otherwise. Texture coordinates and their footprint are remembered for the
 * last channel asked.
 */
#include "nubrixcore/src/materials/ShadeContext.h"

#include "nubrixcore/src/frame/PostProcess.h"
#include "nubrixcore/src/materials/MaterialCompile.h"
#include "tintora/Randomizer.h"

namespace Kestal::Nubrix {

namespace {

// A frame around the normal for surfaces without usable texture coordinates.
Matrix33 makeFrame(Dir const& normal) {
  // The cross product with z vanishes when the normal is nearly parallel to it, so x takes over
  // there. For normal (0, 0, 1) this gives v = (0, 1, 0) and u = (1, 0, 0).
  Dir helper = std::abs(normal.z) > 0.999f ? Dir(1, 0, 0) : Dir(0, 0, 1);
  Dir v = toUnit(cross(normal, helper)), u = toUnit(cross(v, normal));
  // The columns are u, v and the normal, so the matrix leads from the local frame to that of the
  // normal.
  return {{{u.x, v.x, normal.x}, {u.y, v.y, normal.y}, {u.z, v.z, normal.z}}};
}

}

ShadeContext::ShadeContext(FrozenScene const& scene, CameraSample const& camera, Ray const& ray, Hit const& hit,
                           RayType rayType, int depth, Sampler& sampler)
    : mScene(scene),
      mCamera(camera),
      mRay(ray),
      mHit(&hit),
      mInstance(&scene.geometry.getInstance(hit)),
      mSampler(sampler),
      mNormal(hit.normal),
      mHitType(HitType::Surface),
      mDepth(depth),
      mRayType(rayType) {}

// mHit stays null, which is how the other methods recognise a point off the surfaces. The normal
// looks back along the ray, and a negative instance index means none.
ShadeContext::ShadeContext(FrozenScene const& scene, CameraSample const& camera, Ray const& ray, int hitType,
                           RayType rayType, int depth, Sampler& sampler, int instance)
    : mScene(scene),
      mCamera(camera),
      mRay(ray),
      mInstance(instance < 0 ? nullptr : &scene.instances[instance]),
      mSampler(sampler),
      mNormal(-ray.direction),
      mHitType(hitType),
      mDepth(depth),
      mRayType(rayType) {}

Pos ShadeContext::getPoint() const {
  if (mHit) return mHit->position;
  // The environment has no place of its own: the point lies one direction vector away from the
  // camera, wherever the ray began.
  if (mHitType == HitType::Environment) return mScene.camera.getPosition() + vectorCast<Pos>(mRay.direction);
  return mRay.origin + vectorCast<Pos>(mRay.direction * mRay.maxDistance);
}

WorldRay ShadeContext::getRay() const { return {vectorCast<WorldPos>(mRay.origin), mRay.direction}; }
WorldPos ShadeContext::getWorldPosition() const { return vectorCast<WorldPos>(getPoint()); }
Pos ShadeContext::getLocalPosition() const { return getWorldToObjectTm().transformPoint(getPoint()); }

Pos ShadeContext::getPositionRelativeToObj() const {
  BoundingBox<Pos> box = getObjectBbox();
  if (!box.isFinite()) return {};
  Pos place = getLocalPosition() - box.min, size = box.max - box.min;
  // Each axis runs from 0 to 1 across the box: 1 in a box from 0 to 4 gives 0.25. A flat side
  // gives 0 instead of a division by zero.
  auto share = [](float part, float whole) { return whole > 0 ? std::clamp(part / whole, 0.f, 1.f) : 0; };
  return {share(place.x, size.x), share(place.y, size.y), share(place.z, size.z)};
}

Dir ShadeContext::getNormal(int normalType) const {
  if (!mHit) return mNormal;
  // The geometry normal is returned as it is stored. The other two are turned against the ray.
  if (normalType == NormalType::Geometry) return mHit->geometryNormal;
  Dir normal = normalType == NormalType::Host ? mHit->normal : mNormal;
  return dot(normal, mRay.direction) > 0 ? -normal : normal;
}

// The weights of the three corners, which add up to 1: u = 0.2 and v = 0.3 give (0.5, 0.2, 0.3).
Pos ShadeContext::getLocalCoords() const { return mHit ? Pos(1 - mHit->u - mHit->v, mHit->u, mHit->v) : Pos(); }

int ShadeContext::getPrimitiveIndex() const {
  if (!mHit) return 0;
  ObjectView const& object = mScene.geometry.getObject(*mHit);
  return object.kind == PrimitiveKind::Hair ? object.segments[mHit->primitive].x
                                            : object.getSourcePrimitive(mHit->primitive);
}

int ShadeContext::getSubPrimitiveIndex() const {
  if (!mHit) return 0;
  ObjectView const& object = mScene.geometry.getObject(*mHit);
  if (object.kind == PrimitiveKind::Hair) {
    auto [strand, point] = object.segments[mHit->primitive];
    // Counts the segments from the start of their own strand.
    return point - object.strands[strand].firstVertex;
  }
  int first = mHit->primitive;  // the parts of a displaced triangle lie side by side
  // Walks back to the first part with the same source triangle. With sources 4, 4, 4, 7, primitive
  // 2 goes back to 0 and answers 2, while primitive 3 answers 0. Without a list of sources the
  // answer is 0.
  while (first > 0 && !object.sourcePrimitives.empty() &&
         object.sourcePrimitives[first - 1] == object.sourcePrimitives[first])
    --first;
  return mHit->primitive - first;
}

Optional<int> ShadeContext::getMeshComponentId() const {
  return mHit ? mScene.geometry.getMeshComponent(*mHit) : Optional<int>();
}

Optional<StaticArray<Pos, 3>> ShadeContext::getTriangleVertices() const {
  if (!mHit || mScene.geometry.getObject(*mHit).kind != PrimitiveKind::Triangle) return {};
  return mScene.geometry.getTriangle(mHit->instance, mHit->object, mHit->primitive, mHit->time);
}

Optional<StaticArray<Pos, 3>> ShadeContext::getTriangleUvws(int channel) const {
  return mHit ? mScene.geometry.getTriangleUvws(*mHit, channel) : Optional<StaticArray<Pos, 3>>();
}

Matrix33 ShadeContext::getBumpBase(int channel) const {
  // On hair the direction of the strand serves as u, ahead of any texture tangents. Elsewhere it
  // is zero, and the tangents of the channel or a frame made from the normal are used.
  Dir n = getNormal(NormalType::Shading), u = mHit ? mScene.geometry.getStrandDirection(*mHit) : Dir(), v;
  if (dot(u, u) > 0) {
    v = toUnit(cross(n, u));
    return {{{u.x, v.x, n.x}, {u.y, v.y, n.y}, {u.z, v.z, n.z}}};
  }
  if (!mHit || !mScene.geometry.getUvTangents(*mHit, channel, u, v)) return makeFrame(n);
  return {{{u.x, v.x, n.x}, {u.y, v.y, n.y}, {u.z, v.z, n.z}}};
}

Pos ShadeContext::getUvw(int channel) const {
  if (!mHit) return getPositionRelativeToObj();
  // One channel is remembered, so maps that alternate between two channels make it compute again
  // each time.
  if (mUvw.channel != channel) mUvw = {channel, mScene.geometry.getUvw(*mHit, channel)};
  return mUvw.value;
}

Pos ShadeContext::getDUvw(int channel) const {
  if (mHitType == HitType::PointInVolume) return {};
  // The environment is spread over a full turn in u and half a turn in v, so the same angle covers
  // half as much of u.
  if (!mHit) return {mCamera.spread / (2 * HALF_TURN), mCamera.spread / HALF_TURN, 0};
  if (mDUvw.channel == channel) return mDUvw.value;
  // The empty value is stored before the tangents are looked up, so a failure is remembered as
  // well.
  mDUvw = {channel, {}};
  Dir u, v;
  if (!mScene.geometry.getUvTangents(*mHit, channel, u, v)) return {};
  // The result is kept for the channel, so a width set later would not show in it.
  float width = std::max(getPixelToWorldRatio({}, 1), mWidth);
  // A tangent's length is the distance in the world for one unit of texture: width 0.01 on a
  // tangent of length 2 gives 0.005. The tiny floor guards against tangents of length zero.
  mDUvw.value = {width / std::max(getLength(u), 1e-20f), width / std::max(getLength(v), 1e-20f), 0};
  return mDUvw.value;
}

float ShadeContext::getRefractionIor() const { return mServices ? mServices->getRefractionIor() : 1; }

// Appends up to the wanted number of hits to out, which is not cleared, and returns how many it
// added. The direction is made unit length, so distances are in world units.
int ShadeContext::getRayIntersections(WorldRay const& query, float maxDistance, int most, ExcludedNodes const* accepted,
                                      Stack<RayIntersection>& out) const {
  constexpr int MOST_MET = 1000;  // with those that are refused
  Ray ray{vectorCast<Pos>(query.origin), 0, toUnit(query.direction), maxDistance, mRay.time};
  // A query from the shading point itself starts slightly off the surface, so that it does not
  // meet that surface again.
  if (mHit && ray.origin == mHit->position) ray.origin = mHit->getOrigin(ray.direction);
  Hit hit;
  int count = 0;
  for (int met = 0; count < most && met < MOST_MET && mScene.geometry.trace(ray, hit); ++met) {
    // Must happen before a hit can be refused; otherwise the next trace would find the same hit
    // again.
    ray.minDistance = hit.distance + hit.epsilon;
    SceneInstance const& instance = mScene.geometry.getInstance(hit);
    if (accepted && !accepted->accepts(instance.source.pointer)) continue;
    CompiledMaterial const& material = instance.getMaterial(hit.material);
    bool const isSame = getMaterial() && getMaterial()->isSameAs(material);
    out.push_back({hit.distance, hit.normal, instance.source, int(material.bufferId), isSame});
    ++count;
  }
  return count;
}

Float4 ShadeContext::shadowTransmission(WorldPos const& target, int visibilityFlags) const {
  Pos to = vectorCast<Pos>(target), from = getPoint();
  Dir direction = toUnit(vectorCast<Dir>(to - from));
  // Moved off the surface only after the direction was taken from the true point.
  if (mHit) from = mHit->getOrigin(direction);
  if (mServices) return mServices->getShadowTransmission(from, to, mRay.time, visibilityFlags & 1);
  // Ends just short of the target, at 9.999 for a distance of 10, so that a surface at the target
  // does not shade it.
  Ray ray{from, 0, direction, getLength(to - from) * 0.9999f, mRay.time};
  float free = mScene.geometry.isOccluded(ray) ? 0 : 1;
  return {{free, free, free, free}};
}

Vector2 ShadeContext::unprojectPoint(Optional<WorldPos> const& point) const {
  return mScene.camera.project(point ? vectorCast<Pos>(*point) : getPoint(), mRay.time);
}

float ShadeContext::getPixelToWorldRatio(Optional<WorldPos> const& point, float scale) const {
  return mScene.camera.getPixelWidth(point ? vectorCast<Pos>(*point) : getPoint()) * scale;
}

CompiledMaterial const* ShadeContext::getMaterial() const {
  return mHit ? &mInstance->getMaterial(mHit->material) : nullptr;
}

int ShadeContext::getMaterialId() const {
  if (!mHit) return -1;
  // As unsigned numbers, negative indices become very large, so one comparison refuses them along
  // with those past the end.
  return unsigned(mHit->material) < unsigned(mInstance->materials.size()) ? mHit->material : -1;
}
String ShadeContext::getMaterialName() const { return getMaterial() ? getMaterial()->name : String(); }
int ShadeContext::getMaterialGBufferId() const { return getMaterial() ? int(getMaterial()->bufferId) : 0; }

BsdfComponents ShadeContext::forwardBsdfCos(Dir const& towardsLight) const {
  return mServices ? mServices->forwardBsdfCos(towardsLight) : BsdfComponents();
}

AffineTm ShadeContext::getWorldToObjectTm() const {
  if (!mInstance) return {};
  return mInstance->getWorldToObject(mRay.time);
}
AffineTm ShadeContext::getObjectToWorldTm() const {
  return mInstance ? mInstance->getObjectToWorld(mRay.time) : AffineTm();
}
BoundingBox<Pos> ShadeContext::getObjectBbox() const {
  return mInstance ? mInstance->geometry->bounds : BoundingBox<Pos>();
}
OpaqueHandle ShadeContext::getSourceNode() const { return mInstance ? mInstance->source : NO_SOURCE; }
IGeometryObject const* ShadeContext::getObject() const {
  return mHit ? mScene.geometry.getObject(*mHit).entity : nullptr;
}
IInstance const* ShadeContext::getInstance() const { return mInstance ? mInstance->handle : nullptr; }
AffineTm ShadeContext::getWorldToCameraTm() const { return mScene.camera.getWorldToCamera(); }
AffineTm ShadeContext::getCameraToWorldTm() const { return mScene.camera.getCameraToWorld(); }
float ShadeContext::getTime() const { return mRay.time; }
WorldPos ShadeContext::getCameraPosition() const { return vectorCast<WorldPos>(mScene.camera.getPosition()); }
Pixel ShadeContext::getImageSize() const { return mScene.camera.getImageSize(); }
BoundingBox<Pos> ShadeContext::getSceneBbox() const { return mScene.geometry.getBounds(); }
Rgb ShadeContext::colorUnMap(Rgb const& color, Flags<ColorUnMap> excluded) const {
  return mScene.display ? mScene.display->unMap(color, excluded) : color;
}

// Kind 0 asks the instance, other kinds ask its group, after two built-in keys have had their
// turn. The pointer is borrowed and untyped: the caller must know the type behind the key, and
// null means that there is no value.
void const* ShadeContext::getUserPropertyImpl(int kind, uint64_t key) const {
  if (!mInstance) return nullptr;
  if (kind == 1 && key == VISIBLE_EDGES) return mHit ? mScene.geometry.getVisibleEdges(*mHit) : nullptr;
  if (kind == 0 && key == Randomizer::SOURCE_NUMBER) return &mInstance->sourceNumber;
  Any const* value = kind == 0 ? mInstance->handle->getUserProperty(key) : mInstance->group->getUserProperty(key);
  return value ? value->getData() : nullptr;
}

}
