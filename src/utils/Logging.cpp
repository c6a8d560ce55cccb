/*
 * Routes text to the host's consoles and, for warnings and errors, to the error window. The
 * logInfo overloads end in the one for host strings, which stamps and prints the line;
 * reportWarning and reportError build an ErrorMsg for logMessage, which prints it and then decides
 * about the window. A render core enters through RenderLogger, which drops repeated statuses and,
 * core errors apart, the records of muted categories. The window level and the category switches
 * are atomics shared by all threads, while each RenderLogger keeps its state behind a lock.
 */
#include "utils/Logging.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>

#include "app/Plugin.h"
#include "cinema/Console.h"
#include "cinema/Host.h"
#include "cinema/HostDialogs.h"
#include "cinema/Problems.h"
#include "nubrixui/ErrorWindow.h"
#include "nubrixui/Ui.h"
#include "plugin/PluginInfo.h"
#include "renderer/RenderVP.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {

constexpr int STOP_BOX = 16;

// Kinds of the core's records, severities and codes of messages.
enum LogKind : uint8_t {
  Information = 11,
  InformationToo = 22,
  Status = 33,
  Details = 44,
  CoreWarning = 55,
  CoreError = 66
};
constexpr int WARNING = 0, ERROR = 1;
constexpr int GENERIC_WARNING = 10000;
constexpr int QUIET_DISPLAY = 1;  // of the error window: no more warnings

std::atomic<C4DLoggingLevel> UI_LOG_LEVEL{C4DLoggingLevel::All};
// Indexed by C4DLoggerCategory, so a new category needs a larger array. Static storage starts as
// false: apart from core errors, a render's records stay off the console until both slot 0 and the
// category's own slot are turned on.
std::atomic<bool> ENABLED_CATEGORIES[4];

// Texts of the codes that messages may come with instead of a text of their own.
constexpr struct {
  int code;
  char const* text;
  uint32_t flags;
} MESSAGE_TEXTS[] = {
    {1, "File save failed", 0},
    {10001,
     "Displacement channel contains geometry-dependent shader. This probably won't behave as desired (e. g. shader "
     "won't be affected by geometry).",
     1},
    {10002,
     "The scene contains material(s) with legacy Emission slot in standard Nubrix Material. As of version A6, standard "
     "Nubrix Material only has a Self Illumination slot. You should now use Nubrix Light Material to turn geometry "
     "into light sources.\n"
     "HINT: You can create Nubrix Light Material directly from the Self Illumination slot of Nubrix Material. After "
     "that, you can replace your old material by the new one with ALT+drag.",
     0},
    {10003,
     "Rendering multiple frames (e. g. animation) into Nubrix VFB but no output is specified and VFB history is "
     "disabled - subsequent images will be overwritten!",
     0},
    {10006,
     "From this version on, Nubrix VFB will use the same color space as Cinema 4D picture viewer to show and save "
     "renders. This can result in slightly different look in Nubrix VFB from previous versions, but provides better "
     "consistency with Cinema 4D.\n"
     "You can always revert to old behavior by disabling Preferences -> Nubrix -> \"Use Cinema 4D color space\".",
     0},
};

// Fills in what a bare code stands for. Code 10001 without text gets the table's text and flag 1;
// with a text of its own but no link it keeps the text and still gains the flag. Unknown codes
// change nothing.
void autoFillErrorMessage(ErrorMsg& message) {
  if (message.code < 0 || (!message.message.empty() && !message.link.empty())) return;
  for (auto const& entry : MESSAGE_TEXTS) {
    if (entry.code != message.code) continue;
    if (message.message.empty()) message.message = String::fromAscii(entry.text);
    message.flags |= entry.flags;
  }
}

}

::String getLogPrefix() { return FormatTime("%Y/%m/%d %H:%M:%S", GetDateTimeNow()) + "  [Nubrix4D] "; }

void showHeader() {
  ::String const rule = "============================================";
  ::String const banner = rule + "\n Nubrix Renderer for Cinema 4D, version " + PRODUCT_VERSION +
                          "\n Version of core " + PluginInfo::getNubrixCoreVersionString() +
                          "\n All rights belong to the makers of Nubrix.\n " + getNubrixPlugin()->getStatusMessage() +
                          "\n" + rule + "\n";
  GeDebugOut(banner);
  GePrint(banner);
}

void logInfo(::String const& text) {
  GeDebugOut(getLogPrefix() + text);
  GePrint(getLogPrefix() + text);
}

void logInfo(String const& text) {
  ::String line;
  Converter::ConvertString(text, line);
  logInfo(line);
}

void logInfo(char const* format, ...) {
  // vsnprintf cuts longer text to 2047 characters and the closing zero. A percent sign in
  // ready-made text would be read as a format, so such text belongs in a String overload or behind
  // "%s".
  char text[2048];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  logInfo(::String(text));
}

void logMessage(LogMsg const& message) {
  switch (message.kind) {
    case Information:
    case InformationToo:
    case Status:
    case Details:
      logInfo(message.text);
      break;
    case CoreWarning:
      reportWarning(message.text, {.code = GENERIC_WARNING});
      break;
    case CoreError:
      reportError(message.text);
      break;
  }
}

void logMessage(ErrorMsg const& message, bool force) {
  ErrorMsg shown = message;
  autoFillErrorMessage(shown);
  ::String line;
  Converter::ConvertString(shown.message, line);
  line = getLogPrefix() + line;
  // The console gets the message before the level is looked at, so the level mutes the window
  // only.
  GeDebugOut(line);
  shown.severity == WARNING ? GePrintWarning(line) : GePrintError(line);
  // A failure never passes in silence, whatever the user wants to hear of.
  bool const mustShow = force || shown.severity != WARNING;
  // Normal and All act alike here: a warning that isn't forced is held back only at Forced.
  if (getNubrixPlugin()->isUiAllowed() && (mustShow || UI_LOG_LEVEL.load() != C4DLoggingLevel::Forced)) {
    ErrorWindow& window = Ui::getErrorWindow();
    if (shown.severity == WARNING) {
      // A forced warning also ends the quiet mode, or the window would go on holding warnings
      // back.
      if (force && window.getDisplayMode() == QUIET_DISPLAY) window.setDisplayMode(0);
      if (shown.code == 0) shown.code = GENERIC_WARNING;
    }
    window.addMessage(shown);
  }
}

void reportWarning(String const& text, ReportDetails const& details) {
  logMessage(ErrorMsg{text, WARNING, details.code, details.link, details.buttons, details.flags});
}
void reportError(String const& text, ReportDetails const& details) {
  logMessage(ErrorMsg{text, ERROR, details.code, details.link, details.buttons, details.flags});
}

void earlyCriticalError(char const* message) {
  // Without a host its print calls can't be used, so the bare text goes to stdout. The rest asks
  // PluginInfo about the UI and so does not need the plug-in object.
  if (!IsHostConnected()) {
    fputs(message, stdout);
    return;
  }
  ::String const error = ::String("ERROR: ") + message;
  GePrint(getLogPrefix() + error);
  GeDebugOut(getLogPrefix() + error);
  if (PluginInfo::getCinemaRuntimeInfo().isUiAllowed()) GeOutString(message, STOP_BOX);
}

C4DLoggingLevel getUiLoggingLevel() { return UI_LOG_LEVEL; }
void setUiLoggingLevel(C4DLoggingLevel level) { UI_LOG_LEVEL = level; }

bool getConsoleLoggingState(C4DLoggerCategory category) {
  return ENABLED_CATEGORIES[0] && ENABLED_CATEGORIES[int(category)];
}
void setConsoleLoggingState(bool enabled, C4DLoggerCategory category) { ENABLED_CATEGORIES[int(category)] = enabled; }

RenderLogger::RenderLogger(RenderVP* renderVp, C4DLoggerCategory category, String prefix,
                           SharedPtr<EventCounter> events)
    : mEvents(std::move(events)), mCategory(category), mRenderVp(renderVp), mPrefix(std::move(prefix)) {}

void RenderLogger::attach(RenderVP* renderVp, C4DLoggerCategory category, String prefix) {
  std::lock_guard lock(mLock);
  mRenderVp = renderVp;
  mCategory = category;
  mPrefix = std::move(prefix);
  // Otherwise a first status equal to the former render's last one would be taken for a repeat and
  // dropped.
  mLastStatus.clear();
}

// Decides under the lock and calls out after it, so neither the status line nor the error window
// runs while mLock is held. A muted category drops its core warnings too, from console and window
// alike; core errors go through in any case.
void RenderLogger::logMsg(LogMsg const& message) {
  LogMsg logged = message;
  RenderVP* statusLine = nullptr;
  bool enabled;
  {
    std::lock_guard lock(mLock);
    if (message.kind == Status) {
      if (message.text == mLastStatus) return;
      mLastStatus = message.text;
      statusLine = mRenderVp;
    }
    enabled = getConsoleLoggingState(mCategory);
    if (!mPrefix.empty() && message.kind != CoreWarning && message.kind != CoreError)
      logged.text = mPrefix + message.text;
  }
  // The status line gets the text without the prefix, even when the category is off for the
  // console.
  if (statusLine) statusLine->updateStatus(message.text);
  if (enabled || message.kind == CoreError) logMessage(logged);
}

void RenderLogger::logErrorMsg(ErrorMsg const& message) { logMessage(message); }

void RenderLogger::renderPhaseChange(RenderPhase) { mEvents->add(); }

}
