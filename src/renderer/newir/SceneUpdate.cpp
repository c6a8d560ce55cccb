/*
 * Passes the changes that the tracker finds in the rendered copy on to the ray objects and
 * instances of the frame. startFrame has to come before update, which works on the frame data
 * given there, and stopFrame lets go of that data. Within update the tracker looks first; the
 * steps then work from its lists.
 */
#include "renderer/newir/SceneUpdate.h"

#include "cinema/C4DThread.h"
#include "renderer/utils/RayObjectHelpers.h"

namespace Kestal::Nubrix {

static bool isAskedToBreak(BaseThread const* thread) { return thread && thread->TestBreak(); }

void SceneUpdate::startFrame(RenderFrameData& frameData, BaseDocument& copy) {
  mFrameData = &frameData;
  mInstances.startFrame(frameData, copy);
}

void SceneUpdate::stopFrame() {
  mInstances.stopFrame();
  mCameraMappings.clear();
  mFrameData = nullptr;
}

bool SceneUpdate::update(BaseThread* thread) {
  mTracker.reset();
  mTracker.update(mFrameData->changes.deletedMaterialRayObjects);
  mCameraMappings.update(mTracker);
  mFrameData->changes.areOnlyMoves = mTracker.hasOnlyMoves();
  using Step = void (SceneUpdate::*)(BaseThread*);
  constexpr Step STEPS[] = {&SceneUpdate::removeObjects, &SceneUpdate::changeObjects, &SceneUpdate::moveObjects,
                            &SceneUpdate::changeInstances};
  // A break skips the remaining steps, and one that comes during the last step still makes the
  // result false.
  for (Step step : STEPS)
    if (!isAskedToBreak(thread)) (this->*step)(thread);
  mTracker.reset();
  return !isAskedToBreak(thread);
}

void SceneUpdate::removeObjects(BaseThread* thread) {
  for (C4DNodeUuid const& id : mTracker.removedObjects) {
    if (isAskedToBreak(thread)) return;
    mInstances.removeObject(id);
  }
  // Instances that show them make them anew.
  for (ChangeTracker::Object const& hidden : mTracker.changedHiddenObjects) mInstances.removeObject(hidden.id);
}

void SceneUpdate::changeObjects(BaseThread* thread) {
  for (auto const& [object, id] : mTracker.changedObjects) {
    if (isAskedToBreak(thread)) return;
    mInstances.updateOrCreateObject(*object, id);
  }
}

void SceneUpdate::moveObjects(BaseThread* thread) {
  for (auto const& [object, id] : mTracker.movedObjects) {
    if (isAskedToBreak(thread)) return;
    mInstances.moveObject(id, object->GetMg());
  }
}

// With A, B and C altered, A removed and B changed, the last loop is left with C. So it does not
// ask for an instance that is gone, nor update one twice. Removals run through even on a break.
void SceneUpdate::changeInstances(BaseThread* thread) {
  std::unordered_set<C4DNodeUuid> altered = findAlteredInstances();
  for (C4DNodeUuid const& id : mTracker.removedInstances) {
    mInstances.removeInstance(id);
    altered.erase(id);
  }
  for (auto const& [object, id] : mTracker.changedInstances) {
    if (isAskedToBreak(thread)) return;
    mInstances.updateOrCreateInstance(*object, id);
    altered.erase(id);
  }
  for (C4DNodeUuid const& id : altered) {
    if (isAskedToBreak(thread)) return;
    mInstances.updateOrCreateInstance(mInstances.getInstance(id), id);
  }
}

std::unordered_set<C4DNodeUuid> SceneUpdate::findAlteredInstances() const {
  std::unordered_set<C4DNodeUuid> altered;
  if (!mInstances.hasInstances()) return altered;
  auto const addInstancesOf = [&](C4DNodeUuid const& id) {
    if (auto const* const instances = mInstances.findInstancesOf(id))
      altered.insert(instances->begin(), instances->end());
  };
  // An instance of a parent shows what is below it, so the walk climbs from an altered object
  // upwards. It stops at the first object already visited: of two altered siblings, the second
  // adds just its own instances.
  std::unordered_set<BaseObject*> visited;
  for (BaseObject* object : mTracker.alteredObjects)
    for (; object && visited.insert(object).second; object = getAbove(*object)) addInstancesOf(C4DNodeUuid(object));
  for (C4DNodeUuid const& id : mTracker.removedObjects) addInstancesOf(id);
  return altered;
}

}
