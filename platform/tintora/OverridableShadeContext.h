/*
 * Lets a caller change a few answers of a shade context and keep the others, for instance to
 * evaluate a map as if the point lay elsewhere. The queries go unchanged to the wrapped context,
 * with their arguments, and the result comes straight back. A derived class overrides the ones it
 * wants to answer itself. As the wrapped object can be such a wrapper too, several can be stacked,
 * and a query then runs down until one of them answers it.
 */
#pragma once

#include "tintora/ShadeContext.h"

namespace Kestal {

// Forwards every query to another context; derived contexts answer some themselves.
class OverridableShadeContext : public IShadeContext, public Noncopyable {
 public:
  // Keeps the address and not a copy, so the wrapped context must outlive this object; a temporary
  // passed here would leave the pointer dangling.
  explicit OverridableShadeContext(IShadeContext const& wrapped) : mWrapped(&wrapped) {}

  // The override keyword ties each forward to the interface: a changed signature there stops the
  // build here instead of silently cutting the connection.
  WorldRay getRay() const override { return mWrapped->getRay(); }
  RayType getRayType() const override { return mWrapped->getRayType(); }
  int getRayDepth() const override { return mWrapped->getRayDepth(); }
  Float4 getWeight() const override { return mWrapped->getWeight(); }
  bool isIsolatedMapRender() const override { return mWrapped->isIsolatedMapRender(); }
  bool isIsolatedMapRenderStrict() const override { return mWrapped->isIsolatedMapRenderStrict(); }
  int getHitType() const override { return mWrapped->getHitType(); }
  bool isBacksideHit() const override { return mWrapped->isBacksideHit(); }
  // The position queries are forwarded one by one. A derived class that moves the point has to
  // override the local and object-relative ones as well if they are to agree.
  WorldPos getWorldPosition() const override { return mWrapped->getWorldPosition(); }
  Pos getLocalPosition() const override { return mWrapped->getLocalPosition(); }
  Pos getPositionRelativeToObj() const override { return mWrapped->getPositionRelativeToObj(); }
  // normalType is passed on as it is. An override that replaces one kind of normal should hand the
  // other kinds to mWrapped.
  Dir getNormal(int normalType) const override { return mWrapped->getNormal(normalType); }
  Pos getLocalCoords() const override { return mWrapped->getLocalCoords(); }
  int getPrimitiveIndex() const override { return mWrapped->getPrimitiveIndex(); }
  int getSubPrimitiveIndex() const override { return mWrapped->getSubPrimitiveIndex(); }
  Optional<int> getMeshComponentId() const override { return mWrapped->getMeshComponentId(); }
  Optional<StaticArray<Pos, 3>> getTriangleVertices() const override { return mWrapped->getTriangleVertices(); }
  Optional<StaticArray<Pos, 3>> getTriangleUvws(int channel) const override {
    return mWrapped->getTriangleUvws(channel);
  }
  // Belongs with the normals: NormalMap combines both, so a context that turns the normal may need
  // to turn this base too.
  Matrix33 getBumpBase(int channel) const override { return mWrapped->getBumpBase(channel); }
  Pos getUvw(int channel) const override { return mWrapped->getUvw(channel); }
  Pos getDUvw(int channel) const override { return mWrapped->getDUvw(channel); }
  float getRefractionIor() const override { return mWrapped->getRefractionIor(); }
  int getRayIntersections(WorldRay const& argument, float maxDistance, int most, ExcludedNodes const* accepted,
                          Stack<RayIntersection>& out) const override {
    // The wrapped context works directly on the caller's out list; nothing is collected or copied
    // here.
    return mWrapped->getRayIntersections(argument, maxDistance, most, accepted, out);
  }
  Float4 shadowTransmission(WorldPos const& target, int visibilityFlags) const override {
    // The call names a target but no start. The wrapped context cannot see overrides made in a
    // derived class, so a changed getWorldPosition does not reach it.
    return mWrapped->shadowTransmission(target, visibilityFlags);
  }
  bool isFiltered() const override { return mWrapped->isFiltered(); }
  Vector2 unprojectPoint(Optional<WorldPos> const& argument) const override {
    return mWrapped->unprojectPoint(argument);
  }
  float getPixelToWorldRatio(Optional<WorldPos> const& argument, float scale) const override {
    // The optional position is handed on even when empty, and the wrapped context then decides
    // what that means.
    return mWrapped->getPixelToWorldRatio(argument, scale);
  }
  int getMaterialId() const override { return mWrapped->getMaterialId(); }
  String getMaterialName() const override { return mWrapped->getMaterialName(); }
  int getMaterialGBufferId() const override { return mWrapped->getMaterialGBufferId(); }
  BsdfComponents forwardBsdfCos(Dir const& towardsLight) const override {
    return mWrapped->forwardBsdfCos(towardsLight);
  }
  // This and the next are forwarded separately, so a derived class that replaces one has to
  // replace the other with its inverse. The camera pair below follows the same rule.
  AffineTm getWorldToObjectTm() const override { return mWrapped->getWorldToObjectTm(); }
  AffineTm getObjectToWorldTm() const override { return mWrapped->getObjectToWorldTm(); }
  BoundingBox<Pos> getObjectBbox() const override { return mWrapped->getObjectBbox(); }
  OpaqueHandle getSourceNode() const override { return mWrapped->getSourceNode(); }
  Nubrix::IGeometryObject const* getObject() const override { return mWrapped->getObject(); }
  Nubrix::IInstance const* getInstance() const override { return mWrapped->getInstance(); }
  AffineTm getWorldToCameraTm() const override { return mWrapped->getWorldToCameraTm(); }
  AffineTm getCameraToWorldTm() const override { return mWrapped->getCameraToWorldTm(); }
  float getTime() const override { return mWrapped->getTime(); }
  WorldPos getCameraPosition() const override { return mWrapped->getCameraPosition(); }
  float generateRandom() const override { return mWrapped->generateRandom(); }
  // Not built on generateRandom: a derived class that supplies its own random numbers must
  // override both.
  Vector2 generateRandom2() const override { return mWrapped->generateRandom2(); }
  Pixel getImageSize() const override { return mWrapped->getImageSize(); }
  BoundingBox<Pos> getSceneBbox() const override { return mWrapped->getSceneBbox(); }
  Rgb colorUnMap(Rgb const& argument, Flags<ColorUnMap> excluded) const override {
    return mWrapped->colorUnMap(argument, excluded);
  }
  void const* getUserPropertyImpl(int kind, uint64_t key) const override {
    return mWrapped->getUserPropertyImpl(kind, key);
  }

 protected:
  // Protected so that an override can fetch the original answer and alter it. Set from a
  // reference, so it starts out non-null; the object is not owned and is not deleted here.
  IShadeContext const* mWrapped;
};

}
