#pragma once

#include "nubrixcore/Scene.h"
#include "renderer/RenderFrameData.h"
#include "renderer/utils/CameraProperties.h"

namespace Kestal::Nubrix {

// Motion samples of the frame's instances. Motion blur is not built yet: every instance keeps its one transformation.
class AnimationPool : public Noncopyable {
 public:
  void initializeAnimation(BaseDocument*, bool interactive);
  void initializeFrame(RenderFrameData&, MotionBlurProperties const&, bool interactive);
  void registerObjectInstance(ManualRayObject const&, IInstance&);
  void registerLightInstance(int, ManualRayLight const&, IInstance&) {}
  void registerGeometry(int, IGeometryGroup&) {}
  int fillAnimationData(RenderFrameData&, CameraHandler&, bool interactive);  // 0, or 6 on a break
  void clearSimulationData();
  void releaseMemory();
};

}
