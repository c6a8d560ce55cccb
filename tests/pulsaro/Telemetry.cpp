/*
 * Tests how usage messages are built, kept and sent, and how the user's consent is looked up. The
 * protocol objects write into a PreviewBackend, whose stored texts are then searched for single
 * members. NetworkBackend is tried against a small server in a thread of this process and against
 * a file. The fixture gives each test a temporary folder, which holds the settings and the written
 * files and is removed afterwards.
 */
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <cstdlib>
#include <filesystem>
#include <thread>

#include "kestal/LibQt.h"
#include "kestal/Scheduler.h"
#include "pulsaro/Consent.h"
#include "pulsaro/Protocol.h"

using namespace Kestal;
using namespace Kestal::Telemetry;
namespace fs = std::filesystem;

namespace {

// Messages are read as the user sees them: one member per line.
bool holds(String const& message, char const* text) { return message.toUtf8().find(text) != std::string::npos; }

// The 12 skips the searched text itself, up to and including the opening quote; 36 is the length
// of a UUID in text form. The message must contain the member, as a failed search isn't noticed
// here.
std::string getSession(String const& message) {
  std::string const text = message.toUtf8();
  return text.substr(text.find("\"session\": \"") + 12, 36);
}

// Answers for setting 136 alone and leaves all others empty, so that a test can tell a reported
// setting from one left out.
struct FixedSettings : IRenderSettingsProvider {
  Optional<int> getIntParam(int id) const override { return id == 136 ? Optional<int>(5000) : Optional<int>(); }
  Optional<bool> getBoolParam(int) const override { return {}; }
  Optional<float> getFloatParam(int) const override { return {}; }
  Optional<String> getStringParam(int) const override { return {}; }
  Optional<Rgb> getVec3Param(int) const override { return {}; }
};

class Telemetry : public testing::Test {
 protected:
  void SetUp() override { fs::create_directories(folder / "user"), fs::create_directories(folder / "machine"); }
  void TearDown() override { fs::remove_all(folder); }
  Io::Path pathOf(char const* name) const { return Io::Path(String::fromUtf8((folder / name).string())); }
  // The process id in the name keeps test programs that run at the same time out of each other's
  // folders.
  fs::path const folder = fs::temp_directory_path() / ("pulsaro_" + std::to_string(getpid()));
};

}

TEST_F(Telemetry, ReportsOneRenderInTheSessionItBelongsTo) {
  auto const preview = makeSharedPtr<PreviewBackend>(20);
  RenderAppSessionProtocol session(preview);
  AppSessionBeginMessage begin;
  // Assigns only the base part of the message, so the members that the derived type adds, such as
  // host, are still to be filled in.
  static_cast<SystemMessage&>(begin) = SystemMessage::gatherData();
  EXPECT_GT(begin.physicalMemory, 1 << 20);
  EXPECT_GT(begin.logicalProcessors, 0);
  begin.host = AppSessionBeginMessage::Software{"Cinema 4D", String("24.111")};
  session.sendSessionBeginMessage(begin);

  // The result is dropped on purpose: the call uses up number 1, and the render below has to
  // report itself as number 2.
  session.getRenderProtocol();
  RenderProtocol render = session.getRenderProtocol();
  SceneStatisticsMessage scene;
  scene.objects["Cube|5159"].count = 3;
  render.sendRenderBeginMessage(RenderSettingsMessage(FixedSettings()), scene, 8, false, 640, 360);
  RenderFrameRecord frame;
  // 2 to the power of 40 doesn't fit into 32 bits, so the full 1099511627776 in the last message
  // shows that nothing was cut off. The cast must come before the shift, which would overflow an
  // int.
  frame.values[18] = int64_t(1) << 40;
  render.sendRenderEndMessage(RenderEndState::Stopped, {&frame, 1});

  Stack<String> const messages = preview->getMessages();
  // Asserted, because the lines below read the messages by index.
  ASSERT_EQ(messages.size(), 3);
  EXPECT_TRUE(holds(messages[0], "\"kind\": \"session-begin\""));
  EXPECT_TRUE(holds(messages[0], "\"version\": \"24.111\""));
  EXPECT_TRUE(holds(messages[1], "\"render\": 2"));
  EXPECT_TRUE(holds(messages[1], "\"136\": 5000"));
  EXPECT_FALSE(holds(messages[1], "\"102\"")) << "absent settings are left out";
  EXPECT_TRUE(holds(messages[1], "\"Cube|5159\": 3"));
  EXPECT_TRUE(holds(messages[2], "\"state\": 4"));
  EXPECT_TRUE(holds(messages[2], "1099511627776"));
  EXPECT_EQ(getSession(messages[0]), getSession(messages[2]));
}

TEST_F(Telemetry, PreviewKeepsTheNewestAndSavesThem) {
  auto const first = makeSharedPtr<PreviewBackend>(2), second = makeSharedPtr<PreviewBackend>(1);
  // The empty pointer in the middle must not keep the messages from the backend after it.
  auto const both = Backend::combine({first, {}, second});
  for (char const* json : {"{\"n\": 1}", "{\"n\": 2}", "{\"n\": 3}"}) both->send(L"test", String::fromAscii(json));
  ASSERT_EQ(first->getMessages().size(), 2);
  // With room for two, the first backend has dropped 1 and starts at 2; the second has room for
  // one and holds just 3.
  EXPECT_TRUE(holds(first->getMessages()[0], "\"n\": 2"));
  EXPECT_TRUE(holds(second->getMessages()[0], "\"n\": 3"));

  EXPECT_TRUE(first->writeToFile(pathOf("report.txt")));
  EXPECT_GT(fs::file_size(folder / "report.txt"), 10u);
  // Nobody has created the folder "missing", and writing must report that as false.
  EXPECT_FALSE(first->writeToFile(pathOf("missing/report.txt")));
}

TEST_F(Telemetry, AsksTheUserThenTheMachine) {
  setenv("KESTAL_SETTINGS_DIR", (folder / "user").c_str(), 1);
  setenv("KESTAL_DATA_DIR", (folder / "machine").c_str(), 1);
  EXPECT_FALSE(getTelemetryEnabledAndUpdateUserLocalSetting());

  // Level 1 is the machine's answer, level 0 the user's. The first query that finds the machine's
  // answer copies it to the user, so the later change at level 1 has no effect, while one at level
  // 0 has.
  setTelemetryEnabled(1, true);
  EXPECT_TRUE(getTelemetryEnabledAndUpdateUserLocalSetting());
  setTelemetryEnabled(1, false);
  EXPECT_TRUE(getTelemetryEnabledAndUpdateUserLocalSetting()) << "the first answer became the user's own";
  setTelemetryEnabled(0, false);
  EXPECT_FALSE(getTelemetryEnabledAndUpdateUserLocalSetting());
}

TEST_F(Telemetry, SendsOnceToServerOrFile) {
  // A server for one request; it answers only after it has read the whole message.
  int const server = socket(AF_INET, SOCK_STREAM, 0);
  // The port stays zero, which lets the system choose a free one; getsockname reads it back below
  // for the URL.
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  ASSERT_EQ(bind(server, reinterpret_cast<sockaddr*>(&address), size), 0);
  // Listens before the thread starts, so a connection waits in the queue even if accept comes
  // later.
  ASSERT_EQ(listen(server, 1), 0);
  getsockname(server, reinterpret_cast<sockaddr*>(&address), &size);
  std::string received;
  std::thread serving([&] {
    int const client = accept(server, nullptr, nullptr);
    char buffer[4096];
    // TCP may deliver the request in pieces, so it reads on until the body has come, or until the
    // connection ends or fails.
    while (received.find("{\"n\":1}") == std::string::npos) {
      ssize_t const count = read(client, buffer, sizeof buffer);
      if (count <= 0) break;
      received.append(buffer, size_t(count));
    }
    std::string const answer = "HTTP/1.1 204 No Content\r\nConnection: close\r\n\r\n";
    EXPECT_EQ(write(client, answer.data(), answer.size()), ssize_t(answer.size()));
    close(client);
  });

  LibQt::startup("telemetry test", LibWx::ApplicationType::CommandLine, 0);
  Scheduler scheduler(1);
  std::string const url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/usage";
  NetworkBackend(String::fromUtf8(url), &scheduler).send(L"test", "{\"n\":1}");
  // After the join no other thread touches the received text, and the socket can be closed.
  serving.join();
  close(server);
  EXPECT_TRUE(received.starts_with("POST /usage")) << received;

  fs::path const file = folder / "lines.txt";
  NetworkBackend toFile(String::fromUtf8("file://" + file.string()), &scheduler);
  toFile.send(L"test", "{\"n\":2}");
  toFile.send(L"test", "{\"n\":3}");
  // Waits up to 6000 times 10 ms, a minute, for two lines of 8 bytes: 7 characters and a line
  // break each. Existence is asked first, as file_size throws for a file that isn't there.
  for (int i = 0; i < 6000 && (!fs::exists(file) || fs::file_size(file) < 16); ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  EXPECT_EQ(fs::file_size(file), 16u);
  scheduler.shutdown();
  LibQt::shutdown();
}
