// Links inside a rendered copy of the user's document stay in the copy.
#include "RenderTest.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "renderer/newir/IrLinkTranslator.h"

using Kestal::Nubrix::IrLinkTranslator;

namespace {

// LINK is where the instance keeps what it shows. The first test also sets it on the cube, next to
// a list under LIST.
constexpr Int32 LINK = 1001, LIST = 777, INCLUDE_LIST = 1009290;

// Here `document` is the user's and `copy` the one that is rendered, while `links` records which
// node of the copy stands for which of the user's. SetUp records just the cube and the material
// with their branches; a test that needs another node translated has to record it first.
class LinkTranslation : public RenderTest {
 protected:
  void SetUp() override {
    RenderTest::SetUp();
    open(R"({ "type": 5103, "id": "cam" }, { "type": 5159, "name": "cube", "id": "cube", "tags": [ { "type": 5616 } ] },
            { "type": 5160, "name": "unknown" }, { "type": 5126, "name": "instance", "params": { "1001": { "link": "cube" } } })");
    cube = document->FindObject("cube");
    document->InsertMaterial(material = BaseMaterial::Alloc(5703));
    // Must come before the cloning, so that the copied cube wears the copied material from the
    // start.
    getTag(*cube).SetMaterial(material);

    // Cloning a whole document leads the links within it to the cloned nodes, so the copied
    // instance shows the copied cube without any help from `links`.
    copy = document->GetClone(COPYFLAGS::NoPreview);
    copiedCube = copy->FindObject("cube");
    copiedMaterial = copy->GetFirstMaterial();
    links.updateTrackedRecords(*cube, *copiedCube, IrLinkTranslator::BranchesUpdate::AllBranches);
    links.updateTrackedRecords(*material, *copiedMaterial, IrLinkTranslator::BranchesUpdate::AllBranches);
  }
  void TearDown() override {
    // Takes along the nodes that tests have inserted into the copy, so they must not free those
    // themselves.
    BaseDocument::Free(copy);
    RenderTest::TearDown();
  }

  static TextureTag& getTag(BaseObject& object) {
    return static_cast<TextureTag&>(*object.GetTag(NodeType::TextureTag));
  }
  BaseList2D* getShown(BaseDocument& where) const {
    return where.FindObject("instance")->GetDataInstance()->GetLink(LINK, nullptr);
  }
  // A new copy of the user's cube, as an edit brings it over.
  BaseObject* bringCube(IrLinkTranslator::Branches& branches) const {
    BaseObject* const brought = cube->GetClone(COPYFLAGS::None);
    // Pairs the tags of the cube with those of its clone, so that links and records can later be
    // led from one to the other.
    IrLinkTranslator::constructBranchesMap(branches, *cube, *brought);
    return brought;
  }

  IrLinkTranslator links;
  BaseDocument* copy = nullptr;
  BaseObject *cube = nullptr, *copiedCube = nullptr;
  BaseMaterial *material = nullptr, *copiedMaterial = nullptr;
};

}

TEST_F(LinkTranslation, NodesBroughtOverLinkToTheCopy) {
  BaseObject *const unknown = document->FindObject("unknown"), *const instance = document->FindObject("instance"),
                    *const copiedInstance = copy->FindObject("instance");
  // From here on the instance has a counterpart in the copy. The object "unknown" is left without
  // one on purpose.
  links.updateTrackedRecords(*instance, *copiedInstance, IrLinkTranslator::BranchesUpdate::NoBranches);
  InExcludeData list;
  // The flags differ so that a mix-up shows: the entry with 5 has no counterpart and drops out,
  // and the others must keep their order and their own 3 and 7.
  list.InsertObject(instance, 3);
  list.InsertObject(unknown, 5);
  list.InsertObject(material, 7);
  cube->GetDataInstance()->SetData(LIST, GeData(INCLUDE_LIST, list));
  cube->GetDataInstance()->SetLink(LINK, unknown);

  IrLinkTranslator::Branches branches;
  BaseObject* brought = bringCube(branches);
  copy->InsertObject(brought, nullptr, nullptr);
  links.appendNodeForTranslation(*brought, branches);
  // Nodes are only noted down before this; it is here that their links change.
  links.fixLinks();

  EXPECT_EQ(getTag(*brought).GetMaterial(true), copiedMaterial);
  EXPECT_NE(brought->GetDataInstance()->GetLink(LINK, nullptr), unknown) << "nobody may follow it there";
  auto const* const translated =
      static_cast<InExcludeData*>(brought->GetDataInstance()->FindCustomData(LIST, INCLUDE_LIST));
  ASSERT_EQ(translated->GetCount(), 2);
  std::pair<BaseList2D*, Int32> const expected[] = {{copiedInstance, 3}, {copiedMaterial, 7}};
  for (Int32 i = 0; i < 2; ++i) {
    EXPECT_EQ(translated->ObjectFromIndex(nullptr, i), expected[i].first);
    EXPECT_EQ(translated->FlagsAt(i), expected[i].second);
  }

  // Single values are translated at once, with no need of fixLinks. One without a counterpart
  // comes back as an empty link.
  EXPECT_EQ(links.translateData(GeData(cube)).GetLink(nullptr), copiedCube);
  EXPECT_FALSE(links.translateData(GeData(unknown)).GetLink(copy));
}

TEST_F(LinkTranslation, ReplacedNodesHandTheirLinksOn) {
  ASSERT_EQ(getShown(*copy), copiedCube);
  IrLinkTranslator::Branches branches;
  BaseObject* const successor = bringCube(branches);
  copy->InsertObject(successor, nullptr, copiedCube);
  // With true, the successor takes the place of the old node in links and records. This has to
  // happen while the old node still exists.
  links.transferNode(*successor, *copiedCube, branches, true);
  // fixLinks must manage without the replaced node. From here on copiedCube dangles and must not
  // be used.
  BaseObject::Free(copiedCube);
  links.fixLinks();

  EXPECT_EQ(getShown(*copy), successor);
  // The user's own instance must not notice any of this.
  EXPECT_EQ(getShown(*document), cube);
  EXPECT_EQ(getTag(*successor).GetMaterial(true), copiedMaterial);
  EXPECT_EQ(links.records.forward[cube], successor);
  EXPECT_EQ(links.records.forward[&getTag(*cube)], &getTag(*successor));
}

// Twice before the links are translated: the tags of the first time are gone then.
TEST_F(LinkTranslation, UpdatedNodesStay) {
  for (char const* name : {"first", "second"}) {
    cube->SetName(name);
    IrLinkTranslator::Branches branches;
    BaseObject* source = bringCube(branches);
    // With false, the copied cube stays where it is and takes over the content of the source,
    // which can be freed right afterwards.
    links.transferNode(*source, *copiedCube, branches, false);
    BaseObject::Free(source);
  }
  links.fixLinks();

  EXPECT_EQ(copiedCube->GetName(), "second");
  EXPECT_EQ(getShown(*copy), copiedCube);
  EXPECT_EQ(getTag(*copiedCube).GetMaterial(true), copiedMaterial);
  EXPECT_EQ(links.records.forward[cube], copiedCube);
  // The record must name the tag the copied cube has now, not one from the first round.
  EXPECT_EQ(links.records.forward[&getTag(*cube)], &getTag(*copiedCube));
}

// Undo brings them back: then the copy must not follow the user's own.
TEST_F(LinkTranslation, LinksToDeletedNodesStayInTheCopy) {
  BaseLink deleted;
  deleted.SetLink(material);
  document->StartUndo();
  document->AddUndo(UNDOTYPE::DELETEOBJ, material);
  BaseMaterial::Free(material);
  document->EndUndo();
  IrLinkTranslator::Branches branches;
  BaseObject* const brought = bringCube(branches);
  copy->InsertObject(brought, nullptr, nullptr);
  links.appendNodeForTranslation(*brought, branches);
  links.fixLinks();

  ASSERT_TRUE(document->Undo());
  EXPECT_EQ(getTag(*cube).GetMaterial(), document->GetFirstMaterial());
  EXPECT_FALSE(getTag(*brought).GetMaterial(true));
  auto const standIn = links.takeStandIn(deleted);
  ASSERT_TRUE(standIn);
  standIn->TransferGoals(copiedMaterial);
  EXPECT_EQ(getTag(*brought).GetMaterial(true), copiedMaterial);
}
