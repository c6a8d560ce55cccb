#pragma once

#include <atomic>
#include <memory>
#include <optional>

#include "cinema/BaseLink.h"
#include "cinema/C4DThread.h"
#include "cinema/RenderDocument.h"

// The render into a view that the user starts by a command: a copy of the document, as large as the view. The view
// shows the picture until the document changes, which also ends the render. One at a time; main thread.
class ViewRender final : public C4DThread {
 public:
  static ViewRender& Get();
  ~ViewRender() override;

  Bool Begin(BaseDocument* document, std::optional<ViewPart> part = {});  // into its active view
  Bool BeginRegion(BaseDocument* document);   // the part rendered last, at first the middle of the view
  Bool SwitchRegion(BaseDocument* document);  // on: the same, and again after each change
  Bool IsRegionOn() const { return mIsRegionOn; }
  Bool Break();                              // any thread; the view keeps what there is. False when none runs
  void Forget(BaseDocument& changed);        // its views show the scene again
  void ShowProgress();                       // what has been rendered so far
  void EndAndWait();                         // its picture is lost
  Bool IsActive() const { return mActive; }  // until the view shows the picture

 private:
  ViewRender() = default;
  void Main() override;
  char const* GetThreadName() override { return "Render to view"; }
  void Finish(Int32 run);
  void RepeatRegion();
  void Show();

  std::atomic<Bool> mActive = false;
  Bool mIsOutdated = false;       // it shows a scene that has changed since
  Int32 mShownChange = 0;         // of the picture; it has none until the first line is written
  Int32 mRun = 0;                 // counts the renders
  std::optional<ViewPart> mPart;  // that is rendered; none: all
  ViewPart mRegion;               // rendered last; empty at first
  Bool mIsRegionOn = false, mIsRepeated = false;
  BaseLink mView;
  BaseDocument* mDocument = nullptr;
  std::unique_ptr<BaseBitmap> mBitmap;
};
