/*
 * Finds objects of a frame that share one point array and lets them share one mesh of the core.
 * look() notes for an object the address of its points, findOriginals() turns these addresses into
 * the index of the first object with the same one, and reuse() compares what else shapes the mesh
 * before it puts the original's geometry into the copy's group. The calls need this order:
 * findOriginals() reads the slots that look() fills, and reuse() reads the group of an original
 * that is built by then.
 */
#include "renderer/MeshCopies.h"

#include <cstring>
#include <unordered_map>

#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "conversion/ObjectConverter.h"
#include "nubrixcore/Placement.h"
#include "renderer/Hair.h"
#include "renderer/MaterialPool.h"
#include "renderer/utils/RayObjectHelpers.h"

namespace Kestal::Nubrix {

namespace {

// The points of the object that a record was made from; null: it has no mesh, or one that is its own.
void const* findPoints(RayObject const& ray) {
  if (ray.type != RayObjectType::Polygons || ray.instance || !ray.link || !ray.link->IsInstanceOf(Opolygon)) return {};
  auto const& mesh = *static_cast<PolygonObject const*>(ray.link);
  // The address stands for the mesh only while the record still has the object's own polygon array
  // and both counts. A record with other arrays or counts gets null and is built by itself.
  bool const isAsMade = ray.polygons == mesh.GetPolygons() && ray.polygonCount == mesh.GetPolygonCount() &&
                        ray.pointCount == mesh.GetPointCount() && ray.pointCount > 0;
  if (!isAsMade || mesh.GetTag(NodeType::NormalTag) || Hair::isHair(ray)) return {};
  // A flat one, as generators and animations hide things, has no way back to its own space.
  Kestal::AffineTm const toWorld = ObjectPool::GetInstanceMatrix(&ray);
  return canHoldRays(toWorld, toWorld.inverse()) ? mesh.GetPoints() : nullptr;
}

// The sign of the triple product tells the handedness: axes (1,0,0), (0,1,0), (0,0,-1) give -1, so
// mirrored.
bool isMirrored(Matrix const& m) { return Dot(Cross(m.xAxis, m.yAxis), m.zAxis) < 0; }

Int32 getType(BaseObject const* object) { return object ? object->GetType() : 0; }

bool haveSameTag(RayObject const& a, RayObject const& b, Int32 type) {
  BaseTag *const first = a.link->GetTag(type), *const second = b.link->GetTag(type);
  // Two tags are compared by their settings. Otherwise the pointers decide: both null is equal,
  // one null is not.
  return first && second ? *first->GetDataInstance() == *second->GetDataInstance() : first == second;
}

// With the same points: also the same corners, normals, edges and texture coordinates?
bool areAlike(RayObject const& a, RayObject const& b) {
  if (a.polygons != b.polygons || a.phong != b.phong || a.phongAngle != b.phongAngle || a.uvwCount != b.uvwCount ||
      !a.edgeFlags != !b.edgeFlags || !a.uvws != !b.uvws ||
      isMirrored(a.transformation) != isMirrored(b.transformation))
    return false;
  for (int set = 1; a.uvws && set < a.uvwCount; ++set)
    if (a.uvws[set] != b.uvws[set]) return false;
  // The check above lets only two arrays or none through, so b's array exists here as well.
  if (a.edgeFlags && std::memcmp(a.edgeFlags, b.edgeFlags, size_t(a.polygonCount))) return false;
  // Some generators hand over other geometry than they show.
  return haveSameTag(a, b, NodeType::PhongTag) &&
         getType(ObjectPool::getRealObject(a)) == getType(ObjectPool::getRealObject(b)) &&
         getType(a.link->GetCacheParent()) == getType(b.link->GetCacheParent());
}

// An object without an assignment passes, too.
bool hasOneMaterial(ObjectPool::Assignments const& assignments) { return assignments.distinctAssignments.size() < 2; }

}

// Exported meshes have the places of their textures in them.
MeshCopies::MeshCopies(MaterialPool const& pool, Objects& objects)
    : mObjects(objects),
      mIsAllowed(!pool.getFlags().has(MaterialPool::Flag::ExportShaders)),
      mPoints(size_t(objects.size())) {}

void MeshCopies::look(int item) {
  auto const& [object, group, assignments] = mObjects[item];
  // Each call writes only the slot of its own item, so the threads need no lock. A skipped object
  // keeps null.
  if (mIsAllowed && object && group) mPoints[size_t(item)] = findPoints(*object->getRayObject());
}

void MeshCopies::findOriginals() {
  std::unordered_map<void const*, int> firsts;
  mOriginals.reserve(mPoints.size());
  for (int item = 0; item < int(mPoints.size()); ++item) {
    void const* const points = mPoints[size_t(item)];
    // try_emplace leaves an existing entry as it is, so the lowest index wins: points P, Q, P,
    // null give 0, 1, 0, 3.
    mOriginals.push_back(points ? firsts.try_emplace(points, item).first->second : item);
  }
}

bool MeshCopies::reuse(VolumeData& vd, int item) const {
  auto& [object, group, assignments] = mObjects[item];
  ObjectPool::TemporaryObjectProperties const& original = mObjects[mOriginals[size_t(item)]];
  Any const* const properties = original.group->getUserProperty(CustomGeometryGroupData::KEY);
  if (!properties || original.group->getObjectCount() != 1 || !hasOneMaterial(original.materialAssignments) ||
      !areAlike(*object->getRayObject(), *original.object->getRayObject()))
    return false;
  // This writes through the reference into the object's entry in mObjects, so the result stays
  // there even if the next check returns false.
  assignments = ObjectPool::Assignments(vd, *object);
  if (!hasOneMaterial(assignments)) return false;
  group->addObject(original.group->getObject(0));
  group->setUserProperties({CustomGeometryGroupData::KEY}, {*properties});
  return true;
}

}
