#pragma once

#include <atomic>
#include <chrono>

#include "cinema/BaseContainer.h"
#include "cinema/BaseLink.h"
#include "foundation/AutoPtr.h"
#include "foundation/Guarded.h"
#include "foundation/Optional.h"
#include "kestal/Path.h"
#include "kestal/Timer.h"
#include "nubrix/C4DNodeUuid.h"
#include "nubrix/Forward.h"
#include "nubrixcore/Core.h"
#include "renderer/RenderSessionFlag.h"

namespace Kestal::Nubrix {

class EventCounter;
enum class FrameCopyFlag : int;
namespace TeamRender {
enum class StopType : int;
}

// One render-core instance with all that feeds it. Every renderer node owns a session; the plug-in owns the global one,
// which draws into the frame-buffer window. The video-post thread drives it; stop, cancel and state may be asked from
// any thread.
class RenderSession : public EnableSharedFromThis<RenderSession>, public Noncopyable {
 public:
  enum class FinalizeFlag : int { KeepCopiers = 1, ClearGlobalScene = 2 };
  enum class RenderCallbackPhase : int { SequenceStarted = 0, ScenePrepared, Rendering, FrameDone, SequenceEnded };
  using RenderCallback = Function<void(RenderSession&, float progress, RenderCallbackPhase)>;

  explicit RenderSession(bool global);
  ~RenderSession();
  static void replaceWithGlobalSession(SharedPtr<RenderSession>&, bool keepBuffers);
  bool initialize(BaseList2D* videoPost, Flags<RenderSessionFlag>, BaseContainer const&, GeMarker const* document,
                  C4DNodeUuid const& camera);
  void finalize(Flags<FinalizeFlag>);
  void updateGlobalSettings(int threadCount);  // below 1: all processors
  bool isGlobalSession() const;
  bool setPreviewConfig(IRenderingCore::MtlSceneConfig const&);
  void updatePostProcessing();

  // Frames, on the video-post thread
  void beforeFrame(BaseVideoPost*, VideoPostStruct*);
  void afterFrame();
  void reset();
  void afterSequence(VideoPostStruct const&);
  void prepareVolumeData();
  void prepareRayObjects();
  int prepareScene();  // host render result
  void setMask(int type, uint32_t value, Stack<BaseObject*> const* objects);
  void setRenderStampFromVpData();
  void setRenderStamp(String const&);
  bool renderScene(VideoPostStruct const&);
  int updateBitmap(Flags<FrameCopyFlag>);

  // Control, any thread
  void cancelRender(bool wait);
  bool tryStopRender(bool wait);
  bool endPasses();  // begins the same without waiting; false: the running pass is not over yet
  void interruptRender();
  bool continueRender();
  void ensureParsingAborted();
  bool updateInteractive(BaseThread*);
  void cleanupInteractive();

  // State
  SharedPtr<IRenderingCore> getCore() const;  // any thread; null between renders, but for the global session
  BaseThread* getRenderingThread() const;     // of this frame; breaks as soon as no picture needs what the core renders
  float getProgress();                        // 0..1, -1 unknown
  float getDenoisingProgress() const { return mDenoisingProgress; }
  bool hasPicture() const;  // the core has one of the last edit, if only a coarse one; for the thread that renders
  bool hasEnoughBitmapData() const { return mEnoughBitmapData; }
  bool isAtRest() const { return mIsAtRest; }  // interactive: the last edit is shown with all its passes
  void setAtRest(bool isAtRest) { mIsAtRest = isAtRest; }
  bool isInitialised() const { return getCore() && mInitialised; }
  bool isRendering() const;
  bool isRenderingOrParsing() const;
  bool isInteractive() const { return flags.load().has(RenderSessionFlag::Interactive); }
  bool isPreview() const { return flags.load().has(RenderSessionFlag::Preview); }
  bool isInteractiveViewport() const { return flags.load().has(RenderSessionFlag::InteractiveViewport); }
  bool isInteractiveUpdate() const;
  bool isTeamRendering() const { return mTeamRender; }
  void markTeamRenderStart() { mTeamRender = true; }
  void markTeamRenderEnd() { mTeamRender = false; }
  int64_t getFrameTotalTime() const;  // ms

  // The session keeps a weak reference; the caller keeps the returned function.
  RenderCallback addRenderCallback(RenderCallback&&);
  void callRenderCallbaks(float progress, RenderCallbackPhase);
  // A stop while they run, and may wait for whoever stops: the core begins nothing more. False: none run.
  bool stopAfterCallbacks();
  // Post-processing and light mix: what was changed in a window goes into the document, and what was edited there comes
  // into the picture. On the main thread, many changes at once.
  void scheduleFollowing();
  bool followDocument();  // main thread; false: nothing was edited
  // Main thread. Notes whose document and camera the picture has. True: others than at the last call, or one of them is
  // gone.
  bool noticeSource();
  // The last frame of a film, with the colours and the light mix that all of them have.
  bool isFilmAsRendered() const;
  bool isStopNoted() const { return mCallbackState.access()->isStopNoted; }

  void initializeTranslationMap(BaseDocument& user, BaseDocument& clone);
  Optional<GeMarker> getDocumentMarker() const {  // of the user's document; any thread
    auto const marker = mDocumentMarker.access();
    return *marker;
  }
  BaseObject* findOriginalObject(BaseDocument& user, BaseObject const*);

  std::atomic<Flags<RenderSessionFlag>> flags;
  Optional<Io::Path> exportPath;
  BaseContainer renderContainer;
  // Counts what the thread that looks after the render has to hear of: edits, the core's phases, its end, stops.
  SharedPtr<EventCounter> const events;

 private:
  struct Parts;  // RenderSessionParts.h, for the session's own sources
  AutoPtr<Parts> mParts;

 public:
  // The parts, for whoever includes their headers.
  RenderFrameData& frameData;
  SharedPtr<IRenderingCore>& core;  // for the thread that renders
  SharedPtr<SynchronizedSettings>& settings;
  MaterialPool& materialPool;
  AutoPtr<ObjectPool>& objectPool;
  AnimationPool& animationPool;
  CameraHandler& cameraHandler;
  LightMixProperties& lightMix;
  FrameBufferHandler& frameBufferHandler;
  C4DSky& sky;
  InteractiveHandler& interactiveHandler;
  TeamRender::TeamRenderHandler& teamRenderHandler;

 private:
  friend class RenderingThread;
  struct CallbackState {
    bool isCalling = false, isStopNoted = false;
  };
  using WeakRenderCallback = WeakFunction<void(RenderSession&, float, RenderCallbackPhase)>;

  void replaceThread(AutoPtr<RenderingThread>);  // waits for the former one
  void replaceCore(SharedPtr<IRenderingCore>);
  bool isThreadRunning() const;
  int prepareNormalScene();
  int preparePreviewScene();
  bool beginStop(TeamRender::StopType);
  bool finishPasses(IRenderingCore&);  // false: they are not over yet
  template<class Condition> void waitUntil(Condition);
  void cancelAndWait(IRenderingCore&);
  bool beginsEdit(Stack<int> settings);
  void endOutOfMemory();
  void endFailed(char const* reason);
  void dropExpiredCallbacks();  // under their lock

  mutable SimpleLock mThreadLock;  // guards the pointer: any thread asks whether the core renders
  mutable SimpleLock mCoreLock;    // guards the pointer
  AutoPtr<RenderingThread> mThread;
  std::atomic<bool> mInitialised{false};
  std::atomic<float> mDenoisingProgress{0};
  mutable Guarded<Optional<GeMarker>> mDocumentMarker;
  Timer mFrameTimer{1000};
  std::atomic<int64_t> mFrameTotalTime{0};
  int mPostProcessingChanges = -1;
  std::atomic<int64_t> mFilmChanges{-1};  // of the settings, until the end of the last render; -1: it was no film
  std::pair<BaseDocument const*, BaseObject const*> mSource;  // of the picture at the last question; keys
  struct {
    Stack<int> settings;
    std::chrono::steady_clock::time_point time;
  } mLastEdit;  // by the window
  std::atomic<bool> mRunning{false}, mTeamRender{false}, mEnoughBitmapData{false}, mIsAtRest{false},
      mIsFollowingScheduled{false};
  Stack<WeakRenderCallback> mRenderCallbacks;
  SimpleLock mRenderCallbacksLock;
  mutable Guarded<CallbackState> mCallbackState;
};

}
