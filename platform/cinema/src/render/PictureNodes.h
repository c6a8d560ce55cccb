#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseList2D.h"
#include "cinema/Filename.h"

// A render, or pictures that somebody shows together.
class RenderingNode final : public BaseList2D {
 public:
  Int32 pictureCount = 1;  // that it will have when it is done
};

// One picture of a rendering: the renderer's own bitmap while it is being rendered, afterwards a copy.
class PictureNode final : public BaseList2D {
 public:
  RenderingNode const& GetRendering() const { return *static_cast<RenderingNode const*>(GetUp()); }
  void Show(BaseBitmap* bitmap) { mLive = bitmap; }
  void Keep();  // from now on the caller may free its bitmap
  BaseBitmap* Get() const { return mKept ? mKept.get() : mLive; }
  Bool IsKept() const { return mKept != nullptr; }
  Int32 frame = 0;
  Bool isSaved = false;  // in a file of the user's
  Filename savedAs;      // the one that the user named last

 private:
  BaseBitmap* mLive = nullptr;
  std::unique_ptr<BaseBitmap> mKept;
};

std::vector<BaseList2D*> ListPictures();    // of the picture viewer, oldest first
Int32 CountRequests();                      // renders that have begun, and pictures that the user wanted to see
Bool HasPicture(BaseBitmap const& bitmap);  // something was painted, even if only a part
// Finished ones that nobody would like to render again: they, or their film, took more than a minute and are in no
// file.
std::vector<BaseList2D*> ListUnsavedPictures();
// Of the picture viewer; any other changes nothing.
void MarkSaved(BaseBitmap const& picture, Filename const& namedByUser = {});
// While the lock is held, no picture is exchanged or freed.
std::unique_lock<std::recursive_mutex> HoldPictures();

void RegisterPictureNodes();
void ForgetPictures();  // when the host stops
