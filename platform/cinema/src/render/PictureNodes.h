#pragma once

#include <memory>
#include <mutex>
#include <vector>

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

std::vector<BaseList2D*> ListPictures();  // of the picture viewer, oldest first
// While the lock is held, no picture is exchanged or freed.
std::unique_lock<std::recursive_mutex> HoldPictures();

void RegisterPictureNodes();
void ForgetPictures();  // when the host stops
