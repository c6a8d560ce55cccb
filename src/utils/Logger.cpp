/*
 * Turns values into text and sends the collected message to the log. All copies of a Logger share
 * one text, so a chain of << over temporary copies builds a single message, which the last copy's
 * destructor passes to log.
 */
#include "utils/Logger.h"

#include "kestal/Str.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

void StringBuilder::add(char const* text) { mText << String::fromAscii(text); }
void StringBuilder::add(String const& text) { mText << "\"" + text + "\""; }
void StringBuilder::add(::String const& text) { add(Converter::convertString(text)); }
void StringBuilder::add(Vector const& v) { mText << toStr(v.x) << L"/" << toStr(v.y) << L"/" << toStr(v.z); }
void StringBuilder::add(void const* pointer) { mText << Str::toHexadecimal(uint64_t(pointer), true); }

Logger::Logger(Kind kind, int code) : mImpl(makeSharedPtr<LoggerImpl>()) {
  mImpl->kind = kind;
  mImpl->code = code;
}

Logger::~Logger() {
  if (mImpl && mImpl.getStrongCount() == 1) log();
}

// Looks only at the end of the text, so a line break within a value starts a line without the
// prefix.
void Logger::endLine() {
  String& text = mImpl->text;
  if (StringView(text).endsWith(L"\n")) text << mImpl->prefix;
}

String Logger::setPrefix(String const& prefix) {
  String former = mImpl->prefix;
  mImpl->prefix = prefix;
  endLine();
  return former;
}

void Logger::log() const {
  // The first line gets its prefix only here, so it is the one set last.
  String const message = mImpl->prefix + mImpl->text;
  switch (mImpl->kind) {
    case Kind::Info:
      logInfo(message);
      break;
    case Kind::Error:
      reportError(message, {.code = mImpl->code});
      break;
    case Kind::Warning:
      reportWarning(message, {.code = mImpl->code});
      break;
    case Kind::Trace:
      break;
  }
}

}
