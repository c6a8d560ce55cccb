#include "renderer/utils/RayInstanceManager.h"

namespace Kestal::Nubrix {

void RayInstanceManager::startFrame(RenderFrameData& frameData, BaseDocument& copy) {
  mFrameData = &frameData;
  mCopy = &copy;
}

void RayInstanceManager::stopFrame() { *this = {}; }

// Not built yet: no object has a ray object.
RayObjectHandle RayInstanceManager::getOrCreateRayObject(BaseObject&) { return {}; }
RayLightHandle RayInstanceManager::getOrCreateRayLight(BaseObject&) { return {}; }
void RayInstanceManager::updateOrCreateObject(BaseObject&) {}
bool RayInstanceManager::tryRemoveObject(C4DNodeUuid const&) { return false; }
void RayInstanceManager::moveObject(C4DNodeUuid const&, Matrix const&) {}
void RayInstanceManager::createInstanceObjects(BaseObject&) {}
void RayInstanceManager::removeInstanceObjects(BaseObject&, C4DNodeUuid const&) {}
void RayInstanceManager::removeInstanceRayObject(BaseObject const&, RayObjectHandle) {}
void RayInstanceManager::removeInstanceRayLight(BaseObject const&, RayLightHandle) {}

std::unordered_set<BaseObject*> const* RayInstanceManager::getObjectInstances(BaseObject* object) const {
  auto const found = mInstancesByObject.find(object);
  return found == mInstancesByObject.end() ? nullptr : &found->second;
}

}
