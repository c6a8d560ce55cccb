/*
 * Stands in for a renderer's shade point, so that maps can be evaluated without a scene. A test
 * sets the public members and passes the object to a map, whose queries then read them back. The
 * members are independent: changing one adjusts no other, so related ones such as the normal and
 * the bump base have to be set together.
 */
#pragma once

#include "foundation/Function.h"
#include "tintora/ShadeContext.h"

namespace Kestal {

// A shading point whose answers a test writes down: one member per query, named as the query without "get", returned
// whatever the arguments are.
class FixedShadeContext : public IShadeContext {
 public:
  // Starts 10 units up the z axis and looks down it, against the default normal. cameraPosition
  // repeats the origin, so move both for a view from elsewhere.
  WorldRay ray{{0, 0, 10}, {0, 0, -1}};
  RayType rayType = RayType::direct;
  int rayDepth = 0;
  Float4 weight{{1, 1, 1, 1}};
  // The strict flag does not follow from the other one. WireframeMap, for instance, asks only for
  // the strict one.
  bool isolatedMapRender = false, isolatedMapRenderStrict = false;
  // Maps that treat other hits apart, as UvwRandomizerMap and WireframeMap do, need another value
  // here for that branch to run.
  int hitType = HitType::Surface;
  bool backsideHit = false;
  WorldPos worldPosition;
  Pos localPosition, positionRelativeToObj;
  // Answers for each normal type alike, so a difference between shading and geometric normals
  // can't be shown with it.
  Dir normal{0, 0, 1};
  Pos localCoords;
  int primitiveIndex = 0, subPrimitiveIndex = 0;
  Optional<int> meshComponentId;
  // Empty until set, and WireframeMap then returns its base input. The vertices are compared with
  // worldPosition, so give both in world space.
  Optional<StaticArray<Pos, 3>> triangleVertices, triangleUvws;
  // The columns are the tangents along u and v and the normal: here u runs along x, v along y, and
  // the normal agrees with the member above.
  Matrix33 bumpBase{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
  Pos uvw, dUvw;
  float refractionIor = 1;
  Stack<RayIntersection> rayIntersections;
  Float4 transmission{{1, 1, 1, 1}};  // shadowTransmission
  bool filtered = true;
  // One answer for all points, so two projected points are 0 pixels apart. At ray depth 0
  // WireframeMap therefore finds every pixel-wide wire at distance 0. For real distances set
  // rayDepth above 0: there a way of 2 at a pixelToWorldRatio of 0.5 measures 4 pixels.
  Vector2 unprojectedPoint;
  float pixelToWorldRatio = 1;
  int materialId = 0;
  String materialName;
  int materialGBufferId = 0;
  BsdfComponents bsdfCos;  // forwardBsdfCos
  // Neither is derived from the other; a test that moves the object has to set both, each the
  // inverse of the other.
  AffineTm worldToObjectTm, objectToWorldTm;
  BoundingBox<Pos> objectBbox{{-1, -1, -1}, {1, 1, 1}};
  OpaqueHandle sourceNode = NO_SOURCE;
  // Not owned: whatever a test points to must outlive its use by the map. The same goes for
  // instance and userProperty.
  Nubrix::IGeometryObject const* object = nullptr;
  Nubrix::IInstance const* instance = nullptr;
  AffineTm worldToCameraTm, cameraToWorldTm;
  float time = 0;
  WorldPos cameraPosition{0, 0, 10};
  // Constant, so results are repeatable, but code that draws again until a number fits would never
  // end if this one doesn't.
  float random = 0.5f;
  Vector2 random2{0.5f, 0.5f};
  Pixel imageSize{640, 360};
  BoundingBox<Pos> sceneBbox{{-1, -1, -1}, {1, 1, 1}};
  Function<Rgb(Rgb const&, Flags<ColorUnMap>)> unMap;  // colorUnMap; empty: unchanged
  // Returned for any property id, without its type. It must point to what the caller casts it to,
  // such as the uint8_t edge mask that WireframeMap reads; null there means no mask.
  void const* userProperty = nullptr;

  WorldRay getRay() const override { return ray; }
  RayType getRayType() const override { return rayType; }
  int getRayDepth() const override { return rayDepth; }
  Float4 getWeight() const override { return weight; }
  bool isIsolatedMapRender() const override { return isolatedMapRender; }
  bool isIsolatedMapRenderStrict() const override { return isolatedMapRenderStrict; }
  int getHitType() const override { return hitType; }
  bool isBacksideHit() const override { return backsideHit; }
  WorldPos getWorldPosition() const override { return worldPosition; }
  Pos getLocalPosition() const override { return localPosition; }
  Pos getPositionRelativeToObj() const override { return positionRelativeToObj; }
  Dir getNormal(int) const override { return normal; }
  Pos getLocalCoords() const override { return localCoords; }
  int getPrimitiveIndex() const override { return primitiveIndex; }
  int getSubPrimitiveIndex() const override { return subPrimitiveIndex; }
  Optional<int> getMeshComponentId() const override { return meshComponentId; }
  Optional<StaticArray<Pos, 3>> getTriangleVertices() const override { return triangleVertices; }
  Optional<StaticArray<Pos, 3>> getTriangleUvws(int) const override { return triangleUvws; }
  Matrix33 getBumpBase(int) const override { return bumpBase; }
  Pos getUvw(int) const override { return uvw; }
  Pos getDUvw(int) const override { return dUvw; }
  float getRefractionIor() const override { return refractionIor; }
  int getRayIntersections(WorldRay const&, float, int, ExcludedNodes const*,
                          Stack<RayIntersection>& out) const override {
    // Appends and leaves what out already holds: with two surfaces here and one in out, out ends
    // with three while the result is 2. Neither the ray nor the excluded nodes filter the list.
    for (RayIntersection const& surface : rayIntersections) out.push_back(surface);
    return rayIntersections.size();
  }
  Float4 shadowTransmission(WorldPos const&, int) const override { return transmission; }
  bool isFiltered() const override { return filtered; }
  Vector2 unprojectPoint(Optional<WorldPos> const&) const override { return unprojectedPoint; }
  float getPixelToWorldRatio(Optional<WorldPos> const&, float) const override { return pixelToWorldRatio; }
  int getMaterialId() const override { return materialId; }
  String getMaterialName() const override { return materialName; }
  int getMaterialGBufferId() const override { return materialGBufferId; }
  BsdfComponents forwardBsdfCos(Dir const&) const override { return bsdfCos; }
  AffineTm getWorldToObjectTm() const override { return worldToObjectTm; }
  AffineTm getObjectToWorldTm() const override { return objectToWorldTm; }
  BoundingBox<Pos> getObjectBbox() const override { return objectBbox; }
  OpaqueHandle getSourceNode() const override { return sourceNode; }
  Nubrix::IGeometryObject const* getObject() const override { return object; }
  Nubrix::IInstance const* getInstance() const override { return instance; }
  AffineTm getWorldToCameraTm() const override { return worldToCameraTm; }
  AffineTm getCameraToWorldTm() const override { return cameraToWorldTm; }
  float getTime() const override { return time; }
  WorldPos getCameraPosition() const override { return cameraPosition; }
  float generateRandom() const override { return random; }
  Vector2 generateRandom2() const override { return random2; }
  Pixel getImageSize() const override { return imageSize; }
  BoundingBox<Pos> getSceneBbox() const override { return sceneBbox; }
  // The one answer that can depend on what is asked: a test can use the function to check which
  // color and flags a map passes.
  Rgb colorUnMap(Rgb const& color, Flags<ColorUnMap> excluded) const override {
    return unMap ? unMap(color, excluded) : color;
  }
  void const* getUserPropertyImpl(int, uint64_t) const override { return userProperty; }
};

}
