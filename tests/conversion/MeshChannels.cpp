// What a mesh file gets of a host mesh.
#include "conversion/MeshChannels.h"

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseSelect.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "support/RunningHost.h"
#include "utils/NodePtr.h"
#include "utils/TextureTagParameters.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

// A quadrangle whose last corner is lifted, beside a triangle.
class MeshChannels : public RunningHost {
 protected:
  // The host has to run before a node can be allocated; TearDown goes the other way round and
  // frees the mesh first.
  void SetUp() override {
    RunningHost::SetUp();
    mesh.reset(PolygonObject::Alloc(5, 2));
    Vector const points[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 1}, {2, 0, 0}};
    std::copy(std::begin(points), std::end(points), mesh->EditPoints());
    mesh->EditPolygons()[0] = {0, 1, 2, 3};
    // A triangle repeats its third point as the fourth.
    mesh->EditPolygons()[1] = {1, 4, 2, 2};
  }
  void TearDown() override {
    mesh.reset();
    RunningHost::TearDown();
  }
  // Appends behind the last tag, so that a later call makes a later tag. With no tags yet, the
  // predecessor is null.
  TextureTag* addTexture(BaseObject& object, BaseMaterial* material, char const* selection = "") {
    BaseTag* last = object.GetFirstTag();
    while (last && last->GetNext()) last = last->GetNext();
    auto* const tag = static_cast<TextureTag*>(object.MakeTag(NodeType::TextureTag, last));
    tag->SetMaterial(material);
    tag->GetDataInstance()->SetString(TextureParameter::Restriction, ::String(selection));
    return tag;
  }

  NodePtr<PolygonObject> mesh;
  // One row more at each end shows what is written beside the target.
  CompressedPos rows[9];
  // The stride is one element, so row n is rows[n]. Writing seven corners from row 1 leaves rows 0
  // and 8 untouched.
  Nubrix::Io::MeshVariable<CompressedPos> const variable{reinterpret_cast<uint8_t*>(rows), sizeof(CompressedPos)};
};

void expectNear(CompressedPos const& a, CompressedPos const& b) {
  EXPECT_NEAR(a.x, b.x, 1e-5);
  EXPECT_NEAR(a.y, b.y, 1e-5);
  EXPECT_NEAR(a.z, b.z, 1e-5);
}

}

TEST_F(MeshChannels, PointsMoveAndEdgesAreMarked) {
  // Edges are numbered four to a polygon: 6 is edge 2 of polygon 1, and 1 is edge 1 of polygon 0.
  // The flags of a polygon are shifted by that edge number.
  mesh->GetEdgeH()->Select(6);
  mesh->GetPhongBreak()->Select(1);
  PolygonConverter const polygons(*mesh, -1, true, true);
  EXPECT_EQ(polygons.triangleCount, 3);
  EXPECT_EQ(polygons.flags,
            (std::vector<uint8_t>{PolygonConverter::PhongBreak << 1, PolygonConverter::HiddenEdge << 2}));
  Matrix moved;
  moved.offset.x = 10;
  polygons.CopyVerticesTo(variable, 1, moved);
  // Points start at row 1, so row 4 holds the lifted point 3, (0, 1, 1), moved by 10.
  EXPECT_EQ(rows[4], CompressedPos(10, 1, 1));
  EXPECT_EQ(rows[0], CompressedPos());
}

TEST_F(MeshChannels, NormalsComeFromTheBestSource) {
  // The diagonals of the bent quadrangle are (1, 1, 0) and (-1, 1, 1). Their cross product is (1,
  // -1, 2), whose length is the root of 6.
  float const sixth = 1 / std::sqrt(6.f);
  NormalConverter const faces(*mesh, -1);
  EXPECT_EQ(faces.source, NormalConverter::Source::Faces);
  faces.CopyTo(variable, 1, AffineTm());
  for (int corner : {1, 2, 3, 4}) expectNear(rows[corner], {sixth, -sixth, 2 * sixth});  // a bent quadrangle
  for (int corner : {5, 6, 7}) expectNear(rows[corner], {0, 0, 1});
  EXPECT_EQ(rows[8], CompressedPos());

  // Mirrored at a plane beside it, a face looks the other way.
  AffineTm mirrored;
  mirrored.m[0][0] = -1;
  faces.CopyTo(variable, 1, mirrored);
  // Mirroring x turns (1, -1, 2) into (-1, -1, 2), and the flip for the changed winding makes it
  // (1, 1, -2).
  expectNear(rows[4], {sixth, sixth, -2 * sixth});
  expectNear(rows[5], {0, 0, -1});

  mesh->MakeTag(NodeType::PhongTag);
  EXPECT_EQ(NormalConverter(*mesh, -1).source, NormalConverter::Source::Phong);

  // A normal tag goes before the phong tag that is still on the mesh.
  NormalTag* const tag = NormalTag::Alloc(2);
  tag->EditData()[0] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, -2, 0}};
  mesh->InsertTag(tag);
  AffineTm stretched;
  stretched.m[1][1] = 4;
  NormalConverter(*mesh, -1).CopyTo(variable, 1, stretched);
  expectNear(rows[1], {1, 0, 0});
  // The normal of length 2 counts as length 1. Stretching y by 4 divides it by 4, and the result
  // is not brought back to unit length.
  expectNear(rows[4], {0, -0.25f, 0});
}

TEST_F(MeshChannels, MissingUvwsAreOneRowOfZeros) {
  for (double u : {0.5, 0.25}) {
    UVWTag* const tag = UVWTag::Alloc(2);
    // Sets the fourth corner of the quadrangle and the third of the triangle, which land in rows 4
    // and 7 when copying starts at row 1.
    tag->EditData()[0].d = tag->EditData()[1].c = {u, 0, 0};
    mesh->InsertTag(tag);
  }
  UVWConverter uvws(*mesh, -1, -1);
  uvws.EnsureNumOfChannels(3);
  EXPECT_EQ(std::tuple(uvws.availableChannels, uvws.channelCount, uvws.cornerCount), std::tuple(2, 3, 7));
  // The later tag was inserted in front, so channel 0 has 0.25 and channel 1 has 0.5.
  uvws.CopyTo(1, variable, 1);  // the tag that came first
  EXPECT_EQ(rows[4].x, 0.5f);
  EXPECT_EQ(rows[7].x, 0.5f);
  // Channel 2 has no tag behind it. Its single zero row goes to row 4, and row 7 keeps what
  // channel 1 wrote.
  uvws.CopyTo(2, variable, 4);
  EXPECT_EQ(rows[4].x, 0);
  EXPECT_EQ(rows[7].x, 0.5f);
  EXPECT_EQ(UVWConverter(*mesh, -1, 1).availableChannels, 1);
}

TEST_F(MeshChannels, MaterialsOfTheNearestObjectCount) {
  BaseDocument* document = BaseDocument::Alloc();
  BaseMaterial* const red = BaseMaterial::Alloc(NodeType::StandardMaterial);
  BaseMaterial* const blue = BaseMaterial::Alloc(NodeType::StandardMaterial);
  for (BaseMaterial* material : {red, blue}) document->InsertMaterial(material);
  BaseObject* const parent = BaseObject::Alloc(Onull);
  // The document owns the child from here on, so the fixture must let go of it.
  PolygonObject* const child = mesh.release();
  document->InsertObject(parent, nullptr, nullptr);
  document->InsertObject(child, parent, nullptr);

  addTexture(*parent, red, "right");
  TextureTag* const tag = addTexture(*parent, blue, "right");
  auto* const selection = static_cast<SelectionTag*>(child->MakeTag(NodeType::SelectionTag));
  selection->SetName(::String("right"));
  selection->GetBaseSelect()->Select(1);
  MaterialIdConverter const inherited(*child);
  // The child has no texture of its own and takes those of its parent, with the selection looked
  // up on the child. Polygon 0 lies outside it and gets -1.
  EXPECT_EQ(inherited.getMaterialIdForProxy(0), -1);
  EXPECT_EQ(inherited.getMaterialIdForProxy(1), 1) << "the later one wins";

  // An id stands for a material as it is put on, whatever the object.
  TextureTagRemapping ids;
  auto remap = [&](MaterialIdConverter const& object) {
    Array<int16_t> const remapped = ids.remapObject(object);
    return std::vector<int>(remapped.begin(), remapped.end());
  };
  EXPECT_EQ(remap(inherited), (std::vector<int>{0, 1}));
  addTexture(*child, blue);
  MaterialIdConverter const own(*child);
  // One texture of its own hides both of the parent's.
  EXPECT_EQ(own.entries.size(), 1u);
  // Blue keeps id 1, although it is entry 0 here and has no selection.
  EXPECT_EQ(remap(own), (std::vector<int>{1}));
  // Another tile length is another way to put the material on, so blue gets the new id 2. The
  // converter made earlier sees the change, because the tag is read when remapping.
  tag->GetDataInstance()->SetFloat(TextureParameter::LengthU, 0.5);
  EXPECT_EQ(remap(inherited), (std::vector<int>{0, 2}));
  BaseDocument::Free(document);
}
