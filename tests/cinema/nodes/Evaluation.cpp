// What plug-in nodes are told, and in which order: evaluation, edits, document events.
#include <gtest/gtest.h>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/C4DThread.h"
#include "cinema/Console.h"
#include "cinema/DocumentFile.h"
#include "cinema/HyperFile.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "cinema/SceneHookData.h"
#include "cinema/TagData.h"
#include "cinema/src/NodeCore.h"

namespace {
// The tags follow hookType without gaps because RecordingTag logs a type as its distance from
// hookType: earlyTag shows up as 1, usualTag as 2, silentTag as 3.
constexpr Int32 hookType = 1000001, earlyTag = 1000002, usualTag = 1000003, silentTag = 1000004, storingTag = 1000005;

// One log shared by the hook and the tags, which the host creates itself, so a test has no other
// handle on them. Tests clear it right before the step they look at.
std::vector<std::string>& Log() {
  static std::vector<std::string> log;
  return log;
}

class RecordingHook : public SceneHookData {
 public:
  // The comma operator logs first and then yields true as the result.
  Bool InitSceneHook(BaseList2D*, BaseDocument*, BaseThread*) override { return Log().push_back("init"), true; }
  void FreeSceneHook(BaseList2D*, BaseDocument*) override { Log().push_back("free"); }
  EXECUTIONRESULT Execute(BaseList2D*, BaseDocument*, BaseThread*, Int32 priority, EXECUTIONFLAGS) override {
    Log().push_back("hook " + std::to_string(priority));
    return EXECUTIONRESULT::Ok;
  }
  // Document events alone are logged; other messages are accepted without a trace, so they can't
  // upset the exact comparisons below.
  Bool Message(GeListNode*, Int32 type, void* data) override {
    if (type == NodeMessage::DocumentInfo)
      Log().push_back("event " + std::to_string(static_cast<DocumentInfoData*>(data)->type));
    return true;
  }
};

// One class serves three tag types and tells them apart by GetType() on the node it is handed.
class RecordingTag : public TagData {
 public:
  // earlyTag asks for two runs, at 700 and 5000. silentTag returns true without adding an entry
  // and so isn't run. usualTag returns false, which leaves its place to the host: the tests expect
  // one run at 3000.
  Bool AddToExecution(BaseTag* tag, PriorityList* list) override {
    if (tag->GetType() == earlyTag) {
      list->Add(tag, 700, {});
      list->Add(tag, 5000, {});
    }
    return tag->GetType() != usualTag;
  }
  EXECUTIONRESULT Execute(BaseTag* tag, BaseDocument*, BaseObject*, BaseThread*, Int32 priority,
                          EXECUTIONFLAGS) override {
    Log().push_back(std::to_string(tag->GetType() - hookType) + " at " + std::to_string(priority));
    return EXECUTIONRESULT::Ok;
  }
  Bool Message(GeListNode*, Int32 type, void* data) override {
    Log().push_back("message " + std::to_string(type));
    return TagData::Message(nullptr, type, data);
  }
};

// Keeps a number of its own in files.
class StoringTag : public TagData {
 public:
  // Write and Read must stay a matching pair: one Int32, in the format that diskLevel 3 stands for
  // at registration.
  Bool Write(GeListNode*, HyperFile* file) override { return file->WriteInt32(number); }
  Bool Read(GeListNode* node, HyperFile* file, Int32 level) override {
    BaseDocument const* const home = node->GetDocument();
    EXPECT_TRUE(home && home->GetDocumentName() == Filename("plugin")) << "some look for files beside the document";
    // The level is checked first, so with another level nothing is read and the load of this tag
    // reports failure.
    return level == 3 && file->ReadInt32(&number);
  }
  Int32 number = 0;
};

// Node types are registered once for the suite, while each test gets a fresh document with one
// null object. storingTag is left out because its test registers and unregisters it on its own.
class EvaluationTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    RegisterNodeType({.type = hookType,
                      .base = NodeType::SceneHook,
                      .name = "Hook",
                      .alloc = [] { return new RecordingHook; },
                      .priority = 1000});
    for (Int32 type : {earlyTag, usualTag, silentTag})
      RegisterNodeType({.type = type, .base = NodeType::Tag, .name = "Tag", .alloc = [] { return new RecordingTag; }});
  }
  static void TearDownTestSuite() {
    for (Int32 type : {hookType, earlyTag, usualTag, silentTag}) NodeCore::UnregisterNodeType(type);
  }
  // The log is emptied last, so that nothing recorded while the scene is set up reaches a test.
  EvaluationTest() : document(BaseDocument::Alloc()) {
    object = BaseObject::Alloc(Onull);
    document->InsertObject(object, nullptr, nullptr);
    Log().clear();
  }
  ~EvaluationTest() override { BaseList2D::Free(document); }
  BaseDocument* document;
  BaseObject* object;
};
using Lines = std::vector<std::string>;

TEST_F(EvaluationTest, ExpressionsRunByPriority) {
  for (Int32 type : {silentTag, usualTag, earlyTag}) object->MakeTag(type);
  Log().clear();
  ASSERT_TRUE(document->ExecutePasses(nullptr, false, true, false, {}));
  // The order is that of the numbers, 700, 1000, 3000, 5000, with the hook at its registered 1000
  // between the tags. Exact equality also proves that silentTag, which would log as 3, did not
  // run.
  EXPECT_EQ(Log(), (Lines{"init", "1 at 700", "hook 1000", "2 at 3000", "1 at 5000", "free"}));
}

// An evaluation leaves out what lay idle before; whatever joins later takes part all the same.
TEST_F(EvaluationTest, NodesTakePartFromWhereverTheyJoin) {
  auto const add = [&](Int32 type, BaseObject* parent) {
    BaseObject* added = BaseObject::Alloc(type);
    document->InsertObject(added, parent, nullptr);
    return added;
  };
  BaseObject* inner = add(Onull, object);
  // ASSERT_TRUE needs a function returning void; a failure here leaves the lambda, not the test.
  auto const evaluate = [&] { ASSERT_TRUE(document->ExecutePasses(nullptr, true, true, true, {})); };
  evaluate();

  // The parent has already been through an evaluation, so these objects join below a node that may
  // be idle by now.
  BaseObject* animated = add(Onull, inner);
  animated->SetKey(903, BaseTime(0), Vector(1, 2, 3));
  BaseObject* cube = add(Ocube, inner);
  Log().clear();
  inner->MakeTag(usualTag);
  evaluate();
  EXPECT_EQ(animated->GetRelPos(), Vector(1, 2, 3));
  EXPECT_TRUE(cube->GetCache());
  // Exactly one: the new tag must neither be missed nor run twice in the pass.
  EXPECT_EQ(std::count(Log().begin(), Log().end(), "2 at 3000"), 1);

  // Idle objects learn that a generator takes them in, and that it no longer does.
  BaseObject* taken = add(Onull, add(Oarray, nullptr));
  // Evaluated once without the mesh, so that the mesh then joins a hierarchy the generator has
  // already taken in.
  evaluate();
  BaseObject* mesh = add(Opolygon, taken);
  evaluate();
  EXPECT_TRUE(mesh->HasBits(NodeBit::Control));
  mesh->InsertUnder(object);
  evaluate();
  EXPECT_FALSE(mesh->HasBits(NodeBit::Control));
}

TEST_F(EvaluationTest, AUsersEditIsToldInOrder) {
  BaseTag* tag = object->MakeTag(silentTag);
  BaseMaterial* material = BaseMaterial::Alloc(NodeType::StandardMaterial);
  document->InsertMaterial(material);
  // The tag logs each message it gets, so this also shows that it was sent none while being made.
  EXPECT_EQ(Log(), (Lines{"event 1011", "event 1012"}));
  Log().clear();
  ASSERT_TRUE(document->UserSetParameter(tag, 5, 7));
  // Compared as a whole: a missing, extra or swapped message fails the test.
  EXPECT_EQ(Log(), (Lines{"message 16", "message 19", "message 20", "message 7"}));
  Log().clear();
  document->UserPressButton(tag, 5);
  EXPECT_EQ(Log(), (Lines{"message 18", "message 17", "message 31", "message 200000096"}));
}

TEST_F(EvaluationTest, WatchersHearOfUndoSteps) {
  BaseTag* tag = object->MakeTag(silentTag);
  object->AddEventNotification(tag, 102, 0);
  // Cleared after the registration, so the one line left is due to the undo step on the object,
  // heard by the tag that watches it.
  Log().clear();
  document->AddUndo(UNDOTYPE::CHANGE_SMALL, object);
  EXPECT_EQ(Log(), (Lines{"message 1024639"}));
}

TEST_F(EvaluationTest, ABreakEndsTheEvaluation) {
  // The thread isn't started; it is handed over as the one to ask, and it reports a break from the
  // first question on.
  class Stopped : public C4DThread {
    void Main() override {}
    Bool TestDBreak() override { return true; }
  } thread;
  object->MakeTag(usualTag);
  Log().clear();
  EXPECT_FALSE(document->ExecutePasses(&thread, true, true, true, {}));
  // Even a stopped evaluation pairs init with free, while neither the hook's Execute nor the tag's
  // is reached.
  EXPECT_EQ(Log(), (Lines{"init", "free"}));
}

TEST_F(EvaluationTest, DataOfAMissingPluginSurvives) {
  // Kept in a constant because the same type is registered twice, before and after the time
  // without it.
  NodeTypeInfo const type{
      .type = storingTag, .base = NodeType::Tag, .name = "Tag", .alloc = [] { return new StoringTag; }, .diskLevel = 3};
  RegisterNodeType(type);
  object->MakeTag(storingTag)->GetNodeData<StoringTag>()->number = 42;
  Filename const file("mfs://plugin");
  ASSERT_TRUE(SaveDocument(document, file, 0, DocumentFormat::Binary));
  BaseTag* tag = object->GetFirstTag();
  // The tag goes while its type is still registered, as its data is a StoringTag.
  BaseList2D::Free(tag);
  NodeCore::UnregisterNodeType(storingTag);

  // The format is that of the save. Each round loads what the last one wrote: binary to binary,
  // then binary to JSON, so the file ends up as JSON.
  for (Int32 format : {DocumentFormat::Binary, DocumentFormat::Json}) {
    BaseDocument* without = LoadDocument(file, {});
    ASSERT_TRUE(without && without->GetFirstObject()->GetTag(storingTag));
    ASSERT_TRUE(SaveDocument(without, file, 0, format));
    BaseList2D::Free(without);
  }

  // The plug-in is back: from either form, and into either.
  RegisterNodeType(type);
  // The rounds go JSON to JSON, JSON to binary, binary to binary. Since number starts at 0, a 42
  // must have come through the file.
  for (Int32 format : {DocumentFormat::Json, DocumentFormat::Binary, DocumentFormat::Binary}) {
    BaseDocument* with = LoadDocument(file, {});
    ASSERT_TRUE(with);
    EXPECT_EQ(with->GetFirstObject()->GetTag(storingTag)->GetNodeData<StoringTag>()->number, 42);
    ASSERT_TRUE(SaveDocument(with, file, 0, format));
    BaseList2D::Free(with);
  }

  // Emptied so that the count below covers this one parse.
  ClearConsole();
  std::string const damaged = R"({ "cinema": 1, "objects": [ { "type": 5140, "tags": [ { "type": )" +
                              std::to_string(storingTag) +
                              R"(, "params": { "9900210": {"container": [[0, 3], [1, "?"]]} } } ] } ] })";
  BaseDocument* with = ParseDocument(damaged.c_str());
  // Unreadable data of one tag costs a single console line, not the whole document.
  ASSERT_TRUE(with);
  ASSERT_EQ(GetConsole().size(), 1u);
  EXPECT_NE(GetConsole()[0].ToUtf8().find("could not be read"), std::string::npos);
  BaseList2D::Free(with);
  NodeCore::UnregisterNodeType(storingTag);
}
}
