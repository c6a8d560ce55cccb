/*
 * Renders one frame or a range of frames of a document into the request's bitmap, on a separate
 * thread while the caller waits. Main prepares settings, video posts and buffers, then goes
 * through sequence, frame and picture, each wrapped by InPhase, which opens the chosen posts
 * before the work and closes them after it. A single call record, mCall, is refilled along the way
 * and passed to the posts. Errors travel upwards as result codes, since calls into posts go
 * through Guarded.
 */
#include "cinema/src/render/RenderRun.h"

#include <algorithm>
#include <exception>

#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/Console.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeRegistry.h"
#include "cinema/Registration.h"
#include "cinema/ShaderSampling.h"
#include "cinema/VideoPostData.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/render/ImageOutput.h"
#include "cinema/src/render/SceneShare.h"

namespace {
// Parameters of the render settings.
constexpr Int32 Width = 5008, Height = 5009, FrameRange = 5016, FirstTime = 5017, LastTime = 5018, FrameRate = 5020,
                FrameStep = 5081;
constexpr Int32 CurrentFrameOnly = 1;

// Plug-in code may throw; the render then goes on with result 1. Run says when memory was missing.
Int32 Guarded(std::function<Int32()> const& call) {
  try {
    // std::bad_alloc derives from std::exception, so it has to be caught first to be counted as a
    // memory failure.
    return call();
  } catch (std::bad_alloc const&) { CountMemoryFailure(); } catch (std::exception const& failure) {
    GePrint(String("A video post failed: ") + failure.what());
  } catch (...) { GePrint("A video post failed"); }
  return RenderResult::Failed;
}

Bool IsEngine(BaseVideoPost const* post) { return (post->GetInfo() & PluginInfo::VideoPost::RenderEngine) != 0; }

// Guards gRunning, which renders on different threads change and GetStatusText reads.
std::mutex gRunningLock;
std::vector<std::shared_ptr<RenderState>> gRunning;  // oldest first

// A post whose type is not registered sorts as priority 0.
Int32 PriorityOf(BaseVideoPost const* post) {
  NodeTypeInfo const* type = FindNodeType(post->GetType());
  return type ? type->priority : 0;
}
}

Int32 RenderRun::Run(RenderRequest request) {
  if (!request.document || !request.bitmap || request.bitmap->GetWidth() < 1) return RenderResult::Failed;
  const String name = request.document->GetDocumentName().GetString();
  // Has to exist before the work starts, because the message below depends on what it has seen by
  // then. A user break prints nothing, as only Failed is looked at.
  const MemoryWatch memory(MemoryWatch::AllThreads);
  const Int32 result = Guarded([&] { return RunOnCopy(request, memory); });
  if (result == RenderResult::Failed && memory.HasFailed())
    GePrint("There was not enough memory to render \"" + name + "\".");
  return result;
}

Int32 RenderRun::RunOnCopy(RenderRequest& request, MemoryWatch const& memory) {
  // Declared before the run and therefore destroyed after it, so the document outlives the run
  // that points to it.
  NodeCore::Owned copy;
  if (!Has(request.flags, RENDERFLAGS::NoDocumentClone) && !request.isPrivateCopy) {
    copy.reset(request.document->GetClone(COPYFLAGS::Document));
    if (!copy) return RenderResult::Failed;
    request.document = static_cast<BaseDocument*>(copy.get());
  }
  RenderRun run(request, memory);
  if (!run.Start()) {
    GePrint("The render cannot begin: the system allows no more threads.");
    return RenderResult::Failed;
  }
  // Blocks until the guard object in Main sets the flag; mResult is read only after that.
  run.mIsOver.wait(false);
  run.End(true);
  return run.mResult;
}

RenderRun::RenderRun(RenderRequest& request, MemoryWatch const& memory)
    : mRequest(request),
      mMemory(memory),
      mDocument(request.document),
      mRenderData(request.document->GetActiveRenderData()),
      mSettings(request.settings),
      mRender(*this) {
  // Both callbacks hold this object, while the state is shared and can outlive it. That is why the
  // destructor tells the state that the render is gone.
  auto const report = [this](Float progress) {
    if (mRequest.hook) mRequest.hook(progress, mRequest.user);
  };
  auto const end = [this](Int32 result) {
    // Stored before ending, so that Main finds it when it replaces its own result.
    mForcedResult = result;
    End(false);
  };
  mState = std::make_shared<RenderState>(report, end, this, request.bitmap);
  // Previews are not listed, so GetStatusText does not report them.
  if (!Has(request.flags, RENDERFLAGS::PreviewRender)) {
    std::lock_guard const guard(gRunningLock);
    gRunning.push_back(mState);
  }
  mCall.document = mDocument;
  mCall.render = &mRender;
  mCall.thread = this;
  mCall.renderFlags = request.flags;
  mCall.externalRenderer = Has(request.flags, RENDERFLAGS::ExternalRender);
  mCall.netContext = request.net;
  mCall.netServer = request.netServer;
}

RenderRun::~RenderRun() {
  // The run is ended before the state is cut off from it. Erasing does nothing for a preview,
  // which was never listed.
  End(true);
  mState->RenderIsGone();
  std::lock_guard const guard(gRunningLock);
  std::erase(gRunning, mState);
}

String RenderRun::GetStatusText() {
  std::lock_guard const guard(gRunningLock);
  if (gRunning.empty()) return {};
  // The newest render speaks for all that are running.
  String const text = gRunning.back()->Get().text;
  return text.IsEmpty() ? String("Rendering") : text;
}

void RenderRun::Main() {
  // Its destructor runs on each way out of Main, the early return included. Without it RunOnCopy
  // would wait forever.
  const struct AtEnd {
    std::atomic<Bool>& isOver;
    ~AtEnd() {
      isOver = true;
      isOver.notify_all();
    }
  } atEnd{mIsOver};
  CompleteSettings(mSettings, *mRequest.bitmap, *mDocument);
  ChoosePosts();
  // Comes before the posts are notified and allocate their buffers, since AddPostEffect needs the
  // main image.
  if (!mBuffers.Create(mRequest.bitmap, mSettings, mRenderData)) return;
  BaseDraw* view = mDocument->GetRenderBaseDraw();
  if (view) view->SetRenderFrame(mRequest.bitmap->GetWidth(), mRequest.bitmap->GetHeight());

  Notify(true);
  for (BaseVideoPost* post : mPosts) {
    Guarded([&] {
      post->GetNodeData<VideoPostData>()->AllocateBuffers(post, &mRender, mDocument);
      return RenderResult::Ok;
    });
  }
  mResult = InPhase(RenderPhase::FrameSequence, [this] { return RenderSequence(); });
  Notify(false);

  if (view) view->SetRenderFrame(0, 0);
  // 0 means that no result was forced; any other value replaces what the sequence returned.
  if (mForcedResult != 0) mResult = mForcedResult;
}

void RenderRun::CompleteSettings(BaseContainer& settings, BaseBitmap const& bitmap, BaseDocument& document) {
  settings.SetInt32(Width, bitmap.GetWidth());
  settings.SetInt32(Height, bitmap.GetHeight());
  CompleteTimes(settings, document);
}

// The document's own frame range goes before the one in the settings, and 1 is the last resort.
// With 1 both times become the document's current time, so RenderSequence renders a single frame.
void RenderRun::CompleteTimes(BaseContainer& settings, BaseDocument& document) {
  if (settings.GetType(FrameRate) == DataType::None) settings.SetFloat(FrameRate, document.GetFps());
  const Int32 range = document.GetDataInstance()->GetInt32(FrameRange, settings.GetInt32(FrameRange, 1));
  if (range != CurrentFrameOnly) return;
  settings.SetTime(FirstTime, document.GetTime());
  settings.SetTime(LastTime, document.GetTime());
}

// The engine that the settings name, and every other post that both it and the post itself agree to.
void RenderRun::ChoosePosts() {
  const Int32 engineType = mSettings.GetInt32(RDATA_RENDERENGINE);
  BaseVideoPost* first = mRenderData ? mRenderData->GetFirstVideoPost() : nullptr;
  BaseVideoPost* engine = nullptr;
  // The first match in the list wins, and unlike the other posts the engine is taken even when
  // disabled.
  for (BaseVideoPost* post = first; post && !engine; post = post->GetNext()) {
    if (IsEngine(post) && post->GetType() == engineType) engine = post;
  }
  for (BaseVideoPost* post = first; post; post = post->GetNext()) {
    if (!post->GetNodeData()) continue;
    // Other engines never get in. If no engine was found, the post's own check decides alone.
    const Bool agreed = !IsEngine(post) && !post->HasBits(NodeBit::Disabled) && post->RenderEngineCheck(engineType) &&
                        (!engine || engine->RenderEngineCheck(post->GetType()));
    if (post == engine || agreed) mPosts.push_back(post);
  }
  // Stable, so posts of equal priority keep their list order: priorities 5, 0, 5 become 0, first
  // 5, second 5.
  std::stable_sort(mPosts.begin(), mPosts.end(),
                   [](auto const* a, auto const* b) { return PriorityOf(a) < PriorityOf(b); });
}

// Goes through the whole list of the render data, including posts that ChoosePosts left out. One
// that throws does not keep the next from being told.
void RenderRun::Notify(Bool start) {
  RenderNotificationData data{mDocument, &mRender, start, mCall.externalRenderer};
  for (BaseVideoPost* post = mRenderData ? mRenderData->GetFirstVideoPost() : nullptr; post; post = post->GetNext()) {
    Guarded([&] {
      post->Message(NodeMessage::RenderNotification, &data);
      return RenderResult::Ok;
    });
  }
}

Int32 RenderRun::RenderSequence() {
  const BaseTime first = mSettings.GetTime(FirstTime), last = mSettings.GetTime(LastTime);
  // -1 stands for a picture outside a numbered sequence.
  if (first == last) return RenderFrame(first, -1);

  // Rate and step are kept at 1 or more, so the loop always advances. Frames 0 to 10 with step 4
  // give 0, 4 and 8.
  const Float rate = std::max(1.0, mSettings.GetFloat(FrameRate, 30));
  const Int32 step = std::max(1, mSettings.GetInt32(FrameStep, 1));
  for (Int32 number = first.GetFrame(rate); number <= last.GetFrame(rate); number += step) {
    const Int32 result = RenderFrame(BaseTime(number, rate), number);
    if (result != RenderResult::Ok) return result;
  }
  return RenderResult::Ok;
}

Int32 RenderRun::RenderFrame(BaseTime const& time, Int32 number) {
  // The time is set before the passes run, so that they evaluate the scene for this frame.
  mDocument->SetTime(time);
  mCall.time = time;
  mCall.fps = mDocument->GetFps();
  if (mRequest.frameStarts) mRequest.frameStarts(time);
  const BUILDFLAGS flags = mCall.externalRenderer ? BUILDFLAGS::ExternalRenderer : BUILDFLAGS(0);
  if (!mDocument->ExecutePasses(this, true, true, true, flags))
    return mMemory.HasFailed() ? RenderResult::Failed : RenderResult::UserBreak;
  // Memory can also have run out although the passes reported success; such a frame is not
  // rendered.
  if (mMemory.HasFailed()) return RenderResult::Failed;

  const Int32 result = InPhase(RenderPhase::Frame, [this] { return RenderPicture(); });
  if (mMemory.HasFailed()) return RenderResult::Failed;
  const Bool isNetClient = mRequest.net && !mRequest.netServer,
             isPreview = Has(mRequest.flags, RENDERFLAGS::PreviewRender);
  // Only a finished frame of an external render is saved here, and neither previews nor net
  // clients save.
  if (result != RenderResult::Ok || !mCall.externalRenderer || isPreview || isNetClient) return result;
  return SaveRenderedImages(*mBuffers.GetMain(), mSettings, mDocument, number) ? RenderResult::Ok
                                                                               : RenderResult::Failed;
}

Int32 RenderRun::RenderPicture() {
  // The scene is built anew for each frame and released before the next one.
  mScene.reset(RayScene::Build(mDocument, mSettings, InitRenderStruct::GetThreadCount(), mState));
  if (!mScene) return RenderResult::Failed;
  mCall.vd = mScene->GetVolumeData(0);
  const Int32 result = InPhase(RenderPhase::SubFrame, [this] {
    return InPhase(RenderPhase::Render, [this] {
      return InPhase(RenderPhase::Inner, [this] {
        // Read only after the posts have been opened for the innermost phase, so a skip requested
        // until then still counts.
        if (!mState->Get().hostRenderSkipped) PaintHostImage();
        return RenderResult::Ok;
      });
    });
  });
  // Cleared before the scene goes, because it points into it.
  mCall.vd = nullptr;
  mScene.reset();
  return result;
}

void RenderRun::PaintHostImage() {
  mBuffers.Fill(mDocument->GetDataInstance()->GetVector(2112, Vector(0.35, 0.38, 0.41)));
}

// Opens the posts in order, runs the work, then closes them in the same order. A break that is
// already pending on entry opens nothing and skips the work.
Int32 RenderRun::InPhase(Int32 phase, std::function<Int32()> const& inside) {
  auto const orBreak = [this](Int32 result) {
    return result == RenderResult::Ok && TestBreak() ? RenderResult::UserBreak : result;
  };
  std::size_t opened = 0;
  Int32 result = orBreak(RenderResult::Ok);
  while (result == RenderResult::Ok && opened < mPosts.size()) {
    // The post is counted before its result is known, so one that fails to open is closed too. If
    // the second of three fails, the first two are closed, and the third is never called.
    result = orBreak(CallPost(mPosts[opened++], phase, true));
  }
  if (result == RenderResult::Ok) result = Guarded(inside);

  // What was opened is closed, whatever happened.
  for (std::size_t i = 0; i < opened; i++) {
    const Int32 closed = CallPost(mPosts[i], phase, false);
    // The first failure is kept; later ones from closing do not replace it.
    if (result == RenderResult::Ok) result = closed;
  }
  return orBreak(result);
}

Int32 RenderRun::CallPost(BaseVideoPost* post, Int32 phase, Bool open) {
  // Set again for each call, because a nested phase leaves its own values behind in the shared
  // record.
  mCall.phase = phase;
  mCall.open = open;
  return Guarded([&] { return post->GetNodeData<VideoPostData>()->Execute(post, &mCall); });
}
