#pragma once

#include "conversion/GeometryMaterialAssignmentsConverter.h"
#include "foundation/SharedPtr.h"
#include "kestal/NodeHandles.h"
#include "nubrixcore/Scene.h"

namespace Kestal::Nubrix {

// Host polygon behind every triangle of a geometry group, kept as the group's user property KEY.
struct CustomGeometryGroupData {
  static constexpr uint64_t KEY = 0x1E569D568410B389;
  struct Entry {
    int polygon = 0, half = 0;  // half 1: second triangle of a quadrangle
  };
  Array<Entry> triangles;  // empty: all polygons are triangles
  Entry getPolygon(int triangle) const;
  static SharedPtr<CustomGeometryGroupData> constructAsProperty(IGeometryGroup&);
  static SharedPtr<CustomGeometryGroupData> constructAsProperty(IGeometryGroup&, int triangleCount);
  static CustomGeometryGroupData const* get(IShadeContext const&);  // null: none
};

}

// Host ray objects into core geometry. Called by several builder tasks at once, each with a group of its own.
class ObjectConverter {
 public:
  static bool RayObjectToGeometryGroup(VolumeData&, Kestal::Nubrix::MaterialPool&,
                                       Kestal::Nubrix::ManualRayObject const&, Kestal::Nubrix::IGeometryGroup&,
                                       Kestal::Nubrix::GeometryMaterialAssignmentsConverter const&, BaseThread*,
                                       BaseDocument* scratch);
  static bool CreatePolygonalObject(VolumeData&, Kestal::Nubrix::MaterialPool&, Kestal::Nubrix::ManualRayObject const&,
                                    Kestal::Nubrix::IGeometryGroup&,
                                    Kestal::Nubrix::GeometryMaterialAssignmentsConverter const&, BaseThread*);
  static bool CreateSphereObject(VolumeData&, Kestal::Nubrix::MaterialPool&, Kestal::Nubrix::ManualRayObject const&,
                                 Kestal::Nubrix::IGeometryGroup&, BaseThread*, BaseDocument* scratch);
  static bool CreateFloorObject(Kestal::Nubrix::IGeometryGroup&);
  static bool CreateHairObject(VolumeData&, Kestal::Nubrix::MaterialPool&, Kestal::Nubrix::ManualRayObject const&,
                               Kestal::Nubrix::IGeometryGroup&, BaseThread*);
  static void createDummyTriangleObject(Kestal::Nubrix::IGeometryGroup&);
  static void collectPreviewObjects(BaseObject*, Kestal::ExcludedNodes&);
};
