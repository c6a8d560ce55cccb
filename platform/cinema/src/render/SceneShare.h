#pragma once

#include <functional>
#include <mutex>

#include "cinema/BaseBitmap.h"
#include "cinema/C4DThread.h"
#include "cinema/PictureViewer.h"
#include "cinema/RayScene.h"

// What everybody outside a running render sees of it: its status, and the wish to end it. Any thread; it may outlive
// the render, whose functions and picture are then gone.
class RenderState {
 public:
  RenderState(std::function<void(Float)> report, std::function<void(Int32)> end, BaseThread const* videoPostThread,
              BaseBitmap* picture)
      : mReport(std::move(report)), mEnd(std::move(end)), mThread(videoPostThread), mPicture(picture) {}

  RenderStatus Get() const {
    std::lock_guard lock(mMutex);
    return mStatus;
  }
  template<class F> void Change(F&& change) {
    std::lock_guard lock(mMutex);
    change(mStatus);
  }
  // The picture keeps the last text, for its viewer.
  void SetText(String const& text) {
    std::lock_guard lock(mMutex);
    mStatus.text = text;
    if (mPicture) mPicture->SetData(PictureLabel::ProgressText, text);
  }
  // Tells the caller of RenderDocument, who expects to hear it on the video-post thread only.
  void Report(Float progress) const {
    if (GetCurrentThread() == mThread) mReport(progress);
  }
  void EndRender(Int32 result) const {
    std::lock_guard lock(mMutex);
    if (mEnd) mEnd(result);
  }
  void RenderIsGone() {
    std::lock_guard lock(mMutex);
    mEnd = nullptr;
    mPicture = nullptr;
  }

 private:
  mutable std::mutex mMutex;
  RenderStatus mStatus{};
  std::function<void(Float)> mReport;
  std::function<void(Int32)> mEnd;
  BaseThread const* mThread;
  BaseBitmap* mPicture;
};

// The link from volume data to its scene. Volume data of plug-ins may outlive the scene; they then find none.
struct SceneShare {
  std::atomic<RayScene*> scene = nullptr;
  RayParameters parameters{};
  Int32 threadCount = 1;
  Vector low, high;  // of everything with a size; low above high: nothing
  Matrix camera;
  std::shared_ptr<RenderState> render;
};

void RememberSceneBounds(SceneShare const& share);  // for GetSceneBounds without volume data
