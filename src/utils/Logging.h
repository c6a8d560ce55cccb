#pragma once

#include "cinema/String.h"
#include "kestal/Locks.h"
#include "nubrixcore/Logger.h"
#include "utils/EventCounter.h"

class RenderVP;

// The plug-in's road to the user for text: console lines, the error window, status lines. Any thread.
namespace Kestal::Nubrix {

enum class C4DLoggingLevel : int { Forced = 0, Normal = 1, All = 2 };  // 0: errors, and forced messages
enum class C4DLoggerCategory : int { General = 0, FinalRender = 1, Preview = 2, Interactive = 3 };  // 0: master switch

::String getLogPrefix();
void showHeader();  // the start-up banner
void logInfo(::String const& text);
void logInfo(String const& text);
void logInfo(char const* format, ...) __attribute__((format(printf, 1, 2)));
void logMessage(LogMsg const&);  // record of the render core, by kind
void logMessage(ErrorMsg const&, bool force = false);

// What the user must hear of, on the console and in the error window. The text names the node or file it is about; an
// empty one stands for the text that belongs to the code.
struct ReportDetails {
  int code = 0;
  String link = {};
  Stack<ErrorMsg::UserCallback> buttons = {};
  uint32_t flags = 0;
};
void reportWarning(String const& text, ReportDetails const& = {});
void reportError(String const& text, ReportDetails const& = {});

void earlyCriticalError(char const* message);  // start-up and shut-down failures

C4DLoggingLevel getUiLoggingLevel();
void setUiLoggingLevel(C4DLoggingLevel);
bool getConsoleLoggingState(C4DLoggerCategory);
void setConsoleLoggingState(bool enabled, C4DLoggerCategory);

// Handed to a core instance; called on threads of the core's choosing.
class RenderLogger : public BaseLogger<ILogger> {
 public:
  // Every phase of the core counts as an event.
  RenderLogger(RenderVP* renderVp, C4DLoggerCategory category, String prefix,
               SharedPtr<EventCounter> events = makeSharedPtr<EventCounter>());
  void attach(RenderVP* renderVp, C4DLoggerCategory category, String prefix);  // to another render
  void logMsg(LogMsg const&) override;
  void logErrorMsg(ErrorMsg const&) override;
  void renderPhaseChange(RenderPhase) override;

 private:
  SharedPtr<EventCounter> const mEvents;
  SimpleLock mLock;  // guards the rest
  C4DLoggerCategory mCategory;
  RenderVP* mRenderVp;  // shows status lines; may be null
  String mLastStatus, mPrefix;
};

}
