// Cube, sphere, plane, disc, cylinder, torus, cone: each makes one mesh with UVWs and smooth shading.
#include <cmath>
#include <numbers>

#include "cinema/BaseTag.h"
#include "cinema/ObjectData.h"
#include "cinema/PolygonObject.h"
#include "cinema/Registration.h"
#include "cinema/src/nodes/Generators.h"
#include "cinema/src/nodes/MeshPool.h"
#include "cinema/src/nodes/ParameterTable.h"

namespace {
using namespace Table;
using std::numbers::pi;
// The axis is a parameter of each shape here; the exact flag belongs to the sphere.
constexpr Int32 axisId = 1300, exactId = 1113;

// Polygon i takes its UVWs from uvws[i], so both lists must have equal length; adding through Add
// keeps them in step. A triangle is stored as four corners with the third repeated.
struct PrimitiveMesh {
  std::vector<Vector> points;
  std::vector<PolygonCorners> polygons;
  std::vector<CornerVectors> uvws;

  void Add(PolygonCorners const& corners, CornerVectors const& uvw) {
    polygons.push_back(corners);
    uvws.push_back(uvw);
  }
};

// Shapes are built around +y; the axis turns them.
Vector Turn(Vector const& p, Int32 axis) {
  // The cases follow the order of the Orientation choices. Each is a rotation, not a mirroring, so
  // polygons keep facing outwards: case 0 sends (0, 1, 0) to (1, 0, 0), case 4 to (0, 0, 1). Value
  // 2 and unknown ones leave the shape as built.
  switch (axis) {
    case 0:
      return {p.y, -p.x, p.z};
    case 1:
      return {-p.y, p.x, p.z};
    case 3:
      return {-p.x, -p.y, p.z};
    case 4:
      return {p.x, -p.z, p.y};
    case 5:
      return {p.x, p.z, -p.y};
    default:
      return p;
  }
}

PrimitiveMesh MakeCube(BaseContainer const& data) {
  // The parameter is the full edge length; the corners lie half of it from the centre.
  Vector const radius = data.GetVector(1100, {200, 200, 200}) * 0.5;
  PrimitiveMesh mesh;
  // The bits of the index choose the signs of x, y and z: corner 5 is binary 101, thus (1, -1, 1).
  // The sides below rely on this numbering.
  for (Int32 i = 0; i < 8; ++i) mesh.points.push_back(Vector(i & 1 ? 1 : -1, i & 2 ? 1 : -1, i & 4 ? 1 : -1) * radius);
  constexpr PolygonCorners sides[] = {{2, 3, 1, 0}, {5, 7, 6, 4}, {3, 7, 5, 1},
                                      {4, 6, 2, 0}, {1, 5, 4, 0}, {6, 7, 3, 2}};
  for (PolygonCorners const& side : sides) {
    // Each side shows the whole picture, upright seen from outside.
    auto const corner = [](Int32 i) { return Vector(i & 1 ? 1 : -1, i & 2 ? 1 : -1, i & 4 ? 1 : -1); };
    // Opposite corners average to the middle of the side, which on a cube of half size 1 is also
    // its outward normal. Corners 2 and 1 give (0, 0, -1).
    Vector const normal = (corner(side.a) + corner(side.c)) * 0.5;
    // Top and bottom have no upward direction within their plane, so z takes that role, with its
    // sign following the normal.
    Vector const up = normal.y != 0 ? Vector(0, 0, normal.y) : Vector(0, 1, 0), right = Cross(normal, up);
    auto const uvw = [&](Int32 i) {
      // Measured on the unit corners, so the size does not stretch the picture. On the side facing
      // -z, corner 2 gets (0, 0) and corner 1 gets (1, 1).
      return Vector(0.5 + 0.5 * Dot(corner(i), right), 0.5 - 0.5 * Dot(corner(i), up), 0);
    };
    mesh.Add(side, {uvw(side.a), uvw(side.b), uvw(side.c), uvw(side.d)});
  }
  return mesh;
}

PrimitiveMesh MakePlane(BaseContainer const& data) {
  Float const width = data.GetFloat(1230, 400), height = data.GetFloat(1231, 400);
  // One point more than cells in each direction, as neighbouring cells share their points: 11 * 11
  // = 121.
  constexpr Int32 cells = 10, points = cells + 1;
  PrimitiveMesh mesh;
  for (Int32 j = 0; j < points; ++j)
    for (Int32 i = 0; i < points; ++i)
      mesh.points.push_back({(Float(i) / cells - 0.5) * width, 0, (Float(j) / cells - 0.5) * height});
  auto const uvw = [](Int32 i, Int32 j) { return Vector(Float(i) / cells, 1 - Float(j) / cells, 0); };
  for (Int32 j = 0; j < cells; ++j)
    for (Int32 i = 0; i < cells; ++i) {
      // Points lie row by row along x. Cell i = 2, j = 3 starts at 35 and uses 35, 46, 47 and 36.
      Int32 const a = j * points + i;
      mesh.Add({a, a + points, a + points + 1, a + 1}, {uvw(i, j), uvw(i, j + 1), uvw(i + 1, j + 1), uvw(i + 1, j)});
    }
  return mesh;
}

// A round flat end: a fan around `centre` over the points of a ring, seen from `side` (1 above, -1 below).
void AddFan(PrimitiveMesh& mesh, Int32 centre, Int32 firstOfRing, Int32 segments, Float radius, Int32 side) {
  // Cuts a round piece out of the picture, taken from the positions of the points, which must
  // already be in the mesh and centred on the y axis. At radius 100 the point (100, y, 0) gets (1,
  // 0.5). `side` flips v so that the picture is not mirrored from below, and a radius of 0 takes
  // the middle of the picture instead of dividing by zero.
  auto const uvw = [&](Int32 point) {
    Vector const& p = mesh.points[point];
    return radius > 0 ? Vector(0.5 + 0.5 * p.x / radius, 0.5 - 0.5 * side * p.z / radius, 0) : Vector(0.5, 0.5, 0);
  };
  for (Int32 k = 0; k < segments; ++k) {
    // The remainder joins the last point of the ring to its first.
    Int32 const here = firstOfRing + k, next = firstOfRing + (k + 1) % segments;
    // Swapping the two ring points reverses the winding, which makes the lower end face down.
    Int32 const b = side > 0 ? next : here, c = side > 0 ? here : next;
    mesh.Add({centre, b, c, c}, {uvw(centre), uvw(b), uvw(c), uvw(c)});
  }
}

// Appends exactly `segments` points in one run, from +x towards +z, and does not repeat the first
// at the end. Callers compute indices from this layout and close the ring themselves.
void AddRing(PrimitiveMesh& mesh, Int32 segments, Float radius, Float y) {
  for (Int32 k = 0; k < segments; ++k) {
    Float const angle = 2 * pi * k / segments;
    mesh.points.push_back({radius * std::cos(angle), y, radius * std::sin(angle)});
  }
}

PrimitiveMesh MakeDisc(BaseContainer const& data) {
  constexpr Int32 segments = 36;
  Float const radius = data.GetFloat(1161, 100);
  PrimitiveMesh mesh;
  // The centre must be added first: the fan expects it at 0 and the ring from 1.
  mesh.points.push_back({});
  AddRing(mesh, segments, radius, 0);
  AddFan(mesh, 0, 1, segments, radius, 1);
  return mesh;
}

// Rows from the upper pole down; u = 0.5 looks along -z, as the spherical projection has it. Renderers show the mesh
// for an exact sphere, too: it is so fine that its outline is round in any picture.
PrimitiveMesh MakeSphere(BaseContainer const& data) {
  constexpr Int32 upperHalf = 5;
  // Twice as many segments as rows gives cells of equal angle both ways: 24 by 48, or 96 by 192
  // for the exact sphere.
  Int32 const rows = data.GetBool(exactId) ? 96 : 24, segments = 2 * rows;
  Float const radius = data.GetFloat(1110, 100);
  Bool const half = data.GetInt32(1112) == upperHalf;
  // Poles are not rings. A full sphere of 24 rows has 23 rings; a hemisphere has 12, the last of
  // them on the equator, and stays open below.
  Int32 const rings = half ? rows / 2 : rows - 1;
  PrimitiveMesh mesh;
  mesh.points.push_back({0, radius, 0});
  for (Int32 row = 1; row <= rings; ++row)
    for (Int32 k = 0; k < segments; ++k) {
      // `around` runs from -pi, so k = 0 lies at +z and half the segments later, at u = 0.5, the
      // point is at -z.
      Float const down = pi * row / rows, around = 2 * pi * (Float(k) / segments - 0.5);
      mesh.points.push_back(
          Vector(std::sin(down) * std::sin(around), std::cos(down), -std::sin(down) * std::cos(around)) * radius);
    }
  // Taken before the pole is added, so it is the index the pole will get: 1 + 23 * 48 = 1105 for
  // the standard sphere. A hemisphere does not use it.
  Int32 const lowerPole = Int32(mesh.points.size());
  if (!half) mesh.points.push_back({0, -radius, 0});

  // Index 0 is the pole, hence the 1 and the row counted from 1. k wraps here but not in `uvw`:
  // the last cell returns to the first points while its u goes on to 1, which keeps the seam from
  // squeezing the whole picture into one cell.
  auto const point = [=](Int32 row, Int32 k) { return 1 + (row - 1) * segments + k % segments; };
  auto const uvw = [=](Int32 row, Float k) { return Vector(k / segments, Float(row) / rows, 0); };
  // At the pole the triangle takes the u of its middle, since one point there serves for each of
  // the segments.
  for (Int32 k = 0; k < segments; ++k)
    mesh.Add({0, point(1, k + 1), point(1, k), point(1, k)}, {uvw(0, k + 0.5), uvw(1, k + 1), uvw(1, k), uvw(1, k)});
  for (Int32 row = 1; row < rings; ++row)
    for (Int32 k = 0; k < segments; ++k)
      mesh.Add({point(row, k), point(row, k + 1), point(row + 1, k + 1), point(row + 1, k)},
               {uvw(row, k), uvw(row, k + 1), uvw(row + 1, k + 1), uvw(row + 1, k)});
  if (!half)
    for (Int32 k = 0; k < segments; ++k)
      mesh.Add({point(rings, k), point(rings, k + 1), lowerPole, lowerPole},
               {uvw(rings, k), uvw(rings, k + 1), uvw(rows, k + 0.5), uvw(rows, k + 0.5)});
  return mesh;
}

// A side between two rings, with flat ends; an end without radius is a point.
PrimitiveMesh MakeRound(Float lower, Float upper, Float height) {
  constexpr Int32 segments = 36;
  PrimitiveMesh mesh;
  // The order fixes the indices used below: lower ring 0 to 35, upper ring 36 to 71, then the
  // lower centre 72 and the upper centre 73. Both rings are added even at radius 0, so the numbers
  // hold for a cone, too.
  AddRing(mesh, segments, lower, -height / 2);
  AddRing(mesh, segments, upper, height / 2);
  mesh.points.push_back({0, -height / 2, 0});
  mesh.points.push_back({0, height / 2, 0});
  for (Int32 k = 0; k < segments; ++k) {
    Int32 const next = (k + 1) % segments;
    // Takes the index unwrapped, so the last segment ends at u = 1 and not at 0.
    auto const uvw = [&](Int32 i, Float v) { return Vector(Float(i) / segments, v, 0); };
    // With an upper radius of 0 the upper ring collapses into the tip, and a triangle replaces the
    // four-cornered side.
    if (upper > 0)
      mesh.Add({k, segments + k, segments + next, next}, {uvw(k, 1), uvw(k, 0), uvw(k + 1, 0), uvw(k + 1, 1)});
    else
      mesh.Add({k, segments + k, next, next}, {uvw(k, 1), uvw(k, 0), uvw(k + 1, 1), uvw(k + 1, 1)});
  }
  // An end of radius 0 gets no fan, as it would have no area.
  if (lower > 0) AddFan(mesh, 2 * segments, 0, segments, lower, -1);
  if (upper > 0) AddFan(mesh, 2 * segments + 1, segments, segments, upper, 1);
  return mesh;
}
PrimitiveMesh MakeCylinder(BaseContainer const& data) {
  Float const radius = data.GetFloat(5000, 50);
  // Equal radii make the sides straight; at radius 0 both fans are left out.
  return MakeRound(radius, radius, data.GetFloat(5005, 200));
}
PrimitiveMesh MakeCone(BaseContainer const& data) {
  // The lower radius comes first in the call although the top radius has the lower id. The top
  // defaults to 0, which makes a pointed cone.
  return MakeRound(data.GetFloat(990002, 100), data.GetFloat(990001), data.GetFloat(990003, 200));
}

PrimitiveMesh MakeTorus(BaseContainer const& data) {
  constexpr Int32 around = 36, across = 18;
  Float const ring = data.GetFloat(990001, 100), pipe = data.GetFloat(990002, 20);
  PrimitiveMesh mesh;
  for (Int32 i = 0; i < around; ++i)
    for (Int32 j = 0; j < across; ++j) {
      // b turns within the pipe and a around the y axis. With the defaults the distance from the
      // axis runs from 120 on the outside to 80 on the inside.
      Float const a = 2 * pi * i / around, b = 2 * pi * j / across, radius = ring + pipe * std::cos(b);
      mesh.points.push_back({radius * std::cos(a), pipe * std::sin(b), radius * std::sin(a)});
    }
  // Wraps in both directions, since the surface closes around the ring and around the pipe; the
  // UVWs do not wrap and so reach the edge of the picture.
  auto const point = [](Int32 i, Int32 j) { return (i % around) * across + j % across; };
  auto const uvw = [](Int32 i, Int32 j) { return Vector(Float(i) / around, 1 - Float(j) / across, 0); };
  for (Int32 i = 0; i < around; ++i)
    for (Int32 j = 0; j < across; ++j)
      mesh.Add({point(i, j), point(i, j + 1), point(i + 1, j + 1), point(i + 1, j)},
               {uvw(i, j), uvw(i, j + 1), uvw(i + 1, j + 1), uvw(i + 1, j)});
  return mesh;
}

// Returns a new object that the caller owns, or null if the object or one of its tags could not be
// made.
BaseObject* MakeObject(PrimitiveMesh const& mesh, Int32 axis) {
  Int32 const polygons = Int32(mesh.polygons.size());
  PolygonObject* object = PolygonObject::Alloc(Int32(mesh.points.size()), polygons);
  UVWTag* uvws = object ? UVWTag::Alloc(polygons) : nullptr;
  if (!uvws || !object->MakeTag(NodeType::PhongTag)) {
    // The UVW tag is not attached to the object until the end, so it has to be freed separately
    // here.
    BaseList2D::Free(uvws);
    BaseList2D::Free(object);
    return nullptr;
  }
  // Turning the points is enough: a rotation leaves corner order and UVWs valid.
  std::transform(mesh.points.begin(), mesh.points.end(), object->EditPoints(),
                 [&](Vector const& p) { return Turn(p, axis); });
  std::copy(mesh.polygons.begin(), mesh.polygons.end(), object->EditPolygons());
  std::copy(mesh.uvws.begin(), mesh.uvws.end(), uvws->EditData());
  object->InsertTag(uvws);
  return object;
}

// The position of a choice is the case number in Turn, so the two must change together; 2 is +Y,
// the direction the shapes are built in.
constexpr Parameter axis = I(axisId, 2, "Orientation", "+X|-X|+Y|-Y|+Z|-Z");
constexpr Parameter cubeParameters[] = {V(1100, 200, 200, 200, "Size").In("length"), axis};
constexpr Parameter planeParameters[] = {Length(1230, 400, "Width"), Length(1231, 400, "Height"), axis};
constexpr Parameter discParameters[] = {Length(1161, 100, "Radius"), axis};
constexpr Parameter sphereParameters[] = {Length(1110, 100, "Radius"), I(1112, 0, "Type", "Standard|5=Hemisphere"),
                                          B(exactId, false, "Render Perfect"), axis};
constexpr Parameter cylinderParameters[] = {Length(5000, 50, "Radius"), Length(5005, 200, "Height"), axis};
constexpr Parameter coneParameters[] = {Length(990001, 0, "Top Radius"), Length(990002, 100, "Bottom Radius"),
                                        Length(990003, 200, "Height"), axis};
constexpr Parameter torusParameters[] = {Length(990001, 100, "Ring Radius"), Length(990002, 20, "Pipe Radius"), axis};

// `shape` names the parameters that the mesh follows from.
template<PrimitiveMesh (*make)(BaseContainer const&), auto const& shape> class PrimitiveData : public ObjectData {
 public:
  BaseObject* GetVirtualObjects(BaseObject* object, HierarchyHelp* help) override {
    // Reuses the last mesh while neither parameters, cache nor description have changed.
    if (object->GetCache() && !object->IsDirty(Dirty::Data | Dirty::Cache | Dirty::Description))
      return object->GetCache();
    BaseContainer const& data = *object->GetDataInstance();
    // These values, in table order, are the key under which the pool shares meshes. A parameter
    // that `make` reads but `shape` lacks would let two different shapes pass as equal.
    std::vector<GeData> values;
    for (Parameter const& parameter : shape) values.push_back(data.GetData(parameter.id));

    MeshPool* pool = help ? help->meshes : nullptr;
    // The pool hands out a clone, so the name and bit set below do not reach its other users.
    // Without a pool the mesh is built anew.
    BaseObject* mesh = pool ? pool->Find(object->GetType(), values) : nullptr;
    if (!mesh) {
      mesh = MakeObject(make(data), data.GetInt32(axisId, 2));
      if (!mesh) return nullptr;
      // Has to come before the name and the bit are set, because the pool keeps a clone of the
      // mesh as it is now. The values are moved away and must not be read afterwards.
      if (pool) pool->Keep(object->GetType(), std::move(values), *mesh);
    }
    mesh->SetName(object->GetName());
    // An exact sphere is itself what renderers list; its mesh only gives the shape.
    if (object->GetType() == Osphere && data.GetBool(exactId)) mesh->SetBits(NodeBit::Control);
    return mesh;
  }
};
}

// True for the types that RegisterPrimitives registers below; a new primitive has to be added in
// both places.
Bool MakesMesh(Int32 type) {
  switch (type) {
    case Ocube:
    case Osphere:
    case NodeType::Disc:
    case NodeType::Plane:
    case NodeType::Cylinder:
    case NodeType::Cone:
    case NodeType::Torus:
      return true;
  }
  return false;
}

void RegisterPrimitives() {
  // Each row names its table twice, for the description and for the key of the pool. It must be
  // the same one, or a parameter that users can change would not tell meshes apart.
  HostNode const nodes[] = {
      {.type = Ocube,
       .name = "Cube",
       .parameters = cubeParameters,
       .alloc = Make<PrimitiveData<MakeCube, cubeParameters>>},
      {.type = Osphere,
       .name = "Sphere",
       .parameters = sphereParameters,
       .alloc = Make<PrimitiveData<MakeSphere, sphereParameters>>},
      {.type = NodeType::Disc,
       .name = "Disc",
       .parameters = discParameters,
       .alloc = Make<PrimitiveData<MakeDisc, discParameters>>},
      {.type = NodeType::Plane,
       .name = "Plane",
       .parameters = planeParameters,
       .alloc = Make<PrimitiveData<MakePlane, planeParameters>>},
      {.type = NodeType::Cylinder,
       .name = "Cylinder",
       .parameters = cylinderParameters,
       .alloc = Make<PrimitiveData<MakeCylinder, cylinderParameters>>},
      {.type = NodeType::Cone,
       .name = "Cone",
       .parameters = coneParameters,
       .alloc = Make<PrimitiveData<MakeCone, coneParameters>>},
      {.type = NodeType::Torus,
       .name = "Torus",
       .parameters = torusParameters,
       .alloc = Make<PrimitiveData<MakeTorus, torusParameters>>},
  };
  // The rows are const, so the base and the generator flag they share are set on a copy.
  for (HostNode node : nodes) {
    node.base = NodeType::Object;
    node.info = PluginInfo::Object::Generator;
    RegisterHostNode(node);
  }
}
