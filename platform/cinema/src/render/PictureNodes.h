#pragma once

#include <memory>
#include <mutex>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseList2D.h"

// One picture of a rendering: the renderer's own bitmap while it is being rendered, afterwards a copy.
class PictureNode final : public BaseList2D {
 public:
  void Show(BaseBitmap* bitmap) { mLive = bitmap; }
  void Keep();  // from now on the caller may free its bitmap
  BaseBitmap* Get() const { return mKept ? mKept.get() : mLive; }

 private:
  BaseBitmap* mLive = nullptr;
  std::unique_ptr<BaseBitmap> mKept;
};

void RegisterPictureNodes();
void ForgetPictures();  // when the host stops
