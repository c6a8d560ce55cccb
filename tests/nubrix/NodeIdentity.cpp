/*
 * Checks when two C4DNodeUuid are equal. A node in a generator's cache has to keep its identity
 * when the document is copied and the cache built again, but differ from its siblings and from the
 * same node under another generator. The tests build small caches with makeCache, take the
 * identities of their nodes and compare them, some after changing the numbers or a setting of the
 * cloner. The last tests try small helpers for matrices, vectors and icons.
 */
#include <gtest/gtest.h>

#include "api/CinemaUtils.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseLink.h"
#include "cinema/NodeTypes.h"
#include "nubrix/C4DNodeUuid.h"

using Kestal::HashBuilder;
using Kestal::Nubrix::C4DNodeUuid;
using Kestal::Nubrix::SiblingPositions;

namespace {

// What BaseObject::Alloc made has to go back through BaseObject::Free, not through delete.
struct FreeObject {
  void operator()(BaseObject* object) const { BaseObject::Free(object); }
};
using ObjectPointer = std::unique_ptr<BaseObject, FreeObject>;

// As a generator makes it: a null object with children, numbered from 1, or all numbered 1.
BaseObject* makeCache(int count, bool areNumbered) {
  // Belongs to nobody yet; the tests hand it to a generator with SetCache.
  BaseObject* root = BaseObject::Alloc(Onull);
  for (int i = 0; i < count; ++i) {
    BaseObject* child = BaseObject::Alloc(Ocube);
    child->SetUniqueIP(areNumbered ? i + 1 : 1);
    child->InsertAsLastChild(root);
  }
  return root;
}

}

TEST(C4DNodeUuid, NamesACachedNodeAgainAfterCloningAndRebuilding) {
  AutoAlloc<BaseDocument> document;
  BaseObject* generator = BaseObject::Alloc(Oarray);
  document->InsertObject(generator, nullptr, nullptr);
  generator->SetCache(makeCache(3, true));
  BaseObject* first = generator->GetCache()->GetDown();
  C4DNodeUuid uuid(first);
  EXPECT_FALSE(uuid == C4DNodeUuid(first->GetNext()));
  EXPECT_FALSE(uuid == C4DNodeUuid(generator->GetCache()));

  AutoAlloc<BaseDocument> copy;  // as a render makes one
  ASSERT_TRUE(document->CopyTo(copy, COPYFLAGS::Document));
  BaseObject* clone = copy->GetFirstObject();
  // A new cache with new nodes, so only the generator's own identity and the place below it can
  // make the two equal.
  clone->SetCache(makeCache(3, true));
  EXPECT_TRUE(uuid == C4DNodeUuid(clone->GetCache()->GetDown()));
  EXPECT_EQ(uuid.getHash(), C4DNodeUuid(clone->GetCache()->GetDown()).getHash());

  ObjectPointer other(BaseObject::Alloc(Oarray));
  other->SetCache(makeCache(3, true));
  C4DNodeUuid foreign(other->GetCache()->GetDown());
  EXPECT_FALSE(uuid == foreign);
  // Place and number were the same already. With the generator and its type replaced too, nothing
  // is left to tell them apart.
  foreign.setCacheParent(*generator, first->GetType());
  EXPECT_TRUE(uuid == foreign);
}

TEST(C4DNodeUuid, TellsRenderInstancesOfAClonerApartByPosition) {
  ObjectPointer cloner(BaseObject::Alloc(NodeType::Cloner));
  cloner->SetCache(makeCache(2, false));
  BaseObject* first = cloner->GetCache()->GetDown();
  // Both children have the number 1, so nothing tells them apart until the cloner's setting makes
  // the position count.
  EXPECT_TRUE(C4DNodeUuid(first) == C4DNodeUuid(first->GetNext()));
  cloner->GetDataInstance()->SetInt32(1025, 2);
  EXPECT_FALSE(C4DNodeUuid(first) == C4DNodeUuid(first->GetNext()));
}

TEST(C4DNodeUuid, TellsApartWhatNobodyHasNumbered) {
  ObjectPointer cloner(BaseObject::Alloc(NodeType::Cloner));
  cloner->SetCache(makeCache(3, true));
  BaseObject* first = cloner->GetCache()->GetDown();
  // 0 counts as no number. The second and third child now share it, while the first keeps its 1.
  first->GetNext()->SetUniqueIP(0);
  first->GetNext()->GetNext()->SetUniqueIP(0);
  EXPECT_FALSE(C4DNodeUuid(first) == C4DNodeUuid(first->GetNext()));
  EXPECT_FALSE(C4DNodeUuid(first->GetNext()) == C4DNodeUuid(first->GetNext()->GetNext()));
}

TEST(C4DNodeUuid, KeptPositionsGiveTheSameIdentitiesInAnyOrder) {
  ObjectPointer cloner(BaseObject::Alloc(NodeType::Cloner));
  cloner->SetCache(makeCache(4, false));
  cloner->GetDataInstance()->SetInt32(1025, 2);
  BaseObject* members[4];
  members[0] = cloner->GetCache()->GetDown();
  for (int i = 1; i < 4; ++i) members[i] = members[i - 1]->GetNext();
  SiblingPositions positions;
  // Out of order and with one member twice, as kept positions must not depend on who asked first.
  // Each identity is compared with one worked out without them.
  for (int i : {1, 2, 2, 0, 3}) EXPECT_TRUE(C4DNodeUuid(members[i], &positions) == C4DNodeUuid(members[i])) << i;
}

TEST(C4DNodeUuid, HashesMarkerPathAndType) {
  ObjectPointer object(BaseObject::Alloc(Ocube));
  void const* marker;
  Int32 size;
  object->GetMarker().GetBytes(marker, size);
  Int32 type = Ocube;
  // The 0 between marker and type is the path of an object that lies in no cache.
  EXPECT_EQ(C4DNodeUuid(object.get()).getHash(), HashBuilder().addBytes(marker, size).add(0).addBytes(&type, 4).value);
  EXPECT_EQ(C4DNodeUuid(nullptr).getHash(), 0xcbf29ce484222325);
  EXPECT_TRUE(C4DNodeUuid(nullptr).isEmpty());
}

// The path code is full after 32 steps; the elements still differ.
TEST(C4DNodeUuid, TellsDeeplyNestedNodesApart) {
  ObjectPointer generator(BaseObject::Alloc(Oarray));
  BaseObject* bottom = makeCache(2, true);
  // With 40 parents above the cache's root, the two children lie 41 steps below the top, well
  // beyond the 32.
  for (int depth = 0; depth < 40; ++depth) {
    BaseObject* parent = BaseObject::Alloc(Onull);
    bottom->InsertUnder(parent);
    bottom = parent;
  }
  generator->SetCache(bottom);
  while (bottom->GetDown()) bottom = bottom->GetDown();
  EXPECT_FALSE(C4DNodeUuid(bottom) == C4DNodeUuid(bottom->GetNext()));
}

TEST(CinemaUtils, ComparesMatricesByTheirSquaredDistance) {
  Matrix unit, moved, turned;
  moved.offset.x = 0.0009;
  // The squares are added up: 0.0009 alone gives 0.81e-6, but 0.0008 twice gives 1.28e-6. So
  // `turned` is the one that differs, although each of its steps is smaller.
  turned.offset.x = turned.yAxis.z = 0.0008;
  EXPECT_TRUE(C4DMath::matricesEpsEqual(unit, moved));
  EXPECT_FALSE(C4DMath::matricesEpsEqual(unit, turned));
  // A comparison with NaN is false, so such a matrix does not even equal itself.
  moved.zAxis.x = NAN;
  EXPECT_FALSE(C4DMath::matricesEpsEqual(moved, moved));
}

TEST(CinemaUtils, PicksTheDominantComponent) {
  // Only the size decides, and the sign is kept. Where two are equally large, y wins: (2, -2, 1)
  // gives -2 and (1, 2, -2) gives 2.
  for (auto [vector, expected] :
       {std::pair(Vector(-3, 2, 1), -3.0), {Vector(2, -2, 1), -2.0}, {Vector(1, 2, -2), 2.0}, {Vector(1, 0, -2), -2.0}})
    EXPECT_EQ(C4DMath::getAbsMaxComponent(vector), expected);
}

TEST(CinemaUtils, AMissingIconIsNull) {
  EXPECT_EQ(c4dLoadIcon("no such icon.png"), nullptr);
  EXPECT_EQ(c4dLoadIcon(nullptr), nullptr);
}
