// What a node does for the plug-in data behind it.
#include <gtest/gtest.h>

#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/Description.h"
#include "cinema/NodeData.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"

namespace {

constexpr Int32 kType = 9990010, kRefusing = 9990011, kBranch = 9990012;

// Log of the recorders' calls, in order. SetUp empties it, as the tests of one process share the
// vector.
std::vector<std::string> gCalls;

// Owns a list of nodes that it reports as a branch but does not copy.
class Recorder : public NodeData {
 public:
  Bool Init(GeListNode* node) override {
    gCalls.push_back("Init");
    // Ties the list to its node, so GetMain of a node in it leads to that node.
    mList.SetParent(node);
    // A false result makes Alloc give null, which is what kRefusing is there to show.
    return GetNode() == node && node->GetType() != kRefusing;
  }
  void Free(GeListNode* node) override { gCalls.push_back(node->GetDown() ? "Free with children" : "Free"); }
  Int32 GetBranchInfo(GeListNode* node, BranchEntry info[], Int32 max, Int32 flags) override {
    // Static because the entry keeps the address of name after this call returns.
    static String const name("Own");
    Int32 count = NodeCore::HostBranches(node, info, max, flags);
    // Added behind the host's branches if room is left. With flag 2 set, an empty list is left
    // out.
    if (count < max && (!(flags & 2) || mList.GetFirst())) info[count++] = {&mList, &name, kBranch, 0};
    return count;
  }
  Bool Message(GeListNode*, Int32 type, void* data) override {
    if (type != NodeMessage::Event) return true;
    auto const& event = *static_cast<EventNotification*>(data);
    gCalls.push_back(event.node->GetName().ToUtf8() + " " + std::to_string(event.event) + " " +
                     std::to_string(*static_cast<Int32*>(event.value)));
    return true;
  }
  Bool GetDParameter(GeListNode*, DescID const& id, GeData& value, DESCFLAGS_GET& flags) override {
    if (id[0].id != 1) return true;
    value = mOwn;
    // Marks the value as delivered; other ids return true without this flag and are left to the
    // host.
    flags |= DESCFLAGS_GET::Got;
    return true;
  }
  Bool SetDParameter(GeListNode*, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) override {
    if (id[0].id != 1) return true;
    mOwn = value.GetInt32();
    flags |= DESCFLAGS_SET::Set;
    return true;
  }
  GeListHead mList;
  Int32 mOwn = 0;
};

class NodeDataCalls : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    auto const alloc = [] { return new Recorder; };
    RegisterNodeType({.type = kType, .base = NodeType::Object, .name = "Recorder", .alloc = alloc});
    RegisterNodeType({.type = kRefusing, .base = NodeType::Object, .name = "Refuses", .alloc = alloc});
  }
  void SetUp() override { gCalls.clear(); }
};

}  // namespace

TEST_F(NodeDataCalls, FollowTheLifeOfTheNode) {
  BaseObject* object = BaseObject::Alloc(kType);
  ASSERT_NE(object, nullptr);
  BaseObject::Alloc(kType)->InsertUnder(object);
  BaseObject::Free(object);
  // The parent's Free runs while the child is still attached, then the child's own: hence one
  // entry with children and one without.
  EXPECT_EQ(gCalls, (std::vector<std::string>{"Init", "Init", "Free with children", "Free"}));
  EXPECT_EQ(BaseObject::Alloc(kRefusing), nullptr);
  EXPECT_EQ(BaseObject::Alloc(123), nullptr);
  EXPECT_EQ(BaseTag::Alloc(kType), nullptr);  // of another family
}

TEST_F(NodeDataCalls, LeaveTheCopyOfListsToTheHost) {
  BaseObject* object = BaseObject::Alloc(kType);
  BaseObject* const inner = BaseObject::Alloc(Onull);
  inner->SetName("inner");
  BaseObject::Alloc(Onull)->InsertUnder(inner);
  object->GetNodeData<Recorder>()->mList.InsertFirst(inner);
  // A link to a node in the list, to see below whether the copy points to its own node.
  object->GetDataInstance()->SetLink(5, inner);
  EXPECT_EQ(inner->GetMain(), object);
  EXPECT_EQ(inner->GetDown()->GetMain(), object);

  BaseObject* copy = object->GetClone(COPYFLAGS::NoChildren);
  GeListNode* const copied = copy->GetNodeData<Recorder>()->mList.GetFirst();
  ASSERT_NE(copied, nullptr);
  EXPECT_NE(copied->GetDown(), nullptr);  // lists are copied whole
  // The link must follow to the copied node; if it still named inner, it would reach into the
  // original.
  EXPECT_EQ(copy->GetDataInstance()->GetLink(5, nullptr), copied);
  BaseObject::Free(copy);
  // inner needs no Free of its own, because the list it was inserted into belongs to object.
  BaseObject::Free(object);
}

TEST_F(NodeDataCalls, MayHoldParametersThemselves) {
  BaseObject* object = BaseObject::Alloc(kType);
  UInt32 const before = object->GetDirty(Dirty::Data);
  GeData value;
  EXPECT_TRUE(object->SetParameter(1, Int32(7)));
  // One step for one change, although the value goes to mOwn and not to the container, as the type
  // None below shows.
  EXPECT_EQ(object->GetDirty(Dirty::Data), before + 1);
  EXPECT_TRUE(object->GetParameter(1, value));
  EXPECT_EQ(value.GetInt32(), 7);
  EXPECT_EQ(object->GetDataInstance()->GetType(1), DataType::None);
  BaseObject::Free(object);
}

TEST_F(NodeDataCalls, TellOfEventsElsewhere) {
  BaseObject *receiver = BaseObject::Alloc(kType), *watched = BaseObject::Alloc(Onull);
  watched->SetName("watched");
  EXPECT_TRUE(watched->AddEventNotification(receiver, 103, 0));
  BaseObject* copy = watched->GetClone({});
  copy->SetName("copy");
  // Drops the receiver's Init, so the final list holds just events.
  gCalls.clear();
  watched->Message(NodeMessage::Changed);
  // The clone has taken over the registration, so its message reaches the receiver too, under its
  // own name.
  copy->Message(NodeMessage::CheckValues);
  EXPECT_TRUE(watched->RemoveEventNotification(nullptr, receiver, 103));
  EXPECT_FALSE(watched->HasEventNotification(nullptr, receiver, 103));
  watched->Message(NodeMessage::Changed);
  // An entry is name, event and message value. The second Changed of watched is absent because its
  // registration was removed before.
  EXPECT_EQ(gCalls, (std::vector<std::string>{"watched 103 7", "copy 103 20"}));
  BaseObject::Free(receiver);
  copy->Message(NodeMessage::Changed);  // nobody is left to hear it
  BaseObject::Free(copy);
  BaseObject::Free(watched);
}
