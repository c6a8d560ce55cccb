#pragma once

#include <atomic>

#include "cinema/BaseContainer.h"

// Labels of pictures, which the viewer shows beside them; see BaseBitmap::SetData.
namespace PictureLabel {
constexpr Int32 ProgressText = 1005, StartTime = 1012, Seconds = 1015;
constexpr Int32 OfferedCommand = 1020;  // a button beside the text calls it, as long as the command is enabled
}

// Shows what was rendered. Its entries are a tree of nodes: head, renderings (newest last), frames. A rendering is said
// to have a picture for every number from `first` to `last`, whatever frames they show. Renderings may be
// taken out and freed by anybody at any time; what is said about one that is gone has no effect. Callable from the main
// thread and from render threads.
class PictureViewer {
 public:
  BaseList2D* OpenRendering(String const& name, Float fps, Int32 first, Int32 last, BaseContainer const& settings);
  BaseList2D* BeginRendering(BaseList2D* rendering, BaseBitmap* bitmap, String const& name, BaseTime const& time,
                             Int32 frame, BaseContainer const& fileNames /* empty */,
                             BaseContainer const* stereo = nullptr);
  void EndRendering(BaseList2D* frameNode, Int32 finish);  // 1; keeps a copy of the bitmap as it is now
  void CloseRendering(BaseList2D* rendering);
  void Open();          // shows the window
  Bool IsOpen() const;  // read back

 private:
  std::atomic<Bool> mIsOpen = false;
};
// -2 the one renders go to, -1 the idle one; owned by the host, may be null
PictureViewer* CreatePictureViewer(Int32 index);
void ShowBitmap(BaseBitmap* bitmap);            // shows a copy
BaseBitmap* GetPicture(BaseList2D* frameNode);  // read back: picture with its labels
