#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <vector>

#include "cinema/C4DThread.h"
#include "cinema/Memory.h"
#include "cinema/Render.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "cinema/src/render/RenderBuffers.h"

class RayScene;
class RenderState;

struct RenderRequest {
  BaseDocument* document = nullptr;
  BaseContainer settings;
  RenderProgressHook hook = nullptr;
  void* user = nullptr;
  BaseBitmap* bitmap = nullptr;
  RENDERFLAGS flags = RENDERFLAGS(0);
  BaseThread* thread = nullptr;     // its break ends the render
  NetRenderContext* net = nullptr;  // see VideoPostStruct
  Bool netServer = false;
  Bool isPrivateCopy = false;  // the document was made for this render, although its flags ask for a copy
  std::function<void(BaseTime const&)> frameStarts;  // on the video-post thread
};

// One render call. The object is the video-post thread: all render calls of video posts run on it, while the caller
// waits in Run.
class RenderRun final : public C4DThread {
 public:
  static Int32 Run(RenderRequest request);  // a RenderResult
  // The settings as they hold for one render: size of the picture, frame rate, and one time when only one frame is
  // rendered.
  static void CompleteSettings(BaseContainer& settings, BaseBitmap const& bitmap, BaseDocument& document);
  static void CompleteTimes(BaseContainer& settings, BaseDocument& document);
  // What the newest one is doing, previews aside; empty: nothing renders.
  static String GetStatusText();

 private:
  friend class Render;
  static Int32 RunOnCopy(RenderRequest& request, MemoryWatch const& memory);
  RenderRun(RenderRequest& request, MemoryWatch const& memory);
  ~RenderRun() override;
  void Main() override;
  char const* GetThreadName() override { return "Video post"; }
  Bool TestDBreak() override { return mRequest.thread && mRequest.thread->TestBreak(); }

  void ChoosePosts();
  void Notify(Bool start);
  Int32 RenderSequence();
  Int32 RenderFrame(BaseTime const& time, Int32 number);
  Int32 RenderPicture();
  void PaintHostImage();
  // Opens a phase, does what lies inside, closes it; the first result that is not 0 counts.
  Int32 InPhase(Int32 phase, std::function<Int32()> const& inside);
  Int32 CallPost(BaseVideoPost* post, Int32 phase, Bool open);

  RenderRequest& mRequest;
  MemoryWatch const& mMemory;  // a picture that memory ran out for is not saved: it may lack something
  BaseDocument* mDocument;
  RenderData* mRenderData;
  BaseContainer mSettings;
  std::vector<BaseVideoPost*> mPosts;  // by priority
  RenderBuffers mBuffers;
  std::unique_ptr<RayScene> mScene;  // from before the sub-frame opens until it has closed
  std::shared_ptr<RenderState> mState;
  Render mRender;
  VideoPostStruct mCall;
  std::atomic<Int32> mForcedResult = 0;  // from EndHostRender
  Int32 mResult = RenderResult::Failed;  // until it is known
  std::atomic<Bool> mIsOver = false;     // Main has done all
};
