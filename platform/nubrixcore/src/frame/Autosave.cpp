/*
 * Saves a frame as EXR files in one folder and deletes surplus files of its own making.
 * saveRunning() does not test the switch itself, so isDue() has to be asked first; it also sets
 * the time of the next save. Both kinds of save go through save() with a prefix and count of their
 * own, so neither pushes out the other's files. makeName() and isMadeHere() must change together,
 * or new files would no longer be found and removed.
 */
#include "nubrixcore/src/frame/Autosave.h"

#include <ctime>
#include <random>
#include <string_view>

#include "kestal/FileUtils.h"

namespace Kestal::Nubrix {

namespace {

// "render-20270101-130512-123Z-0f3a92c7.exr": names sort by time, also when clocks change for summer, and hosts that
// save at the same moment have their own.
String makeName(String const& prefix) {
  using namespace std::chrono;
  system_clock::time_point const now = system_clock::now();
  // Rounded down, since to_time_t may round: 12.7 s must give second 12 beside 700 ms, not 13.
  std::time_t const seconds = system_clock::to_time_t(floor<std::chrono::seconds>(now));
  std::tm utc{};
  gmtime_r(&seconds, &utc);
  char day[32], name[64];
  std::strftime(day, sizeof day, "%Y%m%d-%H%M%S", &utc);
  int const milliseconds = int(duration_cast<std::chrono::milliseconds>(now.time_since_epoch()).count() % 1000);
  std::snprintf(name, sizeof name, "%s-%03dZ-%08x.exr", day, milliseconds, unsigned(std::random_device()()));
  return prefix + StringView(String::fromAscii(name));
}

// Whatever else lies in the folder is the user's.
bool isMadeHere(Io::Path const& file, String const& prefix) {
  constexpr std::string_view DIGITS = "0123456789", PATTERN = "########-######-###Z-????????.exr";
  std::string const name = file.getFileName().toUtf8(), start = prefix.toUtf8();
  if (!name.starts_with(start) || name.size() != start.size() + PATTERN.size()) return false;
  // The sizes were compared above, so the name has a character for each one of the pattern.
  return std::equal(PATTERN.begin(), PATTERN.end(), name.begin() + start.size(), [&](char expected, char given) {
    if (expected != '#' && expected != '?') return given == expected;
    return DIGITS.find(given) != DIGITS.npos || (expected == '?' && given >= 'a' && given <= 'f');
  });
}

}

Autosave::Autosave(SettingsReader const& settings)
    : mIsOn(settings.getBool(Setting::AutosaveOn)),
      mFolder(settings.getString(Setting::AutosaveFolder)),
      mRunningCount(settings.getInt(Setting::AutosaveCount)),
      mFinishedCount(settings.getInt(Setting::AutosaveOldRenders)),
      mInterval(std::chrono::duration_cast<std::chrono::steady_clock::duration>(
          std::chrono::duration<double, std::ratio<60>>(settings.getFloat(Setting::AutosaveInterval)))),
      mNext(std::chrono::steady_clock::now() + mInterval) {
  if (mFolder.empty()) mIsOn = false;
}

bool Autosave::saveRunning(FrameStore const& frame) {
  bool isSaved = save(frame, "autosave-", mRunningCount);
  // Counted from the end of the save, failed or not, so a slow disk still gets a whole interval of
  // rest.
  mNext = std::chrono::steady_clock::now() + mInterval;
  return isSaved;
}

bool Autosave::saveFinished(FrameStore const& frame) { return !mIsOn || save(frame, "render-", mFinishedCount); }

bool Autosave::save(FrameStore const& frame, String const& prefix, int keep) const {
  if (keep <= 0) return true;
  if (!Io::createDirs(mFolder)) return false;
  Io::Path const path = mFolder / Io::Path(makeName(prefix));
  if (!frame.dump({{0, 0}, frame.getSize()}, path)) return false;

  // The oldest go, but never the one just written: the clock may have been set back.
  Stack<Io::Path> others;
  for (Io::Path const& file : Io::getFiles(mFolder, 0, {String("exr")}))
    if (isMadeHere(file, prefix) && file.getFileName() != path.getFileName()) others.push_back(file);
  // With 5 others and keep 3, i runs from 0 to 2: two others stay and make three with the new
  // file.
  for (int i = 0; i <= others.size() - keep; ++i) Io::removeFile(others[i]);
  return true;
}

}
