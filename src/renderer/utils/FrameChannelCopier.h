#pragma once

#include "cinema/ColorProfile.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/Render.h"
#include "foundation/SharedPtr.h"
#include "nubrix/Forward.h"
#include "nubrixcore/FrameBuffer.h"

namespace Kestal::Nubrix {

// Copies one channel of the core's frame buffer into a host buffer, with the host's colour profile.
class FrameChannelCopier {
 public:
  // Common to the copiers of one render.
  struct SharedData : Noncopyable {
    SharedData(VPBuffer* mainBuffer, FrameBufferHandler&);
    SharedData(Render*, FrameBufferHandler&);
    VPBuffer* mainBuffer = nullptr;
    Render* render = nullptr;  // null: the targets are layers of a multipass bitmap
    FrameBufferHandler* handler = nullptr;
    IFrameBuffer* frameBuffer = nullptr;
    FrameRegion region{};
    int width = 0, height = 0;  // of the region
    Array<float> line;
  };

  FrameChannelCopier() = default;
  FrameChannelCopier(::String name, int bufferId, bool wantsAlpha);
  FrameChannelCopier(FrameChannelCopier&&) noexcept;
  FrameChannelCopier& operator=(FrameChannelCopier&&) noexcept;
  ~FrameChannelCopier();
  FrameChannelCopier getClone() const;
  void makePostEffect() { mBufferId = 111; }
  void attachPassIndex(int index) { mPassIndex = index; }
  int getPassIndex() const { return mPassIndex; }
  VPBuffer* getTarget() const { return mTarget; }
  VPBuffer* getMainBuffer() const { return mShared ? mShared->mainBuffer : nullptr; }

  bool allocBuffer(Render*);
  bool allocBuffer(MultipassBitmap*, int& layerCounter);
  bool initialize(SharedPtr<SharedData> const&);
  void finalize();
  int copy(BaseThread*, bool preview);  // 0 done or nothing to do, 6 break

 private:
  void fillLine(float const* source);

  int mPassIndex = -1;  // -1: the beauty channel
  ::String mName;
  bool mWantsAlpha = true, mTargetHasAlpha = true;
  int mBufferId = 0, mBufferSubId = 0;  // 1 main, 111 post effect
  VPBuffer* mTarget = nullptr;
  ColorProfileConvert* mConverter = nullptr;
  SharedPtr<SharedData> mShared;
  int mComponents = 0;  // floats per pixel of the target
};

}
