/*
 * Replaces short % tokens in render stamps and window titles with values from the settings, the
 * statistics and the system, and builds the help texts that list these tokens. One table supplies
 * the tokens for both jobs, so help and expansion recognise the same set. Separately, it keeps a
 * locked list of file paths that any thread may add to or copy.
 */
#include "nubrixcore/Help.h"

#include <unistd.h>

#include <ctime>

#include "kestal/Locks.h"
#include "kestal/Str.h"
#include "nubrixcore/Core.h"

namespace Kestal {
namespace Nubrix {
namespace {

// The flag isInStamp only hides a token from the stamp help; expandPlaceholders replaces it either
// way.
struct PlaceHolder {
  char const* token;
  char const* description;
  bool isInStamp = true;
};
// A token stands before its own beginnings: the first that fits is the longest.
constexpr PlaceHolder PLACE_HOLDERS[] = {
    {"%rpx", "Image size in pixels"},
    {"%pp", "Finished passes"},
    {"%pt", "Render time"},
    {"%pn", "Noise"},
    {"%cv", "Core version"},
    {"%cn", "Computer name"},
    {"%z", "Zoom", false},
    {"%v", "Camera name"},
    {"%n", "Frame"},
    {"%s", "Scene name"},
    {"%d", "Date"},
    {"%e", "Extra text"},
};

String makeHelp(String const& prefix, String const& separator, String const& end, bool forStamp) {
  String help;
  for (PlaceHolder const& placeHolder : PLACE_HOLDERS)
    if (placeHolder.isInStamp || !forStamp)
      help << StringView(prefix) << StringView(String::fromAscii(placeHolder.token)) << StringView(separator)
           << StringView(String::fromAscii(placeHolder.description)) << StringView(end);
  return help;
}

// The format must take exactly one double. Output beyond 63 characters is cut off.
String formatNumber(char const* format, double number) {
  char text[64];
  std::snprintf(text, sizeof text, format, number);
  return String::fromAscii(text);
}

// A property of another type yields an empty text instead of a conversion.
String getText(ISettings const& settings, int id) {
  Property value = settings.get(id);
  return value.getType() == PropertyType::String ? value.toString() : String();
}

String getDate() {
  std::time_t now = std::time(nullptr);
  std::tm local{};
  // Unlike localtime, this fills the caller's own struct, so concurrent calls do not overwrite
  // each other.
  localtime_r(&now, &local);
  char text[32];
  std::strftime(text, sizeof text, "%Y-%m-%d %H:%M", &local);
  return String::fromAscii(text);
}

String getComputerName() {
  char name[256] = "";
  // The last byte stays zero even when a long name fills the buffer, and a failed call leaves the
  // text empty.
  gethostname(name, sizeof name - 1);
  return String::fromUtf8(name);
}

}

String getRenderStampPlaceHolderHelp(String const& prefix, String const& separator, String const& end) {
  return makeHelp(prefix, separator, end, true);
}

String getVfbTitlePlaceHolderHelp(String const& prefix, String const& separator, String const& end) {
  return makeHelp(prefix, separator, end, false);
}

// Walks the text once from left to right. Inserted values are not scanned again, so a scene name
// that contains "%d" appears as it is.
String expandPlaceholders(StringView text, ISettings const& settings, IStats const& stats, Pixel size, float zoom) {
  auto expand = [&](StringView token) -> String {
    // A size of 1920 by 1080 becomes "1920x1080 px".
    if (token == "%rpx") return formatNumber("%.0f", size.x) + "x" + StringView(formatNumber("%.0f px", size.y));
    if (token == "%pp") return formatNumber("%.0f", double(stats.getPassCount()));
    if (token == "%pt") return Str::getFormattedTime(stats.getValue(StatId::RenderTimeMs), L":");
    if (token == "%pn") {
      int64_t noise = stats.getValue(StatId::Noise);
      // The statistic counts thousandths of a percent: 2500 is shown as "2.5%". A negative value
      // gives a dash.
      return noise < 0 ? String("-") : formatNumber("%.1f%%", double(noise) / 1000);
    }
    if (token == "%cv") return Core::getLibVersion();
    if (token == "%cn") return getComputerName();
    if (token == "%z") return formatNumber("%.0f%%", zoom * 100);
    if (token == "%v") return getText(settings, Setting::CameraName);
    if (token == "%n") return getText(settings, Setting::FrameText);
    if (token == "%s") return getText(settings, Setting::SceneName);
    if (token == "%d") return getDate();
    // Reached by "%e", but also by a table token without a branch above, so a new token needs its
    // own line there.
    return getText(settings, Setting::ExtraText);
  };

  String result;
  for (int i = 0; i < text.size();) {
    StringView rest = text.substr(i);
    PlaceHolder const* found = nullptr;
    // A % that starts no known token is copied like any other character, so "100%" stays whole.
    if (text[i] == L'%')
      for (PlaceHolder const& placeHolder : PLACE_HOLDERS)
        if (!found && rest.startsWith(String::fromAscii(placeHolder.token))) found = &placeHolder;
    if (found) {
      String token = String::fromAscii(found->token);
      result << StringView(expand(token));
      i += token.size();
    } else
      result << text[i++];
  }
  return result;
}

}

namespace {
struct FileList {
  SimpleLock lock;
  Stack<String> paths;
};
// Never deleted, so paths can still be read while static objects are being destroyed.
FileList& getFileList() {
  static auto* list = new FileList;
  return *list;
}
}

// A path already listed is not added again; the order is that of the first additions.
void chFileAdd(String const& path) {
  std::lock_guard guard(getFileList().lock);
  Stack<String>& paths = getFileList().paths;
  if (std::find(paths.begin(), paths.end(), path) == paths.end()) paths.push_back(path);
}

// Returns a copy, so the caller can go through it without the lock.
Stack<String> getChFiles() {
  std::lock_guard guard(getFileList().lock);
  return getFileList().paths;
}

}
