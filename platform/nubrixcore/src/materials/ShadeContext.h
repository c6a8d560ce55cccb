#pragma once

#include "nubrixcore/src/scene/SceneStore.h"
#include "tintora/IMap.h"

namespace Kestal::Nubrix {

// What only the integrator can answer; it hands itself over when a map or light shader may ask.
class IPathServices {
 public:
  virtual BsdfComponents forwardBsdfCos(Dir const& towardsLight) const = 0;
  virtual Float4 getShadowTransmission(Pos const& from, Pos const& to, float time, bool castersOnly) const = 0;
  virtual float getRefractionIor() const = 0;

 protected:
  ~IPathServices() = default;
};

// The shading point as maps, light shaders and volume slots see it. Cheap to make: it borrows everything and computes
// an answer when it is asked. One thread, one point; never outlives the hit, the ray and the sampler.
class ShadeContext final : public IShadeContext {
 public:
  // A surface point (hit type 38).
  ShadeContext(FrozenScene const&, CameraSample const&, Ray const&, Hit const&, RayType, int depth, Sampler&);
  // A lookup of the environment in the ray's direction (hit type 93), or a point in a volume (hit type 45) at the
  // ray's maxDistance, inside of an instance or of none. Its texture coordinates are its place in the object's box.
  ShadeContext(FrozenScene const&, CameraSample const&, Ray const&, int hitType, RayType, int depth, Sampler&,
               int instance = -1);

  void setServices(IPathServices const* services) { mServices = services; }
  void setWeight(Float4 const& weight) { mWeight = weight; }
  // How much of the surface the ray stands for, when that is wider than a pixel: textures show as much of their detail.
  void setWidth(float width) { mWidth = width; }  // before the first map

  WorldRay getRay() const override;
  RayType getRayType() const override { return mRayType; }
  int getRayDepth() const override { return mDepth; }
  Float4 getWeight() const override { return mWeight; }
  bool isIsolatedMapRender() const override { return false; }
  bool isIsolatedMapRenderStrict() const override { return false; }
  int getHitType() const override { return mHitType; }
  bool isBacksideHit() const override { return mHit && mHit->backside; }
  WorldPos getWorldPosition() const override;
  Pos getLocalPosition() const override;
  Pos getPositionRelativeToObj() const override;
  Dir getNormal(int normalType) const override;
  Pos getLocalCoords() const override;
  int getPrimitiveIndex() const override;
  int getSubPrimitiveIndex() const override;
  Optional<int> getMeshComponentId() const override;
  Optional<StaticArray<Pos, 3>> getTriangleVertices() const override;
  Optional<StaticArray<Pos, 3>> getTriangleUvws(int channel) const override;
  Matrix33 getBumpBase(int channel) const override;
  Pos getUvw(int channel) const override;
  Pos getDUvw(int channel) const override;
  float getRefractionIor() const override;
  int getRayIntersections(WorldRay const&, float maxDistance, int most, ExcludedNodes const* accepted,
                          Stack<RayIntersection>& out) const override;
  Float4 shadowTransmission(WorldPos const& target, int visibilityFlags) const override;
  bool isFiltered() const override { return true; }
  Vector2 unprojectPoint(Optional<WorldPos> const&) const override;
  float getPixelToWorldRatio(Optional<WorldPos> const&, float scale) const override;
  int getMaterialId() const override;
  String getMaterialName() const override;
  int getMaterialGBufferId() const override;
  BsdfComponents forwardBsdfCos(Dir const& towardsLight) const override;
  AffineTm getWorldToObjectTm() const override;
  AffineTm getObjectToWorldTm() const override;
  BoundingBox<Pos> getObjectBbox() const override;
  OpaqueHandle getSourceNode() const override;
  IGeometryObject const* getObject() const override;
  IInstance const* getInstance() const override;
  AffineTm getWorldToCameraTm() const override;
  AffineTm getCameraToWorldTm() const override;
  float getTime() const override;
  WorldPos getCameraPosition() const override;
  float generateRandom() const override { return mSampler.next(); }
  Vector2 generateRandom2() const override { return mSampler.next2(); }
  Pixel getImageSize() const override;
  BoundingBox<Pos> getSceneBbox() const override;
  Rgb colorUnMap(Rgb const&, Flags<ColorUnMap> excluded) const override;
  void const* getUserPropertyImpl(int kind, uint64_t key) const override;

 private:
  Pos getPoint() const;
  CompiledMaterial const* getMaterial() const;  // null off surfaces

  FrozenScene const& mScene;
  CameraSample const& mCamera;
  Ray const& mRay;
  Hit const* mHit = nullptr;
  SceneInstance const* mInstance = nullptr;  // null: the environment, or space between the objects
  Sampler& mSampler;
  IPathServices const* mServices = nullptr;
  Float4 mWeight{{1, 1, 1, 1}};
  Dir mNormal;
  float mWidth = 0;
  // What most maps ask for, kept for those that follow at the point.
  struct Coordinates {
    int channel = -1;
    Pos value;
  };
  mutable Coordinates mUvw, mDUvw;
  int mHitType, mDepth;
  RayType mRayType;
};

}
