/*
 * Builds ray scenes from small JSON documents and checks what a renderer would be given: which
 * objects are listed and in what order, how instances share meshes, and how textures, normals,
 * lights and noise are evaluated. The usual path is that the text helpers compose a document,
 * Parse reads it, Build runs the passes and makes the scene, and the checks read the scene's lists
 * or ask its volume data. The records link back to objects of the document, so the document is
 * declared before the scene and destroyed after it.
 */
#include <gtest/gtest.h>

#include <array>
#include <cmath>

#include "TestHost.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/C4DNoise.h"
#include "cinema/Memory.h"
#include "cinema/PolygonObject.h"
#include "cinema/RayScene.h"
#include "cinema/RenderData.h"
#include "cinema/ShaderSampling.h"

// What renderers get to see of a document.

namespace {
using ScenePointer = std::unique_ptr<RayScene>;

// The passes run first, because generators make their objects there and the scene is built from
// those. The image is fixed at 100 by 50 pixels, which the region test counts on. A failed pass is
// noted with EXPECT, since ASSERT cannot stand in a function that returns a value.
ScenePointer Build(BaseDocument* document) {
  EXPECT_TRUE(document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0)));
  BaseContainer settings = document->GetActiveRenderData()->GetData();
  settings.SetInt32(5008, 100);
  settings.SetInt32(5009, 50);
  return ScenePointer(RayScene::Build(document, settings, 4));
}

// A space follows every name, the last one too, so expected texts end in one and an empty list
// gives an empty text.
std::string Names(std::vector<RayObject*> const& objects) {
  std::string names;
  for (RayObject const* object : objects) names += object->link->GetName().ToUtf8() + " ";
  return names;
}

// One triangle in the xy plane.
std::string Mesh(std::string const& name, std::string const& more = "") {
  // The name serves as the id as well, so links can use it. The polygon repeats its last index,
  // which makes a triangle of a record with four corners. What is in more lands inside the braces
  // behind the polygons, so it has to begin with a comma.
  return R"({ "type": 5100, "id": ")" + name + R"(", "name": ")" + name +
         R"(", "points": [[0,0,0],[0,100,0],[100,0,0]], "polygons": [[0,1,2,2]])" + more + "}";
}
std::string Document(std::string const& objects, std::string const& more = "") {
  // Here more follows the bracket that closes the objects, and needs a comma in front as well.
  return R"({ "cinema": 1, "settings": { "2101": 1 }, "objects": [)" + objects + "]" + more + "}";
}

void ExpectNear(Vector const& a, Vector const& b, Float tolerance = 1e-9) {
  EXPECT_NEAR(a.x, b.x, tolerance);
  EXPECT_NEAR(a.y, b.y, tolerance);
  EXPECT_NEAR(a.z, b.z, tolerance);
}
}

TEST(Scene, ListsWhatIsVisibleInTheOrderOfTheWalk) {
  // Mode 1 hides off, and belowOff, which sets no mode, goes with it; onBelowOff has mode 0 and is
  // listed all the same. The meshes disabled and leftOut drop out by their parameters. The null
  // named empty has no geometry and gives no record.
  const DocumentPointer document = Parse(Document(
      Mesh("off", R"(, "renderMode": 1, "children": [)" + Mesh("belowOff") + "," +
                      Mesh("onBelowOff", R"(, "renderMode": 0)") + "]") +
      "," + Mesh("disabled", R"(, "params": { "906": false })") + "," +
      Mesh("leftOut", R"(, "params": { "1035739": true }, "children": [{ "type": 5102, "name": "lamp" }])") +
      R"(, { "type": 5105, "name": "sky" }, { "type": 5104, "name": "floor" }, { "type": 5122, "name": "back" },
         { "type": 5140, "name": "empty" }, )" +
      Mesh("last")));
  const ScenePointer scene = Build(document.get());
  EXPECT_EQ(Names(scene->objects), "onBelowOff floor last ");
  EXPECT_EQ(Names(scene->skies), "sky ");
  ASSERT_TRUE(scene->background);
  EXPECT_EQ(scene->background->link->GetName().ToUtf8(), "back");
  EXPECT_FALSE(scene->foreground);
  ASSERT_EQ(scene->lights.size(), 1u) << "lights below an object left out still shine";
}

// Also what an object makes, and instances of something that is shown.
TEST(Scene, LeavesOutWhatStandsOnAHiddenLayerOrIsOff) {
  // Of five objects only the first cube may remain. The second cube, the mesh and the first
  // instance are on the hidden layer, and the last instance is off by parameter 906, although both
  // instances link to a visible cube.
  const DocumentPointer document =
      Parse(Document(R"({ "type": 5159, "id": "cube", "name": "cube" }, { "type": 5159, "layer": "hidden" }, )" +
                         Mesh("mesh", R"(, "layer": "hidden")") + R"(,
         { "type": 5126, "layer": "hidden", "params": { "1001": { "link": "cube" }, "1002": 1 } },
         { "type": 5126, "params": { "906": false, "1001": { "link": "cube" }, "1002": 1 } })",
                     R"(, "layers": [{ "id": "hidden", "params": { "990004": false } }])"));
  const ScenePointer scene = Build(document.get());
  ASSERT_EQ(scene->objects.size(), 1u);
  // The record links to what the cube made, not to the cube, which is why the cube is reached
  // through the cache parent.
  EXPECT_EQ(scene->objects[0]->link->GetCacheParent(), document->GetFirstObject());
}

// Renderers generate the strands themselves; they get a mark that leads to the hair object.
TEST(Scene, ListsTheMarkOfAHairObject) {
  const DocumentPointer document = Parse(Document(R"({ "type": 1017305, "name": "fur" })"));
  const ScenePointer scene = Build(document.get());
  ASSERT_EQ(Names(scene->objects), "__hair_dummy_ignore__ ");
  EXPECT_EQ(scene->objects[0]->type, 3);
  // The mark lies one level below the top of what the hair object made, hence the step up before
  // asking for the cache parent.
  EXPECT_EQ(scene->objects[0]->link->GetUp()->GetCacheParent(), document->GetFirstObject());
}

TEST(Scene, TheRegionStaysInTheImage) {
  constexpr Int32 LEAST = std::numeric_limits<Int32>::min(), MOST = std::numeric_limits<Int32>::max();
  // The last pixel is (99, 49), so margins of 20 and 10 give 99 - 20 = 79 and 49 - 10 = 39.
  // Negative margins count as none, and margins beyond the image leave its last pixel instead of
  // an empty region. The extremes matter because 99 - LEAST does not fit into 32 bits.
  struct {
    Int32 margins[4];  // left, top, right, bottom
    Int32 left, top, right, bottom;
  } constexpr CASES[] = {{{10, 5, 20, 10}, 10, 5, 79, 39},
                         {{LEAST, -1, LEAST, -1}, 0, 0, 99, 49},
                         {{99, MOST, MOST, MOST}, 99, 49, 99, 49}};
  for (auto const& [margins, left, top, right, bottom] : CASES) {
    const DocumentPointer document = Parse(Document("", R"(, "render": [{ "active": true }])"));
    BaseContainer& settings = *document->GetActiveRenderData()->GetDataInstance();
    settings.SetBool(7004, true);
    for (Int32 i = 0; i < 4; ++i) settings.SetInt32(7005 + i, margins[i]);
    const ScenePointer scene = Build(document.get());
    RayParameters const& region = scene->GetVolumeData(0)->GetRayParameters();
    EXPECT_EQ((std::array{region.left, region.top, region.right, region.bottom}),
              (std::array{left, top, right, bottom}));
  }
}

TEST(Scene, InstancesShareTheirSource) {
  // Five objects give four records: the mesh, one for the single instance and two for the elements
  // of many. The two circles link to each other, so they lead to no mesh, and the build has to
  // come to an end without listing them.
  const DocumentPointer document = Parse(Document(
      Mesh("source", R"(, "pos": [0,0,10])") +
      R"(, { "type": 5126, "name": "one", "pos": [0,50,0], "params": { "1001": { "link": "source" }, "1002": 1 } },
         { "type": 5126, "name": "many", "params": { "1001": { "link": "source" }, "1002": 2 },
           "instances": [[[1,0,0], [1,0,0],[0,1,0],[0,0,1], [1,0,0]], [[2,0,0], [2,0,0],[0,2,0],[0,0,2], [0,1,0]]] },
         { "type": 5126, "id": "a", "name": "circle", "params": { "1001": { "link": "b" }, "1002": 1 } },
         { "type": 5126, "id": "b", "name": "circle", "params": { "1001": { "link": "a" }, "1002": 1 } })"));
  const ScenePointer scene = Build(document.get());
  ASSERT_EQ(scene->objects.size(), 4u);
  RayObject const& source = *scene->objects[0];
  EXPECT_FALSE(source.instance);
  for (std::size_t i = 1; i < 4; i++) {
    RayObject const& object = *scene->objects[i];
    ASSERT_TRUE(object.instance);
    EXPECT_EQ(object.points, source.points);
    EXPECT_EQ(object.instance->source, 0);
    // A single instance has no element and carries -1, while elements count from 0, so records 1,
    // 2 and 3 have -1, 0 and 1.
    EXPECT_EQ(object.instance->elementIndex, Int32(i) - 2);
    EXPECT_EQ(VolumeData::GetObjectNumber(nullptr, &object), Int32(i)) << "known without volume data";
  }
  ExpectNear(scene->objects[1]->transformation.offset, Vector(0, 50, 0));
  ExpectNear(scene->objects[3]->transformation.xAxis, Vector(2, 0, 0));
  ExpectNear(scene->objects[3]->colour, Vector(0, 1, 0));
  // The box of the triangle has its centre at (50, 50, 0). The second element doubles that to
  // (100, 100, 0) and moves it by 2 along x.
  ExpectNear(scene->objects[3]->boundsCenter, Vector(102, 100, 0));

  // A copy of a record is a foreign one.
  const RayObject copy = source;
  // The fields are the same as in the source, so only the place of the record in the scene can
  // tell its number. Code that keeps a copy cannot look it up.
  EXPECT_EQ(VolumeData::GetObjectNumber(nullptr, &copy), -1);
}

TEST(Scene, EveryElementHasItsColour) {
  // The mesh is off through its parent and has no record of its own, so the first element has to
  // bring the arrays. It must keep its own red all the same.
  const DocumentPointer document = Parse(Document(
      R"({ "type": 5126, "renderMode": 0, "params": { "1001": { "link": "hidden" }, "1002": 2 },
           "instances": [[[1,0,0], [1,0,0],[0,1,0],[0,0,1], [1,0,0]], [[2,0,0], [1,0,0],[0,1,0],[0,0,1], [0,1,0]]] },
         { "type": 5140, "renderMode": 1, "children": [)" +
      Mesh("hidden") + "] }"));
  const ScenePointer scene = Build(document.get());
  ASSERT_EQ(scene->objects.size(), 2u);
  ExpectNear(scene->objects[0]->colour, Vector(1, 0, 0));  // has the mesh that the other one shares
  ExpectNear(scene->objects[1]->colour, Vector(0, 1, 0));
}

TEST(Scene, VertexMapsFollowInstances) {
  const DocumentPointer document = Parse(Document(
      Mesh("source") + R"(, { "type": 5126, "pos": [0,50,0], "params": { "1001": { "link": "source" }, "1002": 1 } })",
      R"(, "materials": [ { "type": 5703, "shaders": [ { "type": 1011137 } ] } ])"));
  // The weights belong to points 0, 1 and 2, so the value rises from 0 to 1 along the edge from
  // (0,0,0) to (0,100,0).
  VertexMapTag* map = VertexMapTag::Alloc(3);
  std::copy_n(std::array{0.f, 1.f, 0.f}.begin(), 3, map->EditData());
  document->GetFirstObject()->InsertTag(map);
  BaseShader* shader = document->GetFirstMaterial()->GetFirstShader();
  shader->GetDataInstance()->SetLink(1001, map);
  ASSERT_EQ(shader->InitRender(InitRenderStruct(document.get())), InitRenderResult::Ok);

  const ScenePointer scene = Build(document.get());
  VolumeData* vd = scene->GetVolumeData(0);
  ChannelData point{};
  point.vd = vd;
  for (Int32 object : {0, 1}) {
    // Object, hit and position have to belong together. The point (0,25,0) lies a quarter of the
    // way up the edge, hence 0.25, and the transformation of each object takes it to where that
    // object stands.
    vd->hitObject = scene->objects[object];
    vd->hit = RayHitID(object, 0, false);
    vd->position = scene->objects[object]->transformation * Vector(0, 25, 0);
    EXPECT_NEAR(shader->Sample(&point).x, 0.25, 1e-6) << object;
  }
}

TEST(Scene, AHiddenSourceLendsItsMeshToItsFirstInstance) {
  const DocumentPointer document = Parse(Document(
      Mesh("source", R"(, "renderMode": 0, "params": { "906": true })") +
      R"(, { "type": 5126, "name": "first", "pos": [7,0,0], "renderMode": 0, "params": { "1001": { "link": "group" }, "1002": 1 } },
         { "type": 5126, "name": "second", "pos": [8,0,0], "renderMode": 0, "params": { "1001": { "link": "group" }, "1002": 1 } },
         { "type": 5140, "id": "group", "renderMode": 1, "children": [)" +
      Mesh("hidden") + "] }"));
  // The group is off in the document itself; instances hand their own mode down.
  document->FindObject("hidden")->GetUp()->SetRenderMode(2);
  // The text gave the group mode 1 of its own. With mode 2 it inherits instead, and takes mode 1
  // from this new parent. It is removed before it goes under the parent, since a node can stand in
  // one place only.
  BaseObject* off = BaseObject::Alloc(5140);
  off->SetRenderMode(1);
  document->InsertObject(off, nullptr, nullptr);
  BaseObject* group = document->FindObject("hidden")->GetUp();
  group->Remove();
  group->InsertUnder(off);

  const ScenePointer scene = Build(document.get());
  ASSERT_EQ(Names(scene->objects), "source hidden hidden ");
  EXPECT_FALSE(scene->objects[1]->instance) << "has arrays of its own";
  // The points are already in world space, moved to x = 7 with the first instance. The second
  // instance refers to record 1 instead of bringing the mesh again.
  ExpectNear(scene->objects[1]->points[0], Vector(7, 0, 0));
  ASSERT_TRUE(scene->objects[2]->instance);
  EXPECT_EQ(scene->objects[2]->instance->source, 1);
}

TEST(Scene, TexturesComeWithTheirUvwsAndSelections) {
  const std::string uvw = R"({ "type": 5671, "uvw": [[[0,0,0],[0,1,0],[1,0,0],[1,0,0]]] })";
  const DocumentPointer document = Parse(Document(Mesh("mesh", R"(, "tags": [)" + uvw + R"(,
        { "type": 5616, "material": "red", "params": { "1004": 6, "1000": 0.5, "1006": "left" } },)" +
                                                                   uvw + R"(,
        { "type": 5616, "material": "red", "params": { "1004": 2, "1006": "left", "1005": 2 } },
        { "type": 5673, "name": "left", "selection": [[0,0]] },
        { "type": 5637, "params": { "1002": false, "1128": false, "1141": true, "1125": 9 } } ], "children": [)" +
                                                                   Mesh("child") + "]"),
                                                  R"(, "materials": [{ "id": "red", "type": 5703, "name": "Red" }])"));
  const ScenePointer scene = Build(document.get());
  RayObject const& mesh = *scene->objects[0];
  ASSERT_EQ(mesh.textureCount, 2);
  EXPECT_EQ(mesh.textures[0]->projection, 2) << "the last tag first";
  EXPECT_EQ(mesh.textures[0]->side, 2);
  TexData const& mapped = *mesh.textures[1];
  EXPECT_EQ(mapped.uvwChannel, 2) << "the UVW tag behind the texture tag";
  EXPECT_EQ(mesh.uvwCount, 3);
  // Both texture tags name the selection "left" and share one entry. Its first word is 1, the bit
  // of polygon 0.
  EXPECT_EQ(mapped.restriction, 1);
  EXPECT_EQ(mesh.textures[0]->restriction, 1);
  ASSERT_EQ(mesh.restrictionCount, 2);
  EXPECT_EQ(mesh.restrictions[1][0], 1u);
  EXPECT_FALSE(mesh.switch1002);
  EXPECT_EQ(mesh.rayVisibility, 1 + 2 + 16);
  EXPECT_EQ(mesh.bufferIds[11], 9);

  // The child has no tags, so its textures and the switch both come from the tags of its parent.
  RayObject const& child = *scene->objects[1];
  EXPECT_EQ(child.textureLink, mesh.link) << "dressed by the parent";
  EXPECT_FALSE(child.switch1002);

  // A point on the surface: its texture point, and how the surface runs along the texture.
  VolumeData const* vd = scene->GetVolumeData(3);
  const RayHitID hit(0, 0, false);
  const Vector point(25, 50, 0), normal(0, 0, -1);
  Vector uvwPoint, dpdu, dpdv;
  ASSERT_TRUE(vd->ProjectPoint(&mapped, hit, point, normal, uvwPoint));
  // The corners (0,0,0), (0,100,0) and (100,0,0) have the texture points (0,0), (0,1) and (1,0),
  // so (25,50,0) falls on (0.25, 0.5). Parameter 1000 of the texture tag then takes 0.5 off u.
  ExpectNear(uvwPoint, Vector(0.25 - 0.5, 0.5, 0));
  ASSERT_TRUE(vd->GetDerivatives(&mapped, point, normal, normal, hit, false, dpdu, dpdv, false));
  // One whole step of u spans the 100 units of the edge along x, and one of v the 100 units along
  // y.
  ExpectNear(dpdu, Vector(100, 0, 0), 1e-3);
  ExpectNear(dpdv, Vector(0, 100, 0), 1e-3);
  Vector kept(5, 5, 5);
  // A default hit gives no texture point: the call returns false and must leave the output as it
  // was.
  EXPECT_FALSE(vd->ProjectPoint(&mapped, RayHitID(), point, normal, kept));
  EXPECT_EQ(kept, Vector(5, 5, 5));
}

TEST(Scene, Projections) {
  // These projections need no scene, only a point and the texture data, so both objects are made
  // and freed by hand.
  VolumeData* vd = VolumeData::Alloc();
  TexData* tex = TexData::Alloc();
  struct Case {
    Int32 projection;
    Vector point, uvw;
  };
  // Projection 0 puts (0,1,-1) at v = 0.25, since it stands 45 degrees up, which is 45 / 180 above
  // the middle of 0.5. Projection 2 takes -1 to 1 onto 0 to 1 with v running downwards, so
  // (1,-1,7) gives (1,1) despite its z.
  const Case cases[] = {
      {0, {0, 0, -1}, {0.5, 0.5, 0}}, {0, {0, 1, -1}, {0.5, 0.25, 0}}, {0, {1, 0, 0}, {0.75, 0.5, 0}},
      {1, {1, 1, 0}, {0.75, 0, 0}},   {2, {1, -1, 7}, {1, 1, 0}},      {3, {9, 0, 0.5}, {0.75, 0.5, 0}},
      {7, {0, 1, 0}, {0.5, 0.5, 0}},  {10, {1, 2, 3}, {1, 2, 3}},      {49, {1, -1, 7}, {1, 1, 0}}};
  for (Case const& test : cases) {
    SCOPED_TRACE(test.projection);
    tex->projection = UChar(test.projection);
    Vector uvw;
    // The point serves as the normal too. For projection 3 both then lean towards x, and z gives u
    // = (0.5 + 1) / 2 = 0.75.
    EXPECT_TRUE(vd->ProjectPoint(tex, {}, test.point, test.point, uvw));
    ExpectNear(uvw, test.uvw);
  }
  tex->projection = 8;
  Vector uvw;
  EXPECT_FALSE(vd->ProjectPoint(tex, {}, {}, {}, uvw)) << "no camera";
  TexData::Free(tex);
  VolumeData::Free(vd);
}

TEST(Scene, NormalsFollowThePhongTag) {
  // Two faces that meet at a right angle along the y axis.
  const std::string corner = R"({ "type": 5100, "name": "corner", "scale": [1,1,2],
    "points": [[0,0,0],[0,1,0],[1,0,0],[0,0,1]], "polygons": [[0,1,2,2],[0,3,1,1]], "tags": [)";
  auto const normalAt = [&](std::string const& tags) {
    const DocumentPointer document = Parse(Document(corner + tags + "] }"));
    const ScenePointer scene = Build(document.get());
    Vector normals[4];
    // Corner 0 of polygon 0 belongs to both faces, so its normal shows whether they are blended.
    // It is returned by value, because scene and document end with this call.
    scene->GetVolumeData(0)->GetPhongNormals(scene->objects[0], 0, normals);
    return normals[0];
  };
  const Vector flat = normalAt("");
  EXPECT_NEAR(std::abs(flat.z), 1, 1e-9);
  // The limit of 0.5 radians is smaller than the right angle between the faces, so the edge stays
  // as sharp as without a tag.
  ExpectNear(normalAt(R"({ "type": 5612, "params": { "1001": true, "1002": 0.5 } })"), flat, 1e-4);
  const Vector smooth = normalAt(R"({ "type": 5612, "params": { "1001": false } })");
  // Before the scale the blend has equal parts of x and z. Stretching the object by 2 along z
  // halves the z of a normal, so x / z is 2; a normal scaled like a point would give 0.5.
  EXPECT_NEAR(std::abs(smooth.x / smooth.z), 2, 1e-3) << "turned by the scale of the object";
}

TEST(Scene, LightsReachAsFarAsTheyShould) {
  struct Case {
    char const* params;
    Vector point;
    Float strength;
  };
  // Every light stands at the origin and looks along +z.
  const Case cases[] = {{R"("90002": 0)", {0, 0, -9}, 1},
                        {R"("90002": 0, "90014": 1, "90025": 100)", {0, 200, 0}, 0.25},
                        {R"("90002": 1, "90010": 0.5, "90011": 1.0)", {0, 0, 5}, 1},
                        {R"("90002": 1, "90010": 0.5, "90011": 1.0)", {5, 0, 5}, 0},
                        {R"("90002": 3)", {0, 0, -5}, 1},
                        {R"("90002": 4)", {0, 0, -5}, 0},
                        {R"("90002": 4)", {3, 0, 5}, 1},
                        {R"("90002": 8)", {0, 0, -5}, 1},
                        {R"("90002": 8, "100007": true)", {0, 0, -5}, 0},
                        {R"("90002": 8, "100007": true)", {4, 0, 3}, 0.6}};
  for (Case const& test : cases) {
    SCOPED_TRACE(std::string(test.params) + " z " + std::to_string(test.point.z));
    const DocumentPointer document = Parse(Document(
        R"({ "type": 5102, "params": { "90000": [0.5,0,0], "90001": 2.0, )" + std::string(test.params) + "} }"));
    const ScenePointer scene = Build(document.get());
    VolumeData* vd = scene->GetVolumeData(0);
    Vector colour, direction;
    EXPECT_EQ(vd->IlluminateAnyPoint(vd->GetLight(0), colour, direction, test.point, 0), test.strength > 0);
    ExpectNear(colour, Vector(test.strength, 0, 0));
    // A direction is only checked where light arrives.
    if (test.strength == 0) continue;
    EXPECT_NEAR(direction.GetLength(), 1, 1e-9);
    // A surface turned away from the light gets nothing, although the same point is lit when no
    // surface is involved.
    EXPECT_FALSE(vd->IlluminateSurfacePoint(vd->GetLight(0), colour, direction, test.point, -direction, -direction,
                                            -direction, direction, 0, {}, 0, true, nullptr));
  }
}

TEST(Scene, SpheresAndStages) {
  const std::string sphere = R"({ "type": 5160, "name": "ball", "scale": [3,3,3], "params": { "1110": 2.0, "1113": )";
  for (const Bool exact : {false, true}) {
    const DocumentPointer document = Parse(Document(sphere + (exact ? "true" : "false") + "} }"));
    const ScenePointer scene = Build(document.get());
    ASSERT_EQ(scene->objects.size(), 1u);
    RayObject const& ball = *scene->objects[0];
    // Parameter 1113 decides between a record of type 2 for the sphere itself and one of type 3
    // for what it made. The bounds are in world space either way: radius 2 times scale 3 is 6.
    EXPECT_EQ(ball.type, exact ? 2 : 3);
    EXPECT_EQ(ball.link->GetType() == 5160, exact) << "an exact sphere is linked itself";
    ExpectNear(ball.boundsRadius, Vector(6, 6, 6), 1e-6);
  }

  const DocumentPointer document = Parse(Document(
      R"({ "type": 5105, "name": "first" }, { "type": 5105, "id": "s", "name": "chosen" },
         { "type": 5122, "name": "back" }, { "type": 5122, "id": "b", "name": "other" },
         { "type": 5136, "name": "stage", "params": { "1101": { "link": "s" }, "1103": { "link": "b" } } })"));
  const ScenePointer scene = Build(document.get());
  // The stage brings its sky to the front and keeps the other behind it, while its background
  // replaces the one that comes first in the document.
  EXPECT_EQ(Names(scene->skies), "chosen first ");
  EXPECT_EQ(scene->background->link->GetName().ToUtf8(), "other");
}

TEST(Noise, StaysInRangeAndRepeatsWhenAsked) {
  C4DNoise* noise = C4DNoise::Alloc(1);
  C4DNoise* other = C4DNoise::Alloc(2);
  for (const Int32 type : {2013, 2021, 2027, 2029}) {
    SCOPED_TRACE(type);
    Float low = 1, high = 0, difference = 0;
    for (Int32 i = 0; i < 500; i++) {
      const Vector point(i * 0.37, i * 0.11, -i * 0.23);
      auto const at = [&](C4DNoise const* from, Vector const& p, Int32 repeat) {
        return from->Noise(type, false, p, 0.5, 5, false, 0.25, 1, repeat);
      };
      const Float value = at(noise, point, 0);
      low = std::min(low, value), high = std::max(high, value);
      difference += std::abs(value - at(other, point, 0));
      EXPECT_NEAR(value, at(noise, point + Vector(1e-6, 0, 0), 0), 1e-3);
      // With a repeat of 4, a shift by multiples of 4 along each axis must lead to the same value,
      // also in the negative direction.
      EXPECT_NEAR(at(noise, point, 4), at(noise, point + Vector(4, -8, 4), 4), 1e-6);
    }
    EXPECT_GE(low, 0);
    EXPECT_LE(high, 1);
    EXPECT_GT(high - low, 0.4);
    // Over 500 points, a sum of 10 is a mean difference of 0.02.
    EXPECT_GT(difference, 10) << "seeds differ";
  }
  C4DNoise::Free(noise);
  C4DNoise::Free(other);
}

TEST(Scene, MeshesAreNotCopiedMoreThanNeeded) {
  const DocumentPointer document = Parse(Document(""));
  constexpr Int32 side = 1000;
  PolygonObject* mesh = PolygonObject::Alloc((side + 1) * (side + 1), side * side);
  for (Int32 i = 0; i < side * side; i++) {
    // A row has one point more than it has polygons. Polygon 1000 is the first of the second row
    // and so starts at point 1001.
    const Int32 a = i / side * (side + 1) + i % side;
    mesh->EditPolygons()[i] = {a, a + side + 1, a + side + 2, a + 1};
  }
  // The document takes the mesh over and frees it. The positions of the points are left as they
  // are, as only their number matters for the memory.
  document->InsertObject(mesh, nullptr, nullptr);
  const Int64 points = Int64(mesh->GetPointCount()) * Int64(sizeof(Vector));

  // In place: the points are used where they lie. Moved: one copy in world space. The flags are a byte per polygon.
  constexpr Int64 rest = side * side + 4000000;  // big blocks are rounded up
  for (const Float place : {0.0, 5.0}) {
    mesh->SetAbsPos(Vector(place, 0, 0));
    // Read after the mesh has been moved, so only the build is measured. The scene ends with each
    // round and does not count in the next.
    const Int64 before = HostAllocatedBytes();
    const ScenePointer scene = Build(document.get());
    EXPECT_LT(HostAllocatedBytes() - before, (place > 0 ? points : 0) + rest);
  }
}
