#pragma once

#include "dataobjects/GeometryObjects.h"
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
  uint16_t materialId = 0xFFFF;  // none
  int vertex[3] = {-1, -1, -1}, normal[3] = {-1, -1, -1};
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
  virtual bool getPointCloud(int index, Stack<Pos>&, float density) const = 0;
  virtual String getObjectName() const = 0;
  virtual String getMaterialName() const = 0;
  virtual float getScale() const = 0;  // document units per millimetre, 0 counts as 1
  virtual bool hasChangingTopology() const = 0;
};

class IMeshFile : public IMesh {
 public:
  static AutoPtr<IMeshFile> create(Path const&, int axisConvention = 1);  // null only when out of memory
  virtual Path getPath() const = 0;
  virtual bool isUsable() const = 0;  // false for a missing or damaged file
  virtual String getErrorText() const = 0;
  virtual bool write(IMesh const& source) = 0;  // creates or replaces the file
};

}

// a concrete class in spite of its name
class IMeshToIGeometryGroupLoader {
 public:
  explicit IMeshToIGeometryGroupLoader(int axisConvention);
  ~IMeshToIGeometryGroupLoader();
  bool loadTimeStep(Io::IMesh const&, int sample, int slot, float scale);  // callers pass slot 0
  bool loadTimeStepWithBlending(Io::IMesh const&, int first, int second, int slot, float amount, float scale);
  Io::IMeshSnapshot& asSnapshot(int slot);
  EntityHolder<IGeometryObject> outputIntoObject();  // TriangleObject, or HairObject for a file with hairs only
};

}
