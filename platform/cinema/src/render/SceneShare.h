#pragma once

#include <functional>
#include <mutex>

#include "cinema/RayScene.h"

// What everybody outside a running render sees of it: its status, and the wish to end it. Any thread.
struct RenderState {
  RenderStatus Get() const {
    std::lock_guard lock(mutex);
    return status;
  }
  template<class F> void Change(F&& change) {
    std::lock_guard lock(mutex);
    change(status);
  }

  std::function<void(Float)> reportProgress;  // set before the render starts; tells the caller of RenderDocument
  std::function<void(Int32)> endRender;       // likewise; the result that RenderDocument is to return

 private:
  mutable std::mutex mutex;
  RenderStatus status{};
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

void RememberSceneBounds(const SceneShare& share);  // for GetSceneBounds without volume data
