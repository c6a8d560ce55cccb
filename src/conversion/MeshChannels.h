#pragma once

#include <map>
#include <vector>

#include "conversion/PolygonSelection.h"
#include "foundation/Array.h"
#include "kestal/Geometry.h"
#include "nubrixcore/MeshFile.h"

class NormalTag;
class PolygonObject;
class TextureTag;
class UVWTag;

// One host mesh, channel by channel, into the rows of a mesh snapshot. Corners are numbered polygon after polygon,
// three or four each. The readers point into the mesh: it must stay as it is until the last copy.
namespace Kestal::Nubrix {

class PolygonConverter : public Noncopyable {
 public:
  enum Flag : uint8_t { HiddenEdge = 1, PhongBreak = 16 };  // shifted by the polygon's side, 0 (a–b) … 3 (d–a)

  // A negative triangle count is counted here; so it is below.
  PolygonConverter(PolygonObject&, int triangleCount, bool readsEdges, bool readsPhongBreaks);
  PolygonConverter(PolygonConverter&&) noexcept;
  PolygonConverter& operator=(PolygonConverter&&) noexcept;
  static int GetTriangleCount(PolygonObject&);
  void CopyVerticesTo(Io::MeshVariable<CompressedPos> const&, int firstRow, AffineTm const&) const;

  int polygonCount = 0, triangleCount = 0, pointCount = 0;
  PolygonCorners const* polygons = nullptr;
  std::vector<uint8_t> flags;  // per polygon; empty when nobody asked for them

 private:
  PolygonObject* mObject;
};

// From the object's normal tag, else as the host shades it, else those of the faces.
class NormalConverter : public Noncopyable {
 public:
  NormalConverter(PolygonObject&, int triangleCount);
  NormalConverter(NormalConverter&&) noexcept;
  NormalConverter& operator=(NormalConverter&&) noexcept;
  void CopyTo(Io::MeshVariable<CompressedPos> const&, int firstRow, AffineTm const&) const;

  int cornerCount = 0;

 private:
  PolygonObject* mObject;
};

class UVWConverter {
 public:
  UVWConverter(PolygonObject&, int triangleCount, int maxChannels);  // negative: all
  void EnsureNumOfChannels(int count);
  // A channel that the object lacks is a single row of zeros.
  void CopyTo(int channel, Io::MeshVariable<CompressedPos> const&, int firstRow) const;

  int cornerCount = 0, channelCount = 1, availableChannels = 0;

 private:
  PolygonObject* mObject;
};

// The texture tags that govern an object's polygons: its own, else those of the nearest object above that has some.
class MaterialIdConverter {
 public:
  struct Entry {
    BaseMaterial* material = nullptr;
    TextureTag* tag = nullptr;
    PolygonSelection selection;
  };
  explicit MaterialIdConverter(PolygonObject&);
  int getMaterialIdForProxy(int polygon) const;  // the last entry that has the polygon, −1: none

  std::vector<Entry> entries;
};

// Small ids for materials as texture tags put them on; the same for all objects of one export.
class TextureTagRemapping {
 public:
  struct MaterialTagInfo {
    explicit MaterialTagInfo(TextureTag&);
    bool operator==(MaterialTagInfo const&) const;  // within 1e-6

    AffineTm matrix;
    int projection = 0;
    float offsetX = 0, lengthX = 0, offsetY = 0, lengthY = 0;
    bool tile = true;
  };
  Array<int16_t> remapObject(MaterialIdConverter const&);  // per entry

 private:
  std::multimap<BaseMaterial*, std::pair<MaterialTagInfo, int16_t>> mKnown;
  int16_t mNextId = 0;
};

}
