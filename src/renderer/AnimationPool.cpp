#include "renderer/AnimationPool.h"

namespace Kestal::Nubrix {

void AnimationPool::initializeAnimation(BaseDocument*, bool) {}
void AnimationPool::initializeFrame(RenderFrameData&, MotionBlurProperties const&, bool) {}
void AnimationPool::registerObjectInstance(ManualRayObject const&, IInstance&) {}
int AnimationPool::fillAnimationData(RenderFrameData&, CameraHandler&, bool) { return 0; }
void AnimationPool::clearSimulationData() {}
void AnimationPool::releaseMemory() {}

}
