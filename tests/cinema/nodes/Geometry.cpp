// Meshes of primitives, smooth normals, generators, instances, splines.
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "cinema/BaseDocument.h"
#include "cinema/BaseSelect.h"
#include "cinema/BaseTag.h"
#include "cinema/DocumentFile.h"
#include "cinema/Memory.h"
#include "cinema/ModelingCommand.h"
#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "cinema/ObjectData.h"
#include "cinema/PolygonObject.h"
#include "cinema/Registration.h"
#include "cinema/SplineObject.h"
#include "cinema/src/NodeCore.h"

namespace {
using std::numbers::pi;

class GeometryTest : public testing::Test {
 protected:
  ~GeometryTest() override { BaseList2D::Free(document); }
  // A null parent puts the object at the top level. With a null predecessor it becomes the first
  // among its siblings, so later additions stand before earlier ones. The document owns it from
  // here on.
  BaseObject* Add(Int32 type, BaseObject* parent = nullptr) {
    BaseObject* object = BaseObject::Alloc(type);
    document->InsertObject(object, parent, nullptr);
    return object;
  }
  // The assertion ends Build, not the calling test, so tests still check a cache before they use
  // it.
  void Build() { ASSERT_TRUE(document->ExecutePasses(nullptr, true, true, true, {})); }
  BaseDocument* document = BaseDocument::Alloc();
};

// Corners of the triangles of a mesh.
std::vector<std::array<Vector, 3>> Triangles(PolygonObject const& mesh) {
  std::vector<std::array<Vector, 3>> triangles;
  Vector const* p = mesh.GetPoints();
  for (Int32 i = 0; i < mesh.GetPolygonCount(); ++i) {
    PolygonCorners const& q = mesh.GetPolygons()[i];
    triangles.push_back({p[q.a], p[q.b], p[q.c]});
    // A triangle is stored with c equal to d. A true quad is split along a-c, which gives the
    // second triangle the same winding as the first.
    if (q.c != q.d) triangles.push_back({p[q.a], p[q.c], p[q.d]});
  }
  return triangles;
}

// Area and volume are summed over the triangles of each cached mesh and compared with closed
// formulas for the default sizes.
TEST_F(GeometryTest, PrimitivesAreClosedAndFaceOutward) {
  struct Case {
    Int32 type, points, polygons;
    // An area of 0 likewise means that no value is compared.
    Float area, volume;  // volume 0: open
  };
  // A side of the polygon is 2 sin(pi/36), so 36 of them halved give 36 sin(pi/36), about 3.138
  // where a circle has pi.
  Float const ring = 36 * std::sin(pi / 36);  // half the outline of the 36 corners, radius 1
  // Area of the same polygon: 36 triangles of sin(pi/18) / 2 each, about 3.126.
  Float const disc = 18 * std::sin(pi / 18);
  // The cube has edges of 200, hence 6 * 200 * 200 and 200 cubed. The cylinder's 74 points are two
  // rings of 36 and two centres, its 108 polygons 36 sides and 72 cap triangles.
  Case const cases[] = {
      {Ocube, 8, 6, 6 * 4e4, 8e6},
      {NodeType::Plane, 121, 100, 1.6e5, 0},
      {NodeType::Disc, 37, 36, disc * 1e4, 0},
      {NodeType::Cylinder, 74, 108, 2 * ring * 50 * 200 + 2 * disc * 2500, disc * 2500 * 200},
      {Osphere, 1106, 1152, 0, 0},
      {NodeType::Torus, 36 * 18, 36 * 18, 0, 0},
      {NodeType::Cone, 74, 72, 0, disc * 1e4 * 200 / 3},
  };
  for (Case const& c : cases) {
    BaseObject* object = Add(c.type);
    Build();
    auto* mesh = static_cast<PolygonObject*>(object->GetCache());
    ASSERT_TRUE(mesh) << c.type;
    EXPECT_EQ(mesh->GetPointCount(), c.points) << c.type;
    EXPECT_EQ(mesh->GetPolygonCount(), c.polygons) << c.type;
    Float area = 0, volume = 0;
    for (auto const& [a, b, d] : Triangles(*mesh)) {
      area += Cross(b - a, d - a).GetLength() / 2;
      // Signed volume of the tetrahedron between the triangle and the origin. Over a closed mesh
      // the parts beyond the surface cancel out, and the sum is positive when the faces point
      // outward.
      volume += Dot(a, Cross(b, d)) / 6;
    }
    EXPECT_TRUE(c.area == 0 || std::abs(area - c.area) < 1e-6 * c.area) << c.type << ": " << area;
    EXPECT_TRUE(c.volume == 0 || std::abs(volume - c.volume) < 1e-6 * c.volume) << c.type << ": " << volume;
    Bool const isClosed = c.type != NodeType::Plane && c.type != NodeType::Disc;
    // For sphere and torus, which have no expected numbers, this sign is the check that they face
    // outward.
    EXPECT_EQ(volume > 1, isClosed) << c.type;
    EXPECT_TRUE(mesh->GetTag(NodeType::PhongTag) && mesh->GetTag(NodeType::UvwTag)) << c.type;
  }
}

// Renderers show the mesh of an exact sphere.
TEST_F(GeometryTest, AnExactSphereHasARoundOutline) {
  BaseObject* sphere = Add(Osphere);
  sphere->SetParameter(1113, true);
  Build();
  auto const& mesh = static_cast<PolygonObject&>(*sphere->GetCache());
  constexpr Float radiusInPixels = 750;
  for (Int32 i = 0; i < mesh.GetPolygonCount(); ++i) {
    PolygonCorners const& q = mesh.GetPolygons()[i];
    Vector const* p = mesh.GetPoints();
    // The middle of an edge is where a chord lies deepest below the sphere of radius 100. At 750
    // pixels a gap of 0.11 allows edges of about 2 degrees: 750 * (1 - cos 1°) is 0.114.
    for (Vector const& middle : {(p[q.a] + p[q.b]) / 2, (p[q.b] + p[q.c]) / 2})
      ASSERT_LT((1 - middle.GetLength() / 100) * radiusInPixels, 0.11);
  }
}

TEST_F(GeometryTest, PhongNormalsAreSmoothButKeepHardEdges) {
  for (auto [type, smooth] : {std::pair(Osphere, true), std::pair(Ocube, false)}) {
    BaseObject* object = Add(type);
    Build();
    auto* mesh = static_cast<PolygonObject*>(object->GetCache());
    // The array holds four normals per polygon, in corner order, and belongs to the caller, who
    // returns it with HostFree.
    maxon::Vec3<Float32>* normals = mesh->CreatePhongNormals();
    ASSERT_TRUE(normals);
    for (Int32 i = 0; i < mesh->GetPolygonCount(); ++i) {
      PolygonCorners const& q = mesh->GetPolygons()[i];
      Vector const *p = mesh->GetPoints(), normal(normals[4 * i]);
      Vector const face = Cross(p[q.b] - p[q.a], p[q.c] - p[q.a]).GetNormalized();
      // On the sphere a normal should follow the direction from the centre, within about 8
      // degrees; on the cube it must match the face, as averaging across its edges would tilt it
      // far off.
      EXPECT_GT(Dot(normal, smooth ? p[q.a].GetNormalized() : face), smooth ? 0.99 : 0.999999) << type;
    }
    HostFree(normals);
  }
}

TEST_F(GeometryTest, ABrokenEdgeEndsSmoothShading) {
  // Two quads that fold slightly along the edge 1-2.
  auto* mesh = PolygonObject::Alloc(6, 2);
  document->InsertObject(mesh, nullptr, nullptr);
  Vector const points[] = {{-100, 0, 0}, {0, 20, 0}, {0, 20, 100}, {-100, 0, 100}, {100, 0, 0}, {100, 0, 100}};
  std::copy(std::begin(points), std::end(points), mesh->EditPoints());
  // The quads share points 1 and 2 and are wound so that both normals point up.
  mesh->EditPolygons()[0] = {0, 3, 2, 1};
  mesh->EditPolygons()[1] = {1, 2, 5, 4};
  // Without a phong tag there are no smooth normals, and the result is null.
  EXPECT_FALSE(mesh->CreatePhongNormals());
  mesh->MakeTag(NodeType::PhongTag);
  for (Bool broken : {false, true}) {
    if (broken) mesh->GetPhongBreak()->Select(2);  // side c-d of the first quad
    maxon::Vec3<Float32>* normals = mesh->CreatePhongNormals();
    // Entry 3 is corner d of the first quad, point 1 on the fold. The quad rises 20 over 100, so
    // its own normal has x = -20 / sqrt(20² + 100²) = -0.196. Smoothed with its mirror image, x
    // cancels to 0.
    EXPECT_NEAR(normals[3].x, broken ? -0.196 : 0, 0.001);
    HostFree(normals);
  }
}

TEST_F(GeometryTest, GeneratorsHideTheirInputs) {
  BaseObject* array = Add(Oarray);
  BaseObject* group = Add(Onull, array);
  BaseObject* cube = Add(Ocube, group);
  Build();
  // The mark must reach the cube through the group, not just the array's direct child.
  EXPECT_TRUE(cube->HasBits(NodeBit::Control));
  EXPECT_FALSE(cube->GetCache());
  BaseObject* members = array->GetCache();
  ASSERT_TRUE(members);
  Int32 count = 0;
  for (BaseObject* member = members->GetDown(); member; member = member->GetNext()) {
    // The macro evaluates ++count once, so the next line sees the new value: members 1, 2, 3 stand
    // at x = 0, 100, 200.
    EXPECT_EQ(member->GetUniqueIP(), ++count);
    EXPECT_EQ(member->GetMg().offset.x, 100 * (count - 1));
    // The clones must not inherit the mark of their originals, or they would stay without a mesh
    // too.
    EXPECT_FALSE(member->GetDown()->HasBits(NodeBit::Control));
    EXPECT_TRUE(member->GetDown()->GetCache());
  }
  EXPECT_EQ(count, 3);
  Build();
  // With nothing changed the cache has to be the same object, not an equal one built anew.
  EXPECT_EQ(array->GetCache(), members);

  // Switched off, the array has to release its input, which then builds its own cache again.
  array->SetDeformMode(false);
  Build();
  EXPECT_FALSE(array->GetCache());
  EXPECT_FALSE(cube->HasBits(NodeBit::Control));
  EXPECT_TRUE(cube->GetCache());
}

// Keeps its cache root for life, as some plug-ins do.
class KeepsRoot final : public ObjectData {
 public:
  ~KeepsRoot() override { BaseList2D::Free(root); }
  // The allocated pointer doubles as the result, so a failed allocation makes Init fail.
  Bool Init(GeListNode*) override { return (root = PolygonObject::Alloc(3, 1)); }
  // The same object is handed out at each call and remains the property of this data, whose
  // destructor frees it.
  BaseObject* GetVirtualObjects(BaseObject*, HierarchyHelp*) override { return root; }
  PolygonObject* root = nullptr;
};

TEST_F(GeometryTest, AGeneratorsRootRestsWhileItShowsNothing) {
  constexpr Int32 Keeper = 1000010;
  RegisterNodeType(
      {.type = Keeper, .base = NodeType::Object, .name = "Keeper", .info = PluginInfo::Object::Generator, .alloc = [] {
         return new KeepsRoot;
       }});
  BaseObject *array = Add(Oarray), *keeper = Add(Keeper, array);
  // The array starts switched off, so that the keeper is not its input and shows its root at
  // first.
  array->SetDeformMode(false);
  Build();
  PolygonObject* const root = keeper->GetNodeData<KeepsRoot>()->root;
  EXPECT_EQ(keeper->GetCache(), root);
  // Two ways to make the keeper show nothing: switching itself off, or switching the array on so
  // that it takes the keeper in. Flipping the current mode covers both, and the second half
  // restores it.
  for (BaseObject* switched : {keeper, array}) {
    Bool const isOn = switched->GetDeformMode();
    switched->SetDeformMode(!isOn);
    Build();
    EXPECT_FALSE(keeper->GetCache());
    // While resting, the root belongs to no document, yet it must stay alive, as its generator
    // still points to it.
    EXPECT_FALSE(root->GetDocument());
    switched->SetDeformMode(isOn);
    Build();
    EXPECT_EQ(keeper->GetCache(), root);
    EXPECT_EQ(root->GetPointCount(), 3);
  }
  keeper->SetDeformMode(false);
  Build();
  BaseList2D::Free(keeper);  // and with it the resting root, once
  NodeCore::UnregisterNodeType(Keeper);
}

TEST_F(GeometryTest, InstancesFollowTheirTargetAndNeverThemselves) {
  BaseObject *cube = Add(Ocube), *instance = Add(Oinstance), *second = Add(Oinstance);
  instance->SetRelPos({300, 0, 0});
  instance->GetDataInstance()->SetLink(1001, cube);
  second->GetDataInstance()->SetLink(1001, instance);
  Build();
  ASSERT_TRUE(instance->GetCache());
  // The copy stands where the instance is, not where the cube is.
  EXPECT_EQ(instance->GetCache()->GetMg().offset, Vector(300, 0, 0));
  EXPECT_TRUE(second->GetCache());
  cube->SetParameter(1100, Vector(20, 20, 20));
  Build();
  // A size of 20 is a radius of 10, so the instance has followed the change of its target.
  EXPECT_NEAR(instance->GetBoxRadius().x, 10, 1e-9);

  // Now the two link to each other. The evaluation must still end, with nothing shown by either.
  instance->GetDataInstance()->SetLink(1001, second);
  Build();
  EXPECT_FALSE(instance->GetCache());
  EXPECT_FALSE(second->GetCache());
}

// Each showed a copy of the next, with copies of all further ones in it: a thousand took minutes.
TEST_F(GeometryTest, AChainOfInstancesShowsItsEnd) {
  BaseObject *cube = Add(Ocube), *coloured = Add(Oinstance), *first = coloured;
  coloured->MakeTag(NodeType::TextureTag);
  coloured->GetDataInstance()->SetLink(1001, cube);
  // Each new instance links to the one before, so in the end first is the newest, 5000 links away
  // from coloured.
  for (Int32 i = 0; i < 5000; ++i) {
    BaseObject* const next = Add(Oinstance);
    next->GetDataInstance()->SetLink(1001, first);
    first = next;
  }
  Build();
  ASSERT_TRUE(first->GetCache());
  // The tag sits on coloured, so the far end must show more than the bare cube.
  EXPECT_TRUE(first->GetCache()->GetTag(NodeType::TextureTag));
  EXPECT_NEAR(first->GetBoxRadius().x, 100, 1e-9);

  // New objects are inserted in front, so the predecessor is the first instance made in the loop,
  // which links to coloured: the chain becomes a ring.
  coloured->GetDataInstance()->SetLink(1001, coloured->GetPred());
  Build();
  EXPECT_FALSE(coloured->GetCache());
  EXPECT_EQ(first->GetBoxRadius().x, 0);
}

TEST_F(GeometryTest, ChainsOfInstancesKeepWhatEachOfThemAdds) {
  for (std::string const added : {R"("layer": "hidden")", R"("renderMode": 1)", R"("tags": [{ "type": 5616 }])",
                                  R"("children": [{ "type": 5160 }])"}) {
    SCOPED_TRACE(added);
    // The fixture's document is replaced, and its destructor then frees the parsed one.
    BaseList2D::Free(document);
    document = ParseDocument(
        (R"({ "cinema": 1, "layers": [{ "id": "hidden", "params": { "990004": false } }], "objects": [
        { "type": 5159, "id": "cube" }, { "type": 5126, "id": "middle", "params": { "1001": { "link": "cube" } }, )" +
         added + R"( }, { "type": 5126, "name": "last", "params": { "1001": { "link": "middle" } } } ] })")
            .c_str());
    ASSERT_TRUE(document);
    Build();
    BaseObject const* const shown = document->FindObject("last")->GetCache();
    // The cache has to be an instance itself, not the cube's mesh, so that what was added to the
    // middle one isn't lost by a shortcut to the end of the chain.
    EXPECT_TRUE(shown && shown->GetType() == Oinstance);
  }
}

// The array shows clones of the instance, which still link to the array itself.
TEST_F(GeometryTest, InstancesOfTheGeneratorAroundThemShowNothing) {
  BaseObject *array = Add(Oarray), *other = Add(Oarray), *outside = Add(Oinstance);
  std::pair<BaseObject*, BaseObject*> const links[] = {
      {Add(Oinstance, array), array}, {Add(Oinstance, array), other}, {Add(Oinstance, other), array}, {outside, array}};
  // The links cover an array from within, two arrays that hold instances of each other, and an
  // array from outside.
  for (auto const& [instance, target] : links) instance->GetDataInstance()->SetLink(1001, target);
  Add(Ocube, array);
  Build();
  // A generic lambda can't name itself, so it is passed in as self. It walks siblings and goes
  // down into caches and children; a null start counts 0.
  auto const count = [](auto const& self, BaseObject* first) -> Int32 {
    Int32 meshes = 0;
    for (BaseObject* object = first; object; object = object->GetNext())
      meshes += (object->GetType() == Opolygon) + self(self, object->GetCache()) + self(self, object->GetDown());
    return meshes;
  };
  // The one cube appears three times. Any mesh shown by the inner instances would raise the
  // number.
  EXPECT_EQ(count(count, array->GetCache()), 3) << "the cubes";
  EXPECT_EQ(count(count, outside->GetCache()), 3);
}

TEST_F(GeometryTest, DeformersMoveACopy) {
  BaseObject* cube = Add(Ocube);
  BaseObject* deformer = Add(NodeType::Deformer, cube);
  deformer->GetDataInstance()->SetVector(990001, {0, 50, 0});
  Build();
  auto* deformed = static_cast<PolygonObject*>(cube->GetDeformCache());
  ASSERT_TRUE(deformed);
  // The deformer lifts the point by 50, from -100 to -50, while the cache it was copied from keeps
  // -100.
  EXPECT_EQ(deformed->GetPoints()[0].y, -50);
  EXPECT_EQ(static_cast<PolygonObject*>(cube->GetCache())->GetPoints()[0].y, -100);
  Build();
  EXPECT_EQ(cube->GetDeformCache(), deformed);
}

TEST_F(GeometryTest, SplinesRunThroughTheirPoints) {
  SplineObject* spline = SplineObject::Alloc(2, 4);
  document->InsertObject(spline, nullptr, nullptr);
  spline->EditPoints()[1] = {100, 0, 0};
  spline->EditTangents()[0].right = {0, 50, 0};
  spline->EditTangents()[1].left = {0, 50, 0};
  // As a cubic curve, the middle weighs its control points 1/8, 3/8, 3/8, 1/8: x = 37.5 + 12.5 =
  // 50 and y = 2 * 3/8 * 50 = 37.5.
  EXPECT_EQ(spline->GetSplinePoint(0.5), Vector(50, 37.5, 0));
  // Positions past the end are held at the last point.
  EXPECT_EQ(spline->GetSplinePoint(2), Vector(100, 0, 0));
  Build();
  // One stretch in eight steps makes 9 points. With 1002 set there are 16, eight for each of two
  // stretches, without repeating the start.
  EXPECT_EQ(static_cast<SplineObject*>(spline->GetCache())->GetPointCount(), 9);
  spline->GetDataInstance()->SetBool(1002, true);
  Build();
  EXPECT_EQ(static_cast<SplineObject*>(spline->GetCache())->GetPointCount(), 16);

  // Strands by the ten thousands: the time must not grow with their square.
  constexpr Int32 strands = 100000;
  // Room for the points comes first: the segments set below, two points each, add up to this
  // count.
  ASSERT_TRUE(spline->Resize(2 * strands));
  spline->EditPoints()[2 * strands - 1] = {7, 0, 0};
  std::vector<SplineSegment> const segments(strands, SplineSegment{2, false});
  ASSERT_TRUE(spline->SetSegments(segments.data(), strands));
  spline->GetDataInstance()->SetBool(1002, false);
  Build();
  // Each strand yields 9 points, so this is the end of the last one, the point set to 7 above.
  EXPECT_EQ(static_cast<SplineObject*>(spline->GetCache())->GetPoints()[9 * strands - 1].x, 7);
}

TEST_F(GeometryTest, MatricesAndTheirPartsAgree) {
  BaseObject *parent = Add(Onull), *child = Add(Onull, parent);
  parent->SetRelPos({0, 100, 0});
  parent->SetRelRot({pi / 2, 0, 0});
  child->SetRelPos({10, 0, 0});
  Vector const at = child->GetMg().offset;
  // The quarter turn of the parent carries the child's x offset of 10 over to z.
  EXPECT_NEAR((at - Vector(0, 100, 10)).GetLength(), 0, 1e-12);

  child->SetMg(MatrixMove({1, 2, 3}) * MatrixScale({2, 2, 2}));
  // The matrix is global, so the parent's turn has to be taken out without distorting the scale.
  EXPECT_NEAR((child->GetRelScale() - Vector(2, 2, 2)).GetLength(), 0, 1e-12);
  child->SetFrozenRot({0.3, 0.2, 0.1});
  Matrix const before = child->GetMl();
  child->SetAbsPos({7, 8, 9});
  // Compared exactly: moving the object may not recompute its axes from the angles, frozen ones
  // included.
  EXPECT_EQ(child->GetMl().xAxis, before.xAxis);
  EXPECT_NEAR((child->GetAbsPos() - Vector(7, 8, 9)).GetLength(), 0, 1e-12);
  GeData x;
  // The second level of the id picks the x component out of the vector at 903.
  ASSERT_TRUE(child->GetParameter(DescID({903}, {1000}), x));
  EXPECT_EQ(x.GetFloat(), child->GetRelPos().x);
}

TEST_F(GeometryTest, CurrentStateToObject) {
  BaseObject* cube = BaseObject::Alloc(Ocube);  // outside every document
  cube->SetName("Box");
  cube->SetRelPos({5, 0, 0});
  {
    ModelingCommandData command;
    command.object = cube;
    command.command = 245;
    ASSERT_TRUE(SendModelingCommand(command));
    ASSERT_EQ(command.result.size(), 1u);
    BaseObject* mesh = command.result[0];
    EXPECT_EQ(mesh->GetType(), Opolygon);
    EXPECT_EQ(mesh->GetName().ToUtf8(), "Box");
    EXPECT_EQ(mesh->GetMg().offset, Vector(5, 0, 0));
    command.object = mesh;
    command.command = 221;
    // The mesh is taken out of the results before it becomes the input; the test holds it from
    // here and frees it below.
    command.result[0] = nullptr;
    ASSERT_TRUE(SendModelingCommand(command));
    // The second command works on the mesh in place: six quads become 12 triangles.
    EXPECT_EQ(static_cast<PolygonObject*>(mesh)->GetPolygonCount(), 12);
    command.result.clear();
    command.command = 1;
    // An unknown command has to be refused.
    EXPECT_FALSE(SendModelingCommand(command));
    BaseList2D::Free(mesh);
  }
  BaseList2D::Free(cube);
}
}
