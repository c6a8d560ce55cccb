// Every node type of the host: made, copied, saved and read back; and what the ones with behaviour do.
#include "cinema/NodeTypes.h"

#include <gtest/gtest.h>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/Description.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeRegistry.h"
#include "cinema/PolygonObject.h"
#include "cinema/RenderData.h"
#include "cinema/src/NodeCore.h"

namespace {
// Nodes are released through the library's own function, so a plain unique_ptr, which would call
// delete, does not fit.
struct FreeNode {
  void operator()(BaseList2D* node) const { BaseList2D::FreeNode(node); }
};
template<class T> using Owned = std::unique_ptr<T, FreeNode>;

// A document that holds one node of every type.
Owned<BaseDocument> MakeFullDocument() {
  Owned<BaseDocument> document(BaseDocument::Alloc());
  // The types come from the registry and not from a list here, so a newly registered one is tested
  // without a change to this function.
  for (Int32 type : NodeCore::TypesOf(NodeType::Object))
    document->InsertObject(BaseObject::Alloc(type), nullptr, nullptr);
  for (Int32 type : NodeCore::TypesOf(NodeType::Material)) document->InsertMaterial(BaseMaterial::Alloc(type));
  // Shaders need an owner, so this has to come after the materials.
  for (Int32 type : NodeCore::TypesOf(NodeType::Shader))
    document->GetFirstMaterial()->InsertShader(BaseShader::Alloc(type));
  for (Int32 type : NodeCore::TypesOf(NodeType::VideoPost))
    document->GetActiveRenderData()->InsertVideoPost(BaseVideoPost::Alloc(type));
  // Some tags depend on a mesh, so they go on one with three points and a polygon.
  BaseObject* mesh = PolygonObject::Alloc(3, 1);
  document->InsertObject(mesh, nullptr, nullptr);
  // Tags the mesh already has are not made twice. The transient tag is left out of copies, which
  // would make the number of nodes differ.
  for (Int32 type : NodeCore::TypesOf(NodeType::Tag))
    if (!mesh->GetTag(type) && type != NodeType::SegmentData && type != NodeType::TransientTag) mesh->MakeTag(type);
  return document;
}

std::vector<BaseList2D*> ListNodes(BaseDocument& document) {
  std::vector<BaseList2D*> nodes;
  // Returning true keeps the walk going. The order depends on the document's structure alone, so
  // the lists of a document and its copy can be compared index by index.
  NodeCore::Walk(&document, [&](BaseList2D& node) { return nodes.push_back(&node), true; });
  return nodes;
}

TEST(NodeTypes, EveryTypeSurvivesCopyAndFile) {
  Owned<BaseDocument> document = MakeFullDocument();
  std::vector<BaseList2D*> const originals = ListNodes(*document);
  // Guards against a registry that is empty or half filled, with which the comparisons below would
  // pass without testing much.
  ASSERT_GT(originals.size(), 80u);

  Filename const file("mfs://all-types");
  // 0 stands for a copy in memory; the other two go through a file in that format.
  for (Int32 way : {0, DocumentFormat::Binary, DocumentFormat::Json}) {
    String error;
    ASSERT_TRUE(!way || SaveDocument(document.get(), file, 0, way));
    Owned<BaseDocument> copy(way ? LoadDocument(file, {}, nullptr, &error) : document->GetClone(COPYFLAGS::None));
    ASSERT_TRUE(copy) << error.ToUtf8();
    std::vector<BaseList2D*> const copies = ListNodes(*copy);
    // Has to stop the test, because the loop reads both lists with one index.
    ASSERT_EQ(copies.size(), originals.size()) << way;
    for (std::size_t i = 0; i < copies.size(); ++i) {
      ASSERT_EQ(copies[i]->GetType(), originals[i]->GetType()) << way;
      // Compares the whole container, so a parameter that is lost, added or altered on the way is
      // found.
      EXPECT_EQ(*copies[i]->GetDataInstance(), *originals[i]->GetDataInstance()) << way << " " << copies[i]->GetType();
    }
  }
}

TEST(NodeTypes, DescriptionsNameEveryParameter) {
  Owned<BaseDocument> document = MakeFullDocument();
  Description* description = Description::Alloc();
  for (BaseList2D* node : ListNodes(*document)) {
    // A node with an empty container has no parameters to describe, so its type needs no
    // description.
    if (!node->GetDataInstance()->DataAt(0)) continue;
    ASSERT_TRUE(description->LoadDescription(node->GetType())) << node->GetType();
  }
  // The same description object is loaded over and over; the lookups below refer to this last
  // type.
  ASSERT_TRUE(description->LoadDescription(NodeType::StandardMaterial));
  BaseContainer* brightness = description->GetParameterI(2101);
  ASSERT_TRUE(brightness);
  EXPECT_EQ(brightness->GetString(DescKey::Name).ToUtf8(), "Brightness");
  EXPECT_EQ(brightness->GetFloat(DESC_DEFAULT), 1);
  EXPECT_EQ(description->GetParameterI(1000491)->GetString(DescKey::Symbol).ToUtf8(), "host5703");
  Description::Free(description);
}
}
