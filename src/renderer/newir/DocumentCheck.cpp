#include "renderer/newir/DocumentCheck.h"

#include "plugin/PluginIds.h"
#include "renderer/InteractiveViewport.h"
#include "renderer/utils/CameraHandler.h"
#include "utils/Logging.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

namespace {

ObjectPlace getPlace(BaseObject const& object) { return {C4DNodeUuid(object.GetUp()), C4DNodeUuid(object.GetPred())}; }

}

void DocumentCheck::rememberObject(BaseObject& user, C4DNodeUuid const& id, NodeSynchronizationFlags flags) {
  mObjects[id] = {ObjectDirtyInfo(user, flags), user.GetUp(), user.GetPred(), true};
}

void DocumentCheck::rememberMaterial(BaseMaterial& user) { mMaterials.insert_or_assign(&user, MaterialInfo(user)); }

void DocumentCheck::rememberEditorCamera(BaseObject& camera, NodeSynchronizationFlags flags) {
  mEditorCamera = &camera;
  mEditorCameraDirty = ObjectDirtyInfo(camera, flags);
}

void DocumentCheck::clear() { *this = {}; }

DocumentEdits DocumentCheck::findEdits(BaseDocument& user, CameraHandler& cameras) {
  DocumentEdits edits;
  mSynchronization = getIrSynchronizationFlags(user);
  try {
    checkCamera(edits, cameras);
    checkObjects(edits, user);
    checkMaterials(edits, user);
  } catch (std::exception const& failure) {
    reportWarning("The interactive render misses some of the last changes: " + String::fromAscii(failure.what()));
  }
  return edits;
}

void DocumentCheck::checkCamera(DocumentEdits& edits, CameraHandler& cameras) {
  InteractiveViewport::FollowedCamera const camera = InteractiveViewport::getCamera();
  if (!camera.object) return;
  if (camera.isEditorCamera) {
    ObjectDirtyInfo const dirty(*camera.object, mSynchronization);
    if (camera.object != mEditorCamera || dirty != mEditorCameraDirty) {
      edits.objects.push_back(InteractiveOperation::createCameraUpdate(*camera.object));
      rememberEditorCamera(*camera.object, mSynchronization);
    }
  }
  auto& followed = static_cast<CameraObject&>(*camera.object);
  if (!cameras.isDirty(followed)) return;
  cameras.overrideCamera(followed);
  edits.cameraChanged = true;
}

void DocumentCheck::checkObjects(DocumentEdits& edits, BaseDocument& user) {
  for (auto& [id, info] : mObjects) info.seen = false;
  for (Detail::C4DNodeIterator<BaseObject> object(user.GetFirstObject()); object; ++object)
    checkObject(edits, **object);
  for (auto info = mObjects.begin(); info != mObjects.end();) {
    if (info->second.seen) {
      ++info;
      continue;
    }
    edits.objects.push_back(InteractiveOperation::createRemoval(info->first));
    info = mObjects.erase(info);
  }
}

void DocumentCheck::checkObject(DocumentEdits& edits, BaseObject& object) {
  C4DNodeUuid const id(&object);
  ObjectDirtyInfo const dirty(object, mSynchronization);
  auto const [entry, isNew] = mObjects.try_emplace(id);
  ObjectInfo const former = std::exchange(entry->second, {dirty, object.GetUp(), object.GetPred(), true});
  if (isNew)
    edits.objects.push_back(InteractiveOperation::createInsert(object, id, getPlace(object), mSynchronization));
  else if (dirty.data != former.dirty.data || dirty.animation != former.dirty.animation)
    edits.objects.push_back(InteractiveOperation::createChange(object, id, getPlace(object), mSynchronization));
  else if (dirty.matrix != former.dirty.matrix)
    edits.objects.push_back(InteractiveOperation::createMoveAndCheck(object, id, getPlace(object)));
  else if (object.GetUp() != former.parent || object.GetPred() != former.predecessor)
    edits.objects.push_back(InteractiveOperation::createHierarchyCheck(id, getPlace(object)));
}

void DocumentCheck::checkMaterials(DocumentEdits& edits, BaseDocument& user) {
  // Another material may have got the address of a deleted one.
  std::erase_if(mMaterials, [&](auto const& entry) {
    auto const& [material, info] = entry;
    if (info.link.GetLink(&user) == material) return false;
    edits.materials.push_back(MaterialOperation::createRemoval(material, info));
    return true;
  });
  for (BaseMaterial* material = user.GetFirstMaterial(); material; material = material->GetNext()) {
    auto const [entry, isNew] = mMaterials.try_emplace(material);
    uint32_t const steps = material->GetDirty(Dirty::Data) - entry->second.dirty;  // one alone is no edit
    if (isNew)
      edits.materials.push_back(MaterialOperation::createInsert(*material, entry->second));
    else if (steps > 1)
      edits.materials.push_back(MaterialOperation::createChange(*material, entry->second));
  }
}

}
