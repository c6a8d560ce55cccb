#pragma once

#include <atomic>

#include "cinema/BaseTime.h"
#include "cinema/C4DThread.h"
#include "cinema/RenderTypes.h"
#include "cinema/src/render/OutputChoice.h"

// The render that the user starts by a command: a copy of the document, into the picture viewer. One at a time.
class CommandRender final : public C4DThread {
 public:
  static CommandRender& Get();
  ~CommandRender() override;

  // Main thread. Asks before pictures of the user's are replaced. The copy is made inside the call, except for takes;
  // the work begins in a later turn of the main loop. `shared`: the host's clients render it together.
  Bool Begin(BaseDocument* document, Bool takes, Bool shared);
  Bool Break();                                    // false when none runs
  void EndAndWait();                               // when the host stops
  Bool IsActive() const { return mActive; }        // from Begin until the renderers have heard of the end
  Float GetProgress() const { return mProgress; }  // 0 to 1; below 0: without a known end
  Bool RendersTakes() const { return mActive && mTakes; }

 private:
  CommandRender() = default;
  void Release();
  void Main() override;
  char const* GetThreadName() override { return "Render to picture viewer"; }
  Int32 RenderIntoViewer(BaseBitmap& bitmap, BaseContainer const& settings);

  Bool TestDBreak() override { return mBreak; }

  std::atomic<Bool> mActive = false, mTakes = false, mBreak = false;
  std::atomic<Float> mProgress = -1;
  Bool mShared = false;
  std::atomic<Bool> mWaits = false;  // for the main loop's next turn
  BaseDocument* mSource = nullptr;   // of a take render, until it is copied
  BaseDocument* mDocument = nullptr;
  OutputChoice mOutput;
};
