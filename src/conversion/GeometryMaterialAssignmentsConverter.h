#pragma once

#include "cinema/VolumeData.h"
#include "foundation/Array.h"
#include "foundation/BitField.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// Textures of a polygon, by their index in the host ray object's list; indices above 255 are left out.
struct AssignedPolygonMaterials {
  StaticBitField<256, unsigned long long> front, back;

  void addMaterial(int textureIndex, char side);  // 1 front only, 2 back only, else both
  bool hasDifferentSides() const { return !(front == back); }
  int getMainMaterial() const;  // the lowest index; -1: none
  bool operator<(AssignedPolygonMaterials const&) const;
  bool operator==(AssignedPolygonMaterials const&) const = default;
  struct Hasher {
    size_t operator()(AssignedPolygonMaterials const&) const;
  };
};

// Which textures cover which polygons of a ray object.
class GeometryMaterialAssignmentsConverter {
 public:
  GeometryMaterialAssignmentsConverter() = default;
  GeometryMaterialAssignmentsConverter(VolumeData&, ManualRayObject const&);
  static GeometryMaterialAssignmentsConverter createFromTrivialAssignments(VolumeData&, ManualRayObject const&,
                                                                           int materialCount);

  Array<int> polygonGroups;  // per polygon an index into distinctAssignments; empty: 0 for all
  Array<TexData*> texData;   // per texture index, entries may be null
  Array<AssignedPolygonMaterials> distinctAssignments;
};

}
