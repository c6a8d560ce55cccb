// What changed since the last picture of an interactive render, brought into the core scene that it keeps. An identity
// whose geometry or materials changed gets all its instances anew; a moved one only moves.
#include "cinema/BaseDocument.h"
#include "renderer/MaterialPool.h"
#include "renderer/ObjectBuilder.h"
#include "renderer/RenderSession.h"

using namespace Kestal::Nubrix;

// --- objects ---

int ObjectPool::UpdateGeometryInteractive(RenderFrameData& frameData) {
  if (checkThreadBreak(frameData)) return RenderResult::UserBreak;
  IScene& scene = mSession->core->getScene();
  RenderFrameData::Changes const& changes = frameData.changes;
  mMaterialPool->clearMaterialGroupCache();
  frameData.building = true;

  // Geometry of new and of changed objects
  std::unordered_set<C4DNodeUuid> renewed = changes.rebuiltRayObjects;
  AutoAlloc<BaseDocument> scratch;
  auto const build = [&](GeometryGroupInfo& info, ManualRayObject const& source) {
    prepareGroup(info.group);
    buildObjectGeometry(*frameData.videoPostStruct, *mMaterialPool, *info.group, info.materialAssignments, source,
                        scratch);
    renewed.insert(source.getUuid());
  };
  for (RayObjectHandle handle : changes.addedRayObjects) {
    ManualRayObject const* const object = frameData.getObjects().find(handle);
    if (!object || !object->getRayObject()) continue;
    GeometryGroupInfo& info = mGeometryGroups[object->getUuid()];
    info.source = handle;
    build(info, *object);
  }
  for (C4DNodeUuid const& id : changes.replacedRayObjects) {
    auto const info = mGeometryGroups.find(id);
    if (info == mGeometryGroups.end()) continue;
    if (ManualRayObject const* const object = frameData.getObjects().find(info->second.source))
      build(info->second, *object);
  }

  // Instances
  for (RayObjectHandle handle : changes.newRayObjects) {
    ManualRayObject const* const object = frameData.getObjects().find(handle);
    if (!object) continue;
    auto const info = mGeometryGroups.find(object->getUuid());
    if (info == mGeometryGroups.end()) continue;
    info->second.instances.insert(handle);
    renewed.insert(info->first);
  }
  for (C4DNodeUuid const& id : renewed) {
    auto const info = mGeometryGroups.find(id);
    if (info == mGeometryGroups.end()) continue;
    renewInstances(frameData, id, info->second);
    if (!info->second.instances.empty()) continue;
    scene.removeGeometryGroup(info->second.group);
    mGeometryGroups.erase(info);
  }

  for (RayObjectHandle handle : changes.movedRayObjects) {
    ManualRayObject const* const object = frameData.getObjects().find(handle);
    if (object && object->getInstance()) object->getInstance()->setTransform(GetInstanceMatrix(object->getRayObject()));
  }
  frameData.building = false;
  return RenderResult::Ok;
}

void ObjectPool::renewInstances(RenderFrameData& frameData, C4DNodeUuid const& id, GeometryGroupInfo& info) {
  info.group->reset();
  std::erase_if(info.instances, [&](RayObjectHandle handle) {
    ManualRayObject const* const object = frameData.getObjects().find(handle);
    return !object || !(object->getUuid() == id);
  });
  ObjectBuildData data;
  data.videoPost = frameData.videoPostStruct;
  data.materialPool = mMaterialPool;
  data.animationPool = &mAnimationPool;
  for (RayObjectHandle handle : info.instances) {
    ManualRayObject const& object = frameData.getRayObject(handle);
    applyCompositingTag(object);

    // Instances share the materials of their source, unless it has none.
    RayInstance const* const instance = object.getRayObject()->instance;
    RayObject const* const source = instance ? frameData.tryGetRawRayObject({instance->source}) : nullptr;
    bool const hasOwnMaterials = source && !source->textureCount;
    Assignments const own = hasOwnMaterials ? Assignments(*frameData.videoPostStruct->vd, object) : Assignments();
    IInstance& added = addObjectInstance(data, *info.group, object, hasOwnMaterials ? own : info.materialAssignments);
    object.setInstance(&added, info.group);
  }
}

// --- lights ---

void ObjectPool::UpdateLightsInteractive(RenderFrameData& frameData) {
  using Kind = ManualRayLight::Kind;
  IScene& scene = mSession->core->getScene();
  RenderFrameData::Changes const& changes = frameData.changes;
  for (auto const& removed : changes.removedLightShaders) scene.removeLightShader(removed.shader);

  std::unordered_set<C4DNodeUuid> renewed = changes.updatedLightInstances;
  renewed.insert(changes.removedLightInstances.begin(), changes.removedLightInstances.end());
  for (RayLightHandle handle : changes.changedRayLights) {
    ManualRayLight const* const light = frameData.getLights().find(handle);
    if (!light) continue;
    if (light->getKind() == Kind::Shader) addShaderLight(*light);
    if (light->getKind() != Kind::Geometry) continue;
    mLightGroups[light->getUuid()].instances.insert(handle);
    renewed.insert(light->getUuid());
  }
  for (C4DNodeUuid const& id : renewed) {
    auto const info = mLightGroups.find(id);
    if (info == mLightGroups.end()) continue;
    renewInstances(frameData, id, info->second);
    if (!info->second.instances.empty()) continue;
    if (info->second.group) scene.removeGeometryGroup(info->second.group);
    mLightGroups.erase(info);
  }

  for (RayLightHandle handle : changes.movedRayLights) {
    ManualRayLight const* const light = frameData.getLights().find(handle);
    if (!light) continue;
    if (IInstance* const instance = light->getNubrixInstance()) instance->setTransform(getLightTransform(*light));
    if (ILightShader* const shader = light->getNubrixShader()) {
      scene.removeLightShader(shader);
      addShaderLight(*light);
    }
  }
}

void ObjectPool::renewInstances(RenderFrameData& frameData, C4DNodeUuid const& id, LightGroupInfo& info) {
  std::erase_if(info.instances, [&](RayLightHandle handle) {
    ManualRayLight const* const light = frameData.getLights().find(handle);
    return !light || light->getKind() != ManualRayLight::Kind::Geometry || !(light->getUuid() == id);
  });
  bool isFirst = true;
  for (RayLightHandle handle : info.instances) {
    ManualRayLight const& light = frameData.getRayLight(handle);
    if (std::exchange(isFirst, false))
      buildGeometryLight(info.group, frameData, light, nullptr);  // empties the group first
    else if (info.group)
      addLightInstance(*info.group, light);
  }
}
