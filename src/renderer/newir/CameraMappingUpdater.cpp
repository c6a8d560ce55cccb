/*
 * Keeps a two-way table of objects and the cameras that their texture tags link to, and reports
 * the users of an altered camera as changed. update reads the users from the table as it was, then
 * renews the entries of removed and changed objects, and tells the tracker last.
 */
#include "renderer/newir/CameraMappingUpdater.h"

#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "utils/TextureTagParameters.h"

namespace Kestal::Nubrix {

void CameraMappingUpdater::clear() {
  mObjectsOfCamera.clear();
  mCamerasOfObject.clear();
}

void CameraMappingUpdater::update(ChangeTracker& tracker) {
  // Who looks different because of a camera, and is not in the lists yet
  Identities dependent;
  auto const addUsers = [&](C4DNodeUuid const& camera) {
    auto const users = mObjectsOfCamera.find(camera);
    if (users != mObjectsOfCamera.end()) dependent.insert(users->second.begin(), users->second.end());
  };
  if (!mObjectsOfCamera.empty()) {
    for (auto const* list : {&tracker.changedObjects, &tracker.movedObjects, &tracker.changedHiddenObjects})
      for (ChangeTracker::Object const& camera : *list) addUsers(camera.id);
    for (C4DNodeUuid const& camera : tracker.removedObjects) addUsers(camera);
  }

  for (C4DNodeUuid const& object : tracker.removedObjects) forgetCameras(object);
  for (auto const* list : {&tracker.changedObjects, &tracker.changedInstances, &tracker.changedHiddenObjects})
    for (ChangeTracker::Object const& object : *list) {
      updateCameras(object);
      // The tracker lists it already.
      dependent.erase(object.id);
    }
  // Waits until the loops are through, since addChangedObject appends to the very lists that they
  // walk.
  for (C4DNodeUuid const& object : dependent) tracker.addChangedObject(object);
}

void CameraMappingUpdater::updateCameras(ChangeTracker::Object const& object) {
  if (!mCamerasOfObject.empty()) forgetCameras(object.id);
  // An object without a texture tag takes the cameras of the nearest one above that has one. If
  // there is none up to the top, it gets no entries.
  BaseObject* owner = object.object;
  while (owner && !owner->GetTag(NodeType::TextureTag)) owner = getAbove(*owner);
  for (BaseTag* tag = owner ? owner->GetFirstTag() : nullptr; tag; tag = tag->GetNext()) {
    if (!tag->IsInstanceOf(NodeType::TextureTag)) continue;
    BaseObject* const camera = tag->GetDataInstance()->GetObjectLink(TextureParameter::Camera, owner->GetDocument());
    if (!camera) continue;
    C4DNodeUuid const id(camera);
    mObjectsOfCamera[id].insert(object.id);
    mCamerasOfObject[object.id].insert(id);
  }
}

void CameraMappingUpdater::forgetCameras(C4DNodeUuid const& object) {
  auto const cameras = mCamerasOfObject.find(object);
  if (cameras == mCamerasOfObject.end()) return;
  for (C4DNodeUuid const& camera : cameras->second) {
    auto const users = mObjectsOfCamera.find(camera);
    // Needs no check for a missing camera, because both maps hold the same pairs. Emptied sets are
    // erased, so that update can skip its search when no camera is in use.
    users->second.erase(object);
    if (users->second.empty()) mObjectsOfCamera.erase(users);
  }
  mCamerasOfObject.erase(cameras);
}

}
