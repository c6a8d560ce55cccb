/*
 * Checks the records that the plug-in builds for objects, instances and textures, mostly against
 * the host's own records or against a second build. A test parses a small document into a Frame,
 * builds a ManualRayObject by name and then compares, edits, moves or relocates it. Some tests
 * also count the host's allocated bytes, which must return to the value read once the frame was
 * ready. Where records share or borrow memory, the order in which the objects end matters.
 */
#include <algorithm>

#include "Frame.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/Memory.h"
#include "cinema/NodeTypes.h"
#include "renderer/utils/RayObjectHelpers.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

class RayObjects : public RunningHost {};

namespace {

// Two texture tags use the same material with different parameters and follow different UVW tags,
// so a mixed-up channel shows. The last texture tag has no material and names a selection that no
// tag here carries. The selection that the others name comes after them in the list, so it cannot
// be found by looking backwards only.
constexpr char DRESSED[] = R"(, "pos": [5,6,7], "rot": [0.5,0.2,0.1], "scale": [1,2,3], "hiddenEdges": [2, 5],
  "phongBreaks": [6], "tags": [
    { "type": 5612, "params": { "1001": true, "1002": 0.7 } },
    { "type": 5671, "uvw": [[[0,0,0],[0,1,0],[1,0,0]], [[0,1,0],[1,1,0],[1,0,0]]] },
    { "type": 5616, "material": "red", "params": { "1004": 6, "1000": 0.5, "1006": "left", "1007": true } },
    { "type": 5671, "uvw": [[[0,0,0],[0,2,0],[2,0,0]], [[0,2,0],[2,2,0],[2,0,0]]] },
    { "type": 5616, "material": "red", "params": { "1004": 2, "1006": "left", "1005": 2 } },
    { "type": 5616, "params": { "1004": 6, "1006": "missing" } },
    { "type": 5673, "name": "left", "selection": [[1,1]] },
    { "type": 5637, "params": { "1002": false, "1128": false, "1141": true, "1125": 9, "1010": true, "1110": 3 } } ])";
constexpr char MATERIAL[] = R"(, "materials": [{ "id": "red", "type": 5703, "name": "Red" }])";

// Plane records are the renderer's: the host makes none.
void copyPlanes(RayObject& target, RayObject const& source) { target.planes = source.planes; }

// The bound applies to the length of the difference, not to each component. The message prints
// both vectors because the length alone would not tell which axis is off.
void expectNear(Vector const& a, Vector const& b) {
  EXPECT_LT((a - b).GetLength(), 1e-6) << a.x << " " << a.y << " " << a.z << " against " << b.x << " " << b.y << " "
                                       << b.z;
}

}

// Whatever the host would tell a renderer about an object, the plug-in tells too when it builds the record itself.
TEST_F(RayObjects, BuiltRecordsEqualTheHosts) {
  Frame frame(mesh("mesh", DRESSED) + "," + mesh("smooth", R"(, "tags": [{ "type": 5612, "params": { "1001": false } }],
      "children": [)" + mesh("child") + "]") +
                  R"(, { "type": 5104, "name": "floor", "pos": [0,-9,0] })",
              MATERIAL);
  for (char const* name : {"mesh", "smooth", "child", "floor"}) {
    SCOPED_TRACE(name);
    RayObject& host = frame.getHostObject(name);
    ManualRayObject const built = frame.build(name);
    RayObject const& own = *built.getRayObject();
    // The host's record borrows the planes of the built one, since a difference there would
    // otherwise hide whether everything else is equal.
    copyPlanes(host, own);
    EXPECT_TRUE(ManualRayObject(&host) == built);
    // This has to stop the test on a mismatch, because the loop below indexes the host's textures
    // with the count of the built record.
    ASSERT_EQ(own.textureCount, host.textureCount);
    for (int i = 0; i < own.textureCount; ++i) {
      TexData const &a = *own.textures[i], &b = *host.textures[i];
      EXPECT_EQ(a.tag, b.tag);
      EXPECT_EQ(a.material, b.material);
      // Numbers that are taken over unchanged are compared exactly; only the matrices, which are
      // computed, get a tolerance.
      EXPECT_EQ(std::tuple(a.projection, a.side, a.flags, a.restriction, a.uvwChannel),
                std::tuple(b.projection, b.side, b.flags, b.restriction, b.uvwChannel));
      EXPECT_EQ(std::tuple(a.ox, a.oy, a.lenx, a.leny, a.repeatU, a.repeatV),
                std::tuple(b.ox, b.oy, b.lenx, b.leny, b.repeatU, b.repeatV));
      expectNear(a.matrix.offset, b.matrix.offset);
      expectNear(a.matrix.zAxis, b.matrix.zAxis);
    }
    // Takes the borrowed planes out again before the built record ends with this iteration, so the
    // scene does not keep a reference to them.
    copyPlanes(host, RayObject{});
  }
}

TEST_F(RayObjects, PlanesFollowTheCorners) {
  // The three polygons are a plain triangle, a quadrangle whose halves lie in different planes,
  // and one whose corners all coincide. The points 0 and 3 are equal but separate.
  Frame frame(R"({ "type": 5100, "name": "mesh", "points": [[0,0,0],[1,0,0],[0,1,0],[0,0,0],[1,4,-4],[0,1,-2]],
                   "polygons": [[0,1,2],[3,5,4,2],[0,0,0]] })");
  ManualRayObject const object = frame.build("mesh");
  PlaneRecord const* planes = ManualRayObject::getVfeld(*object.getRayObject());
  ASSERT_TRUE(planes);
  // The edges (1,0,0) and (0,1,0) have the cross product (0,0,1), so the z component is 1 and the
  // scale is 1. A triangle has no second half, which leaves the second plane at zero.
  EXPECT_EQ(planes[0].normal1[2], 1);
  EXPECT_EQ(std::tuple(planes[0].scale1, planes[0].normal2[2], planes[0].scale2), std::tuple(1, 0, 0));
  // The corners (0,0,0), (0,1,-2) and (1,4,-4) give the cross product (4,-2,-1). Its largest
  // component is 4, so the scale is 1/4.
  EXPECT_EQ(planes[1].scale1, 0.25) << "of (4, -2, -1)";
  EXPECT_NE(planes[1].scale2, 0);
  EXPECT_EQ(planes[2].normal1[1], 0) << "no plane";
  // A zero cross product must not be divided by its length: the resulting NaN would be unequal to
  // itself in a floating-point comparison, and two builds of one mesh would differ.
  EXPECT_TRUE(object == frame.build("mesh")) << "also with a polygon that has no plane";
}

TEST_F(RayObjects, WithoutMemoryForPointsThereAreNoPolygons) {
  Frame frame(mesh("mesh"));
  // Read after the frame exists and compared while it still does, so only what the builds leave
  // behind can change the number.
  auto const before = HostAllocatedBytes();
  // Each round lets a different number of allocations pass before one fails, so the failure moves
  // through the steps of the build.
  for (int skipped = 0; skipped < 8; ++skipped) {
    HostFailAllocation(skipped);
    ManualRayObject const object = frame.build("mesh");
    RayObject const* record = object.getRayObject();
    // Three outcomes are accepted: no record, a record without polygons, or a record with its
    // points. Polygons without points would make a reader index through a null pointer.
    EXPECT_TRUE(!record || record->polygonCount == 0 || record->points) << skipped;
  }
  HostFailAllocation(0, 0);
  EXPECT_EQ(HostAllocatedBytes(), before);
}

TEST_F(RayObjects, EveryChangeIsSeen) {
  Frame frame(mesh("mesh", DRESSED), MATERIAL);
  BaseObject* object = frame.find("mesh");
  auto* polygons = static_cast<PolygonObject*>(object);
  auto* selection = static_cast<SelectionTag*>(object->GetTag(NodeType::SelectionTag));
  BaseContainer* compositing = object->GetTag(NodeType::CompositingTag)->GetDataInstance();
  struct Case {
    char const* what;
    // Tells whether the record built after the edit must differ from the one built just before it.
    bool isChange;
    std::function<void()> edit;
  };
  // The edits add up, and each is judged against the state its predecessor left. Their order
  // therefore matters: the 4 under 1111 is a change only because the 3 was moved there first.
  Case const cases[] = {
      {"nothing", false, [] {}},
      {"a hair's breadth", false, [&] { polygons->EditPoints()[1].y += 0.0001; }},
      {"a point", true, [&] { polygons->EditPoints()[1].y += 1; }},
      {"a polygon", true, [&] { std::swap(polygons->EditPolygons()[1].a, polygons->EditPolygons()[1].b); }},
      {"a selection", true, [&] { selection->GetBaseSelect()->Select(0); }},
      {"a hidden edge", true, [&] { polygons->GetEdgeH()->Select(0); }},
      {"another slot for an id", false,
       [&] {
         // The tag starts with 1010 switched on and 3 under 1110. The same 3 now sits under 1111
         // with 1011 switched on, which must count as the same content.
         compositing->SetBool(1010, false);
         compositing->SetBool(1011, true);
         compositing->SetInt32(1111, 3);
       }},
      {"another id", true, [&] { compositing->SetInt32(1111, 4); }},
      {"a switch", true, [&] { compositing->SetBool(1001, false); }},
      {"a place", true,
       [&] {
         object->SetAbsPos({0, 0, 1});
       }},
      {"a texture less", true,
       [&] {
         BaseTag* tag = object->GetTag(NodeType::TextureTag);
         tag->Remove();
         // A removed tag no longer belongs to the object, so it has to be freed here.
         BaseList2D::Free(tag);
       }},
  };
  ManualRayObject former = frame.build("mesh");
  for (Case const& test : cases) {
    SCOPED_TRACE(test.what);
    test.edit();
    ManualRayObject now = frame.build("mesh");
    // Both directions are compared, since equality has to be symmetric whichever record is the
    // older.
    EXPECT_EQ(now == former, !test.isChange);
    EXPECT_EQ(former == now, !test.isChange);
    // Becomes the reference for the next edit; now is not used again in this round.
    former = std::move(now);
  }
  EXPECT_FALSE(former == ManualRayObject());
  EXPECT_TRUE(ManualRayObject() == ManualRayObject());
}

TEST_F(RayObjects, InstancesMoveWithTheirGeometry) {
  Frame frame(mesh("source", R"(, "pos": [1,2,3], "scale": [2,1,1])") +
              R"(, { "type": 5126, "name": "instance", "tags": [{ "type": 5616 }] })");
  BaseObject* instance = frame.find("instance");
  ManualRayObject const source = frame.build("source");
  // Makes an instance at the given matrix while everything else stays fixed, so two results can
  // differ only by their place.
  auto place = [&](Matrix const& matrix) {
    C4DInstanceData const data{matrix, {0, 0.5, 0}, 4, true};
    return ManualRayObject::createInstanced(*frame.volumeData, frame.document, source, 17, data, matrix,
                                            {nullptr, instance, frame.find("source")}, instance, nullptr,
                                            HashBuilder().add(4).value);
  };
  Matrix const first = MatrixMove({10, 0, 0}), turned = MatrixMove({0, 9, 0}) * HPBToMatrix({M_PI, 0, 0});

  ManualRayObject moved = place(first);
  RayObject const& record = *moved.getRayObject();
  // The points are shared with the source rather than copied, so the source has to outlive its
  // instances. Here it is declared first and therefore destroyed last.
  EXPECT_EQ(record.points, source.getRayObject()->points);
  EXPECT_EQ(record.textureLink, instance) << "dressed by the tag object";
  EXPECT_EQ(record.textureCount, 1);
  EXPECT_EQ(record.instance->source, 17);
  EXPECT_EQ(record.instance->elementIndex, 4);
  EXPECT_EQ(record.colour, Vector(0, 0.5, 0));
  EXPECT_NE(moved.getHash(), source.getHash());
  // Points of the source, which are in world space, come to where the instance stands.
  expectNear(record.instance->relative * record.points[1], first * Vector(0, 100, 0));

  moved.setTransformation(*frame.volumeData, turned);
  EXPECT_TRUE(moved == place(turned)) << "as if it had been made there";
  // The record reference taken before the move is still valid and shows the new state. Half of the
  // extents 100, 100 and 30 is (50,50,15): the half turn keeps them, and the source's scale of 2
  // along x must not enter.
  expectNear(record.boundsRadius, {50, 50, 15});
  EXPECT_FALSE(moved == place(first));
}

TEST_F(RayObjects, CustomDataAndCoreLinksStayInTheirPlace) {
  struct Data : Polymorphic {};
  Frame frame(mesh("mesh"));
  ManualRayObject first = frame.build("mesh");
  first.setCustomData(makeAutoPtr<Data>());
  // The address is only carried along and compared, so nothing may dereference it.
  first.setInstance(reinterpret_cast<IInstance*>(8), nullptr);
  ManualRayObject second = std::move(first);
  // Reading first after the move is intended: custom data stays with the place it was set on, and
  // the new object starts without data or instance.
  EXPECT_TRUE(first.getCustomData());
  EXPECT_FALSE(second.getCustomData());
  EXPECT_FALSE(second.getInstance());
  ManualRayObject third = frame.build("mesh");
  third.setInstance(reinterpret_cast<IInstance*>(16), nullptr);
  // Move assignment replaces the content but not the link to the core, so 16 must survive although
  // second has no instance.
  third = std::move(second);
  EXPECT_EQ(third.getInstance(), reinterpret_cast<IInstance*>(16)) << "a replaced object keeps its instance";
}

TEST_F(RayObjects, LinkedObjects) {
  Frame frame(mesh("mesh") + R"(,
    { "type": 5126, "id": "a", "name": "a", "params": { "1001": { "link": "b" } } },
    { "type": 5126, "id": "b", "name": "b", "params": { "1001": { "link": "mesh" } } },
    { "type": 5126, "id": "c", "name": "circle", "params": { "1001": { "link": "c" } } },
    { "type": 5100, "name": "empty" }, { "type": 5105, "name": "sky" })");
  // The link is followed through a second instance, from a over b to the mesh.
  EXPECT_EQ(ManualRayObject::getLinkedObject(frame.find("a"), frame.document), frame.find("mesh"));
  // An instance that links to itself has to end in null instead of an endless search.
  EXPECT_EQ(ManualRayObject::getLinkedObject(frame.find("circle"), frame.document), nullptr);
  for (auto [name, expected] : {std::pair("mesh", true), {"a", true}, {"sky", true}, {"empty", false}})
    EXPECT_EQ(ManualRayObject::isRepresentable(frame.find(name)), expected) << name;
}

// --- textures without an object ---

TEST_F(RayObjects, ACameraProjectsItsPicture) {
  Frame frame(R"({ "type": 5103, "id": "eye", "name": "eye", "pos": [0,0,-10], "params": { "1001": 0 } },)" +
              mesh("mesh", R"(, "tags": [{ "type": 5616,
                 "params": { "1004": 8, "1017": { "link": "eye" }, "1018": 1.0, "1020": 1.0 } }])"));
  // Set after the scene was made but before the build, which reads the camera. The value is an
  // angle of 90 degrees.
  frame.find("eye")->GetDataInstance()->SetFloat(1008, M_PI / 2);
  ManualRayObject const object = frame.build("mesh");
  Matrix44 const& matrix = object.getCameraMappingMatrix(object.getRayObject()->textures[0]);
  // Multiplies one row with the point, taking the fourth entry as the translation; the division by
  // row 3 is left out.
  auto apply = [&](int row, Vector const& p) {
    float const* r = matrix.m[row];
    return r[0] * p.x + r[1] * p.y + r[2] * p.z + r[3];
  };
  Vector const point(3, 4, 10);
  // The camera stands at z -10, so the point lies 20 in front of it, which is what row 3 returns.
  // At 90 degrees the picture is 40 wide there: 3/40 times 20 is 1.5, and 4/40 times 20 is 2,
  // negated because v runs downwards.
  EXPECT_NEAR(apply(0, point), 1.5, 1e-5);
  EXPECT_NEAR(apply(1, point), -2, 1e-5);
  EXPECT_NEAR(apply(3, point), 20, 1e-5);
  EXPECT_EQ(object.getCameraMappingMatrix(nullptr).m[2][2], 1);
}

TEST_F(RayObjects, VirtualTextures) {
  Frame frame(
      mesh("mesh", R"(, "pos": [0,0,9], "tags": [{ "type": 5616, "material": "red", "params": { "1004": 2 } }])"),
      R"(, "materials": [{ "id": "red", "type": 5703, "shaders": [
       { "type": 1011115, "id": "outer", "params": { "1001": { "link": "inner" }, "1002": 1 } },
       { "type": 1011115, "id": "inner", "params": { "1001": { "link": "noise" }, "1002": 3, "1005": 2.0,
                                                     "1012": [1,1,1], "1011": [100,0,0] } },
       { "type": 1011116, "id": "noise" },
       { "type": 1011115, "id": "circle", "params": { "1001": { "link": "circle" } } } ] }])");
  // The inner block ends all texture data before the bytes are compared again, while the frame
  // itself stays alive.
  auto const before = HostAllocatedBytes();
  {
    BaseMaterial* material = frame.document->GetFirstMaterial();
    auto* tag = static_cast<TextureTag*>(frame.find("mesh")->GetTag(NodeType::TextureTag));
    VirtualTexData fromTag(*frame.volumeData, frame.document, tag, true);
    ASSERT_TRUE(fromTag.getTexData());
    EXPECT_TRUE(fromTag.isDirectional());
    EXPECT_EQ(fromTag.getTexData()->material, material);
    EXPECT_EQ(fromTag.getTexData()->projection, 2);
    expectNear(fromTag.getTexData()->matrix.xAxis, {1, 0, 0});

    // The list of ids passed below says where to read each value: 7 holds the projection and 8 the
    // offset. Nothing is stored under 9 to 11, and the length still comes out as 1, not 0.
    BaseContainer parameters;
    parameters.SetInt32(7, 3);
    parameters.SetFloat(8, 0.25);
    VirtualTexData fromMaterial(*frame.volumeData, frame.document, material, parameters, {7, 8, 9, 10, 11}, nullptr);
    EXPECT_EQ(fromMaterial.getTexData()->projection, 3);
    EXPECT_EQ(fromMaterial.getTexData()->ox, 0.25);
    EXPECT_EQ(fromMaterial.getTexData()->lenx, 1);
    // The data that fromMaterial held before has to be released here; a leak would show in the
    // byte count at the end.
    fromMaterial = std::move(fromTag);
    EXPECT_EQ(fromMaterial.getTexData()->projection, 2);

    BaseShader* shader = material->GetFirstShader();
    // Has to be looked up first, because the constructor below moves the shader pointer on to the
    // noise, from where three steps would run past the end.
    BaseShader* circle = shader->GetNext()->GetNext()->GetNext();
    VirtualTexData fromShader(*frame.volumeData, frame.document, shader);
    ASSERT_TRUE(shader);
    EXPECT_EQ(shader->GetType(), NodeType::NoiseShader);
    // The chain runs from outer over inner to the noise, and the values of the last projector win:
    // the length 2 is inner's, and its offset of 100 arrives as 1.
    EXPECT_EQ(fromShader.getTexData()->projection, 50) << "of the inner projector";
    EXPECT_EQ(fromShader.getTexData()->lenx, 2);
    expectNear(fromShader.getTexData()->matrix.offset, {1, 0, 0});
    // A projector that links to itself never reaches a real shader, so the pointer passed in is
    // set to null.
    VirtualTexData(*frame.volumeData, frame.document, circle);
    EXPECT_FALSE(circle);
    EXPECT_FALSE(
        VirtualTexData(*frame.volumeData, frame.document, static_cast<TextureTag*>(nullptr), true).getTexData());
  }
  EXPECT_EQ(HostAllocatedBytes(), before);
}
