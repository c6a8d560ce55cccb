#pragma once

#include <unordered_map>
#include <unordered_set>

#include "renderer/newir/ChangeTracker.h"

namespace Kestal::Nubrix {

// Objects whose textures are projected from a camera look different when that camera changes, goes or comes back: then
// this adds them to the changed objects of the tracker. Render thread, between the tracker's update and those who read
// its lists.
class CameraMappingUpdater {
 public:
  void update(ChangeTracker&);
  void clear();

 private:
  using Identities = std::unordered_set<C4DNodeUuid>;
  void updateCameras(ChangeTracker::Object const&);  // that the object depends on
  void forgetCameras(C4DNodeUuid const& object);

  // Both hold the same pairs, those of deleted cameras, too: undo may bring them back.
  std::unordered_map<C4DNodeUuid, Identities> mObjectsOfCamera, mCamerasOfObject;
};

}
