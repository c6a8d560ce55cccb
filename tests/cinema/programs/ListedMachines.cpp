// Team Render to Picture Viewer, with the delivered plug-in and machines from the preferences.
#include <algorithm>

#include "cinema/BaseDocument.h"
#include "cinema/BasePlugin.h"
#include "cinema/CommandData.h"
#include "cinema/Console.h"
#include "cinema/DocumentFile.h"
#include "cinema/NetLoopback.h"
#include "cinema/RenderDocument.h"
#include "cinema/src/PrefsPage.h"
#include "support/RunningHost.h"

namespace {

// MOST_MS limits each single wait, not a whole test, which may wait several times.
constexpr Int32 PAGE = 990110, MOST_MS = 60000;

class ListedMachines : public testing::Test, protected HostStarter {
 protected:
  void SetUp() override {
    Start({.api = 21000, .cpuCount = 1});
    ASSERT_TRUE(host->Load(Filename(BINARY_DIR "/plugins/R21/nubrix4dR21_Release.so")));
    host->Launch();
    ClearConsole();
  }
  void TearDown() override {
    NetLoopback::Get().RemoveAll();
    Stop();
  }
  // The number of the line serves as the parameter's ID, and an empty command empties the line. A
  // failed assertion here returns from this function only; the test itself goes on.
  static void list(Int32 line, String const& command) {
    auto* const page = static_cast<PrefsPage*>(FindPlugin(PAGE, PluginType::PrefsPage)->GetPluginStructure());
    ASSERT_TRUE(page->node->SetParameter(DescID(line), GeData(command), DESCFLAGS_SET::UserInteraction));
  }
  static Int32 countLines(String const& words) {
    return Int32(std::ranges::count_if(GetConsole(), [&](String const& line) { return line.Find(words, nullptr); }));
  }
  // Counts first and then waits, so lines that are already in the console don't satisfy it. Two
  // calls in a row need two new lines.
  Bool waitForMore(String const& words) {
    Int32 const before = countLines(words);
    return host->PumpUntil([&] { return countLines(words) > before; }, MOST_MS);
  }
};

}  // namespace

// The others go on. `env` runs what follows it, as `ssh` does elsewhere.
TEST_F(ListedMachines, LeaveWhenTheyAreTakenOffWhileTheyRender) {
  // SubStr cuts off the leading "env ", so `other` becomes "env -u NOTHING TMPDIR=...". Both
  // commands do the same, yet neither text contains the other, so countLines can tell the machines
  // apart.
  String const one = "env TMPDIR=" + String(folder.c_str()), other = "env -u NOTHING " + one.SubStr(4, 1000);
  list(1, one);
  list(2, other);
  String error;
  BaseDocument* document = ParseDocument(R"({ "cinema": 1, "camera": "cam",
      "objects": [ { "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5159 },
                   { "type": 1032104, "pos": [0, 100, -400], "params": { "6125": 100 } } ],
      "render": [ { "active": true, "params": { "5300": 1030480, "5008": 64.0, "5009": 48.0 },
                    "videoPosts": [ { "type": 1030480, "params": { "2501": 0 } } ] } ] })",
                                         &error);
  ASSERT_TRUE(document) << error.ToUtf8();
  InsertDocument(document);
  SetActiveDocument(document);
  CallCommand(HostCommand::TeamRender);
  ASSERT_TRUE(waitForMore("passes from " + one) && waitForMore("passes from " + other));

  list(1, "");
  // Checked without pumping the host: the message must be there as soon as the line is emptied.
  EXPECT_EQ(countLines(one + " has left the render network"), 1);
  ASSERT_TRUE(waitForMore("passes from " + other));  // what was on its way may still come
  // The count is taken only after another pass of the remaining machine, and must then hold for
  // two more.
  Int32 const last = countLines("passes from " + one);
  EXPECT_TRUE(waitForMore("passes from " + other) && waitForMore("passes from " + other));
  EXPECT_EQ(countLines("passes from " + one), last);
  EXPECT_TRUE(StopExternalRenderer() && WaitForRender(MOST_MS));

  // Nor is it called for the next picture.
  CallCommand(HostCommand::TeamRender);
  EXPECT_TRUE(waitForMore("passes from " + other));
  // The console is not cleared between the pictures, so this one line is from the first.
  EXPECT_EQ(countLines(one + " takes part"), 1);
  EXPECT_TRUE(StopExternalRenderer() && WaitForRender(MOST_MS));
  KillDocument(document);
}
