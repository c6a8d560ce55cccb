#pragma once

#include <memory>

#include "cinema/BaseLink.h"
#include "cinema/C4DThread.h"

// The render into a view that the user starts by a command: a copy of the document, as large as the view. The view
// shows the picture until it is drawn again. One at a time; main thread.
class ViewRender final : public C4DThread {
 public:
  static ViewRender& Get();
  ~ViewRender() override;

  Bool Begin(BaseDocument* document);        // into its active view
  void EndAndWait();                         // its picture is lost
  Bool IsActive() const { return mActive; }  // until the view shows the picture

 private:
  ViewRender() = default;
  void Main() override;
  const char* GetThreadName() override { return "Render to view"; }
  void Show(Int32 run);

  Bool mActive = false;
  Int32 mRun = 0;  // counts the renders
  BaseLink mView;
  BaseDocument* mDocument = nullptr;
  std::unique_ptr<BaseBitmap> mBitmap;
};
