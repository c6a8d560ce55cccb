#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

#include "nubrixcore/Core.h"

namespace Kestal::Nubrix {

// A part of a channel for the screen. Coordinates of the picture, y from the top.
struct PictureOrder {
  int channel = -1;
  Pixel min, max;
  Pixel size;  // on the screen; at most one pixel for each of the picture's
  bool operator==(PictureOrder const&) const = default;
};
struct ShownPicture {
  PictureOrder order;
  Pixel frameSize;                // of the whole picture; (0, 0): there is none
  uint64_t passes = 0;            // finished ones that are in it
  BitmapImpl<Rgb, false> pixels;  // encoded for displays of gamma 2.2, with all effects, as saved pictures have them
};

std::shared_ptr<ShownPicture> fetchPicture(IRenderingCore&, PictureOrder const&);  // any thread

// How a window reads the picture: with the whole display chain, and the stamp when the settings want it there.
int getDisplayFlags(IRenderingCore const&);

// Prepares what a window shows on a thread of its own: the newest order, again after every change. Changes that come
// while it works are one more picture.
class PictureFetcher : public Noncopyable {
 public:
  using Deliver = std::function<void(std::shared_ptr<ShownPicture>)>;
  PictureFetcher(IRenderingCore&, Deliver);  // called on the fetcher's thread
  ~PictureFetcher();                         // waits for the picture that is being prepared

  // Any thread:
  void order(PictureOrder const&);
  void refresh();       // the picture has changed
  void readSettings();  // those of post-processing have changed

 private:
  void work();

  IRenderingCore& mCore;
  Deliver const mDeliver;
  std::mutex mMutex;  // guards what follows
  std::condition_variable mWaits;
  PictureOrder mOrder;
  bool mIsStale = false, mHasNewSettings = false, mEnds = false;
  std::thread mThread;
};

}
