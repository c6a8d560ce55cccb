#pragma once

#include "renderer/newir/CameraMappingUpdater.h"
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
  // In this order; each ends early on a break.
  void removeObjects(BaseThread*);
  void changeObjects(BaseThread*);
  void moveObjects(BaseThread*);
  void changeInstances(BaseThread*);

  std::unordered_set<C4DNodeUuid> findAlteredInstances() const;  // that show something else, or elsewhere

  RenderFrameData* mFrameData = nullptr;
  ChangeTracker mTracker;
  CameraMappingUpdater mCameraMappings;
  RayInstanceManager mInstances;
};

}
