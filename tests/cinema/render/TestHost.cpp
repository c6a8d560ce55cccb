/*
 * Provides what the render tests share: a running host with a test engine registered, and helpers
 * that parse documents and make folders. The host creates a TestPost for the engine, which notes
 * each call in the one TestEngine and then hands it to the function a test has set there, if any.
 * That engine lives as long as the program, so a test finds whatever an earlier one left in it.
 */
#include "TestHost.h"

#include <filesystem>

#include "cinema/DocumentFile.h"
#include "cinema/NodeMessages.h"
#include "cinema/Registration.h"
#include "cinema/VideoPostData.h"
#include "support/RunningHost.h"

namespace {
class TestPost final : public VideoPostData {
 public:
  void AllocateBuffers(BaseVideoPost*, Render* render, BaseDocument*) override {
    GetTestEngine().calls.push_back("buffers");
    if (GetTestEngine().allocateBuffers) GetTestEngine().allocateBuffers(render);
  }
  Int32 Execute(BaseVideoPost*, VideoPostStruct* call) override {
    TestEngine& engine = GetTestEngine();
    // Noted before the function runs, so the function already finds its own call in the list, such
    // as "3 open" for phase 3.
    engine.calls.push_back(std::to_string(call->phase) + (call->open ? " open" : " close"));
    return engine.execute ? engine.execute(*call) : 0;
  }
  Bool Message(GeListNode*, Int32 type, void* data) override {
    if (type == NodeMessage::RenderNotification) {
      GetTestEngine().calls.push_back(static_cast<RenderNotificationData*>(data)->start ? "start" : "end");
    }
    return true;
  }
};

class HostWithEngine final : public HostForAllTests {
  void prepare() override {
    ASSERT_TRUE(RegisterVideoPostPlugin(
        TestEngine::type, "Test engine", PluginInfo::VideoPost::RenderEngine, [] { return new TestPost; }, "", 0, 100));
  }
};
// This runs before main, early enough for the first test. GoogleTest owns the environment and
// deletes it.
auto const* const gEnvironment = testing::AddGlobalTestEnvironment(new HostWithEngine);
}

TestEngine& GetTestEngine() {
  static TestEngine engine;
  return engine;
}

DocumentPointer Parse(std::string const& json) {
  String error;
  DocumentPointer document(ParseDocument(json.c_str(), &error));
  // An exception also works in a function that returns a value, where ASSERT does not.
  if (!document) throw std::runtime_error(error.ToUtf8());
  return document;
}

std::string MakeTestFolder() {
  auto const* test = testing::UnitTest::GetInstance()->current_test_info();
  auto const folder =
      std::filesystem::temp_directory_path() / ("nubrix_test_" + std::to_string(getpid())) / test->name();
  std::filesystem::remove_all(folder);
  std::filesystem::create_directories(folder);
  return folder.string();
}
