#include "renderer/newir/SceneUpdate.h"

#include "cinema/C4DThread.h"

namespace Kestal::Nubrix {

namespace {

bool isAskedToBreak(BaseThread const* thread) { return thread && thread->TestBreak(); }

bool isRepresented(BaseObject* object) {
  return RenderFrameData::canHaveRayObject(object) || RenderFrameData::canHaveRayLight(object);
}

}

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
  mTracker.reset();
  mTracker.update(mFrameData->changes.deletedMaterialRayObjects);
  mCameraMappings.update(mTracker);
  relinkReplacedObjects();
  using Step = void (SceneUpdate::*)(BaseThread*);
  constexpr Step STEPS[] = {&SceneUpdate::processRemovedObjectsAndInstances, &SceneUpdate::processChangedObjects,
                            &SceneUpdate::processMovedObjects, &SceneUpdate::processNewObjectsAndInstances,
                            &SceneUpdate::processInstanceUpdates};
  for (Step step : STEPS)
    if (!isAskedToBreak(thread)) (this->*step)(thread);
  mTracker.reset();
  return !isAskedToBreak(thread);
}

// Not built yet: render instances, and objects that the host exchanged for others.
void SceneUpdate::relinkReplacedObjects() {}

void SceneUpdate::processRemovedObjectsAndInstances(BaseThread* thread) {
  for (ChangeTracker::RemovedObject const& removed : mTracker.removedObjects) {
    if (isAskedToBreak(thread)) return;
    mInstances.tryRemoveObject(removed.id);
  }
}

void SceneUpdate::processChangedObjects(BaseThread* thread) {
  for (auto const& [previous, object] : mTracker.changedObjects) {
    if (isAskedToBreak(thread)) return;
    if (isRepresented(object))
      mInstances.updateOrCreateObject(*object);
    else
      mInstances.tryRemoveObject(C4DNodeUuid(object));
  }
}

void SceneUpdate::processMovedObjects(BaseThread* thread) {
  for (auto const& [object, id] : mTracker.movedObjects) {
    if (isAskedToBreak(thread)) return;
    mInstances.moveObject(id, object->GetMg());
  }
}

void SceneUpdate::processNewObjectsAndInstances(BaseThread* thread) {
  for (auto const& [previous, object] : mTracker.newObjects) {
    if (isAskedToBreak(thread)) return;
    if (RenderFrameData::canHaveRayObject(object))
      mInstances.getOrCreateRayObject(*object);
    else if (RenderFrameData::canHaveRayLight(object))
      mInstances.getOrCreateRayLight(*object);
  }
}

void SceneUpdate::processInstanceUpdates(BaseThread*) {}
void SceneUpdate::updateParentInstances(BaseObject&, bool) {}

}
