#pragma once

#include "dataobjects/GeometryObjects.h"
#include "foundation/AutoPtr.h"
#include "foundation/Stack.h"
#include "nubrixcore/Types.h"

namespace Kestal::Nubrix {

namespace Io {

// writable
template<class T> struct MeshVariable {
  uint8_t* base = nullptr;
  int stride = 0;  // bytes
  T& operator[](int i) const { return *reinterpret_cast<T*>(base + int64_t(i) * stride); }
};
template<class T> struct MeshView {
  uint8_t const* base = nullptr;
  int count = 0, stride = 0;
  T const& operator[](int i) const { return *reinterpret_cast<T const*>(base + int64_t(i) * stride); }
};

struct Triangle {
  uint16_t materialId = 0xFFFF;                                             // none
  int vertex[3] = {-1, -1, -1}, normal[3] = {-1, -1, -1};                   // normal -1: the face's
  uint8_t edgeVisible[3] = {1, 1, 1};                                       // flag i: edge opposite corner i
  Stack<StaticArray<int, 3>, HybridAllocator<StaticArray<int, 3>, 2>> uvw;  // one triple per channel
};
struct Hair {
  int firstVertex = 0, vertexCount = 0;
  float rootRadius = 0, tipRadius = 0;
};

// virtual operations in this order
class IMeshSnapshot {
 public:
  virtual MeshVariable<CompressedPos> specifyVertices(int count) = 0;
  virtual MeshVariable<CompressedPos> specifyNormals(int count) = 0;  // three floats each
  virtual MeshVariable<CompressedPos> specifyUvwCoords(int channel, int count) = 0;
  virtual MeshVariable<Triangle> specifyTriangles(int count) = 0;  // freshly made records as above
  virtual MeshVariable<Hair> specifyHairs(int count) = 0;
  virtual MeshView<CompressedPos> getVertices() = 0;
  virtual MeshView<CompressedPos> getNormals() = 0;
  virtual MeshView<CompressedPos> getUvwCoords(int channel) = 0;  // empty view: channel without coordinates
  virtual int getUvwChannelCount() const = 0;
  virtual MeshView<Triangle> getTriangles() = 0;
  virtual MeshView<Hair> getHairs() = 0;

 protected:
  ~IMeshSnapshot() = default;
};

// virtual operations in this order
class IMesh {
 public:
  virtual ~IMesh() = default;
  virtual int64_t getAnimationTimeStart() const = 0;        // microseconds
  virtual int64_t getTimePerAnimationSnapshot() const = 0;  // microseconds
  virtual int getAnimationSnapshotCount() const = 0;
  virtual bool getAnimationSnapshot(int index, IMeshSnapshot&) const = 0;
  virtual BoundingBox<Pos> getAnimationSnapshotBBox(int index) const = 0;
  // random points on its surface; density 1: as many as tell its shape; false: there are none
  virtual bool getPointCloud(int index, Stack<Pos>&, float density) const = 0;
  virtual String getObjectName() const = 0;
  virtual String getMaterialName() const = 0;
  virtual float getScale() const = 0;  // document units per millimetre, 0 counts as 1
  virtual bool hasChangingTopology() const = 0;
};

// Opening reads the table of contents only; a snapshot is read when it is asked for, by any thread. What the file holds
// was checked by then: its indices lie inside their lists.
class IMeshFile : public IMesh {
 public:
  // Null only when out of memory. Axes are left-handed with y up (1); there is no other convention yet.
  static AutoPtr<IMeshFile> create(Path const&, int axisConvention = 1);
  virtual Path getPath() const = 0;
  virtual bool isUsable() const = 0;        // false for a missing or damaged file
  virtual String getErrorText() const = 0;  // why not, or why the last reading or writing failed; names the file
  // Creates or replaces the file, whole or not at all. Asks for the snapshots in order, once each, on this thread.
  virtual bool write(IMesh const& source) = 0;
  virtual int getMaterialCount() const = 0;   // the largest id of all snapshots + 1
  virtual bool hasBareTriangles() const = 0;  // some have no material
};

}

struct PackedMesh;
class MeshRecords;

// A concrete class in spite of its name: moments of a mesh become an object that the core renders. Slots are the
// object's motion samples; callers fill slot 0. The scale is for positions, never for normals.
class IMeshToIGeometryGroupLoader : public Noncopyable {
 public:
  explicit IMeshToIGeometryGroupLoader(int axisConvention);
  ~IMeshToIGeometryGroupLoader();
  // False: the mesh has no such sample, or it cannot be read. The slot is empty then.
  bool loadTimeStep(Io::IMesh const&, int sample, int slot, float scale);
  // Amount 0: the first, 1: the second. Samples that differ in more than their shape do not blend: the nearer one
  // counts.
  bool loadTimeStepWithBlending(Io::IMesh const&, int first, int second, int slot, float amount, float scale);
  Io::IMeshSnapshot& asSnapshot(int slot);           // made now, and valid until the next call
  EntityHolder<IGeometryObject> outputIntoObject();  // TriangleObject, or HairObject for a file with hairs only

 private:
  Stack<PackedMesh> mSlots;
  AutoPtr<MeshRecords> mRecords;
};

}
