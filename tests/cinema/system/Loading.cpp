/*
 * Tests how the host loads, starts, refuses and ends plug-in modules. Each test copies a probe
 * library into its folder, has the host load it and mostly judges by the module's state and by the
 * lines in the console. Loading and launching are separate steps, and a module can be turned away
 * in either.
 */
#include <fstream>

#include "cinema/BasePlugin.h"
#include "cinema/Console.h"
#include "support/RunningHost.h"

namespace fs = std::filesystem;

namespace {

// Loads the probe plug-in, built for three host versions, from copies of its own: a library once mapped stays mapped.
class Loading : public RunningHost {
 protected:
  void SetUp() override {
    RunningHost::SetUp();
    // Cleared after the host has started, so that Printed finds only lines from the test itself.
    ClearConsole();
  }

  Filename Copy(Int32 api, std::string const& name) {
    std::string const probe = "probe" + std::to_string(api);
    // Each copy needs a name of its own, since copy_file throws when the target exists.
    fs::path const target = folder / name / "probe.so";
    fs::create_directories(target.parent_path());
    fs::copy_file(fs::path(BINARY_DIR) / "bin" / probe / (probe + ".so"), target);
    return Filename(target.c_str());
  }

  Bool Printed(char const* text) const {
    for (String const& line : GetConsole())
      if (line.Find(text, nullptr)) return true;
    return false;
  }
};

}  // namespace

TEST_F(Loading, StartsOneCopyAndRefusesTheSecond) {
  Copy(24000, "a");
  Copy(24000, "b");
  EXPECT_EQ(host->LoadFolder(folder.c_str()), 2);
  PluginModule* const first = host->GetModules()[0];
  EXPECT_EQ(host->Load(first->file), first) << "the same file is one module";

  host->Launch();
  EXPECT_TRUE(first->started);
  EXPECT_FALSE(host->GetModules()[1]->started);
  EXPECT_TRUE(Printed("probe 24000: starts in a"));
  EXPECT_TRUE(Printed("probe 24000: refuses in b"));
  EXPECT_TRUE(host->Send(1000));

  BasePlugin* const plugin = FindPlugin(1000100, PluginType::Message);
  ASSERT_TRUE(plugin);
  EXPECT_EQ(plugin->GetFilename(), first->file);
  EXPECT_EQ(plugin->GetUp()->GetPluginType(), PluginType::Module);

  host->Stop();
  // The console outlives the host, so the last words of both copies can still be read. The module
  // and plug-in pointers from above are not used any more.
  host = nullptr;
  EXPECT_TRUE(Printed("probe 24000: ends"));
  EXPECT_TRUE(Printed("probe 24000: ends unused"));
}

TEST_F(Loading, RefusesWhatIsBuiltForAnotherHost) {
  PluginModule* const later = host->Load(Copy(25004, "later"));
  ASSERT_TRUE(later);
  // This one is refused on loading, while the later one loads and fails only at launch.
  EXPECT_FALSE(host->Load(Copy(20017, "r20"))) << "its commands have another form";
  host->Launch();
  EXPECT_EQ(later->initResult, -3);
  EXPECT_FALSE(later->started);
  EXPECT_TRUE(Printed("probe 25004: ends unused")) << "the reason comes at once, while the module is connected";

  Restart({.api = 20059});
  EXPECT_TRUE(host->Load(Copy(20017, "r20 again")));
  EXPECT_FALSE(host->Load(Copy(24000, "s24")));
}

TEST_F(Loading, SaysWhyALibraryCannotBeLoaded) {
  fs::path const file = folder / "broken.so";
  // The stream is a temporary and closes at the end of the statement, so the text is on disk
  // before the host opens the file.
  std::ofstream(file) << "no library";
  EXPECT_FALSE(host->Load(file.c_str()));
  EXPECT_TRUE(Printed("broken.so"));
  EXPECT_FALSE(host->Load("/nowhere/plugin.so"));
  EXPECT_TRUE(Printed("/nowhere/plugin.so"));
  EXPECT_EQ(host->LoadFolder("/nowhere"), 0);
}
