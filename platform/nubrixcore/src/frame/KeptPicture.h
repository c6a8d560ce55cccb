#pragma once

#include "nubrixcore/src/frame/FrameStore.h"
#include "nubrixcore/src/paths/Integrator.h"

namespace Kestal::Nubrix {

// A picture as it was shown before a render that changes only some of its objects: colours instead of sums.
class KeptPicture : public Polymorphic {
 public:
  // The denoised colours by their share, if there are any.
  KeptPicture(FrameStore::Layout const&, DenoisedImages const*, float denoiseAmount);
  Pixel getSize() const { return mSize; }
  // What a sample of that pixel would have brought, with the elements of the render that goes on with them.
  void read(Pixel, SampleResult&) const;

 private:
  using Plane = SharedPtr<PixelPlane<Float4>>;
  Pixel mSize;
  Plane mBeauty, mGuides;  // guides as in FrameStore::Layout
  Stack<Plane> mElements;  // null: made of others
};

}
