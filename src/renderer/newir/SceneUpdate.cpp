#include "renderer/newir/SceneUpdate.h"

#include "cinema/C4DThread.h"

namespace Kestal::Nubrix {

void SceneUpdate::startFrame(RenderFrameData& frameData, BaseDocument& copy) {
  mFrameData = &frameData;
  mCopy = &copy;
  mInstances.startFrame(frameData, copy);
}

void SceneUpdate::stopFrame() {
  mInstances.stopFrame();
  mCameraMappings.clear();
  mFrameData = nullptr;
  mCopy = nullptr;
}

bool SceneUpdate::update(BaseThread* thread) {
  auto const mayGoOn = [thread] { return !thread || !thread->TestBreak(); };
  mTracker.reset();
  mTracker.update(mFrameData->changes.deletedMaterialRayObjects);
  mCameraMappings.update(mTracker);
  relinkReplacedObjects();
  using Step = void (SceneUpdate::*)(BaseThread*);
  constexpr Step STEPS[] = {&SceneUpdate::processRemovedObjectsAndInstances, &SceneUpdate::processChangedObjects,
                            &SceneUpdate::processMovedObjects, &SceneUpdate::processNewObjectsAndInstances,
                            &SceneUpdate::processInstanceUpdates};
  for (Step step : STEPS)
    if (mayGoOn()) (this->*step)(thread);
  mTracker.reset();
  return mayGoOn();
}

// Not built yet: the frame data stays as it is.
void SceneUpdate::relinkReplacedObjects() {}
void SceneUpdate::processRemovedObjectsAndInstances(BaseThread*) {}
void SceneUpdate::processChangedObjects(BaseThread*) {}
void SceneUpdate::processMovedObjects(BaseThread*) {}
void SceneUpdate::processNewObjectsAndInstances(BaseThread*) {}
void SceneUpdate::processInstanceUpdates(BaseThread*) {}
void SceneUpdate::updateParentInstances(BaseObject&, bool) {}

}
