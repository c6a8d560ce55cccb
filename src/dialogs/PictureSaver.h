#pragma once

#include <atomic>
#include <thread>

#include "dialogs/BitmapSaveDialog.h"
#include "foundation/Guarded.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// Saves the picture of the frame buffer and its passes on a thread of its own, as they are when the user asks for it.
// Main thread.
class PictureSaver : public Noncopyable {
 public:
  struct File {
    int channel = -1;  // -1: the picture itself
    bool withEffects = true;
    BitmapSaveDialog::SaveInfo info;
  };
  using Tell = Function<void(String const& progress, bool isOver)>;  // on the saving thread

  ~PictureSaver() { finish(); }
  void save(SharedPtr<RenderSession> const&, Stack<File>, Tell);  // after what it is saving already
  bool isSaving() const { return mSaveCount > 0; }
  String getProgress() const;  // what `Tell` heard last
  void finish();               // waits until everything is stored

 private:
  std::thread mThread;
  std::atomic<int> mSaveCount{0};
  mutable Guarded<String> mProgress;
};

}
