/*
 * Follows messages from three senders, the RenderLogger for records of the core, logMessage() and
 * the Logger that is filled with <<, to two places: the console, read by takeLines(), and the
 * error window, read by takeWindow(). What arrives depends on the console state of a category and
 * on the level set for the window. These settings are shared, so the fixture sets them before each
 * test.
 */
#include "utils/Logging.h"

#include <algorithm>
#include <thread>

#include "nubrixui/ErrorWindow.h"
#include "nubrixui/Ui.h"
#include "support/RunningPlugin.h"
#include "utils/Logger.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using Lines = std::vector<std::string>;

namespace {

constexpr uint8_t INFORMATION = 11, STATUS = 33, WARNING = 55, ERROR = 66;

class Logging : public RunningPlugin {
 protected:
  void SetUp() override {
    RunningPlugin::SetUp();
    // A test below switches one category off and another changes the window's level; setting them
    // here keeps the tests independent of their order.
    for (C4DLoggerCategory category : {C4DLoggerCategory::General, C4DLoggerCategory::FinalRender})
      setConsoleLoggingState(true, category);
    setUiLoggingLevel(C4DLoggingLevel::All);
    Ui::getErrorWindow().clear();
  }
  // Gives each message as severity, code and text, then clears the window so that the next call
  // shows just what came since.
  static Lines takeWindow() {
    Lines messages;
    for (ErrorWindow::Shown const& shown : Ui::getErrorWindow().getMessages())
      messages.push_back(std::to_string(shown.message.severity) + " " + std::to_string(shown.message.code) + " " +
                         shown.message.message.toUtf8());
    Ui::getErrorWindow().clear();
    return messages;
  }
};

}

TEST_F(Logging, CoreRecordsReachConsoleAndWindow) {
  RenderLogger logger(nullptr, C4DLoggerCategory::FinalRender, "[TR client] ");
  logger.logMsg({INFORMATION, "scene"});
  logger.logMsg({STATUS, "pass 1"});
  logger.logMsg({STATUS, "pass 1"});
  logger.logMsg({STATUS, "pass 2"});
  logger.logMsg({WARNING, "thin"});
  logger.logMsg({ERROR, "gone"});
  logger.logMsg({77, "unknown"});
  // A status equal to the one before is dropped, and so is the record with the unknown level 77.
  // The prefix goes before information and status, but not before warnings and errors.
  EXPECT_EQ(takeLines(), (Lines{"[TR client] scene", "[TR client] pass 1", "[TR client] pass 2", "thin", "gone"}));
  EXPECT_EQ(takeWindow(), (Lines{"0 10000 thin", "1 0 gone"}));

  // Although the logger belongs to FinalRender, its warnings follow the General category: switched
  // off, they reach neither console nor window. Errors still reach both.
  setConsoleLoggingState(false, C4DLoggerCategory::General);
  logger.logMsg({WARNING, "unseen"});
  logger.logMsg({ERROR, "failed"});
  logger.logErrorMsg({"seen", 1, 0, {}, {}, 0});
  EXPECT_EQ(takeLines(), (Lines{"failed", "seen"}));
  EXPECT_EQ(takeWindow(), (Lines{"1 0 failed", "1 0 seen"}));
}

TEST_F(Logging, CodesStandForTexts) {
  logMessage(ErrorMsg{{}, 1, 1, {}, {}, 0});
  logMessage(ErrorMsg{"a.png", 1, 1, {}, {}, 0});
  logMessage(ErrorMsg{{}, 1, -1, {}, {}, 0});
  // A code supplies the text only where the message has none, and a code without a text leaves it
  // empty.
  EXPECT_EQ(takeWindow(), (Lines{"1 1 File save failed", "1 1 a.png", "1 -1 "}));

  // At this level the window takes errors and forced messages; the console still gets "quiet" as
  // well.
  setUiLoggingLevel(C4DLoggingLevel::Forced);
  logMessage(ErrorMsg{"quiet", 0, 0, {}, {}, 0});
  logMessage(ErrorMsg{"forced", 0, 0, {}, {}, 0}, true);
  logMessage(ErrorMsg{"failed", 1, 0, {}, {}, 0});
  EXPECT_EQ(takeWindow(), (Lines{"0 10000 forced", "1 0 failed"}));
  EXPECT_EQ(takeLines(), (Lines{"File save failed", "a.png", "", "quiet", "forced", "failed"}));
}

// The core reports the same status from several workers: the user reads it once.
TEST_F(Logging, ThreadsShareOneLogger) {
  constexpr int THREADS = 8, ROUNDS = 50;
  RenderLogger logger(nullptr, C4DLoggerCategory::FinalRender, {});
  for (int round = 0; round < ROUNDS; ++round) {
    // The threads are joined when the vector ends with the round. Rounds therefore cannot overlap,
    // and the captured round number stays valid: 400 calls must give 50 lines in order.
    std::vector<std::jthread> threads;
    for (int i = 0; i < THREADS; ++i) threads.emplace_back([&] { logger.logMsg({STATUS, toStr(round)}); });
  }
  Lines expected;
  for (int round = 0; round < ROUNDS; ++round) expected.push_back(std::to_string(round));
  EXPECT_EQ(takeLines(), expected);
}

TEST_F(Logging, BuilderSendsOneMessage) {
  // A temporary logger sends at the end of its statement, so the result can be checked on the next
  // line.
  Logger(Logger::Kind::Trace) << "dropped " << 1;
  EXPECT_EQ(takeLines(), Lines{});
  Logger(Logger::Kind::Info) << "node " << ::String("Cube") << " at " << ::Vector(1, 2, 3) << " of " << 4;
  EXPECT_EQ(takeLines(), Lines{R"(node "Cube" at 1/2/3 of 4)"});
  {
    Logger logger(Logger::Kind::Error, 5);
    EXPECT_EQ(logger.setPrefix("  "), "");
    logger << "a\n"
           << "b";
    EXPECT_EQ(logger.setPrefix("> "), "  ");
    logger << "c\n"
           << "d";
    EXPECT_EQ(takeLines(), Lines{}) << "nothing is sent before its end";
  }
  // A line gets the prefix that was set when it was begun, so "b" has two spaces and "c" just
  // continues it. The first line is the exception: it shows the prefix in force at the end.
  EXPECT_EQ(takeWindow(), Lines{"1 5 > a\n  bc\n> d"});
}
