#pragma once

#include <chrono>

#include "foundation/Guarded.h"
#include "materials/maps/NubrixBitmap.h"

namespace Kestal::Nubrix {

// The images of a pool's shaders, from when their files are found until their pixels are there: they are read while the
// frame is prepared. Final renders wait for the rest; interactive ones show grey in their place and begin anew when
// they have come. Any thread; waiting and taking are for the one that prepares frames.
class AwaitedImages : public Noncopyable {
 public:
  void add(BaseShader&, NubrixBitmap::Tiles const&);
  void remove(BaseShader*);
  void clear();

  // Final renders. False: the user breaks. What cannot be read is reported.
  bool waitForAll(BaseThread*);

  // Interactive ones: small images are in the first picture.
  void waitBriefly(BaseThread*);
  bool isGreyShown();  // where an image will be
  // The shaders whose images have come, many at a time: they are to be built anew.
  Stack<BaseShader*> takeArrived();

 private:
  using Clock = std::chrono::steady_clock;
  struct Entry {
    BaseShader* shader;
    EntityHolder<TextureMap> image;
  };
  bool isAnyUnread();

  Guarded<Stack<Entry>> mEntries;
  Clock::time_point mLastArrival;
};

}
