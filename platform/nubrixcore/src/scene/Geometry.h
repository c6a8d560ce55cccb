#pragma once

#include <mutex>

#include "dataobjects/GeometryObjects.h"
#include "foundation/Function.h"
#include "nubrixcore/src/basics/Hit.h"

struct RTCHit;
struct RTCIntersectContext;
struct RTCRay;
struct RTCSceneTy;

namespace Kestal::Nubrix {

struct FrozenScene;
struct SceneInstance;

enum class PrimitiveKind : uint8_t { Triangle, Hair, Sphere, Fractal, Particle };

struct MappingView {
  ArrayView<CompressedPos const> uvws;
  ArrayView<StaticArray<int, 3> const> indices;  // per triangle; hair: empty
  ArrayView<int const> firstVertices;            // per strand
};

// Which part of a mesh every triangle belongs to: parts share no vertex. Found when a map first asks.
struct MeshComponents {
  std::once_flag once;
  Stack<int> ids;
};

// One geometry object as the renderer sees it: plain arrays. They point into the caller's lists, which `owner` keeps
// alive and unchanged, or into the result of the displacement.
struct ObjectView {
  PrimitiveKind kind = PrimitiveKind::Triangle;
  IGeometryObject const* entity = nullptr;
  int primitiveCount = 0;
  Stack<ArrayView<CompressedPos const>> positions;  // triangles: one list per motion step
  Stack<ArrayView<CompressedNormal const>> normals;
  ArrayView<TriangleObject::Triangle const> triangles;
  ArrayView<TriangleObject::EdgeVisibility const> edges;  // empty: all are visible
  Stack<ArrayView<Float4 const>> spheres;  // hair points and particles: position and radius, per motion step
  ArrayView<HairObject::Strand const> strands;
  ArrayView<Pixel const> segments;  // hair primitives: strand, first point
  Stack<MappingView> mappings;
  ArrayView<int const> materialIds;  // empty: singleMaterialId for all
  int singleMaterialId = 0;
  // Displaced meshes: the triangle as given, and where the corners lie in it (barycentrics of its corners 1 and 2).
  // Mappings, edges and source places then belong to that triangle. Else empty.
  ArrayView<int const> sourcePrimitives;
  ArrayView<StaticArray<Vector2, 3> const> sourcePlaces;
  ArrayView<uint8_t const> compromises;  // displaced vertices: 1 where the triangles wanted different places
  int shape = 0;                         // hair: 1 flat; particles: ShadingMode
  SharedPtr<MeshComponents> components;
  SharedPtr<Polymorphic> owner;
  Hash key = 0;  // changes with everything above

  int getMaterialId(int primitive) const { return materialIds.empty() ? singleMaterialId : materialIds[primitive]; }
  int getSourcePrimitive(int primitive) const {
    return sourcePrimitives.empty() ? primitive : sourcePrimitives[primitive];
  }
};

// The geometry of one group with its acceleration structure, shared by the group's instances and, while nothing
// changes, by the renders that follow.
struct GroupGeometry : Polymorphic {
  SharedPtr<Polymorphic> device;  // of the acceleration structure; it goes last
  Stack<ObjectView> objects;
  Hash key = 0;
  RTCSceneTy* scene = nullptr;
  BoundingBox<Pos> bounds;  // object space
  int64_t primitiveCount = 0;
  SharedPtr<GroupGeometry> undisplaced;  // what it was before materials displaced it; empty: this
  int displacedFor = -1;                 // the instance that its maps were asked for
  ~GroupGeometry() override;
};

// Normals go with the inverse transposed, so that they stay upright on sheared and mirrored surfaces. Not unit.
inline Dir transformNormal(AffineTm const& worldToObject, Dir const& normal) {
  auto const& m = worldToObject.m;
  return {m[0][0] * normal.x + m[1][0] * normal.y + m[2][0] * normal.z,
          m[0][1] * normal.x + m[1][1] * normal.y + m[2][1] * normal.z,
          m[0][2] * normal.x + m[1][2] * normal.y + m[2][2] * normal.z};
}

// What a ray can hit. The preparation sorts every instance by what its materials do to shadow rays, so that most need
// no shading: they end there, pass by the surface's opacity alone, or have to look for glass and media, too.
enum class RayMask : uint32_t { Opaque = 1, Transparent = 2, CutOut = 4, All = 7 };

// The acceleration structures of one frozen scene and the questions about its surfaces. All queries are const, may run
// on any number of threads at once, allocate nothing and take no lock.
class Geometry : public Noncopyable {
 public:
  explicit Geometry(FrozenScene const& scene) : mScene(scene) {}
  ~Geometry();

  // Looks at surfaces that rays may pass, in no order, while a ray is searching.
  class Visitor {
   public:
    virtual bool stopsAt(Hit const&) = 0;  // false: the ray passes

   protected:
    ~Visitor() = default;
  };

  // The nearest surface within the ray's distances; false: none, the hit is unchanged. The visitor sees cut-outs.
  bool trace(Ray const&, Hit&, RayMask = RayMask::All, Visitor* = nullptr) const;
  bool isOccluded(Ray const&) const;            // by anything within the ray's distances
  bool isOccluded(Ray const&, Visitor&) const;  // the visitor sees cut-outs and transparent instances
  // Another surface in the same place as a hit, where things touch. The visitor sees all that are there.
  bool findTouching(Hit const&, Hit& other, Visitor&) const;

  // Surface questions, by a hit or by the indices that name a primitive.
  ObjectView const& getObject(Hit const&) const;
  SceneInstance const& getInstance(Hit const&) const;
  StaticArray<Pos, 3> getTriangle(int instance, int object, int primitive, float time) const;  // world space
  // From a point on a flat triangle up to the round surface that the normals of its corners mean; world space.
  Dir getBulge(Hit const&) const;
  Optional<StaticArray<Pos, 3>> getTriangleUvws(Hit const&, int channel) const;  // empty without that channel
  Pos getUvw(Hit const&, int channel) const;                                     // zero without that channel
  // World-space change of the position per unit of U and V; false: no such channel or a degenerate triangle.
  bool getUvTangents(Hit const&, int channel, Dir& dU, Dir& dV) const;
  Dir getStrandDirection(Hit const&) const;          // world space, towards the tip; zero off hairs
  Optional<int> getMeshComponent(Hit const&) const;  // empty off triangles
  // Bit i: the edge opposite corner i is an edge of the polygon. Null off triangles.
  uint8_t const* getVisibleEdges(Hit const&) const;
  BoundingBox<Pos> const& getBounds() const { return mBounds; }

 private:
  friend class GeometryBuilder;
  bool isInReach(Ray const&) const;
  void boxInstances();
  struct FilteredContext;
  template<class Ask> void askInstances(Ray const&, RTCRay& query, RTCIntersectContext&, Ask const&) const;
  bool findNearest(Ray const&, RayMask, RTCIntersectContext&, Hit&) const;
  bool findAny(Ray const&, RTCIntersectContext&) const;
  void describe(Ray const&, RTCHit const&, float distance, Hit&) const;

  // A tree over a handful of instances costs a ray more than a look at the box of each.
  struct BoxedInstance {
    static constexpr int MOST = 4;
    SharedPtr<GroupGeometry> geometry;
    int place = 0;
    RayMask mask = RayMask::All;
    bool isAtOrigin = false;  // object space is world space
    AffineTm worldToObject;
    BoundingBox<Pos> box;  // world space
  };
  // What the tree shows of an instance.
  struct Placement {
    float enlargement = 0;  // of rays in the object's own space
    bool isInTree = false;
    RayMask mask = RayMask::Opaque;
  };
  FrozenScene const& mScene;
  SharedPtr<Polymorphic> mDevice;  // goes after the tree
  RTCSceneTy* mTopScene = nullptr;
  std::vector<Placement> mPlacements;
  std::vector<BoxedInstance> mBoxed;  // all of the tree; empty: too many, or one moves while the shutter is open
  BoundingBox<Pos> mBounds;
  float mReach = 0;  // rays that start farther out meet nothing
  bool mHasTransparent = false, mHasCutOuts = false;
};

}
