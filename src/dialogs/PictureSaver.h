#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "dialogs/BitmapSaveDialog.h"
#include "foundation/Guarded.h"
#include "kestal/WorkQueue.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// Saves the picture of the frame buffer, its render passes or all its samples on a thread of its own, as they are when
// the user asks for it, one after the other. Main thread.
class PictureSaver : public Noncopyable {
 public:
  struct File {
    int channel = -1;  // -1: the picture itself
    bool withEffects = true;
    BitmapSaveDialog::SaveInfo info;
  };
  using Tell = Function<void(String const& progress, bool isOver)>;  // on the saving thread, if there is one

  void save(SharedPtr<RenderSession> const&, Stack<File>, Tell);
  void saveState(SharedPtr<RenderSession> const&, Io::Path const&, Tell);
  bool isSaving() const { return mSaveCount > 0; }
  String getProgress() const;         // what `Tell` heard last
  void finish() { mQueue.finish(); }  // waits until everything is stored

 private:
  using Hold = std::shared_ptr<void>;  // while it lives, no render makes another picture
  void start(SharedPtr<RenderSession> const&, Tell, std::function<void(Hold, IFrameBuffer const&, Tell const&)> job);

  std::atomic<int> mSaveCount{0};
  mutable Guarded<String> mProgress;
  WorkQueue mQueue;
};

}
