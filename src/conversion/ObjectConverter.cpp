/*
 * Turns host ray objects into triangle objects of the core and adds them to a geometry group.
 * RayObjectToGeometryGroup chooses the path: hair is handed on, spheres and floors get meshes of
 * their own, and the rest goes through CreatePolygonalObject. There a Layout numbers corners and
 * triangles first, so that normals, mapping channels, triangles and material ids can be filled in
 * parallel and still fit together. Quadrangles are split into a, b, c and c, d, a in all of them.
 * CustomGeometryGroupData, attached to the group, leads from a triangle back to its host polygon.
 */
#include "conversion/ObjectConverter.h"

#include <cmath>
#include <utility>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseTag.h"
#include "cinema/ModelingCommand.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "conversion/ParallelFor.h"
#include "renderer/Hair.h"
#include "renderer/MaterialPool.h"
#include "renderer/utils/EnhancedRayObject.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "utils/Converter.h"
#include "utils/Logging.h"
#include "utils/TextureTagParameters.h"

using namespace Kestal::Nubrix;
using Kestal::Array;
using Kestal::CompressedNormal;
using Kestal::CompressedPos;
using Kestal::ListPropertyValue;
using Kestal::makeEntity;
using Kestal::StaticArray;

namespace {

// The constructor of Layout and its forEach both cut by this number, and the stored starts hold
// for no other.
constexpr int64_t GRAIN = 1 << 16;  // polygons that are worth a task
// Seven sets all three low bits, five leaves the middle one clear. In both halves of a quadrangle
// the diagonal joins the third and the first corner, so one mask serves both.
constexpr uint8_t TRIANGLE_EDGES = 7, QUADRANGLE_EDGES = 5;

bool isTriangle(PolygonCorners const& p) { return p.c == p.d; }

// Corners and triangles are numbered polygon after polygon; these are the numbers at the start of every part of GRAIN
// polygons, so that parts can be written at once.
struct Layout {
  // Borrowed, so the polygons must outlive the layout.
  PolygonCorners const* polygons;
  int64_t polygonCount;
  Kestal::Stack<std::pair<int64_t, int64_t>> starts;  // corner, triangle
  int64_t cornerCount = 0, triangleCount = 0;

  Layout(PolygonCorners const* polygons, int64_t count) : polygons(polygons), polygonCount(count) {
    // Rounds up: 70000 polygons make two parts, and none make no part.
    int64_t const parts = (count + GRAIN - 1) / GRAIN;
    Array<int64_t> quadrangles;
    quadrangles.resize(int(parts), false);
    // Each part writes its own element, so the tasks need no lock.
    parallelFor(parts, 1, [&](int64_t first, int64_t last) {
      for (int64_t part = first; part < last; ++part) {
        int64_t found = 0;
        for (int64_t p = part * GRAIN; p < std::min(count, (part + 1) * GRAIN); ++p) found += !isTriangle(polygons[p]);
        quadrangles[int(part)] = found;
      }
    });
    for (int64_t part = 0; part < parts; ++part) {
      // The totals before a part are its start, so they are stored before the part is added, and
      // this loop has to run in order.
      starts.push_back({cornerCount, triangleCount});
      int64_t const size = std::min(GRAIN, count - part * GRAIN);
      // Every polygon has three corners and one triangle, and a quadrangle one more of each: 10
      // polygons with 4 quadrangles make 34 corners and 14 triangles.
      cornerCount += 3 * size + quadrangles[int(part)];
      triangleCount += size + quadrangles[int(part)];
    }
  }

  // body(polygon index, polygon, first corner, first triangle)
  template<class Body> void forEach(Body const& body) const {
    // Parts run at once, so the body may write only to the places that belong to its own polygon.
    // Within a part the polygons come in order, which the running numbers below depend on.
    parallelFor(starts.size(), 1, [&](int64_t first, int64_t last) {
      for (int64_t part = first; part < last; ++part) {
        auto [corner, triangle] = starts[int(part)];
        for (int64_t p = part * GRAIN; p < std::min(polygonCount, (part + 1) * GRAIN); ++p) {
          body(p, polygons[p], corner, triangle);
          int const quadrangle = !isTriangle(polygons[p]);
          corner += 3 + quadrangle;
          triangle += 1 + quadrangle;
        }
      }
    });
  }
};

struct Normal {
  float x, y, z;
};

Normal normalise(Normal v) {
  float const components[] = {v.x, v.y, v.z};
  // The sum shows an infinity or NaN in one test. It can also overflow with finite components;
  // then the count stays zero and the code goes on below.
  if (!std::isfinite(v.x + v.y + v.z)) {
    float endless[3], count = 0;  // those components alone give the direction
    // Each component that is not finite counts as 1 and the others as 0, so infinite x and z give
    // about (0.707, 0, 0.707).
    for (int i = 0; i < 3; ++i) count += endless[i] = !std::isfinite(components[i]);
    if (count) return {endless[0] / std::sqrt(count), endless[1] / std::sqrt(count), endless[2] / std::sqrt(count)};
  }
  float square = v.x * v.x + v.y * v.y + v.z * v.z;
  if (std::isinf(square)) {
    // The components are finite but their squares are not, as with 1e20 in a float. Dividing by
    // the largest brings them into -1 to 1 and keeps the direction.
    float const largest = std::max({std::abs(v.x), std::abs(v.y), std::abs(v.z)});
    v = {v.x / largest, v.y / largest, v.z / largest};
  } else if (square < 1.1920929e-7f) {
    // Vectors shorter than about 3.5e-4 have no useful direction. They turn towards x, so (0, 0,
    // 0) becomes (1, 0, 0) and the root below is never zero.
    v.x = 1;
  }
  square = v.x * v.x + v.y * v.y + v.z * v.z;
  // What is already of length one, within a small tolerance, is returned without another rounding.
  if (std::abs(square - 1) < 1e-4f) return v;
  float const scale = 1 / std::sqrt(square);
  return {v.x * scale, v.y * scale, v.z * scale};
}

CompressedNormal compress(Normal const& v) { return CompressedNormal(Kestal::Dir(v.x, v.y, v.z)); }

// Transforms directions as normals: transposed inverse of the axes, turned round by a mirroring.
class NormalMatrix {
 public:
  explicit NormalMatrix(Matrix const& m) {
    // The axes become columns: a[r][c] is component r of axis c. The offset of the matrix plays no
    // part for directions.
    float const a[3][3] = {{float(m.xAxis.x), float(m.yAxis.x), float(m.zAxis.x)},
                           {float(m.xAxis.y), float(m.yAxis.y), float(m.zAxis.y)},
                           {float(m.xAxis.z), float(m.yAxis.z), float(m.zAxis.z)}};
    auto cofactor = [&](int r, int c) {
      // The cyclic indices include the sign of the cofactor.
      int const r1 = (r + 1) % 3, r2 = (r + 2) % 3, c1 = (c + 1) % 3, c2 = (c + 2) % 3;
      return a[r1][c1] * a[r2][c2] - a[r1][c2] * a[r2][c1];
    };
    float const determinant = a[0][0] * cofactor(0, 0) + a[0][1] * cofactor(0, 1) + a[0][2] * cofactor(0, 2);
    // Both signs divide by the size of the determinant, which leaves the turn of a mirroring in
    // the cofactors. Doubling x has determinant 2 and gives the diagonal 0.5, 1, 1. A flat matrix
    // takes the last case and avoids a division by zero.
    float const factor = determinant > 0 ? 1 / determinant : determinant < 0 ? -1 / determinant : -1;
    for (int r = 0; r < 3; ++r)
      for (int c = 0; c < 3; ++c) mRows[r][c] = cofactor(r, c) * factor;
  }
  Normal operator*(Vector const& v) const {
    float const x = float(v.x), y = float(v.y), z = float(v.z);
    return {mRows[0][0] * x + mRows[0][1] * y + mRows[0][2] * z, mRows[1][0] * x + mRows[1][1] * y + mRows[1][2] * z,
            mRows[2][0] * x + mRows[2][1] * y + mRows[2][2] * z};
  }

 private:
  float mRows[3][3];
};

CompressedPos toFloat(Vector const& v) { return CompressedPos{float(v.x), float(v.y), float(v.z)}; }

ListPropertyValue<CompressedPos> makeVertices(RayObject const& ray) {
  ListPropertyValue<CompressedPos> vertices;
  vertices.resize(ray.pointCount);
  CompressedPos* const target = vertices.getMutableItems();
  parallelFor(ray.pointCount, GRAIN, [&](int64_t first, int64_t last) {
    // Points go through the same inverse that makeNormals builds its matrix from, so both end up
    // in one space.
    for (int64_t i = first; i < last; ++i) target[i] = toFloat(ray.inverse * ray.points[i]);
  });
  return vertices;
}

// One normal per corner.
ListPropertyValue<CompressedNormal> makeNormals(VolumeData& vd, RayObject const& ray, Layout const& layout) {
  ListPropertyValue<CompressedNormal> normals;
  normals.resize(layout.cornerCount);
  CompressedNormal* const target = normals.getMutableItems();
  NormalMatrix const toObject(ray.inverse);
  layout.forEach([&](int64_t p, PolygonCorners const& polygon, int64_t corner, int64_t) {
    // The host is called from several tasks at once, each with an array of its own. There is room
    // for four normals, though a triangle uses three.
    Vector hostNormals[4];
    vd.GetPhongNormals(&ray, Int32(p), hostNormals);
    for (int i = 0; i < (isTriangle(polygon) ? 3 : 4); ++i)
      target[corner + i] = compress(normalise(toObject * hostNormals[i]));
  });
  return normals;
}

// Corners at one point that have the same normal share the first one's: smooth surfaces stay connected.
class NormalMerger {
 public:
  NormalMerger(int pointCount, int64_t cornerCount, CompressedNormal const* normals) : mNormals(normals) {
    mFirst.resize(pointCount, false);
    // Needs no start values: an entry is written when its corner joins a chain and is read only
    // through that chain.
    mNext.resize(int(cornerCount), false);
    std::fill(mFirst.begin(), mFirst.end(), -1);
  }
  int getIndex(int point, int corner) {
    // Points at the place that holds the next corner, be it the head of the point or the end of
    // the chain, so appending is the same for both.
    int* link = &mFirst[point];
    while (*link >= 0) {
      CompressedNormal const &a = mNormals[*link], &b = mNormals[corner];
      // Normals are compared in compressed form. If corners 0, 5 and 9 meet at a point and 5 has
      // the normal of 0, the results are 0, 0 and 9. Corners on a diagonal are asked for twice and
      // find the same answer again.
      if (a == b) return *link;
      link = &mNext[*link];
    }
    *link = corner;
    // Ends the chain; without it the loop would follow an arbitrary number.
    mNext[corner] = -1;
    return corner;
  }

 private:
  CompressedNormal const* mNormals;
  Array<int> mFirst, mNext;  // per point, per corner: the next corner with a normal of its own
};

// getUvws(polygon index, coordinates of the four corners)
template<class GetUvws> void addMappingChannel(TriangleObject& mesh, Layout const& layout, GetUvws const& getUvws) {
  ListPropertyValue<CompressedPos> uvws;
  ListPropertyValue<StaticArray<int, 3>> indices;
  // Corners share no coordinates, so neighbouring polygons may differ at a common point.
  uvws.resize(layout.cornerCount);
  indices.resize(layout.triangleCount);
  CompressedPos* const uvwTarget = uvws.getMutableItems();
  StaticArray<int, 3>* const indexTarget = indices.getMutableItems();
  layout.forEach([&](int64_t p, PolygonCorners const& polygon, int64_t corner, int64_t triangle) {
    Vector corners[4];
    getUvws(Int32(p), corners);
    int const k = int(corner);
    for (int i = 0; i < (isTriangle(polygon) ? 3 : 4); ++i) uvwTarget[k + i] = toFloat(corners[i]);
    indexTarget[triangle] = {{k, k + 1, k + 2}};
    // Has to match the split in setTriangles. A quadrangle whose first corner is 7 gives 7, 8, 9
    // and 9, 10, 7.
    if (!isTriangle(polygon)) indexTarget[triangle + 1] = {{k + 2, k + 3, k}};
  });
  TriangleObject::MappingChannel channel;
  channel.vertices = std::move(uvws);
  channel.indices = std::move(indices);
  // Channels are appended, so the order of the calls decides the place of each.
  mesh.data.mappingChannels.appendItem(channel);
}

// Where the host lays the textures of a polygon.
class TexturePlaces {
 public:
  // Keeps references, so all three arguments must outlive this object.
  TexturePlaces(VolumeData& vd, RayObject const& ray, GeometryMaterialAssignmentsConverter const& assignments)
      : mVolumeData(vd), mRay(ray), mAssignments(assignments) {}

  void get(Int32 p, Vector* corners) const {
    // A polygon has one place here, that of its main texture; others on the same polygon share
    // these coordinates.
    TexData const* const texture = findTexture(p);
    if (!texture || texture->projection == TextureProjection::Uvw) {
      // Sets are counted from 1, so a channel of 0 or less means the first.
      int const set = texture ? std::max(texture->uvwChannel, 1) : 1;
      if (mRay.uvws && set < mRay.uvwCount) mVolumeData.GetUvws(&mRay, set, p, corners);
      // The offset is taken off before the division: 0.75 with offset 0.25 and length 0.5 gives 1.
      // A polygon without a texture keeps the coordinates as they are.
      if (texture)
        for (int i = 0; i < 4; ++i)
          corners[i] = {scale(corners[i].x - texture->ox, texture->lenx),
                        scale(corners[i].y - texture->oy, texture->leny), 0};
      return;
    }
    PolygonCorners const& polygon = mRay.polygons[p];
    // In a triangle the last point repeats the third, so four points can be projected without a
    // special case.
    Vector const points[] = {mRay.points[polygon.a], mRay.points[polygon.b], mRay.points[polygon.c],
                             mRay.points[polygon.d]};
    // One normal from the first three corners serves the whole polygon, even a bent one.
    Vector const normal = Cross(points[1] - points[0], points[2] - points[0]).GetNormalized();
    for (int i = 0; i < 4; ++i) mVolumeData.ProjectPoint(texture, {}, points[i], normal, corners[i]);
  }

  // Curved projections are right at the corners only.
  void warnOfCurvedOnes() const {
    for (TexData const* const texture : mAssignments.texData) {
      constexpr int FLAT = 2, CUBIC = 3, FLAT_TOO = 5;
      // A material without a shader has nothing that the projection could distort, so it gets no
      // warning.
      if (!texture || !texture->material || !texture->material->GetFirstShader()) continue;
      int const projection = texture->projection;
      if (projection == FLAT || projection == CUBIC || projection == FLAT_TOO || projection == TextureProjection::Uvw)
        continue;
      reportWarning("The textures of \"" + Converter::convertString(texture->material->GetName()) + "\" on \"" +
                    Converter::convertString(mRay.link ? mRay.link->GetName() : ::String()) +
                    "\" are exported with flat pieces in place of their curved projection");
    }
  }

 private:
  // A length of zero puts everything at 0 instead of dividing by it.
  static double scale(double place, double length) { return length != 0 ? place / length : 0; }
  TexData const* findTexture(Int32 p) const {
    int const group = mAssignments.polygonGroups.empty() ? 0 : mAssignments.polygonGroups[p];
    // There may be no assignment at all, as for an object without polygons.
    if (group >= mAssignments.distinctAssignments.size()) return nullptr;
    // Gives -1 when the group has no texture, which the range check below turns into null.
    int const main = mAssignments.distinctAssignments[group].getMainMaterial();
    return main >= 0 && main < mAssignments.texData.size() ? mAssignments.texData[main] : nullptr;
  }

  VolumeData& mVolumeData;
  RayObject const& mRay;
  GeometryMaterialAssignmentsConverter const& mAssignments;
};

void setMaterialIds(TriangleObject& mesh, GeometryMaterialAssignmentsConverter const& assignments,
                    Layout const& layout) {
  ListPropertyValue<int> ids;
  ids.resize(layout.triangleCount);
  int* const target = ids.getMutableItems();
  layout.forEach([&](int64_t p, PolygonCorners const& polygon, int64_t, int64_t triangle) {
    // Read without a check, so there must be an entry for every polygon; empty groups do not count
    // as 0 here.
    target[triangle] = assignments.polygonGroups[int(p)];
    // Both halves of a quadrangle carry the same id.
    if (!isTriangle(polygon)) target[triangle + 1] = target[triangle];
  });
  MaterialIds materialIds;
  materialIds.perPrimitive = std::move(ids);
  mesh.data.materialIds = materialIds;
}

void setTriangles(TriangleObject& mesh, RayObject const& ray, Layout const& layout, CompressedNormal const* normals,
                  CustomGeometryGroupData& hostPolygons) {
  using Triangle = TriangleObject::Triangle;
  ListPropertyValue<Triangle> triangles;
  ListPropertyValue<TriangleObject::EdgeVisibility> edges;
  triangles.resize(layout.triangleCount);
  edges.resize(layout.triangleCount);
  Triangle* const target = triangles.getMutableItems();
  TriangleObject::EdgeVisibility* const edgeTarget = edges.getMutableItems();
  layout.forEach([&](int64_t p, PolygonCorners const& polygon, int64_t corner, int64_t triangle) {
    int const k = int(corner);
    bool const single = isTriangle(polygon);
    // For now a normal index is the corner's own number; the merger replaces it after the parallel
    // pass.
    target[triangle] = normals ? Triangle{{polygon.a, polygon.b, polygon.c}, {k, k + 1, k + 2}}
                               : Triangle{{polygon.a, polygon.b, polygon.c}};
    edgeTarget[triangle].bits = single ? TRIANGLE_EDGES : QUADRANGLE_EDGES;
    // The table is empty when there are no quadrangles, since a triangle then has the number of
    // its polygon.
    if (!hostPolygons.triangles.empty()) hostPolygons.triangles[int(triangle)] = {int(p), 0};
    if (single) return;
    // Normal indices are given without asking, because the caller makes normals for any object
    // with a quadrangle. For the same reason it has sized the table that is written below.
    target[triangle + 1] = Triangle{{polygon.c, polygon.d, polygon.a}, {k + 2, k + 3, k}};
    edgeTarget[triangle + 1].bits = QUADRANGLE_EDGES;
    hostPolygons.triangles[int(triangle) + 1] = {int(p), 1};
  });

  if (normals) {
    // Each call may extend a chain that later calls read, so this runs in one thread after all
    // triangles are there. Only indices change; the list of normals keeps one per corner.
    NormalMerger merger(ray.pointCount, layout.cornerCount, normals);
    for (int64_t t = 0; t < layout.triangleCount; ++t)
      for (int i = 0; i < 3; ++i) target[t].normal[i] = merger.getIndex(target[t].vertex[i], target[t].normal[i]);
  }
  mesh.data.triangles = std::move(triangles);
  mesh.data.edgeVisibility = std::move(edges);
}

template<class T> ListPropertyValue<T> toList(Kestal::ArrayView<T const> items) {
  ListPropertyValue<T> list;
  list.appendItems(items);
  return list;
}
template<class T> ListPropertyValue<T> toList(Kestal::Stack<T> const& items) {
  return toList(Kestal::ArrayView<T const>(items));
}

void setSnapshot(TriangleObject& mesh, ListPropertyValue<CompressedPos> vertices,
                 ListPropertyValue<CompressedNormal> normals) {
  TriangleObject::MbSnapshot snapshot;
  snapshot.vertices = std::move(vertices);
  snapshot.normals = std::move(normals);
  mesh.data.mbSnapshots.appendItem(snapshot);
}

// The polygons that the host makes of a parametric sphere; null when it makes none. `made` is the caller's to free.
BaseObject* getSphereMesh(BaseObject& object, BaseDocument* scratch, BaseObject*& made) {
  constexpr Int32 MAKE_POLYGONS = 245;
  // A cache belongs to the host, so made stays null and the caller frees nothing.
  if (BaseObject* cache = object.GetCache()) return cache;
  // The command gets a copy, which leaves the scene's own object as it was.
  BaseObject* copy = object.GetClone(COPYFLAGS::NoChildren | COPYFLAGS::NoAnimation);
  if (!copy) return nullptr;
  scratch->InsertObject(copy, nullptr, nullptr);
  ModelingCommandData command;
  command.command = MAKE_POLYGONS;
  command.document = scratch;
  command.object = copy;
  // The object is taken out of the result list and a null left in its place, so made is the one
  // pointer through which the caller frees it.
  if (SendModelingCommand(command) && !command.result.empty()) made = std::exchange(command.result[0], nullptr);
  // The copy is still linked into the scratch document and has to leave it before it is freed.
  copy->Remove();
  BaseList2D::Free(copy);
  return made;
}

}

namespace Kestal::Nubrix {

SharedPtr<CustomGeometryGroupData> CustomGeometryGroupData::constructAsProperty(IGeometryGroup& group) {
  return constructAsProperty(group, 0);
}

SharedPtr<CustomGeometryGroupData> CustomGeometryGroupData::constructAsProperty(IGeometryGroup& group,
                                                                                int triangleCount) {
  auto data = makeSharedPtr<CustomGeometryGroupData>();
  data->triangles.resize(triangleCount, false);
  // The group and the caller share one object, so the table can still be filled after this.
  group.setUserProperties({KEY}, {Any(data)});
  return data;
}

CustomGeometryGroupData::Entry CustomGeometryGroupData::getPolygon(int triangle) const {
  if (triangle < 0) return {};
  // Without a table every triangle is a polygon: triangle 12 is polygon 12, first half.
  if (triangles.empty()) return {triangle, 0};
  // Numbers past the table get an empty entry, as negative ones do.
  return triangle < triangles.size() ? triangles[triangle] : Entry();
}

CustomGeometryGroupData const* CustomGeometryGroupData::get(IShadeContext const& context) {
  constexpr int GROUP_PROPERTY = 1;
  // The cast must name the type that constructAsProperty stores, a shared pointer and not the data
  // itself.
  auto* data = static_cast<SharedPtr<CustomGeometryGroupData> const*>(context.getUserPropertyImpl(GROUP_PROPERTY, KEY));
  return data ? data->get() : nullptr;
}

}

bool ObjectConverter::RayObjectToGeometryGroup(VolumeData& vd, MaterialPool& pool, ManualRayObject const& object,
                                               IGeometryGroup& group,
                                               GeometryMaterialAssignmentsConverter const& assignments,
                                               BaseThread* thread, BaseDocument* scratch) {
  // Hair is tested first, before the type of the object is looked at.
  if (Hair::isHair(*object.getRayObject())) return CreateHairObject(vd, pool, object, group, thread);
  if (object.getRayObject()->type == RayObjectType::Sphere)
    return CreateSphereObject(vd, pool, object, group, thread, scratch);
  if (object.getRayObject()->type == RayObjectType::Floor) return CreateFloorObject(group);
  return CreatePolygonalObject(vd, pool, object, group, assignments, thread);
}

bool ObjectConverter::CreatePolygonalObject(VolumeData& vd, MaterialPool& pool, ManualRayObject const& object,
                                            IGeometryGroup& group,
                                            GeometryMaterialAssignmentsConverter const& assignments, BaseThread*) {
  RayObject const& ray = *object.getRayObject();
  Layout const layout(ray.polygons, ray.polygonCount);
  auto mesh = makeEntity<TriangleObject>();
  ListPropertyValue<CompressedNormal> normals;
  // The core makes the normals of flat triangles itself; the halves of a bent quadrangle share the host's.
  bool const hasQuadrangles = layout.triangleCount > layout.polygonCount, hasNormals = ray.phong || hasQuadrangles;
  if (hasNormals) normals = makeNormals(vd, ray, layout);
  auto hostPolygons =
      CustomGeometryGroupData::constructAsProperty(group, hasQuadrangles ? int(layout.triangleCount) : 0);
  // Must come before setSnapshot, which moves the normals away while this reads them through a
  // pointer.
  setTriangles(*mesh, ray, layout, hasNormals ? normals.begin() : nullptr, *hostPolygons);
  setSnapshot(*mesh, makeVertices(ray), std::move(normals));
  // Without the host, all textures take the first channel as it is.
  bool const isPlaced = pool.getFlags().has(MaterialPool::Flag::ExportShaders) && ray.textureCount > 0;
  if (isPlaced) {
    TexturePlaces const places(vd, ray, assignments);
    places.warnOfCurvedOnes();
    addMappingChannel(*mesh, layout, [&](Int32 p, Vector* corners) { places.get(p, corners); });
  }
  // The placed channel stands in for set 1, so set 2 follows as the second channel either way.
  // Sets run below the count: a count of 3 means sets 1 and 2.
  for (int set = isPlaced ? 2 : 1; ray.uvws && set < ray.uvwCount; ++set)
    addMappingChannel(*mesh, layout, [&](Int32 p, Vector* corners) { vd.GetUvws(&ray, set, p, corners); });
  // With a single assignment there is nothing to tell apart, and the groups may be empty.
  if (assignments.distinctAssignments.size() >= 2) setMaterialIds(*mesh, assignments, layout);
  group.addObject(mesh);
  return true;
}

bool ObjectConverter::CreateSphereObject(VolumeData&, MaterialPool&, ManualRayObject const& object,
                                         IGeometryGroup& group, BaseThread*, BaseDocument* scratch) {
  BaseObject* const link = object.getRayObject()->link;
  if (!scratch || !link) return false;
  BaseObject* made = nullptr;
  BaseObject* const source = getSphereMesh(*link, scratch, made);
  if (!source || !source->IsInstanceOf(Opolygon)) {
    // From here on each exit frees made and not source, which may be the host's own cache.
    BaseList2D::Free(made);
    return false;
  }

  auto const& polygons = *static_cast<PolygonObject*>(source);
  auto mesh = makeEntity<TriangleObject>();
  Kestal::Stack<CompressedPos> vertices;
  Kestal::Stack<CompressedNormal> normals;
  for (int i = 0; i < polygons.GetPointCount(); ++i) {
    // The points are already in the object's own space and need no inverse matrix.
    CompressedPos const point = toFloat(polygons.GetPoints()[i]);
    vertices.push_back(point);
    // The sphere lies around its own origin, so the direction to a point is its normal. With one
    // normal per point, vertex and normal indices are the same.
    normals.push_back(compress(normalise({point.x, point.y, point.z})));
  }
  Kestal::Stack<TriangleObject::Triangle> triangles;
  Kestal::Stack<TriangleObject::EdgeVisibility> edges;
  auto add = [&](int a, int b, int c, uint8_t visible) {
    triangles.push_back(TriangleObject::Triangle{{a, b, c}, {a, b, c}});
    edges.push_back(TriangleObject::EdgeVisibility{visible});
  };
  for (int i = 0; i < polygons.GetPolygonCount(); ++i) {
    PolygonCorners const& p = polygons.GetPolygons()[i];
    add(p.a, p.b, p.c, isTriangle(p) ? TRIANGLE_EDGES : QUADRANGLE_EDGES);
    if (!isTriangle(p)) add(p.c, p.d, p.a, QUADRANGLE_EDGES);
  }
  setSnapshot(*mesh, toList(vertices), toList(normals));
  mesh->data.triangles.setItems(triangles);
  mesh->data.edgeVisibility.setItems(edges);
  // Without a UVW tag the sphere gets no mapping channel.
  if (auto const* const tag = static_cast<UVWTag*>(polygons.GetTag(NodeType::UvwTag)))
    addMappingChannel(*mesh, {polygons.GetPolygons(), polygons.GetPolygonCount()}, [&](Int32 p, Vector* corners) {
      CornerVectors const& uvws = tag->GetDataAddressR()[p];
      // The fourth coordinate is copied for triangles too and then ignored.
      corners[0] = uvws.a, corners[1] = uvws.b, corners[2] = uvws.c, corners[3] = uvws.d;
    });
  group.addObject(mesh);
  CustomGeometryGroupData::constructAsProperty(group);
  // The mesh holds copies of all it needs by now; freeing earlier would leave the polygons and the
  // tag dangling.
  BaseList2D::Free(made);
  return true;
}

// The host's floors are endless and have no polygons; a square takes their place, as large as in the host's views.
bool ObjectConverter::CreateFloorObject(IGeometryGroup& group) {
  // The square is 200000 wide and holds 500 tiles along each side.
  constexpr float REACH = 1e5f, TILE = 400;  // textures lie as on a new plane, and go on beside it
  // In this order the cross product of the first two edges points along +y, as the normal does.
  CompressedPos const corners[] = {{-REACH, 0, -REACH}, {-REACH, 0, REACH}, {REACH, 0, REACH}, {REACH, 0, -REACH}};
  CompressedNormal const up = compress({0, 1, 0});
  auto mesh = makeEntity<TriangleObject>();
  setSnapshot(*mesh, toList(Kestal::ArrayView<CompressedPos const>(corners, 4)),
              toList(Kestal::ArrayView<CompressedNormal const>(&up, 1)));
  // The empty braces set all normal indices to 0, the single normal of the snapshot.
  for (auto const& triangle : {TriangleObject::Triangle{{0, 1, 2}, {}}, TriangleObject::Triangle{{2, 3, 0}, {}}}) {
    mesh->data.triangles.appendItem(triangle);
    mesh->data.edgeVisibility.appendItem(TriangleObject::EdgeVisibility{QUADRANGLE_EDGES});
  }
  PolygonCorners const square{0, 1, 2, 3};
  addMappingChannel(*mesh, {&square, 1}, [&](Int32, Vector* uvws) {
    // The tile round the origin runs from 0 to 1: x = -200 gives 0.5 - 0.5 = 0 and x = 200 gives
    // 1. The second coordinate falls as z rises.
    for (CompressedPos const& corner : corners) *uvws++ = Vector(0.5 + corner.x / TILE, 0.5 - corner.z / TILE, 0);
  });
  group.addObject(mesh);
  CustomGeometryGroupData::constructAsProperty(group);
  return true;
}

bool ObjectConverter::CreateHairObject(VolumeData& vd, MaterialPool& pool, ManualRayObject const& object,
                                       IGeometryGroup& group, BaseThread* thread) {
  return Hair::parseGeometry(vd, pool, object, group, thread);
}

void ObjectConverter::createDummyTriangleObject(IGeometryGroup& group) {
  auto mesh = makeEntity<TriangleObject>();
  CompressedPos const point{};
  CompressedNormal const normal = compress({0, 0, 1});
  setSnapshot(*mesh, toList(Kestal::ArrayView<CompressedPos const>(&point, 1)),
              toList(Kestal::ArrayView<CompressedNormal const>(&normal, 1)));
  // All three corners are the one point, so the triangle is there but covers no area.
  mesh->data.triangles.appendItem(TriangleObject::Triangle{{0, 0, 0}, {0, 0, 0}});
  group.addObject(mesh);
}

void ObjectConverter::collectPreviewObjects(BaseObject* object, Kestal::ExcludedNodes& set) {
  // The object must not be null. Its own siblings are left out, while those of its children are
  // all visited; the recursion goes as deep as the hierarchy.
  set.insert(Kestal::OpaqueHandle(object));
  for (BaseObject* child = object->GetDown(); child; child = child->GetNext()) collectPreviewObjects(child, set);
}
