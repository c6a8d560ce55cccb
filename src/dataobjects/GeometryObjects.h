/*
 * Declares the kinds of geometry as entities: triangle meshes, hair, spheres, volume fractals and
 * particles. Except for the sphere, each keeps its values in a parameter group called data, whose
 * lists may hold further groups. Meshes, hair and particles store what moves in a list of
 * snapshots, while what stays the same, such as triangles or strands, lies beside that list and
 * refers into each snapshot by index. A number per class tells the kinds apart through the common
 * base.
 */
#pragma once

#include "dataobjects/MaterialIds.h"
#include "foundation/StaticArray.h"
#include "tintora/IMap.h"

namespace Kestal::Nubrix {

// one operation after the entity's
class IGeometryObject : public Entity {
 public:
  static String const& CLASS_NAME;
  // The classes below return 0 to 4, each a different one. A new class needs a number that is
  // still free.
  virtual int getType() const = 0;
};

class TriangleObject : public EntityClass<TriangleObject, IGeometryObject> {
 public:
  // normal -1: face normal
  struct Triangle {
    // Indices into the lists of a snapshot, one per corner. Corners have separate normal indices,
    // so a vertex can carry different normals in adjoining triangles.
    int vertex[3] = {}, normal[3] = {-1, -1, -1};
    bool operator==(Triangle const&) const = default;
  };
  // bit i: edge opposite corner i is a real edge; 7 triangle, 5 half of a quadrangle
  struct EdgeVisibility {
    // 5 is binary 101: bit 1 is clear, which hides the edge opposite corner 1, between corners 0
    // and 2. That is the diagonal of the quadrangle.
    uint8_t bits = 7;
    bool operator==(EdgeVisibility const&) const = default;
  };
  struct MbSnapshot : DataObject<MbSnapshot> {
    ListProperty<CompressedPos> vertices{"vertices"};
    ListProperty<CompressedNormal> normals{"normals"};
  };
  struct MappingChannel : DataObject<MappingChannel> {
    ListProperty<CompressedPos> vertices{"vertices"};
    // A channel has its own vertices and index triples, so its corners can be joined differently
    // from those of the mesh.
    ListProperty<StaticArray<int, 3>> indices{"indices"};
  };
  struct Data : DataObject<Data> {
    // The triangles are stored once for all snapshots, so a vertex must keep its index from one
    // snapshot to the next.
    ListProperty<MbSnapshot> mbSnapshots{"mbSnapshots"};
    ListProperty<MappingChannel> mappingChannels{"mappingChannels"};
    ListProperty<Triangle> triangles{"triangles"};
    ListProperty<EdgeVisibility> edgeVisibility{"edgeVisibility"};
    ListProperty<uint32_t> smoothingGroups{"smoothingGroups"};
    Property<MaterialIds> materialIds{"materialIds"};
  } data;
  int getType() const override { return 0; }
};

class HairObject : public EntityClass<HairObject, IGeometryObject> {
 public:
  struct Strand {
    // A range in the vertices of every snapshot: {10, 3} covers vertices 10, 11 and 12.
    int firstVertex = 0, vertexCount = 0;
    bool operator==(Strand const&) const = default;
  };
  struct PositionAndRadius {
    float x = 0, y = 0, z = 0, radius = 0;
    // Compares the numbers themselves, so a vertex with a NaN is not even equal to itself.
    bool operator==(PositionAndRadius const&) const = default;
  };
  // field order fixed; extra is left empty
  struct alignas(16) GuidePoint {
    // Has to remain the first member though nothing here reads it: without it position and radius
    // would move to other offsets.
    Array<float> extra;
    float position[3] = {}, radius = 0;
  };
  struct MbSnapshot : DataObject<MbSnapshot> {
    ListProperty<PositionAndRadius> vertices{"vertices"};
  };
  struct MappingChannel : DataObject<MappingChannel> {
    ListProperty<CompressedPos> vertices{"vertices"};
    ListProperty<int> firstVertexIndices{"firstVertexIndices"};
  };
  struct Data : DataObject<Data> {
    ListProperty<MbSnapshot> mbSnapshots{"mbSnapshots"};
    ListProperty<Strand> strands{"strands"};
    ListProperty<MappingChannel> mappingChannels{"mappingChannels"};
    Property<bool> planeOnly{"planeOnly", false};
    Property<MaterialIds> materialIds{"materialIds"};
  } data;
  // Calls the function once per guide, from 0 upwards, each time with an emptied stack that it
  // fills with the points of that guide. Existing strands keep their place and their indices.
  void addPrimitivesFromGuidePoints(Function<void(int guide, Stack<GuidePoint>&)> const&, int guideCount);
  int getType() const override { return 1; }
};

// unit sphere at the origin, radius from the instance; no group
class SphereObject : public EntityClass<SphereObject, IGeometryObject> {
 public:
  int getType() const override { return 2; }
};

class VolumeFractalObject : public EntityClass<VolumeFractalObject, IGeometryObject> {
 public:
  KESTAL_MEMBER_ENUM(Type, int, Mandelbulb, Mandelbox, Texmap)
  struct Data : DataObject<Data> {
    Property<Type> type{"type", Type::Mandelbulb};
    Property<int> maxIterations{"maxIterations", 10, ClampToRange(1, 200)};
    // The unnamed structs only shape the access in code. Their properties still lie inside Data in
    // order, and the prefix in each name keeps them apart within the one group.
    struct {
      Property<int> powFactor{"mandelbulb_powFactor", 8, ClampToRange(1, 999)};
    } mandelbulb;
    struct {
      Property<float> r{"mandelbox_r", 0.5f};
      Property<float> s{"mandelbox_s", 2};
      Property<float> f{"mandelbox_f", 1};
    } mandelbox;
    struct {
      Property<ColorOrMap> map{"texmap_map"};
    } texmap;
    Property<int> raymarchingSteps{"raymarchingSteps", 400, ClampToRange(10, 10000)};
    Property<float> cdgEpsilon{"cdgEpsilon", 0.25f, ClampToRange(0.001f, 10)};
    Property<int> precisionSteps{"precisionSteps", 5, ClampToRange(1, 8)};
    Property<float> valueAdaptivity{"valueAdaptivity", 10, ClampToRange(1, 100)};
  } data;
  int getType() const override { return 3; }
};

class ParticleObject : public EntityClass<ParticleObject, IGeometryObject> {
 public:
  KESTAL_MEMBER_ENUM(ShadingMode, int, sphere, cellular, point)
  struct Particle {
    float x = 0, y = 0, z = 0, radius = 0;
    bool operator==(Particle const&) const = default;
  };
  struct MbSnapshot : DataObject<MbSnapshot> {
    ListProperty<Particle> particles{"particles"};
  };
  struct Data : DataObject<Data> {
    ListProperty<MbSnapshot> mbSnapshots{"mbSnapshots"};
    // The default is the last enumerator, not the first, so it must be stated.
    Property<ShadingMode> shadingMode{"shadingMode", ShadingMode::point};
    Property<float> pressureVariation{"pressureVariation", 5};
    Property<MaterialIds> materialIds{"materialIds"};
  } data;
  int getType() const override { return 4; }
};

}
