#pragma once

#include <chrono>

#include "nubrixcore/src/basics/RenderSettings.h"
#include "nubrixcore/src/frame/FrameStore.h"

namespace Kestal::Nubrix {

// Writes the frame buffer into the autosave folder from time to time and when a render is done. The oldest files make
// room for new ones. Used by the render's thread.
class Autosave : public Noncopyable {
 public:
  explicit Autosave(SettingsReader const&);
  bool isDue() const { return mIsOn && std::chrono::steady_clock::now() >= mNext; }
  bool saveRunning(FrameStore const&);  // this and the next: false when the file could not be written
  bool saveFinished(FrameStore const&);

 private:
  bool save(FrameStore const&, String const& prefix, int keep) const;

  bool mIsOn;
  Io::Path mFolder;
  int mRunningCount, mFinishedCount;
  std::chrono::steady_clock::duration mInterval;
  std::chrono::steady_clock::time_point mNext;
};

}
