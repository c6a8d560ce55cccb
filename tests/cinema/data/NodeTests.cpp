// Nodes, their links and their copies.
#include <gtest/gtest.h>

#include <thread>

#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"

namespace {

// Builds small node trees, edits them, and checks what the nodes, their containers and their links
// report afterwards. Several tests start from Family, whose members link to each other and to an
// object outside their tree, then free, copy or swap nodes and read the same links again. The
// results change though the links themselves were not written, because a link follows the identity
// of a node and not its address. Ownership runs down the tree: freeing a root also frees what
// hangs below it, so a test frees its roots and whatever it has detached.
constexpr Int32 kTarget = 100, kList = 101;
constexpr Int32 kShaderType = 9990001;

// With a parent, the new object becomes its last child and is freed along with it. Without one,
// the caller owns the object and has to free it.
BaseObject* MakeObject(char const* name, GeListNode* parent = nullptr) {
  BaseObject* const object = BaseObject::Alloc(Onull);
  object->SetName(name);
  if (parent) object->InsertAsLastChild(parent);
  return object;
}

// A tree whose objects link to each other, in and around it.
struct Family {
  // The order of these members matters: child is inserted under parent while it is initialised, so
  // parent must come first. stranger stays outside the tree.
  BaseObject *parent = MakeObject("parent"), *child = MakeObject("child", parent), *stranger = MakeObject("stranger");
  Family() {
    child->GetDataInstance()->SetLink(kTarget, parent);
    parent->GetDataInstance()->SetLink(kTarget, stranger);
    // The list lives only until the constructor ends, while the tests read the container's entry
    // much later. They therefore reach the list through FindCustomData and never through this
    // variable. Index 0 is child with flags 3, index 1 is stranger with flags 4.
    AutoAlloc<InExcludeData> list;
    list->InsertObject(child, 3);
    list->InsertObject(stranger, 4);
    parent->GetDataInstance()->SetData(kList, GeData(1009290, *list));
  }
  // Freeing parent takes child with it, so child must not be freed here. A test that frees
  // stranger itself has to leave a live object or null in the member.
  ~Family() {
    BaseObject::Free(parent);
    BaseObject::Free(stranger);
  }
};

}  // namespace

// The children of root go from b to a, b, then a, b, c, and after InsertUnder to c, a, b, since
// that call puts a node first and takes it out of its old place.
TEST(Trees, KeepOrderAndRefuseCircles) {
  BaseObject* root = MakeObject("root");
  BaseObject* const b = MakeObject("b", root);
  BaseObject* const a = MakeObject("a");
  a->InsertBefore(b);
  BaseObject* const c = MakeObject("c");
  c->InsertAfter(b);
  EXPECT_EQ(root->GetDown(), a);
  EXPECT_EQ(root->GetLastChild(), c);
  c->InsertUnder(root);  // moves
  EXPECT_EQ(root->GetDown(), c);
  EXPECT_EQ(root->GetLastChild(), b);
  // b lies below root, so this would close a circle. The call is refused and root stays without a
  // parent.
  root->InsertUnder(b);
  EXPECT_EQ(root->GetUp(), nullptr);
  b->Remove();
  // Removing a node that is already outside a tree has no effect.
  b->Remove();
  EXPECT_EQ(a->GetNext(), nullptr);
  // Free sets the pointer it is given to null, which the const pointer b would not allow. b has
  // left the tree, so freeing root would not reach it.
  BaseObject* lone = b;
  BaseObject::Free(lone);
  BaseObject::Free(root);
  EXPECT_EQ(root, nullptr);
}

// Copying and freeing 100001 nested nodes would exhaust the stack if each level took a nested
// call, so both have to work without recursion into the depth.
TEST(Trees, SurviveAnyDepth) {
  BaseObject* root = MakeObject("root");
  // built from below, since every insertion tells the nodes above it
  for (Int32 i = 0; i < 100000; ++i) {
    BaseObject* const above = MakeObject("level");
    root->InsertUnder(above);
    root = above;
  }
  BaseObject* copy = root->GetClone({});
  Int32 depth = 0;
  for (BaseObject const* node = copy; node; node = node->GetDown()) ++depth;
  EXPECT_EQ(depth, 100001);
  BaseObject::Free(copy);
  BaseObject::Free(root);
}

// Each case makes one edit and compares six counters with their former values plus the rises in
// the table. The comparison is exact, so a zero demands that the counter stands still. The cases
// run in order and build on each other: "equal value" needs the 1 that "container" has stored, and
// "lost input" detaches the shader that the case before it renames.
TEST(Counters, RiseByTheTable) {
  BaseObject* parent = MakeObject("parent");
  BaseObject* const child = MakeObject("child", parent);
  BaseTag* const tag = BaseTag::Alloc(NodeType::DisplayTag);
  // The type has to be registered before shaders of it are allocated below.
  RegisterNodeType({.type = kShaderType, .base = NodeType::Shader, .name = "Test"});
  BaseShader* const shader = BaseShader::Alloc(kShaderType);
  child->InsertTag(tag);
  child->InsertShader(shader);
  BaseShader* const input = BaseShader::Alloc(kShaderType);
  // This makes a chain: input below shader, shader on child, child below parent. An edit of input
  // must therefore climb two steps to reach child's data counter and three to reach the parent's
  // tree counter.
  shader->InsertShader(input);

  struct {
    char const* what;
    std::function<void()> edit;
    Int32 data, children, matrix, treeMatrix, tree, shaders;  // by how much the child, and the parent's tree, rise
  } const cases[] = {{"container", [&] { child->GetDataInstance()->SetInt32(7000, 1); }, 1, 0, 0, 0, 0, 0},
                     {"equal value", [&] { child->GetDataInstance()->SetInt32(7000, 1); }, 0, 0, 0, 0, 0, 0},
                     {"parameter", [&] { child->SetParameter(7000, Int32(2)); }, 2, 0, 0, 0, 0, 0},
                     {"name", [&] { child->SetName("renamed"); }, 1, 0, 0, 0, 0, 0},
                     {"matrix",
                      [&] {
                        child->SetMl(MatrixMove({1, 2, 3}));
                      },
                      0, 0, 1, 1, 0, 0},
                     {"tag", [&] { tag->GetDataInstance()->SetInt32(7000, 1); }, 1, 0, 0, 0, 0, 0},
                     {"shader", [&] { shader->GetDataInstance()->SetInt32(7000, 1); }, 2, 0, 0, 0, 0, 1},
                     {"input of a shader", [&] { input->SetName("renamed"); }, 2, 0, 0, 0, 0, 1},
                     {"lost input", [&] { input->Remove(); }, 2, 0, 0, 0, 0, 1},
                     {"grandchild", [&] { MakeObject("grandchild", child); }, 0, 1, 0, 0, 1, 0},
                     {"selection", [&] { child->SetBits(NodeBit::Selected); }, 0, 0, 0, 0, 0, 0}};
  for (auto const& each : cases) {
    // The order of these six values must match the order of the numbers in rise, since the two are
    // added by index.
    auto const state = [&] {
      return std::vector<UInt32>{child->GetDirty(Dirty::Data),          child->GetDirty(Dirty::Children),
                                 child->GetDirty(Dirty::Matrix),        parent->GetHDirty(HDirty::ObjectMatrix),
                                 parent->GetHDirty(HDirty::ObjectTree), parent->GetHDirty(HDirty::Shaders)};
    };
    std::vector<UInt32> expected = state();
    Int32 const rise[] = {each.data, each.children, each.matrix, each.treeMatrix, each.tree, each.shaders};
    for (std::size_t i = 0; i < expected.size(); ++i) expected[i] += rise[i];
    each.edit();
    EXPECT_EQ(state(), expected) << each.what;
  }
  // The case "lost input" has taken this shader off its owner, so freeing parent would not reach
  // it. The tag and the other shader still belong to child and go with the tree.
  BaseList2D::FreeNode(input);
  BaseObject::Free(parent);
}

TEST(Links, OutliveTheirTarget) {
  Family family;
  BaseContainer& data = *family.child->GetDataInstance();
  EXPECT_EQ(data.GetLink(kTarget, nullptr), family.parent);
  // The link is intact, but its target is an object and no tag, so the asked type filters it out.
  EXPECT_EQ(data.GetLink(kTarget, nullptr, NodeType::Tag), nullptr);

  // undo puts a copy in the place of a deleted node
  NodeCore::Identity const identity = NodeCore::GetIdentity(*family.stranger);
  // The copy has to be made while the original still lives. It starts with an identity of its own,
  // which is why the link below stays empty until SetIdentity is called.
  BaseObject* copy = family.stranger->GetClone({});
  BaseContainer const& links = *family.parent->GetDataInstance();
  BaseObject::Free(family.stranger);
  EXPECT_EQ(links.GetLink(kTarget, nullptr), nullptr);
  NodeCore::SetIdentity(*copy, identity);
  // Nobody has set the link again. It finds the copy because the copy now carries the identity
  // that the link remembers.
  EXPECT_EQ(links.GetLink(kTarget, nullptr), copy);
  EXPECT_TRUE(copy->GetMarker() == identity.GetMarker());
  // Free has left null in the member. Storing the copy here lets the destructor of Family free it.
  family.stranger = copy;
}

// TransferGoals redirects the links that point to stranger, both the plain one in the container
// and the one inside the list. It is a single move and no lasting detour, as a link set to
// stranger afterwards does reach stranger.
TEST(Links, GoToAnotherNodeTogether) {
  Family family;
  BaseObject* target = MakeObject("target");
  family.stranger->TransferGoals(target);
  auto const* const list =
      static_cast<InExcludeData*>(family.parent->GetDataInstance()->FindCustomData(kList, 1009290));
  EXPECT_EQ(family.parent->GetDataInstance()->GetLink(kTarget, nullptr), target);
  EXPECT_EQ(list->ObjectFromIndex(nullptr, 1), target);

  // the former target can be linked anew, also back again
  family.child->GetDataInstance()->SetLink(kTarget, family.stranger);
  EXPECT_EQ(family.child->GetDataInstance()->GetLink(kTarget, nullptr), family.stranger);
  target->TransferGoals(family.stranger);
  EXPECT_EQ(list->ObjectFromIndex(nullptr, 1), family.stranger);
  BaseObject::Free(target);
  // The links have left target before it is freed, so its end does not empty them.
  EXPECT_EQ(list->ObjectFromIndex(nullptr, 1), family.stranger);
}

// Four threads copy and reset one shared link while each also creates and frees a link of its own
// 20000 times. A reader may see either target, but never null or a half-written state.
TEST(Links, MayBeSetAndFreedByManyThreads) {
  BaseObject *a = MakeObject("a"), *b = MakeObject("b");
  AutoAlloc<BaseLink> shared;
  shared->SetLink(a);
  std::vector<std::thread> threads;
  for (Int32 t = 0; t < 4; ++t)
    threads.emplace_back([&, t] {
      for (Int32 i = 0; i < 20000; ++i) {
        AutoAlloc<BaseLink> own;
        shared->CopyTo(own);
        BaseList2D const* const found = own->ForceGetLink();
        ASSERT_TRUE(found == a || found == b);
        // Threads with an odd t start with the other target than those with an even t, so both
        // targets are being written at the same time.
        shared->SetLink((i + t) % 2 ? a : b);
      }
    });
  // The targets must outlive the threads, which compare against them and link to them.
  for (std::thread& thread : threads) thread.join();
  BaseObject::Free(a);
  BaseObject::Free(b);
  // Whichever target was set last, it is gone now, so the order of the threads does not matter
  // here.
  EXPECT_EQ(shared->ForceGetLink(), nullptr);
}

// A link to a node that was copied along leads to its copy, while a link out of the copied tree
// keeps its target. So child's copy links to the parent's copy, and both copies of the link to
// stranger still lead to stranger.
TEST(Copies, LinkToEachOther) {
  Family family;
  BaseObject* copy = family.parent->GetClone({});
  BaseObject* const child = copy->GetDown();
  ASSERT_NE(child, nullptr);
  EXPECT_EQ(child->GetDataInstance()->GetLink(kTarget, nullptr), copy);
  EXPECT_EQ(copy->GetDataInstance()->GetLink(kTarget, nullptr), family.stranger);
  auto const* const list = static_cast<InExcludeData*>(copy->GetDataInstance()->FindCustomData(kList, 1009290));
  EXPECT_EQ(list->ObjectFromIndex(nullptr, 0), child);
  EXPECT_EQ(list->ObjectFromIndex(nullptr, 1), family.stranger);
  EXPECT_EQ(list->FlagsAt(1), 4);
  BaseObject::Free(copy);
}

// With a translation passed in, the copies keep their old links until Translate is called. This
// allows nodes copied by separate calls to be linked to each other, here a parent without children
// and its child.
TEST(Copies, WaitForTheirTranslation) {
  Family family;
  AutoAlloc<AliasTrans> translation;
  BaseObject* parent = family.parent->GetClone(COPYFLAGS::NoChildren, translation);
  BaseObject* child = family.child->GetClone({}, translation);
  BaseObject* gone = family.child->GetClone({}, translation);
  // The translation has already seen this copy, so freeing it must withdraw it. Otherwise
  // Translate would touch a freed node.
  BaseObject::Free(gone);  // before its links are translated
  EXPECT_EQ(parent->GetDown(), nullptr);
  EXPECT_EQ(child->GetDataInstance()->GetLink(kTarget, nullptr), family.parent);
  translation->Translate(false);
  EXPECT_EQ(child->GetDataInstance()->GetLink(kTarget, nullptr), parent);
  // stranger was not copied within this translation. Translate(false) empties such a link, unlike
  // a plain GetClone, which leaves it as it was.
  EXPECT_EQ(parent->GetDataInstance()->GetLink(kTarget, nullptr), nullptr);
  BaseObject::Free(parent);
  BaseObject::Free(child);
}

// Bit 4 makes the copy keep the marker, and bit 16 overrules it: 12 is 8 + 4 and keeps it, while
// 20 is 16 + 4 and 148 is 128 + 16 + 4, and both lose it.
TEST(Copies, KeepTheIdentityByTheTable) {
  BaseObject* source = MakeObject("source");
  struct {
    Int32 flags;
    Bool same;
  } const cases[] = {{0, false},  {4, true},   {8, false},  {12, true},
                     {16, false}, {32, false}, {20, false}, {148, false}};
  for (auto const& each : cases) {
    BaseObject* copy = source->GetClone(COPYFLAGS(each.flags));
    EXPECT_EQ(copy->GetMarker() == source->GetMarker(), each.same) << each.flags;
    BaseObject::Free(copy);
  }
  BaseObject* other = MakeObject("other");
  AutoAlloc<BaseLink> link;
  link->SetLink(other);
  GeMarker const marker = other->GetMarker();
  UInt32 const data = other->GetDirty(Dirty::Data);
  // Copying onto an existing node brings over the name and raises the data counter, but the node
  // stays itself: its marker is unchanged and links to it still hold.
  EXPECT_TRUE(source->CopyTo(other, COPYFLAGS::NoChildren));
  EXPECT_GE(other->GetDirty(Dirty::Data), data + 2);
  EXPECT_EQ(other->GetName(), "source");
  EXPECT_TRUE(other->GetMarker() == marker);
  EXPECT_EQ(link->ForceGetLink(), other);
  BaseObject::Free(source);
  BaseObject::Free(other);
}

TEST(Layers, AreThoseOfTheDocumentAsked) {
  AutoAlloc<BaseDocument> document, stranger;
  BaseList2D* layer = BaseList2D::Alloc(NodeType::Layer);
  layer->GetDataInstance()->SetBool(990004, false);  // not rendered
  document->GetList(NodeType::Layer).InsertLast(layer);
  BaseObject* const object = MakeObject("object");
  document->InsertObject(object, nullptr, nullptr);
  object->SetLayer(layer);

  BaseDocument* copy = document->GetClone({});
  // This copies the object of the first document, whose layer link leads to that document's layer.
  // Once inserted into the second document, it has to find the matching layer there.
  BaseObject* const carried = object->GetClone(COPYFLAGS::NoChildren);
  copy->InsertObject(carried, nullptr, nullptr);
  // The two layers now differ in this value, so the results below tell which of them was found.
  copy->GetFirstLayer()->GetDataInstance()->SetBool(990004, true);
  ASSERT_TRUE(carried->GetLayerData(nullptr, false));
  // Without a document given, the one that holds the object counts, so the copied layer answers
  // true. Asking for the first document gives false from the original layer, and a document
  // without such a layer gives nothing.
  EXPECT_TRUE(carried->GetLayerData(nullptr, false)->render);
  EXPECT_FALSE(carried->GetLayerData(document, false)->render);
  EXPECT_FALSE(carried->GetLayerData(stranger, false));
  // Only the original layer ends here. object loses its layer, while carried still finds the one
  // in the second document.
  BaseList2D::Free(layer);
  EXPECT_FALSE(object->GetLayerData(nullptr, false));
  EXPECT_TRUE(carried->GetLayerData(copy, false));
  BaseDocument::Free(copy);
}

// A second level in the id picks one component of a vector: 1001 turns (1, 2, 3) into (1, 5, 3),
// and 1002 reads the 3. Reading an id that was never set fails.
TEST(Parameters, ReachPartsOfVectors) {
  BaseObject* object = MakeObject("object");
  GeData value;
  EXPECT_FALSE(object->GetParameter(7001, value));
  EXPECT_TRUE(object->SetParameter(7001, Vector(1, 2, 3)));
  EXPECT_TRUE(object->SetParameter(DescID({7001}, {1001}), 5.0));
  EXPECT_TRUE(object->GetParameter(7001, value));
  EXPECT_EQ(value.GetVector(), Vector(1, 5, 3));
  EXPECT_TRUE(object->GetParameter(DescID({7001}, {1002}), value));
  EXPECT_EQ(value.GetFloat(), 3);
  EXPECT_TRUE(object->SetParameter(900, "by parameter"));
  EXPECT_EQ(object->GetName(), "by parameter");
  BaseObject::Free(object);
}

// Keys may be set out of order, as 7001 shows, and each one raises the animation counter by one.
// Before the first key and after the last, the nearest key's value holds. At 1.25 the real is 10 +
// 0.25 * 10 = 12.5, and the integer is 1 + 0.25 * 3 = 1.75, rounded to 2.
TEST(Curves, MoveParameters) {
  BaseObject* object = MakeObject("object");
  UInt32 const before = object->GetHDirty(HDirty::Animation);
  object->SetKey(7001, BaseTime(2.0), 20.0);
  object->SetKey(7001, BaseTime(1, 1), 10.0);
  object->SetKey(7002, BaseTime(1.0), Int32(1));
  object->SetKey(7002, BaseTime(2.0), Int32(4));
  EXPECT_EQ(object->GetHDirty(HDirty::Animation), before + 4);
  BaseObject* copy = object->GetClone({});
  BaseObject* still = object->GetClone(COPYFLAGS::NoAnimation);
  struct {
    Float time, real;
    Int32 integer;
  } const cases[] = {{0, 10, 1}, {1.25, 12.5, 2}, {2, 20, 4}, {9, 20, 4}};
  for (auto const& each : cases) {
    // The results are written into the container of the copy, which is where the next two lines
    // read them.
    NodeCore::EvaluateCurves(*copy, BaseTime(each.time));
    EXPECT_EQ(copy->GetDataInstance()->GetFloat(7001), each.real);
    EXPECT_EQ(copy->GetDataInstance()->GetInt32(7002), each.integer);
  }
  EXPECT_TRUE(NodeCore::GetCurves(*still).empty());
  for (BaseObject* each : {object, copy, still}) BaseObject::Free(each);
}
