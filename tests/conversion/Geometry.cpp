/*
 * Converts host objects from small JSON scenes into triangle meshes and compares the result with
 * known numbers. The fixture first works out which textures cover which polygons, then hands that
 * and a storing group to ObjectConverter; the tests read triangles, normals, uvws and host
 * polygons back from the group. Reading back needs a conversion that succeeded, since the group
 * does not check what it holds. Texture assignments and polygon selections also have tests of
 * their own that convert no mesh.
 */
#include "../renderer/rays/Frame.h"
#include "cinema/BaseSelect.h"
#include "cinema/Memory.h"
#include "cinema/NodeTypes.h"
#include "conversion/ObjectConverter.h"
#include "conversion/PolygonSelection.h"
#include "renderer/MaterialPool.h"
#include "renderer/utils/EnhancedRayObject.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

// keeps what it is given, as a group of the core does
struct StoredGroup : IGeometryGroup {
  Stack<EntityHolder<IGeometryObject>> objects;
  Any hostPolygons;
  void addObject(EntityHolder<IGeometryObject> object) override { objects.push_back(object); }
  void setObject(EntityHolder<IGeometryObject>) override {}
  int getObjectCount() const override { return objects.size(); }
  EntityHolder<IGeometryObject> getObject(int index) const override { return objects[index]; }
  IInstance* addInstance(AnimatedType<AffineTm> const&, OpaqueHandle) override { return nullptr; }
  void reset() override {}
  // Looks at the first pair and drops the rest, so there must be at least one key.
  void setUserProperties(ArrayView<uint64_t const> keys, ArrayView<Any const> values) override {
    if (keys[0] == CustomGeometryGroupData::KEY) hostPolygons = values[0];
  }
  // Ignores the key. Until something was stored, the pointer leads to an empty Any and is not
  // null.
  Any const* getUserProperty(uint64_t) const override { return &hostPolygons; }

  // The cast is unchecked and relies on the conversion having added a TriangleObject first.
  TriangleObject::Data const& getMesh() const { return static_cast<TriangleObject const&>(*objects[0]).data; }
  Array<CustomGeometryGroupData::Entry> const& getHostPolygons() const {
    return (*hostPolygons.getIf<SharedPtr<CustomGeometryGroupData>>())->triangles;
  }
};

class HostGeometry : public RunningHost {
 protected:
  // The assignments are built from the same object as the mesh, because they are looked up by its
  // polygon numbers. Without a scratch document a sphere is refused and the result is false.
  bool convert(VolumeData& volumeData, RayObject const& rayObject, StoredGroup& group, BaseDocument* scratch) {
    ManualRayObject const object(&rayObject);
    GeometryMaterialAssignmentsConverter const assignments(volumeData, object);
    return ObjectConverter::RayObjectToGeometryGroup(volumeData, pool, object, group, assignments, nullptr, scratch);
  }
  MaterialPool pool;
};

// A flat quadrangle beside a triangle. Texture 0 names a selection that is not there, texture 1 covers the front of the
// triangle, texture 2 everything.
std::string makeMesh(char const* place) {
  // The place is pasted between two members, so it is either empty or ends with a comma. Textures
  // are numbered from the last tag back to the first: the one naming the missing selection is 0,
  // the unrestricted one is 2.
  return std::string(R"({ "type": 5100, "name": "mesh", )") + place + R"(
    "points": [[0,0,0],[1,0,0],[1,1,0],[0,1,0],[2,0,0]], "polygons": [[0,1,2,3],[1,4,2]], "tags": [
      { "type": 5671, "uvw": [[[0,0,0],[1,0,0],[1,1,0],[0,1,0]], [[0.25,0,0],[0.5,0,0],[0.75,0,0]]] },
      { "type": 5616, "material": "red" },
      { "type": 5616, "material": "red", "params": { "1006": "right", "1005": 1 } },
      { "type": 5616, "material": "red", "params": { "1006": "missing" } },
      { "type": 5673, "name": "right", "selection": [[1,1]] } ] })";
}
constexpr char RED[] = R"(, "materials": [{ "id": "red", "type": 5703 }])";

}

TEST_F(HostGeometry, PolygonsBecomeTriangles) {
  Frame frame(makeMesh(""), RED);
  StoredGroup group;
  ASSERT_TRUE(convert(*frame.volumeData, frame.getHostObject("mesh"), group, nullptr));
  TriangleObject::Data const& mesh = group.getMesh();

  ASSERT_EQ(mesh.triangles.get().size(), 3);
  // The quadrangle 0, 1, 2, 3 is cut along the diagonal between 0 and 2; its second half starts at
  // corner 2.
  EXPECT_EQ(mesh.triangles.get()[0], (TriangleObject::Triangle{{0, 1, 2}, {0, 1, 2}}));
  EXPECT_EQ(mesh.triangles.get()[1], (TriangleObject::Triangle{{2, 3, 0}, {2, 3, 0}}));
  // Normals are numbered by corner: 0 to 3 for the quadrangle, 4 to 6 for the triangle. Corners 4
  // and 6 lie on points 1 and 2 and have the same direction there, so they refer back to 1 and 2,
  // while corner 5 keeps its own.
  EXPECT_EQ(mesh.triangles.get()[2], (TriangleObject::Triangle{{1, 4, 2}, {1, 5, 2}})) << "equal normals are shared";
  // Columns are edge bits, host polygon, half and material id. Both halves have the diagonal
  // between their third and first corner, so the same bit is clear in both (5 is binary 101); the
  // triangle has no inner edge and gets 7. The material id is the number of a distinct assignment,
  // not of a texture.
  int const expected[][4] = {{5, 0, 0, 0}, {5, 0, 1, 0}, {7, 1, 0, 1}};
  for (int i = 0; i < 3; ++i) {
    auto const& [polygon, half] = group.getHostPolygons()[i];
    EXPECT_EQ(
        std::tuple(mesh.edgeVisibility.get()[i].bits, polygon, half, mesh.materialIds.get().perPrimitive.get()[i]),
        std::tuple(expected[i][0], expected[i][1], expected[i][2], expected[i][3]))
        << i;
  }

  ASSERT_EQ(mesh.mappingChannels.get().size(), 1);
  TriangleObject::MappingChannel const channel = mesh.mappingChannels.get()[0];
  EXPECT_EQ(channel.indices.get()[1], (StaticArray<int, 3>{{2, 3, 0}}));
  // Goes through the index, so the test does not depend on where the uvw is stored.
  EXPECT_EQ(channel.vertices.get()[channel.indices.get()[2][1]], CompressedPos(0.5f, 0, 0));
}

TEST_F(HostGeometry, MeshesAreInTheirObjectsSpace) {
  StoredGroup plain, placed;
  Frame frame(makeMesh(""), RED);
  // The negative scale mirrors the object, which would turn the normals round if its matrix leaked
  // into the mesh.
  Frame other(makeMesh(R"("pos": [5,6,7], "rot": [0.5,0.2,0.1], "scale": [-2,1,3],)"), RED);
  convert(*frame.volumeData, frame.getHostObject("mesh"), plain, nullptr);
  convert(*other.volumeData, other.getHostObject("mesh"), placed, nullptr);
  TriangleObject::MbSnapshot const a = plain.getMesh().mbSnapshots.get()[0], b = placed.getMesh().mbSnapshots.get()[0];
  ASSERT_EQ(a.vertices.get().size(), b.vertices.get().size());
  for (int i = 0; i < a.vertices.get().size(); ++i) {
    EXPECT_NEAR(a.vertices.get()[i].x, b.vertices.get()[i].x, 1e-5);
    EXPECT_NEAR(a.vertices.get()[i].y, b.vertices.get()[i].y, 1e-5);
  }
  // Four corners and three: a shared normal still keeps its slot, although no triangle refers to
  // it.
  ASSERT_EQ(a.normals.get().size(), 7);
  for (int i = 0; i < 7; ++i)
    EXPECT_NEAR(a.normals.get()[i].toDir().z, b.normals.get()[i].toDir().z, 1e-5) << "mirrored as well";
}

TEST_F(HostGeometry, TexturesCoverTheirPolygons) {
  Frame frame(makeMesh(""), RED);
  ManualRayObject const object(&frame.getHostObject("mesh"));
  GeometryMaterialAssignmentsConverter const assignments(*frame.volumeData, object);
  ASSERT_EQ(assignments.distinctAssignments.size(), 2);
  AssignedPolygonMaterials const &left = assignments.distinctAssignments[0],
                                 &right = assignments.distinctAssignments[1];
  // Textures 1 and 2 both cover the triangle, and the lower number wins on its front. Texture 1
  // leaves the back alone, hence the different sides. On the quadrangle just texture 2 is left.
  EXPECT_EQ(left.getMainMaterial(), 2);
  EXPECT_FALSE(left.hasDifferentSides());
  EXPECT_EQ(right.getMainMaterial(), 1);
  EXPECT_TRUE(right.hasDifferentSides());
  EXPECT_EQ(std::tuple(assignments.polygonGroups[0], assignments.polygonGroups[1]), std::tuple(0, 1));

  // Four materials give five assignments, because the first one, with main material -1, stands for
  // none.
  auto const trivial = GeometryMaterialAssignmentsConverter::createFromTrivialAssignments(*frame.volumeData, object, 4);
  ASSERT_EQ(trivial.distinctAssignments.size(), 5);
  for (int i = 0; i < 5; ++i) EXPECT_EQ(trivial.distinctAssignments[i].getMainMaterial(), i - 1);
  EXPECT_TRUE(trivial.texData[2]);
  EXPECT_FALSE(trivial.texData[3]) << "more materials than textures";
}

// From the host's cache, or from a copy when there is none.
TEST_F(HostGeometry, SpheresAreMeshed) {
  Frame frame(R"({ "type": 5160, "name": "ball" })");
  BaseDocument* scratch = BaseDocument::Alloc();
  BaseObject* fresh = BaseObject::Alloc(Osphere);
  ASSERT_TRUE(frame.find("ball")->GetCache());
  ASSERT_FALSE(fresh->GetCache());
  // Taken after the test's own allocations and compared before they are freed, so a difference can
  // come from the conversions alone.
  auto const before = HostAllocatedBytes();
  for (BaseObject* link : {frame.find("ball"), fresh}) {
    RayObject sphere{};
    sphere.type = 2;
    sphere.link = link;
    StoredGroup group;
    // The scratch document is required even for the ball that has a cache, and a refusal leaves
    // the group empty.
    EXPECT_FALSE(convert(*frame.volumeData, sphere, group, nullptr));
    EXPECT_TRUE(group.objects.empty());
    ASSERT_TRUE(convert(*frame.volumeData, sphere, group, scratch));
    EXPECT_TRUE(group.getHostPolygons().empty());
    TriangleObject::MbSnapshot const snapshot = group.getMesh().mbSnapshots.get()[0];
    ASSERT_EQ(snapshot.vertices.get().size(), snapshot.normals.get().size());
    CompressedPos const point = snapshot.vertices.get()[9];
    // On a sphere around the origin the normal is the point divided by its distance from the
    // centre.
    EXPECT_NEAR(snapshot.normals.get()[9].toDir().x, point.x / std::hypot(point.x, point.y, point.z), 1e-5);
    EXPECT_FALSE(scratch->GetFirstObject());
  }
  EXPECT_EQ(HostAllocatedBytes(), before);
  BaseObject::Free(fresh);
  BaseDocument::Free(scratch);
}

TEST_F(HostGeometry, FloorsReachFar) {
  Frame frame(R"({ "type": 5104, "name": "floor", "pos": [0, -9, 0] })");
  StoredGroup group;
  ASSERT_TRUE(convert(*frame.volumeData, frame.getHostObject("floor"), group, nullptr));
  EXPECT_EQ(group.getMesh().triangles.get().size(), 2);
  EXPECT_EQ(group.getMesh().mappingChannels.get().size(), 1) << "for images";
  for (CompressedPos const& corner : group.getMesh().mbSnapshots.get()[0].vertices.get()) {
    // The floor stands at -9, but its corners are in its own space, where the height is 0.
    EXPECT_EQ(corner.y, 0);
    EXPECT_GT(std::min(std::abs(corner.x), std::abs(corner.z)), 5e4);
  }
}

TEST_F(HostGeometry, SelectionsAreCopied) {
  Frame frame(makeMesh(""), RED);
  BaseObject* mesh = frame.find("mesh");
  struct Case {
    char const* name;
    bool selectsFirst, selectsSecond, isEmpty, isFull;
  };
  // An empty name selects the whole mesh, whereas a name without a tag selects nothing.
  for (auto const& [name, selectsFirst, selectsSecond, isEmpty, isFull] :
       {Case{"", true, true, false, true}, Case{"right", false, true, false, false},
        Case{"missing", false, false, true, false}}) {
    PolygonSelection const selection(mesh, ::String(name));
    PolygonSelection copy(nullptr, ::String());
    copy = selection;
    EXPECT_EQ(std::tuple(copy.isIndexSelected(0), copy.isIndexSelected(1), copy.isEmpty(), copy.isFullSelection()),
              std::tuple(selectsFirst, selectsSecond, isEmpty, isFull))
        << name;
  }
  // The selection keeps its own bits: clearing the host's tag afterwards must not change it.
  PolygonSelection const selection(mesh, ::String("right"));
  static_cast<SelectionTag*>(mesh->GetTag(NodeType::SelectionTag))->GetBaseSelect()->DeselectAll();
  EXPECT_TRUE(selection.isIndexSelected(1));
}
