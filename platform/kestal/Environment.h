#pragma once

#include "foundation/StringUtils.h"

namespace Kestal {

bool isDevelopmentEnviro();
void setDevelopmentEnviro(bool);  // starts from the variable KESTAL_DEVELOPMENT

// release: 0x30 final, 0x20 candidate, else development
struct VersionInfo {
  uint8_t majorNumber = 0, minorNumber = 0, release = 0;
  uint16_t build = 0;
  String date, text;
  int64_t toInt64() const;  // major << 48 | release << 40 | minor << 32 | build
  // "7.2 for Cinema 4D (Sep 22 2021)"; blank and suffix, and the date, only when not empty
  String toString(String const& suffix) const;
};
VersionInfo getLibVersion();

String generateUuidAsString();                   // 36 characters, lower case
bool secureRandom(void* buffer, int64_t count);  // false: nothing written
bool openInBrowser(String const& url);           // http and https only; without a screen only recorded
Stack<String> takeOpenedUrls();

// one line to stderr when the object dies; callers ask isDevelopmentEnviro() first
class DebugLogger : public Noncopyable {
 public:
  DebugLogger(char const* source, int line, char const* function, char const* category);  // category "IR"
  ~DebugLogger();
  DebugLogger& operator<<(StringView);  // blanks between items
  DebugLogger& operator<<(char const*);
  DebugLogger& operator<<(wchar_t const*);
  DebugLogger& operator<<(void const*);
  template<class T>
  requires std::is_arithmetic_v<T> DebugLogger& operator<<(T number) { return *this << StringView(toStr(number)); }
  static Stack<String> takeRecords();  // the lines since the last call, at most the latest 10000

 private:
  String mLine;
};

}
