// What each kind of undo step brings back, and what redo takes away again.
#include <gtest/gtest.h>

#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseLink.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"

namespace {
// The document holds "Parent" with the mesh "Child" below it, then "Last". Two links watch the
// parent and the child, to tell whether a node that returns is found by those who pointed at it.
class UndoTest : public testing::Test {
 protected:
  UndoTest() : document(BaseDocument::Alloc()) {
    // Each object is inserted at the front, so "Parent", the later one, ends up first.
    for (char const* name : {"Last", "Parent"}) {
      BaseObject* object = BaseObject::Alloc(Onull);
      object->SetName(name);
      document->InsertObject(object, nullptr, nullptr);
    }
    parent = document->FindObject("Parent");
    child = PolygonObject::Alloc(4, 1);
    child->SetName("Child");
    document->InsertObject(child, parent, nullptr);
    child->MakeTag(NodeType::PhongTag);
    link.SetLink(child);
    parentLink.SetLink(parent);
  }
  ~UndoTest() override { BaseList2D::Free(document); }
  // The step is recorded before the edit, because it has to hold the state to return to.
  template<class F> void Edit(Int32 type, BaseList2D* node, F const& edit) {
    ASSERT_TRUE(document->StartUndo());
    ASSERT_TRUE(document->AddUndo(type, node));
    edit();
    ASSERT_TRUE(document->EndUndo());
  }

  BaseDocument* document;
  BaseObject* parent;
  PolygonObject* child;
  // Members go after the destructor's body, so these links outlive the document and the nodes they
  // point to.
  BaseLink link, parentLink;
};

TEST_F(UndoTest, ParametersComeBackIntoTheLivingNode) {
  BaseTag* tag = child->GetFirstTag();
  Edit(UNDOTYPE::CHANGE_SMALL, child, [&] {
    child->SetName("Renamed");
    child->SetRelPos({1, 2, 3});
    child->EditPoints()[0].x = 9;
    child->GetDataInstance()->SetInt32(907, 2);
  });
  // Taken after the edit: undo must raise the counters further, not set them back, or caches built
  // from the edited state would seem up to date.
  UInt32 const data = child->GetDirty(Dirty::Data), matrix = child->GetDirty(Dirty::Matrix);
  ASSERT_TRUE(document->Undo());
  EXPECT_GT(child->GetDirty(Dirty::Data), data);
  EXPECT_GT(child->GetDirty(Dirty::Matrix), matrix);
  EXPECT_EQ(document->FindObject("Child"), child);
  EXPECT_EQ(child->GetRelPos(), Vector());
  EXPECT_EQ(child->GetPoints()[0].x, 0);
  EXPECT_EQ(child->GetDataInstance()->GetInt32(907), 0);
  EXPECT_EQ(child->GetFirstTag(), tag);  // its lists are left alone
  ASSERT_TRUE(document->Redo());
  EXPECT_EQ(child->GetRelPos(), Vector(1, 2, 3));
  EXPECT_EQ(child->GetPoints()[0].x, 9);
  // There was one step, so nothing is left to redo.
  EXPECT_FALSE(document->Redo());
}

TEST_F(UndoTest, WhatIsSelectedMeanwhileStaysSelectedAlone) {
  // The child is selected when the step is recorded, and undo must not bring that selection back
  // with the parameters.
  document->SetSelection(child, 0);
  Edit(UNDOTYPE::CHANGE_SMALL, child, [&] { child->SetRelPos({1, 2, 3}); });
  document->SetSelection(parent, 0);
  for (Bool undo : {true, false}) {
    ASSERT_TRUE(undo ? document->Undo() : document->Redo());
    EXPECT_TRUE(parent->HasBits(NodeBit::Selected));
    EXPECT_FALSE(child->HasBits(NodeBit::Selected));
  }
}

TEST_F(UndoTest, LiveRendersSeeAMaterialChangeBack) {
  auto* material = BaseMaterial::Alloc(NodeType::StandardMaterial);
  document->InsertMaterial(material);
  // Makes its own undo step, so no group is opened around it.
  document->UserSetParameter(material, 2101, 0.5);
  for (Bool undo : {true, false}) {
    UInt32 const before = material->GetDirty(Dirty::Data);
    ASSERT_TRUE(undo ? document->Undo() : document->Redo());
    EXPECT_GE(material->GetDirty(Dirty::Data), before + 2);  // one step counts as no change
  }
}

TEST_F(UndoTest, ADeletedTreeReturnsUnderItsLinks) {
  UInt64 const guid = parent->GetGuid();
  Edit(UNDOTYPE::DELETEOBJ, parent, [&] {
    parent->Remove();
    // The pointers `parent` and `child` are dead from here on; the test goes on with what
    // FindObject and the links return.
    BaseList2D::Free(parent);
  });
  EXPECT_FALSE(link.ForceGetLink());
  ASSERT_TRUE(document->Undo());
  BaseObject* returned = document->FindObject("Parent");
  ASSERT_TRUE(returned);
  EXPECT_EQ(parentLink.GetLink(document), returned);
  EXPECT_EQ(link.GetLink(document), returned->GetDown());
  EXPECT_EQ(returned->GetGuid(), guid);
  // It returns to its old place in front of "Last", not to the end.
  EXPECT_EQ(document->GetFirstObject(), returned);
  EXPECT_TRUE(returned->GetDown()->GetTag(NodeType::PhongTag));
  ASSERT_TRUE(document->Redo());
  EXPECT_FALSE(document->FindObject("Child"));
  EXPECT_FALSE(link.GetLink(document));
  // A second round makes sure that redo kept the tree for another undo and that the links still
  // follow.
  ASSERT_TRUE(document->Undo());
  EXPECT_EQ(link.GetLink(document), document->FindObject("Child"));
}

TEST_F(UndoTest, ANewObjectGoesWhereverItIs) {
  BaseObject* fresh = BaseObject::Alloc(Ocube);
  fresh->SetName("Fresh");
  // The step is recorded while the object is not yet in the document, so its place is only known
  // once the group ends.
  Edit(UNDOTYPE::NEWOBJ, fresh, [&] { document->InsertObject(fresh, parent, child); });
  ASSERT_TRUE(document->Undo());
  EXPECT_FALSE(document->FindObject("Fresh"));
  ASSERT_TRUE(document->Redo());
  EXPECT_EQ(document->FindObject("Fresh")->GetPred(), child);
}

TEST_F(UndoTest, PlaceAndBits) {
  // More than a full turn and a negative scale cannot be read back from a matrix, so undo has to
  // keep the values themselves.
  Vector const position(1, 2, 3), turns(0, 7, 0), scale(1, -2, 1);
  // The reverse case for redo: position, rotation and scale cannot express this matrix, so it must
  // be kept whole.
  Matrix const moved({40, 0, 0}, {1, 0, 0}, {0.5, 1, 0}, {0, 0, 1});  // sheared, as in a stretched group
  child->SetRelPos(position);
  child->SetRelRot(turns);
  child->SetRelScale(scale);
  Edit(UNDOTYPE::HIERARCHY_PSR, child, [&] {
    document->InsertObject(child, nullptr, nullptr);
    child->SetMl(moved);
  });
  ASSERT_TRUE(document->Undo());
  EXPECT_EQ(child->GetUp(), parent);
  EXPECT_EQ(child->GetRelPos(), position);
  EXPECT_EQ(child->GetRelRot(), turns) << "more than once around";
  EXPECT_EQ(child->GetRelScale(), scale);
  ASSERT_TRUE(document->Redo());
  EXPECT_EQ(document->GetFirstObject(), child);
  EXPECT_EQ(child->GetMl(), moved);

  Edit(UNDOTYPE::Bits, child, [&] { child->SetBits(NodeBit::Open); });
  ASSERT_TRUE(document->Undo());
  EXPECT_FALSE(child->HasBits(NodeBit::Open));
}

TEST_F(UndoTest, AWholeTreeIsRestored) {
  parent->MakeTag(NodeType::TransientTag);  // copies leave it out, and so does the history
  Edit(UNDOTYPE::Tree, parent, [&] {
    child->Remove();
    BaseList2D::Free(child);
    parent->MakeTag(NodeType::CompositingTag);
    parent->SetRelScale({2, 2, 2});
  });
  ASSERT_TRUE(document->Undo());
  // The tree is restored into the living parent. The child was freed and comes back as a node that
  // the link finds.
  EXPECT_EQ(document->FindObject("Parent"), parent);
  EXPECT_EQ(parent->GetRelScale(), Vector(1, 1, 1));
  // Neither the compositing tag of the edit nor the transient tag from before is there.
  EXPECT_FALSE(parent->GetFirstTag());
  EXPECT_EQ(link.GetLink(document), parent->GetDown());
}

TEST_F(UndoTest, GroupsNestAndOneUndoTakesThemAll) {
  ASSERT_TRUE(document->StartUndo());
  document->UserSetParameter(parent, DescID(903), Vector(5, 0, 0));
  // Two levels address one component: 905 is the scale and 1001 its y, so x and z stay 1.
  document->UserSetParameter(parent, DescID({905}, {1001}), 3.0);
  ASSERT_TRUE(document->EndUndo());
  EXPECT_EQ(parent->GetRelScale(), Vector(1, 3, 1));
  ASSERT_TRUE(document->Undo());
  EXPECT_EQ(parent->GetRelPos(), Vector());
  EXPECT_EQ(parent->GetRelScale(), Vector(1, 1, 1));
  // Both parameter changes opened groups of their own inside the outer one, and yet they made a
  // single step.
  EXPECT_FALSE(document->Undo());

  document->EnableUndo(false);
  EXPECT_FALSE(document->StartUndo());
}

TEST_F(UndoTest, PastedNodesKeepTheirLinksAmongEachOther) {
  auto* material = BaseMaterial::Alloc(NodeType::StandardMaterial);
  document->InsertMaterial(material);
  auto* texture = static_cast<TextureTag*>(child->MakeTag(NodeType::TextureTag));
  // The tag ties the two copied nodes together. After pasting, the copy of the tag has to name the
  // copy of the material.
  texture->SetMaterial(material);
  AtomArray nodes;
  nodes.Append(child);
  nodes.Append(material);
  document->SetSelection(child, 0);
  CopyNodes(document, nodes);
  ASSERT_TRUE(PasteNodes(document));
  BaseObject* pasted = document->FindObject("Child.1");
  ASSERT_TRUE(pasted);
  AtomArray selected;
  document->GetActiveObjects(selected);
  // Pasting selects the new object and takes the selection from the original, which was selected
  // before.
  ASSERT_EQ(selected.GetCount(), 1);
  EXPECT_EQ(selected.At(0), pasted);
  BaseMaterial* copy = static_cast<TextureTag*>(pasted->GetTag(NodeType::TextureTag))->GetMaterial();
  EXPECT_TRUE(copy);
  EXPECT_NE(copy, material);
  // One step takes back the object and the material together.
  ASSERT_TRUE(document->Undo());
  EXPECT_FALSE(document->FindObject("Child.1"));
  EXPECT_EQ(document->GetFirstMaterial(), material);
}
}
