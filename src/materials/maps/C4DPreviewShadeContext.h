/*
 * Declares a shade point made from the host's channel data or from bare coordinates, so that core
 * maps can be evaluated outside a core render. Coordinates, their extent, flags and an optional
 * pointer to volume data are fixed at construction, and the answers follow from these or are
 * constants. The methods are const and keep no results between calls.
 */
#pragma once

#include "cinema/ShaderSampling.h"
#include "tintora/ShadeContext.h"

namespace Kestal::Nubrix {

// Shade point of a core map that the host samples: texture coordinates and little else.
class C4DPreviewShadeContext : public IShadeContext, public Noncopyable {
 public:
  // Separate bits, so they can be combined. Environment reads the coordinates as a direction,
  // IsolatedMap reports a map rendered on its own, and HostVolumeData takes along the volume data
  // of the channel.
  enum class Flag : int { Environment = 1, IsolatedMap = 2, HostVolumeData = 4 };
  C4DPreviewShadeContext(ChannelData const&, Flags<Flag>);
  // Has no channel to take volume data from, so HostVolumeData has no effect here.
  C4DPreviewShadeContext(Pos const& uvw, Dir const& duvw, Flags<Flag>);

  WorldRay getRay() const override;
  RayType getRayType() const override;
  int getRayDepth() const override;
  Float4 getWeight() const override;
  bool isIsolatedMapRender() const override;
  bool isIsolatedMapRenderStrict() const override;
  int getHitType() const override;
  bool isBacksideHit() const override;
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
  // The channel number is ignored: each channel has the same coordinates.
  Pos getUvw(int channel) const override;
  Pos getDUvw(int channel) const override;
  float getRefractionIor() const override;
  int getRayIntersections(WorldRay const&, float maxDistance, int most, ExcludedNodes const* accepted,
                          Stack<RayIntersection>& out) const override;
  Float4 shadowTransmission(WorldPos const& target, int visibilityFlags) const override;
  bool isFiltered() const override;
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
  float generateRandom() const override;
  Vector2 generateRandom2() const override;
  Pixel getImageSize() const override;
  BoundingBox<Pos> getSceneBbox() const override;
  Rgb colorUnMap(Rgb const&, Flags<ColorUnMap> excluded) const override;
  void const* getUserPropertyImpl(int kind, uint64_t key) const override;

 private:
  // Looks at the flag alone. Where volume data may say otherwise, as for the hit type and the
  // position, the methods ask that first.
  bool isEnvironment() const;
  Dir getEnvironmentDirection() const;

  Pos mUvw;
  // The channel's delta or the caller's value; handed out as it came and used in no calculation.
  Pos mDuvw;
  Flags<Flag> mFlags;
  // Borrowed, not owned. Null without HostVolumeData, or if the channel has none.
  VolumeData* mVolumeData = nullptr;
};

}
