#pragma once

#include "cinema/C4DThread.h"
#include "renderer/AnimationPool.h"
#include "renderer/MaterialPool.h"
#include "renderer/ObjectPool.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderSession.h"
#include "renderer/newir/InteractiveHandler.h"
#include "renderer/tr/TeamRenderHandler.h"
#include "renderer/utils/C4DSky.h"
#include "renderer/utils/CameraHandler.h"
#include "renderer/utils/FrameBufferHandler.h"
#include "renderer/utils/LightMixProperties.h"
#include "renderer/utils/ObjectsTranslationMap.h"
#include "renderer/utils/SynchronizedSettings.h"

namespace Kestal::Nubrix {

// Renders the prepared scene; the core's `render` blocks it until the end.
class RenderingThread : public C4DThread {
 public:
  explicit RenderingThread(RenderSession& session) : mSession(session) {}
  ~RenderingThread() override { End(true); }
  void initialize(ISettings const&);
  bool start();                                      // false: the system has no room for another thread
  bool isRendering() const { return mIsRendering; }  // its end counts as an event of the session
  void Main() override;
  Bool TestDBreak() override;  // the core has been stopped
  char const* GetThreadName() override { return "NubrixRenderingThread"; }

 private:
  void exportScene();
  void warnOfNothingToDo(uint64_t passes) const;

  RenderSession& mSession;
  int mPassLimit = 0;
  std::atomic<bool> mIsRendering{false};
};

// What a session consists of; the later ones may hold what the earlier ones own.
struct RenderSession::Parts {
  explicit Parts(RenderSession& session)
      : settings(makeSharedPtr<SynchronizedSettings>()),
        materialPool(session),
        frameBufferHandler(session),
        interactiveHandler(session) {}

  RenderFrameData frameData;
  SharedPtr<IRenderingCore> core;
  SharedPtr<SynchronizedSettings> settings;
  MaterialPool materialPool;
  AutoPtr<ObjectPool> objectPool;
  AnimationPool animationPool;
  CameraHandler cameraHandler;
  LightMixProperties lightMix;
  FrameBufferHandler frameBufferHandler;
  C4DSky sky;
  InteractiveHandler interactiveHandler;
  TeamRender::TeamRenderHandler teamRenderHandler;
  Guarded<Optional<ObjectsTranslationMap>> translationMap;
};

}
