#include "renderer/RenderFrameData.h"

#include <mutex>

#include "cinema/C4DThread.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "renderer/Hair.h"
#include "renderer/RenderVP.h"

namespace Kestal::Nubrix {

namespace {

// The members of a host ray object that the store overwrites and puts back.
void copyGeometryMembers(RayObject& target, RayObject const& source) {
  target.link = source.link;
  target.phong = source.phong;
  target.points = source.points, target.pointCount = source.pointCount;
  target.polygons = source.polygons, target.polygonCount = source.polygonCount;
  target.edgeFlags = source.edgeFlags;
  target.normals = source.normals;
  target.visibility = source.visibility;
  target.phongAngle = source.phongAngle;
  target.uvws = source.uvws, target.uvwCount = source.uvwCount;
  target.restrictions = source.restrictions, target.restrictionCount = source.restrictionCount;
  ManualRayObject::getVfeld(target) = ManualRayObject::getVfeld(source);
}

RayObjectHandle getInstanceSource(ManualRayObject const& object) {
  RayInstance const* instance = object.getRayObject() ? object.getRayObject()->instance : nullptr;
  return {instance ? instance->source : -1};
}

}

RenderFrameData::RenderFrameData() = default;
RenderFrameData::~RenderFrameData() { clear(); }

// --- frame ---

void RenderFrameData::init(BaseVideoPost* newVideoPost, VideoPostStruct* call, BaseMaterial* newOverrideMaterial) {
  std::lock_guard lock(mLock);
  videoPost = newVideoPost;
  if (!videoPost || !videoPost->IsInstanceOf(RenderVP::PLUGIN_ID)) return;
  settings = videoPost->GetDataInstance();
  videoPostStruct = call;
  epoch = 0;
  overrideMaterial = newOverrideMaterial;
  clearRayObjectsAndLights();
  if (!registration) registration = VolumeDataInterfaceHook::registerFrameData(this);
}

void RenderFrameData::clear() {
  std::lock_guard lock(mLock);
  rendering = false;
  if (registration) VolumeDataInterfaceHook::unregisterFrameData(this);
  registration = nullptr;
  videoPost = nullptr;
  settings = nullptr;
  // Only an interactive frame has written into the host's objects; others need not ask for them.
  if (!mStoredHostData.empty() && videoPostStruct && videoPostStruct->vd)
    unhookDataInInternalRayObject(*videoPostStruct->vd);
  mStoredHostData = {};
  clearRayObjectsAndLights();
  videoPostStruct = nullptr;
  interactive = false;
  overrideMaterial = nullptr;
  epoch = 0;
}

void RenderFrameData::clearRayObjectsAndLights() {
  mObjects.clear();
  mLights.clear();
  mRetiredLights.clear();
  mMaterialAssociations.clear();
  mHairs.clear();
  mLeftBehind.clear();
  flushChanges();
}

bool RenderFrameData::isOfDocument(BaseDocument const& document) {
  std::lock_guard lock(mLock);
  return videoPostStruct && videoPostStruct->document == &document;
}

void RenderFrameData::endVideoPostThread() {
  std::lock_guard lock(mLock);
  if (videoPostStruct && videoPostStruct->thread) videoPostStruct->thread->End(false);
}

// --- objects ---

RayObjectHandle RenderFrameData::addRayObject(ManualRayObject&& object, bool isShown) {
  RayObjectHandle const handle = mObjects.getNextHandle();
  if (interactive) {
    if (RayObjectHandle const source = getInstanceSource(object); source)
      updateRayObjectInstanceFlag(source);
    else
      changes.addedRayObjects.insert(handle);
    if (isShown) changes.newRayObjects.insert(handle);
  }
  connectRayObject(handle, object);
  return mObjects.add(std::move(object));
}

void RenderFrameData::setRayObject(RayObjectHandle handle, ManualRayObject&& object) {
  if (interactive) changes.replacedRayObjects.insert(object.getUuid());
  ManualRayObject& stored = mObjects.get(handle);
  removeMaterialAssociations(handle, stored);
  stored = std::move(object);
  mLeftBehind.erase(handle);
  connectRayObject(handle, stored);
}

void RenderFrameData::removeRayObject(RayObjectHandle handle, bool updateInstanceSource) {
  ManualRayObject& stored = mObjects.get(handle);
  if (interactive) changes.rebuiltRayObjects.insert(stored.getUuid());
  removeMaterialAssociations(handle, stored);
  mHairs.erase(handle);
  mLeftBehind.erase(handle);
  RayObjectHandle const source = updateInstanceSource ? getInstanceSource(stored) : RayObjectHandle();
  hookDataToInternalRayObject(handle, RayObject());  // what it shows is freed now
  mObjects.remove(handle);
  if (source) updateRayObjectInstanceFlag(source);
}

void RenderFrameData::connectRayObject(RayObjectHandle handle, ManualRayObject& object) {
  addMaterialAssociations(handle, object);
  if (object.getRayObject() && Hair::isHair(*object.getRayObject()))
    mHairs.insert(handle);
  else
    mHairs.erase(handle);
  object.setUserData({handle.index, this});
  if (object.getRayObject()) hookDataToInternalRayObject(handle, *object.getRayObject());
}

RayObject* RenderFrameData::tryGetRawRayObject(RayObjectHandle handle) const {
  ManualRayObject const* object = mObjects.find(handle);
  return object ? object->getRayObject() : nullptr;
}

void RenderFrameData::setRayObjectTransform(RayObjectHandle handle, Matrix const& matrix) {
  if (interactive) changes.movedRayObjects.push_back(handle);
  ManualRayObject& object = mObjects.get(handle);
  object.setTransformation(*videoPostStruct->vd, matrix);
  if (object.getGeometry() && !getInstanceSource(object)) mLeftBehind.insert(handle);
}

void RenderFrameData::moveGeometry(RayObjectHandle handle) {
  if (!mLeftBehind.erase(handle)) return;
  ManualRayObject& object = mObjects.get(handle);
  object.moveGeometry();
  hookDataToInternalRayObject(handle, *object.getRayObject());  // its points are new ones
}
void RenderFrameData::moveGeometry() {
  while (!mLeftBehind.empty()) moveGeometry(*mLeftBehind.begin());
}

void RenderFrameData::setRayObjectLink(RayObjectHandle handle, BaseObject* link) {
  mObjects.get(handle).getRayObject()->link = link;
}
void RenderFrameData::setRayObjectHash(RayObjectHandle handle, Hash hash) { mObjects.get(handle).setHash(hash); }

void RenderFrameData::updateRayObjectInstanceFlag(RayObjectHandle handle) {
  ManualRayObject* object = mObjects.find(handle);
  if (object && object->getRayObject())
    object->getRayObject()->instanceMarker = object->getGeometry().getStrongCount() > 1;
}

bool RenderFrameData::canHaveRayObject(BaseObject* object) {
  return ManualRayObject::isRepresentable(object) && !object->IsInstanceOf(Oinstance) && !object->IsInstanceOf(Osky) &&
         !object->GetCache() && !object->GetDeformCache();
}

// --- lights ---

RayLightHandle RenderFrameData::addRayLight(ManualRayLight&& light) {
  if (interactive) changes.changedRayLights.insert(mLights.getNextHandle());
  return mLights.add(std::move(light));
}

void RenderFrameData::setRayLight(RayLightHandle handle, ManualRayLight&& light) {
  using Kind = ManualRayLight::Kind;
  ManualRayLight& stored = mLights.get(handle);
  Kind const former = stored.getKind(), kind = light.getKind();
  if (interactive) {
    if (kind == former && kind != Kind::Shader) {
      if (kind == Kind::Geometry) changes.updatedLightInstances.insert(C4DNodeUuid(light.getLight()->link));
    } else {
      if (former == Kind::Geometry) changes.removedLightInstances.insert(stored.getUuid());
      if (stored.getNubrixShader())
        changes.removedLightShaders.push_back({stored.getUuid(), handle, stored.getNubrixShader()});
      if (kind == Kind::Geometry || kind == Kind::Shader) changes.changedRayLights.insert(handle);
    }
  }
  if (kind == former) {
    if (stored.getNubrixShader())  // some area lights have one, too
      light.setNubrixShader(stored.getNubrixShader());
    else
      light.setNubrixInstance(stored.getNubrixInstance());
  }
  retireLight(stored);
  stored = std::move(light);
}

void RenderFrameData::removeRayLight(RayLightHandle handle) {
  if (interactive) {
    ManualRayLight& stored = mLights.get(handle);
    if (stored.getNubrixInstance())
      changes.removedLightInstances.insert(stored.getUuid());
    else if (stored.getNubrixShader())
      changes.removedLightShaders.push_back({stored.getUuid(), handle, stored.getNubrixShader()});
  }
  if (ManualRayLight* stored = mLights.find(handle)) retireLight(*stored);
  mLights.remove(handle);
}

void RenderFrameData::retireLight(ManualRayLight& light) {
  if (light.isOwned()) mRetiredLights.push_back(std::move(light));
}

RayLight* RenderFrameData::setRayLightTransform(RayLightHandle handle, Matrix const& matrix) {
  if (interactive) changes.movedRayLights.push_back(handle);
  RayLight* light = mLights.get(handle).getLight();
  light->transformation = matrix;
  light->inverse = ~matrix;
  return light;
}
void RenderFrameData::setRayLightLink(RayLightHandle handle, BaseObject* link) {
  mLights.get(handle).getLight()->link = link;
}
bool RenderFrameData::canHaveRayLight(BaseObject* object) { return object && object->IsInstanceOf(Olight); }

// --- materials ---

template<class Action> void RenderFrameData::forEachMaterial(ManualRayObject const& object, Action action) const {
  RayObject const* rayObject = object.getRayObject();
  if (!interactive || !rayObject || !videoPostStruct || !videoPostStruct->vd) return;
  for (int i = 0; i < rayObject->textureCount; ++i)
    if (TexData const* texture = VolumeData::GetTexData(rayObject, i); texture && texture->material)
      action(texture->material);
}

void RenderFrameData::addMaterialAssociations(RayObjectHandle handle, ManualRayObject& object) {
  forEachMaterial(object, [&](BaseMaterial* material) { mMaterialAssociations[material].insert(handle); });
}
void RenderFrameData::removeMaterialAssociations(RayObjectHandle handle, ManualRayObject& object) {
  forEachMaterial(object, [&](BaseMaterial* material) {
    auto const users = mMaterialAssociations.find(material);
    if (users != mMaterialAssociations.end()) users->second.erase(handle);
  });
}

Stack<BaseMaterial*> RenderFrameData::getUsedMaterials() const {
  Stack<BaseMaterial*> used;
  for (auto const& [material, users] : mMaterialAssociations)
    if (!users.empty()) used.push_back(material);
  return used;
}

void RenderFrameData::materialChanged(BaseMaterial* material) {
  if (auto const users = mMaterialAssociations.find(material); users != mMaterialAssociations.end())
    for (RayObjectHandle handle : users->second) changes.rebuiltRayObjects.insert(mObjects.get(handle).getUuid());
}
void RenderFrameData::materialDeleted(BaseMaterial* material) {
  if (auto const users = mMaterialAssociations.find(material); users != mMaterialAssociations.end())
    for (RayObjectHandle handle : users->second)
      changes.deletedMaterialRayObjects.insert(mObjects.get(handle).getUuid());
}
void RenderFrameData::objectMaterialsChanged(ManualRayObject const& object) {
  changes.rebuiltRayObjects.insert(object.getUuid());
}

// --- the host's own ray objects ---

void RenderFrameData::hookDataToInternalRayObject(RayObjectHandle handle, RayObject const& ours) {
  if (!interactive || !videoPostStruct || !videoPostStruct->vd) return;
  VolumeData const* volumeData = videoPostStruct->vd;
  int const count = VolumeDataInterfaceHook::getHostObjectCount(volumeData);
  if (mStoredHostData.size() < count) mStoredHostData.resize(count, true);
  if (handle.index >= count) return;
  RayObject* hostObject = VolumeDataInterfaceHook::getHostObject(volumeData, handle.index);
  if (!hostObject) return;

  StoredRayObjectData& record = mStoredHostData[handle.index];
  if (!record.stored) copyGeometryMembers(record.original, *hostObject);
  record.stored = true;
  copyGeometryMembers(*hostObject, ours);
}

void RenderFrameData::unhookDataInInternalRayObject(VolumeData& volumeData) {
  int const count = std::min(VolumeDataInterfaceHook::getHostObjectCount(&volumeData), mStoredHostData.size());
  for (int i = 0; i < count; ++i) {
    RayObject* hostObject = VolumeDataInterfaceHook::getHostObject(&volumeData, i);
    if (!hostObject || !mStoredHostData[i].stored) continue;
    copyGeometryMembers(*hostObject, mStoredHostData[i].original);
    mStoredHostData[i].stored = false;
  }
}

}
