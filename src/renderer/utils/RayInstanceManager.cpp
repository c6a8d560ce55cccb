#include "renderer/utils/RayInstanceManager.h"

namespace Kestal::Nubrix {

void RayInstanceManager::startFrame(RenderFrameData& frameData, BaseDocument& copy) {
  mFrameData = &frameData;
  mCopy = &copy;
}

void RayInstanceManager::stopFrame() { *this = {}; }

// --- objects ---

RayObjectHandle RayInstanceManager::getOrCreateRayObject(BaseObject& object) {
  C4DNodeUuid const id(&object);
  auto const known = mObjects.find(id);
  if (known == mObjects.end()) return createRayObject(object, id);
  RayObjectHandle const handle{known->second.handle};
  mFrameData->setRayObjectLink(handle, &object);
  return handle;
}

RayLightHandle RayInstanceManager::getOrCreateRayLight(BaseObject& object) {
  C4DNodeUuid const id(&object);
  auto const known = mObjects.find(id);
  return known == mObjects.end() ? createRayLight(object, id) : RayLightHandle{known->second.handle};
}

RayObjectHandle RayInstanceManager::createRayObject(BaseObject& object, C4DNodeUuid const& id) {
  RayObjectHandle const handle = mFrameData->addRayObject(
      ManualRayObject(*mFrameData->videoPostStruct->vd, mCopy, &object, mFrameData->overrideMaterial));
  mObjects[id] = {handle.index, ObjectRecord::Kind::RayObject};
  return handle;
}

RayLightHandle RayInstanceManager::createRayLight(BaseObject& object, C4DNodeUuid const& id) {
  RayLightHandle const handle = mFrameData->addRayLight(ManualRayLight(mCopy, &object));
  mObjects[id] = {handle.index, ObjectRecord::Kind::RayLight};
  return handle;
}

void RayInstanceManager::updateOrCreateObject(BaseObject& object) {
  using Kind = ObjectRecord::Kind;
  C4DNodeUuid const id(&object);
  Kind const kind = RenderFrameData::canHaveRayLight(&object) ? Kind::RayLight : Kind::RayObject;
  if (auto const known = mObjects.find(id); known != mObjects.end()) {
    auto const [handle, formerKind] = known->second;
    if (formerKind == kind) {
      if (kind == Kind::RayLight) return mFrameData->setRayLight({handle}, ManualRayLight(mCopy, &object));
      return mFrameData->setRayObject(
          {handle}, ManualRayObject(*mFrameData->videoPostStruct->vd, mCopy, &object, mFrameData->overrideMaterial));
    }
    tryRemoveObject(id);
  }
  if (kind == Kind::RayLight)
    createRayLight(object, id);
  else
    createRayObject(object, id);
}

bool RayInstanceManager::tryRemoveObject(C4DNodeUuid const& id) {
  auto const known = mObjects.find(id);
  if (known == mObjects.end()) return false;
  if (known->second.kind == ObjectRecord::Kind::RayLight)
    mFrameData->removeRayLight({known->second.handle});
  else
    mFrameData->removeRayObject({known->second.handle}, true);
  mObjects.erase(known);
  return true;
}

void RayInstanceManager::moveObject(C4DNodeUuid const& id, Matrix const& world) {
  auto const known = mObjects.find(id);
  if (known == mObjects.end()) return;
  if (known->second.kind == ObjectRecord::Kind::RayLight)
    mFrameData->setRayLightTransform({known->second.handle}, world);
  else
    mFrameData->setRayObjectTransform({known->second.handle}, world);
}

// --- render instances ---

// Not built yet: they show nothing.
void RayInstanceManager::createInstanceObjects(BaseObject&) {}
void RayInstanceManager::removeInstanceObjects(BaseObject&, C4DNodeUuid const&) {}
void RayInstanceManager::removeInstanceRayObject(BaseObject const&, RayObjectHandle) {}
void RayInstanceManager::removeInstanceRayLight(BaseObject const&, RayLightHandle) {}

std::unordered_set<BaseObject*> const* RayInstanceManager::getObjectInstances(BaseObject* object) const {
  auto const found = mInstancesByObject.find(object);
  return found == mInstancesByObject.end() ? nullptr : &found->second;
}

}
