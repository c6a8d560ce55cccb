/*
 * Answers questions about the process and its surroundings: whether development mode is on, which
 * version runs, where random bytes come from, how a page is opened. Log lines and requested links
 * gather in one Records object under one lock, until takeRecords() or takeOpenedUrls() hands out
 * its list and empties it. A DebugLogger builds its line privately and takes that lock only when
 * it dies.
 */
#include "kestal/Environment.h"

#include <sys/random.h>

#include <QProcess>
#include <cstdlib>
#include <deque>
#include <iostream>

#include "kestal/Locks.h"
#include "kestal/Str.h"

namespace Kestal {

namespace {

// Unset, empty and "0" mean off; other texts, even "false", mean on.
bool isVariableSet(char const* name) {
  char const* value = std::getenv(name);
  return value && *value && std::string_view(value) != "0";
}

// The variable is read once, at the first call; after that only setDevelopmentEnviro() changes the
// answer.
std::atomic<bool>& developmentEnviro() {
  static std::atomic<bool> isOn = isVariableSet("KESTAL_DEVELOPMENT");
  return isOn;
}

constexpr size_t MAXIMUM_LOG_RECORDS = 10000;

struct Records {
  SimpleLock lock;
  std::deque<String> logLines;
  Stack<String> openedUrls;

  // Never deleted, so that a DebugLogger that dies during static destruction still finds its lock
  // and list.
  static Records& get() {
    static auto* records = new Records;
    return *records;
  }
};

}

bool isDevelopmentEnviro() { return developmentEnviro(); }
void setDevelopmentEnviro(bool isOn) { developmentEnviro() = isOn; }

// The release sits above the minor number, so finals sort after candidates of the same major
// number. 10.2 final with build 0 gives 0x000A300200000000. The casts come first because an int
// cannot be shifted by 48.
int64_t VersionInfo::toInt64() const {
  return int64_t(majorNumber) << 48 | int64_t(release) << 40 | int64_t(minorNumber) << 32 | build;
}

String VersionInfo::toString(String const& suffix) const {
  constexpr int FINAL = 0x30, CANDIDATE = 0x20;
  String result = toStr(int(majorNumber));
  if (release == FINAL) {
    if (minorNumber) result << L'.' << toStr(int(minorNumber));
  } else {
    result << (release == CANDIDATE ? StringView(L"rc") : StringView(L".dev")) << toStr(int(build));
  }
  if (!suffix.empty()) result << L' ' << suffix;
  if (!date.empty()) result << L" (" << date << L')';
  return result;
}

VersionInfo getLibVersion() {
  VersionInfo version;
  version.majorNumber = 10;
  version.minorNumber = 2;
  version.release = 0x30;
  version.date = String("Sep 22 2021");
  version.text = String("10.2");
  return version;
}

// Dashes before bytes 4, 6, 8 and 10 give groups of 8-4-4-4-12 digits.
String generateUuidAsString() {
  uint8_t bytes[16];
  if (!secureRandom(bytes, sizeof bytes)) throw Exception("The system gives no random numbers");
  bytes[6] = (bytes[6] & 0x0f) | 0x40;  // version 4: random
  bytes[8] = (bytes[8] & 0x3f) | 0x80;
  String result;
  for (int i = 0; i < 16; ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) result << L'-';
    // The added 0x100 keeps leading zeros: 0x0a becomes "10a", and without its first digit "0a".
    result << StringView(Str::toHexadecimal(0x100 | bytes[i], false)).substr(1);
  }
  return result;
}

// getrandom() may deliver fewer bytes than asked or be interrupted, so the loop goes on from what
// is done. The bytes are collected aside, which leaves the buffer untouched on failure.
bool secureRandom(void* buffer, int64_t count) {
  std::string bytes(count, 0);
  for (int64_t done = 0; done < count;) {
    ssize_t got = getrandom(bytes.data() + done, count - done, 0);
    if (got < 0 && errno != EINTR) return false;
    done += std::max<ssize_t>(got, 0);
  }
  bytes.copy(static_cast<char*>(buffer), count);
  return true;
}

bool openInBrowser(String const& url) {
  String start = Str::toLower(StringView(url).substr(0, 8));
  if (!StringView(start).startsWith(L"http://") && !StringView(start).startsWith(L"https://")) return false;
  {
    Records& records = Records::get();
    std::lock_guard lock(records.lock);
    records.openedUrls.push_back(url);
  }
  bool hasScreen = isVariableSet("DISPLAY") || isVariableSet("WAYLAND_DISPLAY");
  return !hasScreen || QProcess::startDetached("xdg-open", {QString::fromStdString(url.toUtf8())});
}

Stack<String> takeOpenedUrls() {
  Records& records = Records::get();
  std::lock_guard lock(records.lock);
  return std::exchange(records.openedUrls, {});
}

DebugLogger::DebugLogger(char const* source, int line, char const* function, char const* category) {
  mLine << L'[' << String::fromUtf8(category) << L"] " << String::fromUtf8(source) << L':' << toStr(line) << L' '
        << String::fromUtf8(function) << L':';
}

DebugLogger::~DebugLogger() {
  Records& records = Records::get();
  std::lock_guard lock(records.lock);
  std::cerr << mLine.toUtf8() + '\n' << std::flush;
  records.logLines.push_back(std::move(mLine));
  if (records.logLines.size() > MAXIMUM_LOG_RECORDS) records.logLines.pop_front();
}

DebugLogger& DebugLogger::operator<<(StringView text) {
  mLine << L' ' << text;
  return *this;
}

DebugLogger& DebugLogger::operator<<(char const* text) { return *this << StringView(String::fromUtf8(text)); }

DebugLogger& DebugLogger::operator<<(wchar_t const* text) {
  return *this << StringView(text, int(std::wstring_view(text).size()));
}

DebugLogger& DebugLogger::operator<<(void const* pointer) {
  return *this << StringView(Str::toHexadecimal(uint64_t(pointer), true));
}

Stack<String> DebugLogger::takeRecords() {
  Records& records = Records::get();
  std::lock_guard lock(records.lock);
  Stack<String> lines;
  for (String& line : records.logLines) lines.push_back(std::move(line));
  records.logLines.clear();
  return lines;
}

}
