#pragma once

#include <map>
#include <memory>
#include <vector>

#include "cinema/Vector.h"
#include "conversion/PolygonSelection.h"
#include "foundation/Array.h"
#include "kestal/Geometry.h"
#include "nubrixcore/MeshFile.h"

class BaseObject;
class PolygonObject;
class TextureTag;

// One host mesh, channel by channel, into the rows of a mesh snapshot. Corners are numbered polygon after polygon,
// three or four each. The readers point into the mesh: it must stay as it is until the last copy.
namespace Kestal::Nubrix {

class PolygonConverter {
 public:
  enum Flag : uint8_t { HiddenEdge = 1, PhongBreak = 16 };  // shifted by the polygon's side, 0 (a–b) … 3 (d–a)

  // A negative triangle count is counted here; the classes below take what this one found.
  PolygonConverter(PolygonObject&, int triangleCount, bool readsEdges, bool readsPhongBreaks);
  static int GetTriangleCount(PolygonObject&);
  void CopyVerticesTo(Io::MeshVariable<CompressedPos> const&, int firstRow, Matrix const&) const;

  int polygonCount, triangleCount, pointCount;
  PolygonCorners const* polygons;
  Vector const* points;
  std::vector<uint8_t> flags;  // per polygon; empty when nobody asked for them
};

// From the object's normal tag, else as the host smooths it, else those of the faces.
class NormalConverter {
 public:
  enum class Source : int { NormalTag = 1, Phong = 2, Faces = 3 };

  NormalConverter(PolygonObject&, int triangleCount);
  void CopyTo(Io::MeshVariable<CompressedPos> const&, int firstRow, AffineTm const&) const;

  int cornerCount;
  Source source = Source::Faces;  // of an object that is flat everywhere: its triangles need no normals

 private:
  Dir getNormal(int polygon, int corner) const;

  PolygonObject* mObject;
  CornerVectors const* mTagNormals = nullptr;
  std::shared_ptr<maxon::Vec3<Float32>[]> mPhongNormals;  // four per polygon
};

class UVWConverter {
 public:
  UVWConverter(PolygonObject&, int triangleCount, int maxChannels);  // negative: all
  void EnsureNumOfChannels(int count);
  // A channel that the object lacks is a single row of zeros.
  void CopyTo(int channel, Io::MeshVariable<CompressedPos> const&, int firstRow) const;

  int cornerCount, channelCount, availableChannels = 0;

 private:
  PolygonObject* mObject;
};

// The instances through which a mesh is seen, outermost first, each with the object that it shows.
struct InstanceStep {
  BaseObject *shown, *instance;
};
using InstancePath = std::vector<InstanceStep>;

// The texture tags that govern an object's polygons: its own, else those of the nearest object above that has some.
// Above what an instance shows lies the instance.
class MaterialIdConverter {
 public:
  struct Entry {
    BaseMaterial* material = nullptr;
    TextureTag* tag = nullptr;
    PolygonSelection selection;
  };
  explicit MaterialIdConverter(PolygonObject&, InstancePath shownBy = {});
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
    float offsetU = 0, offsetV = 0, lengthU = 0, lengthV = 0;
    bool tile = true;
  };
  // Of an animation: tags with keys share no id, as those of the others do that look the same.
  explicit TextureTagRemapping(bool isAnimated = false) : mIsAnimated(isAnimated) {}
  Array<int16_t> remapObject(MaterialIdConverter const&);  // per entry
  // From now on tags that were met keep their ids, also when their settings change.
  void startNextMoment();

 private:
  int16_t findId(MaterialIdConverter::Entry const&);

  bool const mIsAnimated;
  std::multimap<BaseMaterial*, std::pair<MaterialTagInfo, int16_t>> mKnown;
  std::map<std::pair<TextureTag*, BaseMaterial*>, int16_t> mFormer, mPresent;  // tags that no generator made
  std::vector<int16_t> mWithoutMaterial;                                       // in the order met at each moment
  size_t mWithoutMaterialCount = 0;                                            // at this moment
  int16_t mNextId = 0;
};

}
