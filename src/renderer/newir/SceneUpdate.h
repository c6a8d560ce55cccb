#pragma once

#include "renderer/newir/CameraMappingUpdater.h"
#include "renderer/newir/ChangeTracker.h"
#include "renderer/utils/RayInstanceManager.h"

namespace Kestal::Nubrix {

// Brings the ray objects and lights of the frame data up to date with the rendered copy, after that was edited and
// evaluated. Touches what has changed only. Render thread, while the core does not render.
class SceneUpdate {
 public:
  void initialize(BaseDocument& copy) { mTracker.initialize(copy); }  // main thread: the copy was made
  void startFrame(RenderFrameData&, BaseDocument& copy);              // the frame data is empty: all is new
  void stopFrame();
  bool update(BaseThread*);  // false: the thread was asked to break, and the frame data is half done

 private:
  using InstanceRayObject = std::pair<BaseObject*, RayObjectHandle>;
  using InstanceRayLight = std::pair<BaseObject*, RayLightHandle>;

  // In this order; each ends early on a break.
  void relinkReplacedObjects();
  void processRemovedObjectsAndInstances(BaseThread*);
  void processChangedObjects(BaseThread*);
  void processMovedObjects(BaseThread*);
  void processNewObjectsAndInstances(BaseThread*);
  void processInstanceUpdates(BaseThread*);

  // Render instances that show the object, directly, by way of other instances or of what it lies in, are built anew.
  void updateParentInstances(BaseObject&, bool includeObject);

  RenderFrameData* mFrameData = nullptr;
  BaseDocument* mCopy = nullptr;
  ChangeTracker mTracker;
  CameraMappingUpdater mCameraMappings;
  RayInstanceManager mInstances;

  // Of the running update
  std::unordered_set<BaseObject*> mInstancesToRebuild, mHandledInstances;
};

}
