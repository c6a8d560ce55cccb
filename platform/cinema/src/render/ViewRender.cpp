/*
 * Renders a private clone of a document on this object's own thread into a bitmap as large as the
 * view, and lets the view show that bitmap. Begin prepares clone and bitmap on the main thread and
 * starts Main, which fills in a request, runs it and then posts Finish back to the main thread.
 * Finish waits for the thread, frees the clone and shows the picture unless the scene changed
 * meanwhile. The running thread uses clone and bitmap until then, which is why Begin refuses or
 * waits while mActive is set.
 */
#include "cinema/src/render/ViewRender.h"

#include <utility>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/Console.h"
#include "cinema/MainLoop.h"
#include "cinema/RenderData.h"
#include "cinema/src/HostState.h"
#include "cinema/src/render/RenderRun.h"

// The frame's right and bottom are the last pixels inside: 0 to 639 is 640 wide.
static std::pair<Int32, Int32> GetSize(BaseDraw const& view) {
  Int32 left, top, right, bottom;
  view.GetFrameScreen(&left, &top, &right, &bottom);
  return {right - left + 1, bottom - top + 1};
}

ViewRender& ViewRender::Get() {
  static ViewRender render;
  return render;
}
ViewRender::~ViewRender() { EndAndWait(); }

Bool ViewRender::Begin(BaseDocument* document, std::optional<ViewPart> part) {
  constexpr Int32 frameRange = 5016, currentFrame = 1;
  BaseDraw* const view = document ? document->GetActiveView() : nullptr;
  RunRequestedUpdate();  // what was edited so far is in the picture and must not end it
  // A render of a changed scene is waited for and replaced; one that is still valid makes Begin
  // return false.
  if (mActive && mIsOutdated) EndAndWait();
  if (mActive || !view || !view->IsOpenView(document)) return false;

  mBitmap.reset(BaseBitmap::Alloc());
  auto const [width, height] = GetSize(*view);
  if (!mBitmap || mBitmap->Init(width, height) != 1) return false;
  mPart = part;
  if (part) mRegion = *part;
  mDocument = document->GetClone(COPYFLAGS::Document);
  if (!mDocument) return false;
  mDocument->GetDataInstance()->SetInt32(frameRange, currentFrame);

  // The picture shows what the view shows, also beside the part that a final render would have.
  Int32 left, top, right, bottom;
  view->SafeFrameRect(&left, &top, &right, &bottom);
  mDocument->GetActiveView()->UseForRendering();
  mDocument->GetActiveView()->SetRenderSafeFrame(right - left + 1, bottom - top + 1);
  mView.SetLink(view);
  ++mRun;
  mIsOutdated = false;
  mShownChange = mBitmap->GetChangeCount();
  mActive = Start();
  if (!mActive) BaseList2D::Free(mDocument);
  return mActive;
}

Bool ViewRender::BeginRegion(BaseDocument* document) {
  BaseDraw const* const view = document ? document->GetActiveView() : nullptr;
  if (!view) return false;
  auto const [width, height] = GetSize(*view);
  // Also false after the view has become smaller than the remembered part.
  Bool const isInView = mRegion.right >= mRegion.left && mRegion.right < width && mRegion.bottom < height;
  return Begin(document, isInView ? mRegion : ViewPart{width / 4, height / 4, width * 3 / 4, height * 3 / 4});
}

Bool ViewRender::SwitchRegion(BaseDocument* document) {
  mIsRegionOn = !mIsRegionOn;
  return mIsRegionOn ? BeginRegion(document) : (Break(), true);
}

// Once the host has done what the change asks for.
void ViewRender::RepeatRegion() {
  // Several changes before the posted call runs lead to a single restart; the flag is cleared
  // there before the region begins.
  if (!mIsRegionOn || std::exchange(mIsRepeated, true)) return;
  PostToMainThread([this] {
    mIsRepeated = false;
    auto* const view = static_cast<BaseDraw*>(mView.ForceGetLink());
    if (mIsRegionOn && view) BeginRegion(view->GetDocument());
  });
}

Bool ViewRender::Break() {
  if (!mActive) return false;
  End(false);
  return true;
}

void ViewRender::Forget(BaseDocument& changed) {
  for (Int32 i = 0; i < changed.GetViewCount(); ++i)
    if (BaseDraw* const view = changed.GetView(i); view->ShowsRendered()) view->ShowRendered(nullptr);
  auto const* const view = static_cast<BaseDraw*>(mView.ForceGetLink());
  if (view && view->GetDocument() == &changed) RepeatRegion();
  // When the view no longer exists, the render ends whichever document changed.
  if (!mActive || (view && view->GetDocument() != &changed)) return;
  mIsOutdated = true;
  // Does not wait: mActive stays set until Finish runs, or until Begin clears it through
  // EndAndWait.
  End(false);
}

void ViewRender::EndAndWait() {
  End(true);
  BaseList2D::Free(mDocument);
  mActive = false;
}

void ViewRender::Main() {
  RenderData const* const renderData = mDocument->GetActiveRenderData();
  RenderRequest request;
  request.document = mDocument;
  request.settings = renderData ? renderData->GetData() : BaseContainer();
  request.bitmap = mBitmap.get();
  request.thread = this;
  request.isPrivateCopy = true;
  if (mIsRegionOn) request.flags = RENDERFLAGS::InteractiveRegion;
  if (mPart) {
    constexpr Int32 regionOn = 7004, left = 7005, top = 7006, right = 7007, bottom = 7008;  // from each border
    request.settings.SetBool(regionOn, true);
    request.settings.SetInt32(left, mPart->left);
    request.settings.SetInt32(top, mPart->top);
    // The settings count from the right border: with a width of 800, right = 599 becomes 200.
    request.settings.SetInt32(right, mBitmap->GetWidth() - 1 - mPart->right);
    request.settings.SetInt32(bottom, mBitmap->GetHeight() - 1 - mPart->bottom);
  }
  if (RenderRun::Run(std::move(request)) == RenderResult::Failed) GePrint("Rendering to the view failed");
  // The number goes along because another render may have begun before the main thread gets here;
  // Finish then ignores the call.
  PostToMainThread([run = mRun] { Get().Finish(run); });
}

void ViewRender::Finish(Int32 run) {
  if (!mActive || run != mRun) return;  // ended since
  EndAndWait();
  if (!mIsOutdated) Show();
}

void ViewRender::ShowProgress() {
  if (mActive && !mIsOutdated && mBitmap->GetChangeCount() != mShownChange) Show();
}

void ViewRender::Show() {
  auto* const view = static_cast<BaseDraw*>(mView.ForceGetLink());
  // A bitmap of another size than the view now has is not shown, and its render is ended.
  if (!view || GetSize(*view) != std::pair(mBitmap->GetWidth(), mBitmap->GetHeight())) return End(false);
  mShownChange = mBitmap->GetChangeCount();
  view->ShowRendered(mBitmap.get());
}
