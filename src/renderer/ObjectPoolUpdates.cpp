// What changed since the last picture of an interactive render, brought into the core scene that it keeps. An identity
// whose geometry or materials changed gets all its instances anew; what is new comes beside them, what moved only
// moves.
#include "renderer/AnimationPool.h"
#include "renderer/MaterialPool.h"
#include "renderer/ObjectBuilder.h"
#include "renderer/RenderSession.h"

using namespace Kestal::Nubrix;

// --- objects ---

int ObjectPool::UpdateGeometryInteractive(RenderFrameData& frameData) {
  // Asked before anything is touched, so a break at this point leaves the scene as it was.
  if (checkThreadBreak(frameData)) return RenderResult::UserBreak;
  BuildingMark const building(frameData.building);
  mMaterialPool->clearMaterialGroupCache();
  RenderFrameData::Changes const& changes = frameData.changes;

  // Identities that get geometry, and all that get their instances anew
  std::unordered_set<C4DNodeUuid> reshaped = changes.replacedRayObjects;
  for (RayObjectHandle handle : changes.addedRayObjects) {
    ManualRayObject const* const object = frameData.getObjects().find(handle);
    if (!object || !object->getRayObject()) continue;
    // Makes the record if there is none. As its source is set here, the loop over the new objects
    // finds the record and leaves the source alone.
    GeometryGroupInfo& info = mGeometryGroups[object->getUuid()];
    info.source = handle;
    // One that only its instances show may have the handle under which it was shown itself.
    if (!changes.newRayObjects.contains(handle)) info.instances.erase(handle);
    reshaped.insert(object->getUuid());
  }
  std::unordered_set<C4DNodeUuid> renewed = changes.rebuiltRayObjects;
  renewed.insert(reshaped.begin(), reshaped.end());
  // Has to run before the loops below, which test mLightShapes to keep such shapes out of
  // `missing`.
  updateLightShapes(frameData, renewed);

  Kestal::Stack<RayObjectHandle> missing;  // in the core
  for (RayObjectHandle handle : changes.newRayObjects) {
    ManualRayObject const* const object = frameData.getObjects().find(handle);
    if (!object || !object->getRayObject()) continue;
    auto const [info, isNew] = mGeometryGroups.try_emplace(object->getUuid());
    info->second.instances.insert(handle);
    if (isNew) {  // its source was there without being shown
      if (RayInstance const* const instance = object->getRayObject()->instance)
        info->second.source = {instance->source};
      reshaped.insert(info->first);
      renewed.insert(info->first);
    }
    // A renewed identity adds its whole set of instances further down, so adding the handle here
    // too would put it in twice. With three instances in place and one new, an identity that is
    // not renewed adds one, a renewed one four.
    if (!renewed.contains(info->first) && !mLightShapes.contains(info->first)) missing.push_back(handle);
  }
  // Pointers into the map stay valid: an unordered_map does not move its elements, and renewGroup
  // erases just the record for which it returns false, which is not pushed.
  Kestal::Stack<GeometryGroupInfo*> stale;
  for (C4DNodeUuid const& id : renewed) {
    auto const info = mGeometryGroups.find(id);
    // `id` refers to the set and not to the key in the map, so it survives the erasing in
    // renewGroup. After false, `info` is dangling and must not be used.
    if (info == mGeometryGroups.end() || !renewGroup(frameData, id, info->second)) continue;
    if (reshaped.contains(id) && frameData.hasRayObject(info->second.source)) stale.push_back(&info->second);
    if (!mLightShapes.contains(id))
      for (RayObjectHandle handle : info->second.instances) missing.push_back(handle);
  }

  // Geometry, then the instances with their materials
  for (GeometryGroupInfo const* info : stale) frameData.moveGeometry(info->source);
  VideoPostStruct& call = *frameData.videoPostStruct;
  ObjectBuilder builder(mSession->core->getScheduler(), call.vd->GetThreadCount(),
                        [&] { return checkThreadBreak(frameData) || !frameData.building; });
  // Workers do not share a record here, since an identity occurs once in `renewed` and so once in
  // `stale`.
  if (!builder.run(stale.size(), [&](int item, BaseDocument* scratch) {
        GeometryGroupInfo& info = *stale[item];
        buildObjectGeometry(call, *mMaterialPool, *info.group, info.materialAssignments,
                            frameData.getRayObject(info.source), scratch);
      }))
    return RenderResult::UserBreak;
  InstanceSources const sources{&call, mMaterialPool, &mAnimationPool};
  // Waits for the run above, because the instances take the material assignments that it filled.
  if (!builder.run(missing.size(), [&](int item, BaseDocument*) {
        ManualRayObject const& object = frameData.getRayObject(missing[item]);
        // Looked up with find, because operator[] could insert while other workers read. The
        // result needs no check: handles in `missing` got their record above.
        GeometryGroupInfo const& info = mGeometryGroups.find(object.getUuid())->second;
        RayInstance const* const instance = object.getRayObject()->instance;
        addObjectInstance(sources, *info.group, object,
                          instance ? frameData.tryGetRawRayObject({instance->source}) : nullptr,
                          info.materialAssignments);
      }))
    return RenderResult::UserBreak;

  // Places of the others
  std::unordered_set<RayObjectHandle> placed;
  // Passes over objects without an instance in the core. Through `placed`, an object that is in
  // the moved list and also met in the full walk is set once.
  auto const place = [&](RayObjectHandle handle, ManualRayObject const* object) {
    if (!object || !object->getInstance() || !placed.insert(handle).second) return;
    object->getInstance()->setTransform(GetInstanceMatrix(object->getRayObject()));
    mAnimationPool.registerObjectInstance(*object, *object->getInstance());
  };
  bool const moveAll = mAnimationPool.hasOtherMotion();
  // Instances added in this call are marked as done, so `place` passes over them. The set is
  // filled only when something is to be placed.
  if (moveAll || !changes.movedRayObjects.empty()) placed.insert(missing.begin(), missing.end());
  for (RayObjectHandle handle : changes.movedRayObjects) place(handle, frameData.getObjects().find(handle));
  if (moveAll)
    for (auto const& [handle, object] : frameData.getObjects()) place(handle, &object);
  return RenderResult::Ok;
}

// Objects that show the shape of a light are not rendered themselves. `renewed` gets those that became one, or ceased.
void ObjectPool::updateLightShapes(RenderFrameData& frameData, std::unordered_set<C4DNodeUuid>& renewed) {
  RenderFrameData::Changes const& changes = frameData.changes;
  // Which objects are shapes is read from the lights. With no change noted there, the former set
  // stands and the walk over the lights is saved.
  if (changes.changedRayLights.empty() && changes.updatedLightInstances.empty() &&
      changes.removedLightInstances.empty() && changes.removedLightShaders.empty())
    return;
  std::unordered_set<C4DNodeUuid> shapes;
  for (BaseObject* shape : findLightShapes(frameData)) shapes.insert(C4DNodeUuid(shape));
  // Identities found in just one of the two sets are renewed. From {A, B} to {B, C}, that is A,
  // which ceased, and C, which became one; B stays as it is.
  for (C4DNodeUuid const& id : mLightShapes)
    if (!shapes.contains(id)) renewed.insert(id);
  for (C4DNodeUuid const& id : shapes)
    if (!mLightShapes.contains(id)) renewed.insert(id);
  // Stored last, since the comparison above needs the former set.
  mLightShapes = std::move(shapes);
}

// The group without instances, for all that it still has to show; false: nothing, and it is gone.
bool ObjectPool::renewGroup(RenderFrameData& frameData, C4DNodeUuid const& id, GeometryGroupInfo& info) {
  // A handle may be gone, or stand for an object of another identity by now; both are dropped.
  // Those that stay lose their instance pointer, so that nothing later moves an instance that is
  // no longer there.
  std::erase_if(info.instances, [&](RayObjectHandle handle) {
    ManualRayObject const* const object = frameData.getObjects().find(handle);
    if (!object || !(object->getUuid() == id)) return true;
    object->setInstance(nullptr, nullptr);
    return false;
  });
  if (!info.instances.empty()) {
    prepareGroup(info.group);
    return true;
  }
  if (info.group) mSession->core->getScene().removeGeometryGroup(info.group);
  // Destroys `info` itself, so nothing may touch it after this.
  mGeometryGroups.erase(id);
  return false;
}

// --- lights ---

void ObjectPool::UpdateLightsInteractive(RenderFrameData& frameData) {
  using Kind = ManualRayLight::Kind;
  IScene& scene = mSession->core->getScene();
  RenderFrameData::Changes const& changes = frameData.changes;
  // Comes before updateForeignLights, and clears the light's pointer. Otherwise buildForeignLight
  // would find the former shader and remove it a second time.
  for (auto const& removed : changes.removedLightShaders) {
    scene.removeLightShader(removed.shader);
    if (ManualRayLight const* const light = frameData.getLights().find(removed.handle)) light->setNubrixShader(nullptr);
  }
  updateForeignLights(frameData);

  std::unordered_set<C4DNodeUuid> renewed = changes.updatedLightInstances;
  renewed.insert(changes.removedLightInstances.begin(), changes.removedLightInstances.end());
  for (RayLightHandle handle : changes.changedRayLights) {
    ManualRayLight const* const light = frameData.getLights().find(handle);
    // Foreign lights were dealt with just above and have a group for each light, so they must not
    // enter the records that are shared by identity.
    if (!light || light->getKind() != Kind::Geometry || isForeign(*light)) continue;
    mLightGroups[light->getUuid()].instances.insert(handle);
    renewed.insert(light->getUuid());
  }
  for (auto const& [id, info] : mLightGroups) {
    ManualRayLight const* const light =
        info.instances.empty() ? nullptr : frameData.getLights().find(*info.instances.begin());
    if (!light) continue;
    // Pure moves spare the comparison of the lists, but not that of the scaling, which a move can
    // change. If the light was built as evenly scaled and no longer is, the record is renewed; if
    // both are as before, a new transform is enough.
    bool const isSame = isScaledEvenly(*light) == info.isScaledEvenly &&
                        (changes.areOnlyMoves || getListedNodes(*light) == info.listed);
    if (!isSame) renewed.insert(id);
  }
  // Collected first and handled here, because this loop erases records, which would upset the walk
  // over the map above. Identities without a record are skipped.
  for (C4DNodeUuid const& id : renewed) {
    auto const info = mLightGroups.find(id);
    if (info == mLightGroups.end()) continue;
    renewInstances(frameData, id, info->second);
    if (!info->second.instances.empty()) continue;
    if (info->second.group) scene.removeGeometryGroup(info->second.group);
    mLightGroups.erase(info);
  }

  // Follows the rebuilds, so the instances met here are the current ones. Foreign lights are
  // passed over because a move has already rebuilt them.
  for (RayLightHandle handle : changes.movedRayLights) {
    ManualRayLight const* const light = frameData.getLights().find(handle);
    if (!light || isForeign(*light)) continue;
    if (IInstance* const instance = light->getNubrixInstance()) instance->setTransform(getLightTransform(*light));
  }
}

void ObjectPool::renewInstances(RenderFrameData& frameData, C4DNodeUuid const& id, LightGroupInfo& info) {
  // Handles that remain have a light, so getRayLight below needs no check. An empty set tells the
  // caller to remove the group and the record.
  std::erase_if(info.instances, [&](RayLightHandle handle) {
    ManualRayLight const* const light = frameData.getLights().find(handle);
    return !light || light->getKind() != ManualRayLight::Kind::Geometry || !(light->getUuid() == id);
  });
  bool isFirst = true;
  for (RayLightHandle handle : info.instances) {
    ManualRayLight const& light = frameData.getRayLight(handle);
    // Of three handles, the first goes through buildLight, which makes or empties the shared
    // group; the other two only add an instance. The scaling and list of the first are kept for
    // the comparison at the next update.
    if (std::exchange(isFirst, false)) {
      buildLight(info.group, frameData, light);  // empties the group first
      info.isScaledEvenly = isScaledEvenly(light);
      info.listed = getListedNodes(light);
    } else if (info.group) {
      addLightInstance(*info.group, light);
    }
  }
}
