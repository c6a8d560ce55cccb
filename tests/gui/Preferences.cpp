// The preferences page, and what older versions left in it.
#include <fstream>
#include <sstream>

#include "app/Plugin.h"
#include "cinema/AtomArray.h"
#include "cinema/AttributePanel.h"
#include "cinema/BasePlugin.h"
#include "cinema/Description.h"
#include "cinema/Desktop.h"
#include "cinema/HostScript.h"
#include "cinema/NodeMessages.h"
#include "cinema/WorldContainer.h"
#include "cinema/src/PrefsPage.h"
#include "cinema/src/net/MachinesPage.h"
#include "gui/GlobalPreferences.h"
#include "kestal/Thread.h"
#include "pulsaro/Consent.h"
#include "renderer/RenderVP.h"
#include "support/RunningPlugin.h"

using namespace Kestal::Nubrix;
using enum GlobalPreferences::Id;

namespace {

// Works on the node behind the preferences page, which startPlugin looks up. Each test starts the
// host itself, so it can prepare stored settings or the environment before the plug-in reads them.
class Preferences : public RunningPlugin {
 protected:
  void SetUp() override {}  // tests store something before the plug-in starts
  // Needs a running host. The node belongs to the page, so it is not freed here, and it has to be
  // looked up again after a restart.
  void startPlugin() {
    host->Attach(CinemaPluginEntry, SOURCE_DIR);
    host->Launch();
    auto* const page = FindPlugin(HiddenType::Preferences, PluginType::PrefsPage);
    ASSERT_TRUE(page);
    node = static_cast<PrefsPage*>(page->GetPluginStructure())->node;
  }
  // Acts as the user by default. Tests pass empty flags to set a value as a script would.
  Bool set(int id, GeData const& value, DESCFLAGS_SET flags = DESCFLAGS_SET::UserInteraction) {
    return node->SetParameter(DescID(id), value, flags);
  }
  // Searches the whole transcript, including windows that opened earlier. A check that something
  // did not open must therefore come before the step that opens it.
  Bool hasOpened(char const* title) const {
    return std::ranges::any_of(HostScript::Get().GetTranscript(), [&](UiEvent const& event) {
      return event.kind == "opened" && event.title.ToUtf8().find(title) != std::string::npos;
    });
  }
  BaseList2D* node = nullptr;
};

// The host's own page.
TEST_F(Preferences, ListTheMachinesOfTeamRender) {
  Start({});
  auto* const page = FindPlugin(990110, PluginType::PrefsPage);
  ASSERT_TRUE(page);
  node = static_cast<PrefsPage*>(page->GetPluginStructure())->node;
  AutoAlloc<Description> lines;
  ASSERT_TRUE(node->GetDescription(lines));
  ASSERT_TRUE(lines->GetParameterI(DescID(12)));
  EXPECT_TRUE(set(1, "ssh node1") && set(12, "srun -n1"));
  // Exactly two machines are expected, in the order of their lines: the lines between 1 and 12
  // that were left empty must not be listed.
  EXPECT_EQ(GetListedMachines(), (std::vector<::String>{"ssh node1", "srun -n1"}));
}

TEST_F(Preferences, TakeWhatIsPossibleAndActOnIt) {
  Start({});
  startPlugin();
  int const processors = Kestal::getLogicalProcessorCount();
  // Values out of range are accepted but limited. With 8 processors, 10000 is stored as 8 and uses
  // 8. A negative number leaves processors free: -10000 becomes -7, and 8 - 7 leaves 1 to work
  // with.
  for (auto const& [given, stored, used] :
       {std::tuple(10000, processors, processors), std::tuple(-10000, 1 - processors, 1)}) {
    EXPECT_TRUE(set(IrThreads, given));
    EXPECT_EQ(GlobalPreferences::getValue(IrThreads).GetInt32(), stored);
    EXPECT_EQ(GlobalPreferences::getIrCpuCount(0), used);
  }

  // The disk space is the host's until the user gives another one.
  EXPECT_TRUE(set(MemoryLimit, 3000));
  // The number is stored at once, but has no effect before the switch for the host's limit is off.
  EXPECT_NE(GlobalPreferences::getHddMemoryLimit(), 3000);
  EXPECT_TRUE(set(HostMemoryLimit, false));
  EXPECT_EQ(GlobalPreferences::getHddMemoryLimit(), 3000);

  // Hidden options count only while they are shown.
  set(HiddenOptions, true);
  set(PictureViewerTools, false);
  EXPECT_FALSE(GlobalPreferences::getValue(PictureViewerTools).GetBool());
  set(HiddenOptions, false);
  // The stored false is passed over while the hidden options are off, so the value reads as true
  // again.
  EXPECT_TRUE(GlobalPreferences::getValue(PictureViewerTools).GetBool());

  // Whoever takes the consent back hears what it is for; a script does not.
  set(SendUsageData, false, {});
  // The script has to come first, since the window stays in the transcript once the user has
  // opened it.
  EXPECT_FALSE(hasOpened("usage data"));
  set(SendUsageData, false);
  EXPECT_TRUE(hasOpened("usage data"));

  // They are kept from one start of the host to the next.
  EXPECT_TRUE(set(RenderStamp, "Frame %n"));
  Restart({});
  startPlugin();
  // The node was looked up anew by startPlugin; the values themselves are read through
  // GlobalPreferences. The disk space checks two settings at once, the number and the switch that
  // lets it count.
  EXPECT_EQ(GlobalPreferences::getValue(RenderStamp).GetString(), "Frame %n");
  EXPECT_EQ(GlobalPreferences::getHddMemoryLimit(), 3000);
}

TEST_F(Preferences, StandInAPanel) {
  Start({});
  startPlugin();
  AttributePanel* const panel = GetAttributeManager();
  ASSERT_TRUE(panel);
  AtomArray nodes;
  nodes.Append(node);
  ActiveObjectManager_SetMode(1, true);
  panel->SetObjects(nodes);
  host->Pump();
  // Hidden rows are still part of the panel, so they have to be found and be marked as hidden.
  for (int const id : {int(QuietPreviews), int(PictureViewerTools), 3902}) {
    auto const* const row = panel->Find(DescID(id));
    ASSERT_TRUE(row) << id;
    EXPECT_TRUE(row->hidden) << id;
  }
  EXPECT_FALSE(panel->Find(DescID(MemoryLimit))->enabled);
  // The lock on the memory limit depends on this switch, and the row must be free right after the
  // edit, without a pump in between.
  EXPECT_TRUE(panel->Edit(DescID(HostMemoryLimit), false));
  EXPECT_TRUE(panel->Find(DescID(MemoryLimit))->enabled);
  EXPECT_TRUE(panel->Edit(DescID(HiddenOptions), true));
  EXPECT_FALSE(panel->Find(DescID(QuietPreviews))->hidden);
  // The groups are opened so that the picture shows what is in them.
  for (Int32 group = 3000; group <= 3007; ++group) panel->Maximise(DescID(group), true);
  host->Pump();
  PictureWindows(SOURCE_DIR "/build/windows/preferences");
  EXPECT_TRUE(panel->Press(ShowAbout));
  EXPECT_TRUE(hasOpened("Nubrix Renderer"));
}

TEST_F(Preferences, SaveTheUsageDataOrSayWhyNot) {
  Start({});
  startPlugin();
  HostScript& script = HostScript::Get();
  // The answer must be ready before the command asks for a file. The result is the text of the
  // message if one was the last event, and empty otherwise.
  auto const save = [&](std::filesystem::path const& file) {
    script.Answer(Ask::File, Filename(file.c_str()));
    DescriptionCommand command{DescID(SaveUsageData)};
    node->Message(NodeMessage::Command, &command);
    UiEvent const& last = script.GetTranscript().back();
    return last.kind == "message" ? last.text.ToUtf8() : "";
  };
  EXPECT_EQ(save(folder / "usage.txt"), "");
  std::ostringstream saved;
  saved << std::ifstream(folder / "usage.txt").rdbuf();
  EXPECT_NE(saved.str().find("NubrixForC4D"), std::string::npos) << saved.str();
  // The folder "missing" was never created, so the file cannot be written, and the message has to
  // name its path.
  EXPECT_NE(save(folder / "missing/usage.txt").find("missing/usage.txt"), std::string::npos);
}

// From the moment on at which the user withdraws the consent, though the library was asked when the host started.
TEST_F(Preferences, KeepUsageDataHereWithoutConsent) {
  Start({});
  std::filesystem::path const sent = folder / "sent.txt";
  // Both variables are set before the plug-in starts. The first keeps the settings of the test in
  // its own folder, and the second makes a local file the place where the messages arrive.
  setenv("KESTAL_SETTINGS_DIR", (folder / "user").c_str(), 1);
  setenv("NUBRIX_TELEMETRY_URL", ("file://" + sent.string()).c_str(), 1);
  Kestal::Telemetry::setTelemetryEnabled(0, true);
  startPlugin();
  // The first letter decides about the consent: "agreed" and "again" are sent with it, "withdrawn"
  // without.
  for (char const* const name : {"agreed", "withdrawn", "again"}) {
    set(SendUsageData, name[0] == 'a', {});
    Kestal::Telemetry::AppSessionBeginMessage message;
    message.applicationName = Kestal::String::fromAscii(name);
    getNubrixPlugin()->telemetryProtocol->sendSessionBeginMessage(message);
  }
  std::string text;
  auto const has = [&](char const* name) { return text.find(name) != std::string::npos; };
  // Waits for the last message, which gives the one in the middle time to arrive too if it was
  // sent by mistake. The text is kept outside, so the checks below can also show it after a
  // timeout.
  host->PumpUntil(
      [&] {
        std::ostringstream lines;
        lines << std::ifstream(sent).rdbuf();
        text = lines.str();
        return has("NubrixForC4D") && has("agreed") && has("again");
      },
      60000);
  EXPECT_TRUE(has("agreed") && has("again")) << text;
  EXPECT_FALSE(has("withdrawn"));

  // Also where the choice cannot be saved, which is said.
  std::filesystem::path const file = folder / "user/telemetry.json";
  std::filesystem::remove(file);
  // A folder in the place of the file makes saving fail.
  std::filesystem::create_directory(file);
  // Earlier events are dropped, so a message with the path can only come from the step below.
  HostScript::Get().Reset();
  set(SendUsageData, false, {});
  // The withdrawal counts for the running session even though it could not be written.
  EXPECT_FALSE(Kestal::Telemetry::getTelemetryEnabledAndUpdateUserLocalSetting());
  auto const& said = HostScript::Get().GetTranscript();
  EXPECT_TRUE(std::ranges::any_of(
      said, [&](UiEvent const& event) { return event.text.ToUtf8().find(file.string()) != std::string::npos; }));
  // With the folder gone, the choice is set once more and can be saved. The variables are removed
  // because they belong to the whole process and would reach the tests that follow.
  std::filesystem::remove(file);
  set(SendUsageData, false, {});
  unsetenv("NUBRIX_TELEMETRY_URL");
  unsetenv("KESTAL_SETTINGS_DIR");
}

TEST_F(Preferences, OfOlderVersionsAreUpgraded) {
  constexpr int FORMAT = 502, CONSOLE_OFF = 1003;
  // One state of the stored settings and what has to become of it. A format of -1 and an empty
  // stamp mean that neither is stored.
  struct Case {
    int format;
    char const *stamp, *upgraded;
    bool isTold;  // that the frame buffer's colours have changed
  };
  // Format 1 has its token renamed, but "%%bn" stays because its percent sign is escaped. In
  // format 2 "%bn" is kept as it is. Format 4 is newer than the current 3, and its stamp is left
  // alone too.
  for (Case const& each : {Case{-1, "", "", false}, Case{1, "%bn %%bn", "%bpn %%bn", true}, Case{2, "%bn", "%bn", true},
                           Case{4, "%bn", "%bn", false}}) {
    SCOPED_TRACE(each.format);
    Start({});
    // The container is filled between the start of the host and that of the plug-in, as the
    // upgrade happens when the plug-in starts. It is held by reference, so the upgraded values can
    // be read from it afterwards.
    BaseContainer& stored = *WorldPreferences(RenderVP::PLUGIN_ID);
    stored = BaseContainer(RenderVP::PLUGIN_ID);
    if (each.format >= 0) stored.SetInt32(FORMAT, each.format);
    if (*each.stamp) stored.SetString(RenderStamp, each.stamp);
    stored.SetBool(CONSOLE_OFF, true);
    // Leaves only the lines that the start of the plug-in writes.
    ClearConsole();
    startPlugin();
    std::string all;
    for (std::string const& line : takeLines()) all += line + "\n";
    EXPECT_EQ(all.find("same color space") != all.npos, each.isTold) << all;
    EXPECT_EQ(all.find("newer version") != all.npos, each.format > 3) << all;
    // Whatever was there before, the settings carry the current format afterwards, including those
    // from a newer version.
    EXPECT_EQ(stored.GetInt32(FORMAT), 3);
    // The same entry is stored in each case, yet the console reads as on where a format was stored
    // with it and as off where none was.
    EXPECT_EQ(GlobalPreferences::getValue(ConsoleOn).GetBool(), each.format > 0);
    if (*each.stamp) { EXPECT_EQ(GlobalPreferences::getValue(RenderStamp).GetString(), each.upgraded); }
    // Each case needs a host of its own, because the upgrade runs once per start.
    Stop();
  }
}

}
