/*
 * Checks what a host does between start and stop: the order in which it calls plug-ins, what
 * registration accepts and finds again, and what outlasts a restart. The attached plug-ins are
 * functions in this program that note their calls in gLines for comparison. Registrations are gone
 * after Restart, while preferences come back from the folder that RunningHost keeps for the whole
 * test. gLines and the call counter are static, so the tests that compare them reset them first.
 */
#include <fstream>
#include <vector>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/BasePlugin.h"
#include "cinema/BaseShader.h"
#include "cinema/CommandData.h"
#include "cinema/Console.h"
#include "cinema/HostInfo.h"
#include "cinema/HyperFile.h"
#include "cinema/Icons.h"
#include "cinema/Library.h"
#include "cinema/Menus.h"
#include "cinema/MessageData.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "cinema/ObjectData.h"
#include "cinema/Registration.h"
#include "cinema/SceneSaverData.h"
#include "cinema/ShaderData.h"
#include "cinema/TagData.h"
#include "cinema/WorldContainer.h"
#include "cinema/src/HostState.h"
#include "support/RunningHost.h"

namespace {

class StartUp : public RunningHost {};

constexpr Int32 ObjectId = 1000010, CommandId = 1000011, MessageId = 1000012;

// Two plug-ins played by the test itself. Each line is what the host asked of one of them.
std::vector<std::string> gLines;
Int32 gFirstPriority = 0;

// The destructor leaves a line, which shows when the host deletes the object that was handed over
// at registration.
class NoisyMessages : public MessageData {
 public:
  ~NoisyMessages() override { gLines.push_back("object ends"); }
};

// Common body of the two plug-ins. Init succeeds only with data, and message 0 asks for a
// priority, which is written through data. Idle and Api leave no line, so they never show up in
// the expected list.
Int32 PlayPlugin(std::string const& name, Int32 priority, EntryAction action, Int32 id, void* data) {
  switch (action) {
    case EntryAction::Init:
      gLines.push_back(name + " init");
      return data ? 0 : -3;
    case EntryAction::Start:
      gLines.push_back(name + " start");
      return 1;
    case EntryAction::Message:
      gLines.push_back(name + " " + std::to_string(id));
      if (id == 0) *static_cast<Int32*>(data) = priority;
      return 1;
    case EntryAction::Idle:
      return 0;
    case EntryAction::End:
      gLines.push_back(name + " end");
      return 0;
    case EntryAction::Api:
      return 24000;
  }
  return 0;
}

// An entry point is a plain function that is not told which plug-in it is, so each plug-in needs
// its own to supply name and priority.
Int32 FirstPlugin(EntryAction action, Int32 id, void* data) {
  return PlayPlugin("first", gFirstPriority, action, id, data);
}

Int32 SecondPlugin(EntryAction action, Int32 id, void* data) {
  if (action == EntryAction::Start) RegisterMessagePlugin(MessageId, "noisy", 0, new NoisyMessages);
  return PlayPlugin("second", 41, action, id, data);
}

// Notes each action by number, whichever it is, so a call after the refusal cannot go unseen.
Int32 RefusingPlugin(EntryAction action, Int32, void*) {
  gLines.push_back("refusing " + std::to_string(Int32(action)));
  return action == EntryAction::Init ? -3 : 0;
}

// Command in the form that hands a GeDialog to each method. The counter is static and also raised
// by PlainCommand and Hook, so one number follows a test across registrations and restarts.
class CountingCommand : public CommandDataOf<GeDialog*> {
 public:
  Bool Execute(BaseDocument*, GeDialog*) override {
    ++calls;
    return true;
  }
  Int32 GetState(BaseDocument*, GeDialog*) override { return state; }
  static inline Int32 calls = 0, state = CommandEnabled;
};

class PlainCommand : public CommandDataOf<> {
 public:
  Bool Execute(BaseDocument*) override {
    ++CountingCommand::calls;
    return true;
  }
};

NodeData* NewObjectData() { return new ObjectData; }

Bool RegisterTestObject() {
  return RegisterObjectPlugin(ObjectId, "Test object", PluginInfo::Object::Generator, NewObjectData, {}, nullptr, 0);
}

}  // namespace

TEST_F(StartUp, SendsMessagesInOrderAndEndsInReverse) {
  gLines.clear();
  host->Attach(FirstPlugin, "/plugins/first");
  host->Attach(SecondPlugin, "/plugins/second");
  host->Launch();
  host->Stop();
  // TearDown would stop the host a second time otherwise.
  host = nullptr;
  // Message 0 collects the priorities 0 and 41, so second starts before first. Messages still go
  // round in the order of Attach, and the end runs against the order of the starts: first, then
  // second. The registered object goes before either plug-in ends, as its destructor belongs to
  // one of them.
  EXPECT_EQ(gLines, (std::vector<std::string>{"first init",
                                              "second init",
                                              "first 0",
                                              "second 0",
                                              "first 1",
                                              "second 1",  // names and priorities
                                              "second start",
                                              "first start",  // 41 before 0
                                              "first 1000",
                                              "second 1000",
                                              "first 1001188",
                                              "second 1001188",  // activity, menus
                                              "first 300002164",
                                              "second 300002164",
                                              "first 450000215",
                                              "second 450000215"  // window, interface
                                              ,
                                              "first 1001",
                                              "second 1001",
                                              "object ends",
                                              "first end",
                                              "second end"}));
}

TEST_F(StartUp, LetsARefusedPluginSayWhyAndLeavesIt) {
  gLines.clear();
  PluginModule* const module = host->Attach(RefusingPlugin, "/plugins/refusing");
  host->Launch();
  EXPECT_EQ(module->initResult, -3);
  EXPECT_FALSE(module->started);
  host->Pump();
  host->Stop();
  host = nullptr;
  // Two calls in the whole life of the plug-in: Pump and Stop add none once it has been refused.
  EXPECT_EQ(gLines, (std::vector<std::string>{"refusing 0", "refusing 4"}));
}

TEST_F(StartUp, RegistersOnceAndForgetsAtTheEnd) {
  // The second round registers the same id again, which only works if Restart has cleared the
  // first.
  for (Int32 run = 0; run < 2; ++run) {
    // Makes just the next registration of this id fail: the first attempt is refused, the second
    // works, the third is refused as a duplicate.
    FailRegistration(ObjectId);
    EXPECT_FALSE(RegisterTestObject());
    EXPECT_TRUE(RegisterTestObject());
    EXPECT_FALSE(RegisterTestObject());
    EXPECT_FALSE(RegisterObjectPlugin(ObjectId + 100, "No maker", 0, nullptr, {}, nullptr, 0));
    EXPECT_FALSE(RegisterMessagePlugin(MessageId, "none", 0, nullptr));

    BasePlugin* const plugin = FindPlugin(ObjectId, PluginType::Object);
    ASSERT_TRUE(plugin);
    EXPECT_EQ(plugin->GetName(), String("Test object"));
    EXPECT_EQ(plugin->GetInfo(), PluginInfo::Object::Generator);
    EXPECT_EQ(FindPlugin(ObjectId, PluginType::Tag), nullptr);
    // Type 0 matches any type, whereas a wrong type finds nothing.
    EXPECT_TRUE(FindPlugin(ObjectId, 0));
    EXPECT_TRUE(FindNodeType(ObjectId));
    Restart({});
    EXPECT_EQ(FindPlugin(ObjectId, 0), nullptr);
    EXPECT_EQ(FindNodeType(ObjectId), nullptr);
  }
}

TEST_F(StartUp, CommandsFollowTheirRecord) {
  CountingCommand::calls = 0;
  ASSERT_TRUE(RegisterCommandPlugin(CommandId, "Count", 0, nullptr, {}, new CountingCommand));
  EXPECT_FALSE(RegisterCommandPlugin(CommandId + 1, "R20 form", 0, nullptr, {}, new PlainCommand));
  EXPECT_TRUE(CallCommand(CommandId));
  EXPECT_EQ(CommandName(CommandId), String("Count"));
  EXPECT_FALSE(CallCommand(CommandId + 1));

  CountingCommand::state = 0;
  EXPECT_FALSE(CallCommand(CommandId)) << "disabled";
  CountingCommand::state = CommandEnabled;

  // Plug-ins hook commands by writing into the live record.
  struct Hook : CountingCommand {
    Bool Execute(BaseDocument*, GeDialog*) override {
      calls += 10;
      return true;
    }
  } hook;
  auto* const record =
      static_cast<CommandRecordOf<GeDialog*>*>(FindPlugin(CommandId, PluginType::Command)->GetPluginStructure());
  // From here the call goes to the hook, which adds 10 to the 1 from before, hence 11. Without a
  // getState the command counts as enabled.
  record->instance = &hook;
  record->getState = nullptr;
  EXPECT_TRUE(CallCommand(CommandId));
  EXPECT_EQ(CountingCommand::calls, 11);

  Restart({.api = 20059});
  // The older api turns the two forms round: the one with a dialog is refused, and the plain one,
  // refused above, now works. Its call brings the counter to 12.
  EXPECT_FALSE(RegisterCommandPlugin(CommandId, "Later form", 0, nullptr, {}, new CountingCommand));
  ASSERT_TRUE(RegisterCommandPlugin(CommandId, "Count", 0, nullptr, {}, new PlainCommand));
  EXPECT_TRUE(CallCommand(CommandId));
  EXPECT_EQ(CountingCommand::calls, 12);
}

TEST_F(StartUp, AnObjectTypeBringsACommandThatMakesOne) {
  ASSERT_TRUE(RegisterTestObject());
  EXPECT_FALSE(CallCommand(ObjectId)) << "no document is open";
  BaseDocument* const document = BaseDocument::Alloc();
  InsertDocument(document);
  SetActiveDocument(document);
  EXPECT_TRUE(CallCommand(ObjectId));
  ASSERT_TRUE(document->GetFirstObject());
  EXPECT_EQ(document->GetFirstObject()->GetType(), ObjectId);
  EXPECT_EQ(document->GetActiveObject(), document->GetFirstObject());
  // One Undo takes the new object out again, so the command has to record its insertion as a step.
  EXPECT_TRUE(document->Undo());
  EXPECT_EQ(document->GetFirstObject(), nullptr);
}

TEST_F(StartUp, AnswersAsTheVersionAndKindItPlays) {
  struct Row {
    Int32 api;
    HostKind kind;
    Int32 versionType, systemInfo;
  };
  // At 20059 a command line has the same version type as the full program, 2, and only the system
  // info tells them apart. The newer versions in the table give each kind a number of its own and
  // leave the system info at 0.
  constexpr Row Rows[] = {
      {24104, HostKind::Full, 10, 0},     {24104, HostKind::CommandLine, 11, 0}, {25115, HostKind::NetClient, 4, 0},
      {21207, HostKind::NetServer, 5, 0}, {20059, HostKind::Full, 2, 0},         {20059, HostKind::CommandLine, 2, 2},
      {20059, HostKind::NetClient, 8, 0}, {20059, HostKind::NetServer, 9, 0},
  };
  for (Row const& row : Rows) {
    Restart({.api = row.api, .kind = row.kind});
    EXPECT_EQ(GetApiVersion(), row.api);
    EXPECT_EQ(GeGetVersionType(), row.versionType) << row.api;
    EXPECT_EQ(GeGetSystemInfo(), row.systemInfo) << row.api;
    EXPECT_FALSE(GeGetCinemaInfo(9));
  }
  Restart({.noInterface = true, .cpuCount = 3});
  EXPECT_TRUE(GeGetCinemaInfo(9));
  EXPECT_EQ(GetCpuCount(), 3);
  EXPECT_GT(GeGetMemoryStat().GetInt64(1), 1 << 20);
}

TEST_F(StartUp, KeepsPreferencesOverARestart) {
  constexpr Int32 Page = 465001630;
  WorldPreferences(Page)->SetString(5, "kept");
  Restart({});
  EXPECT_EQ(WorldPreferences(Page)->GetString(5), String("kept"));

  // A damaged file costs the settings, not the start.
  host->Stop();
  // Written only after Stop, so that the ending host cannot store its good settings over the
  // damage.
  std::ofstream(folder / "preferences.hf", std::ios::trunc) << "cut off";
  Start({});
  EXPECT_TRUE(WorldPreferences(Page)->GetString(5).IsEmpty());

  // Without preferences both forms give a null pointer, so a caller has to check before using the
  // result.
  Restart({.preferences = false});
  EXPECT_EQ(WorldPreferences(), nullptr);
  EXPECT_EQ(WorldPreferences(Page), nullptr);
}

// Plays two programs that share one preferences file. The host may write back only what changed
// since its last save: Changed and Removed go over the file, while Other, saved earlier, yields to
// the newer value in it.
TEST_F(StartUp, KeepsPreferencesThatAnotherProgramHasStoredMeanwhile) {
  constexpr Int32 Page = 465001630, List = 465001631, Changed = 5, Other = 6, Removed = 7;
  // Both entries have the number 5, so they cannot be told apart by id; the list has to come back
  // whole, with the third entry that is added later.
  for (char const* const entry : {"first", "second"}) WorldPreferences(List)->Append(Changed, entry);
  for (Int32 const id : {Changed, Other, Removed}) WorldPreferences(Page)->SetString(id, "former");
  Restart({});
  WorldPreferences(Page)->SetString(Other, "here, but before");
  SaveWorldPreferences();
  // A copy of everything just saved, so the file written below differs from it in Other alone.
  BaseContainer stored = *WorldPreferences();
  stored.FindContainer(Page)->SetString(Other, "by the other");
  AutoAlloc<HyperFile> file;
  Filename const name((folder / "preferences.hf").c_str());
  ASSERT_TRUE(file->Open(FourCC("cpre"), name, FILEOPEN::Write) && file->WriteContainer(stored) && file->Close());

  WorldPreferences(Page)->SetString(Changed, "here");
  WorldPreferences(Page)->Remove(Removed);
  WorldPreferences(List)->Append(Changed, "third");
  BaseContainer const list = *WorldPreferences(List);
  Restart({});
  EXPECT_EQ(*WorldPreferences(List), list) << "its entries have one number";
  EXPECT_EQ(WorldPreferences(Page)->GetString(Changed), "here");
  EXPECT_EQ(WorldPreferences(Page)->GetString(Other), "by the other");
  EXPECT_EQ(WorldPreferences(Page)->GetType(Removed), DataType::None);
}

TEST_F(StartUp, LibrariesShowOnlyWhatTheyHold) {
  struct Table {
    Int32 version, size;
    void* entries[2];
  } table{0, 0, {&table, nullptr}};
  // With 64-bit pointers the entries lie at offsets 8 and 16 and the table ends at 24. CheckLib
  // finds a filled entry at 8, an empty one at 16 and none at 24; only the first yields the table.
  ASSERT_TRUE(InstallLibrary(1037008, &table, 2000, sizeof table));
  EXPECT_FALSE(InstallLibrary(1037008, &table, 2000, sizeof table));
  EXPECT_EQ(table.version, 2000);
  void* cache = nullptr;
  EXPECT_EQ(CheckLib(1037008, 8, &cache), &table);
  EXPECT_EQ(cache, &table);
  EXPECT_EQ(CheckLib(1037008, 16, nullptr), nullptr) << "empty entry";
  EXPECT_EQ(CheckLib(1037008, 24, nullptr), nullptr) << "beyond the table";
  EXPECT_EQ(CheckLib(1, 0, nullptr), nullptr);
}

TEST_F(StartUp, SceneSaversKeepTheirSettings) {
  constexpr Int32 SaverId = 1000020;
  ASSERT_TRUE(RegisterSceneSaverPlugin(
      SaverId, "Saver", 0, [] { return new SceneSaverData; }, {}, "xyz"));
  RetrievePrivateData request;
  ASSERT_TRUE(FindPlugin(SaverId, PluginType::SceneSaver)->Message(NodeMessage::PrivateData, &request));
  auto* const settings = static_cast<BaseList2D*>(request.data);
  ASSERT_TRUE(settings);
  settings->GetDataInstance()->SetInt32(5, 6);
  // Asks again and must reach the same settings, so the 6 written through the first pointer is
  // still there.
  FindPlugin(SaverId, PluginType::SceneSaver)->Message(NodeMessage::PrivateData, &request);
  EXPECT_EQ(static_cast<BaseList2D*>(request.data)->GetDataInstance()->GetInt32(5), 6);
}

TEST_F(StartUp, ShaderMenuOffersAndMakesShaders) {
  constexpr Int32 ShaderId = 1000021;
  auto const make = [] { return new ShaderData; };
  ASSERT_TRUE(RegisterShaderPlugin(ShaderId, "Seen", 0, make, {}, 0));
  ASSERT_TRUE(RegisterShaderPlugin(ShaderId + 1, "Unseen", PluginInfo::Hidden, make, {}, 0));
  BaseContainer menu;
  FillShaderMenu(menu, nullptr, nullptr, 0);
  EXPECT_EQ(menu.GetString(NodeType::NoiseShader), String("Noise"));
  // Shaders of plug-ins sit in a submenu of their own, while Noise stands at the top level.
  BaseContainer const* const plugins = menu.FindContainer(99993);
  ASSERT_TRUE(plugins);
  EXPECT_EQ(plugins->GetString(ShaderId), String("Seen"));
  EXPECT_EQ(plugins->GetType(ShaderId + 1), DataType::None);

  AutoAlloc<BaseObject> owner(Onull);
  BaseShader* created = nullptr;
  EXPECT_FALSE(HandleShaderMenu(owner, created, 99991)) << "nobody chose a file";
  Filename const image("/tmp/wood.png");
  // With a file given, the choice makes a shader, inserts it under the owner and puts the path
  // into parameter 1000.
  ASSERT_TRUE(HandleShaderMenu(owner, created, 99990, &image));
  EXPECT_EQ(owner->GetFirstShader(), created);
  GeData file;
  created->GetParameter(DescID(1000), file);
  EXPECT_EQ(file.GetFilename(), image);
}

TEST_F(StartUp, IconsAreCopiedSharedOrPlain) {
  AutoAlloc<BaseBitmap> bitmap;
  ASSERT_EQ(bitmap->Init(64, 32), 1);
  ASSERT_TRUE(RegisterTagPlugin(
      1000030, "Tag", PluginInfo::Tag::Visible, [] { return new TagData; }, {}, bitmap, 0));
  // Keeps the caller's bitmap instead of a copy, so the bitmap has to live as long as the icon is
  // used.
  ASSERT_TRUE(RegisterIcon(1000031, bitmap, 32, 0));
  EXPECT_FALSE(RegisterIcon(1000032, nullptr));
  NodeIcon icon;
  ASSERT_TRUE(FindIcon(1000030, icon));
  EXPECT_NE(icon.bmp, bitmap) << "the plug-in frees its bitmap after the call";
  ASSERT_TRUE(FindIcon(1000031, icon));
  EXPECT_EQ(icon.bmp, bitmap);
  EXPECT_EQ(icon.w, 32);
  // A built-in type has an icon without any registration here.
  EXPECT_TRUE(FindIcon(Ocamera, icon));
  EXPECT_FALSE(FindIcon(1000032, icon));
}
