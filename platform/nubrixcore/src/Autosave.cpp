/*
 * Writes a running or finished frame as a dated EXR file and deletes the surplus of earlier ones.
 * Both ways end in save(), which counts files by prefix, so neither kind pushes out the other. A
 * finished frame with saving switched off, or a count of 0 or less, is reported as success without
 * a file.
 */
#include "nubrixcore/src/Autosave.h"

#include <ctime>

#include "kestal/FileUtils.h"

namespace Kestal::Nubrix {

// The interval setting counts minutes: 2.5 gives 150 seconds.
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
  // Counted from the end of the save and also after a failure, so a slow or full disk is not tried
  // again at once.
  mNext = std::chrono::steady_clock::now() + mInterval;
  return isSaved;
}

bool Autosave::saveFinished(FrameStore const& frame) { return !mIsOn || save(frame, "render-", mFinishedCount); }

bool Autosave::save(FrameStore const& frame, String const& prefix, int keep) const {
  if (keep <= 0) return true;
  // Names sort by time.
  std::time_t now = std::time(nullptr);
  std::tm local{};
  localtime_r(&now, &local);
  char name[64];
  std::strftime(name, sizeof name, "%Y%m%d-%H%M%S.exr", &local);
  if (!Io::createDirs(mFolder)) return false;
  Io::Path path = Io::getUniqueFileName(mFolder / Io::Path(prefix + StringView(String::fromAscii(name))));
  if (!frame.dump({{0, 0}, frame.getSize()}, path)) return false;

  Stack<Io::Path> files;
  for (Io::Path const& file : Io::getFiles(mFolder, 0, {String("exr")}))
    if (StringView(file.getFileName()).startsWith(prefix)) files.push_back(file);
  // The new file counts, too: of 7 files with a count of 5 the first 2 go. They are the oldest as
  // long as the listing is in order of name.
  for (int i = 0; i < files.size() - keep; ++i) Io::removeFile(files[i]);
  return true;
}

}
