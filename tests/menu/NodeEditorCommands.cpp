// The keys and the window of the node editor's commands.
#include <set>

#include "cinema/BaseContainer.h"
#include "cinema/CommandData.h"
#include "cinema/HostScript.h"
#include "cinema/Shortcuts.h"
#include "cinema/WorldContainer.h"
#include "menu/CommandIds.h"
#include "menu/MenuFactory.h"
#include "renderer/RenderVP.h"
#include "support/RunningPlugin.h"

using namespace Kestal::Nubrix;

// Leaves the start of the plugin to launch(), so that a test can lay out shortcuts and preferences
// before the plugin sees them.
class NodeEditorCommands : public RunningHost {
 protected:
  using Keys = std::multiset<std::tuple<Int32, QUALIFIER, Int32>>;

  // Reads shortcuts by index until there is none and keeps those that belong to the node editor.
  // The multiset ignores their order but still shows a key that was entered twice.
  static Keys getKeys() {
    Keys keys;
    BaseContainer data;
    for (Int32 i = 0; ReadShortcut(i, data); ++i)
      if (C4DShortcutInfo const info(data); info.address == CommandId::NodeEditor)
        for (auto const& [qualifier, key] : info.keys) keys.insert({info.commandId, qualifier, key});
    return keys;
  }
  void launch() {
    host->Attach(CinemaPluginEntry, SOURCE_DIR);
    host->Launch();
  }
};

TEST_F(NodeEditorCommands, TakeTheKeysOfEarlierVersionsUnlessTheUserChangedThem) {
  constexpr Int32 HIDE = EditorCommand::Hide, DELETE = EditorCommand::Delete, VERSION = 500;
  constexpr std::tuple FRAME_ALL{EditorCommand::FrameAll, QUALIFIER(), Int32('H')};
  Keys const defaults{{HIDE, {}, Key::Delete},
                      {HIDE, {}, Key::Backspace},
                      {DELETE, QUALIFIER::Shift, Key::Delete},
                      {DELETE, QUALIFIER::Shift, Key::Backspace},
                      FRAME_ALL};
  Keys const former{{DELETE, {}, Key::Delete}, {DELETE, {}, Key::Backspace}};
  Keys const changed{{DELETE, {}, Key::Delete}, {DELETE, {}, 'X'}};
  // An empty version gets the defaults, and former keys are replaced for the versions known to
  // have had them. The two daily builds differ by one blank before the 5: the one with a single
  // blank keeps its keys and gains just FRAME_ALL. With changed keys, Delete stays with its
  // command, so HIDE gets the free Backspace alone.
  struct {
    char const* version;
    Keys present, expected;
  } const cases[] = {
      {"", {}, defaults},
      {"B2 2.53", former, defaults},
      {"3.0 daily Dec  5 2018", former, defaults},
      {"3.0 daily Dec 5 2018", former, {{DELETE, {}, Key::Delete}, {DELETE, {}, Key::Backspace}, FRAME_ALL}},
      {"B2 2.53", changed, {{DELETE, {}, Key::Delete}, {DELETE, {}, 'X'}, {HIDE, {}, Key::Backspace}, FRAME_ALL}}};
  for (auto const& [version, present, expected] : cases) {
    SCOPED_TRACE(version);
    Restart({});
    // Removes the first shortcut until none is left, so that the keys found later come from the
    // case and the launch.
    while (DropShortcut(0)) {}
    WorldPreferences(RenderVP::PLUGIN_ID)->SetString(VERSION, ::String(version));
    for (auto const& [command, qualifier, key] : present) {
      BaseContainer data;
      C4DShortcutInfo(command, CommandId::NodeEditor, qualifier, key).storeToData(data);
      InsertShortcut(data);
    }
    // Comes last, since the result depends on the version and the keys that the plugin finds at
    // its start.
    launch();
    EXPECT_EQ(getKeys(), expected);
  }
}

TEST_F(NodeEditorCommands, OpenTheWindowAgainAndWithASavedLayout) {
  launch();
  HostScript& script = HostScript::Get();
  EXPECT_TRUE(script.Restore(CommandId::NodeEditor));
  EXPECT_TRUE(script.Find(CommandId::NodeEditor));
  EXPECT_TRUE(CallCommand(CommandId::NodeEditor)) << "it is open";
  script.Find(CommandId::NodeEditor).CloseWindow();
  // Gives the host a turn to finish closing before the window is looked for.
  host->Pump();
  EXPECT_FALSE(script.Find(CommandId::NodeEditor));
  EXPECT_TRUE(CallCommand(CommandId::NodeEditor));
  EXPECT_TRUE(script.Find(CommandId::NodeEditor));
}
