#pragma once

#include <unordered_map>
#include <unordered_set>

#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// Objects whose textures are projected from a camera look different when that camera changes: then this adds them to
// the changed objects of the tracker. Render thread, between the tracker's update and those who read its lists. The
// objects are those of the rendered copy; nothing is owned.
class CameraMappingUpdater {
 public:
  void update(ChangeTracker&);
  void clear();
  bool isConsistent() const;  // both maps hold the same pairs

 private:
  std::unordered_multimap<BaseObject*, BaseObject*> mObjectsOfCamera, mCamerasOfObject;
};

}
