#pragma once

#include <atomic>

#include "foundation/AutoPtr.h"
#include "foundation/Guarded.h"
#include "renderer/Multipass.h"
#include "renderer/utils/FrameChannelCopier.h"
#include "renderer/utils/RenderRegionDescription.h"

namespace Kestal::Nubrix {

// What of a frame is brought into the host's buffers.
enum class FrameCopyFlag : int {
  PREVIEW = 1,
  BEAUTY = 2,
  VFB_CHANNEL = 4,
  PV_LAYER = 8,
  ALL_PASSES = 16,
  FORCE_ENOUGH_DATA = 32
};
namespace FrameCopy {
constexpr auto SHOWN = Flags(FrameCopyFlag::BEAUTY) | FrameCopyFlag::VFB_CHANNEL | FrameCopyFlag::PV_LAYER;
constexpr auto EVERYTHING = SHOWN | FrameCopyFlag::ALL_PASSES;
}

// Size and region of the core's frame buffer, and the copiers that bring its channels into the host's buffers. Any
// thread may call it: what takes the copiers away waits for the end of a copy.
class FrameBufferHandler : public Noncopyable {
 public:
  using CopyFlag = FrameCopyFlag;

  explicit FrameBufferHandler(RenderSession&);
  ~FrameBufferHandler();
  void allocateBuffers(BaseDocument const&, Render*);
  void allocateBuffers(Multipass::NubrixMultipassHook*, Render*);
  void allocateCopiers(Multipass::NubrixMultipassHook*);
  void deallocateCopiers();
  void initialize(VideoPostStruct&, RenderRegionDescription const&);
  void initialize(MultipassBitmap&, BaseDocument const&);
  int copy(BaseThread*, Flags<CopyFlag>);  // render-result code
  void finalize(bool keepCopiers);
  void transferBuffers(FrameBufferHandler& target);
  static std::pair<AutoPtr<FrameBufferHandler>, MultipassBitmap*> initializeFromLastSession();
  // The last picture with all its render passes, the caller's; null: there is none, or another render has begun
  // meanwhile.
  static MultipassBitmap* copyLastSession(BaseThread*, int* seconds = nullptr);
  void updateDisplay();  // shows the picture with the post-processing settings of now
  // Who reads the picture channel by channel keeps renders from making another one meanwhile.
  void beginReading() { ++mReaders; }
  void endReading();
  void waitForReaders() const;
  bool isPreprocessingGeometry() const;
  int getRenderTime() const;  // whole seconds

  IFrameBuffer* getFrameBuffer() const { return mFrame.access()->buffer; }
  FrameRegion getRegion() const { return mFrame.access()->region; }
  Pixel getSize() const { return mFrame.access()->size; }
  int getSerial() const { return mFrame.access()->serial; }

  std::atomic<bool> nothingRendered{true};  // nothing worth copying yet
  // Render regions leave the rest of the picture as it is, but not that of another document or frame.
  std::atomic<bool> hasOtherPicture{false};

 private:
  struct Frame {
    IFrameBuffer* buffer = nullptr;  // the core's
    Pixel size{};
    FrameRegion region{};
    int serial = 0;
    int colorMode = 37;  // of the host's main buffer, like the profile
    Array<uint8_t> colorProfile;

    void setOutput(MultipassBitmap const*);
  };
  using Copiers = Stack<FrameChannelCopier>;  // the beauty copier first

  void fetchFrameBuffer(Frame&) const;
  void buildPasses(Frame&, BaseDocument const&, Multipass::PassInitializationData::InitializationType);
  void initializeAfter(Frame&, SharedPtr<FrameChannelCopier::SharedData> const&);

  RenderSession& mSession;
  std::atomic<int> mReaders{0};
  // Whoever needs both takes them in this order; a copy needs the copiers alone.
  mutable Guarded<Frame, RecursiveLock> mFrame;
  Guarded<Copiers, RecursiveLock> mCopiers;
};

}
