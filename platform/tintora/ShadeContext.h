#pragma once

#include "foundation/StaticArray.h"
#include "kestal/NodeHandles.h"
#include "tintora/ShadingTypes.h"

namespace Kestal {

namespace Nubrix {
class IGeometryObject;
class IInstance;
}

struct RayIntersection {
  float distance = 0;
  Dir normal;  // interpolated, towards the front side of the surface, whatever side was hit
  OpaqueHandle source;
  int materialGBufferId = 0;
  bool hasSameMaterial = false;  // as the point that asks
};
enum class ColorUnMap : uint32_t { Exposure = 1, Lut = 2, ToneMapping = 4 };  // steps left out of colorUnMap

// Key of a group property that the core answers itself: uint8_t, bit i is set when the edge opposite corner i of the
// triangle is an edge of its polygon. None off triangles.
inline constexpr uint64_t VISIBLE_EDGES = 0x47d1a0c95be3f826;

// 47 queries in this order; no virtual destructor
class IShadeContext {
 public:
  virtual WorldRay getRay() const = 0;  // direction towards the point
  virtual RayType getRayType() const = 0;
  virtual int getRayDepth() const = 0;                 // 0 camera ray
  virtual Float4 getWeight() const = 0;                // path weight
  virtual bool isIsolatedMapRender() const = 0;        // the map is shown on its own (preview, baking)
  virtual bool isIsolatedMapRenderStrict() const = 0;  // the same, without any scene around
  virtual int getHitType() const = 0;
  virtual bool isBacksideHit() const = 0;
  virtual WorldPos getWorldPosition() const = 0;     // environment lookup: camera position + direction
  virtual Pos getLocalPosition() const = 0;          // object space
  virtual Pos getPositionRelativeToObj() const = 0;  // 0..1 inside the object's box
  virtual Dir getNormal(int normalType) const = 0;   // unit, facing the ray; type 2 not flipped
  virtual Pos getLocalCoords() const = 0;            // barycentric
  virtual int getPrimitiveIndex() const = 0;     // triangle as given, before displacement; hair: strand = guide index
  virtual int getSubPrimitiveIndex() const = 0;  // displaced sub-triangle, hair segment; else 0
  virtual Optional<int> getMeshComponentId() const = 0;                          // connected part of a mesh
  virtual Optional<StaticArray<Pos, 3>> getTriangleVertices() const = 0;         // world space; empty off triangles
  virtual Optional<StaticArray<Pos, 3>> getTriangleUvws(int channel) const = 0;  // empty without that channel
  virtual Matrix33 getBumpBase(int channel) const = 0;  // columns: U tangent, V tangent, normal
  virtual Pos getUvw(int channel) const = 0;            // hair: (root u, root v, position along the strand)
  virtual Pos getDUvw(int channel) const = 0;           // footprint of the pixel
  virtual float getRefractionIor() const = 0;           // relative IOR of the surface; may evaluate maps
  // Appends the nearest surfaces, at most `most`, sorted by distance; returns their count. Those of refused objects are
  // passed through; null accepts all. A ray from the shading point itself does not meet the surface it starts on. One
  // surface costs a fraction of all within reach, and a list kept from one ray to the next costs no memory.
  virtual int getRayIntersections(WorldRay const&, float maxDistance, int most, ExcludedNodes const* accepted,
                                  Stack<RayIntersection>& out) const = 0;
  // 1 = shadow-casting objects only
  virtual Float4 shadowTransmission(WorldPos const& target, int visibilityFlags) const = 0;
  virtual bool isFiltered() const = 0;                                  // false: maps return unfiltered detail
  virtual Vector2 unprojectPoint(Optional<WorldPos> const&) const = 0;  // pixels; empty: this point
  virtual float getPixelToWorldRatio(Optional<WorldPos> const&, float scale) const = 0;  // world size of scale pixels
  virtual int getMaterialId() const = 0;  // index in the instance's material list, -1 off surfaces
  virtual String getMaterialName() const = 0;
  virtual int getMaterialGBufferId() const = 0;  // id of the material's common data; masks by material compare this one
  // surface response x cosine, wide colours; phase function at hit type 45
  virtual BsdfComponents forwardBsdfCos(Dir const& towardsLight) const = 0;
  virtual AffineTm getWorldToObjectTm() const = 0;
  virtual AffineTm getObjectToWorldTm() const = 0;
  virtual BoundingBox<Pos> getObjectBbox() const = 0;  // object space
  virtual OpaqueHandle getSourceNode() const = 0;      // the instance's source, or NO_SOURCE
  virtual Nubrix::IGeometryObject const* getObject() const = 0;
  virtual Nubrix::IInstance const* getInstance() const = 0;
  virtual AffineTm getWorldToCameraTm() const = 0;
  virtual AffineTm getCameraToWorldTm() const = 0;
  virtual float getTime() const = 0;  // 0..1 in the shutter
  virtual WorldPos getCameraPosition() const = 0;
  virtual float generateRandom() const = 0;  // [0, 1), next value of the path
  virtual Vector2 generateRandom2() const = 0;
  virtual Pixel getImageSize() const = 0;
  virtual BoundingBox<Pos> getSceneBbox() const = 0;
  // undoes the display chain so that the colour appears as given
  virtual Rgb colorUnMap(Rgb const&, Flags<ColorUnMap> excluded) const = 0;
  // 0 instance, 1 group: address of the stored value, null none
  virtual void const* getUserPropertyImpl(int kind, uint64_t key) const = 0;

 protected:
  ~IShadeContext() = default;
};

}
