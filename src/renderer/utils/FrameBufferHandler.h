#pragma once

#include <atomic>

#include "foundation/AutoPtr.h"
#include "renderer/Multipass.h"
#include "renderer/utils/FrameChannelCopier.h"
#include "renderer/utils/RenderRegionDescription.h"

namespace Kestal::Nubrix {

// Size and region of the core's frame buffer, and the copiers that bring its channels into the host's buffers.
class FrameBufferHandler : public Noncopyable {
 public:
  enum class CopyFlag : int {
    PREVIEW = 1,
    BEAUTY = 2,
    VFB_CHANNEL = 4,
    PV_LAYER = 8,
    ALL_PASSES = 16,
    FORCE_ENOUGH_DATA = 32
  };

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
  bool isPreprocessingGeometry() const;
  int getRenderTime() const;  // whole seconds

  IFrameBuffer* getFrameBuffer() const { return mFrameBuffer; }
  FrameRegion const& getRegion() const { return mRegion; }
  Pixel getSize() const { return mSize; }
  int getSerial() const { return mSerial; }
  SimpleLock& getInitLock() { return mInitLock; }

  std::atomic<bool> nothingRendered{true};  // nothing worth copying yet

 private:
  void fetchFrameBuffer();
  void keepColorProfile(MultipassBitmap* output);
  void buildPasses(BaseDocument const&, Multipass::PassInitializationData::InitializationType);
  void initializeAfter(SharedPtr<FrameChannelCopier::SharedData> const&);

  RenderSession& mSession;
  IFrameBuffer* mFrameBuffer = nullptr;
  RecursiveLock mCopiersLock;  // guards mCopiers
  SimpleLock mInitLock;
  Stack<FrameChannelCopier> mCopiers;  // the beauty copier first
  void* mColorProfileData = nullptr;   // host memory
  int64_t mColorProfileSize = 0;
  int mColorMode = 37;
  Pixel mSize{};
  FrameRegion mRegion{};
  int mSerial = 0;
};

}
