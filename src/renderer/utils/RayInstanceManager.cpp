/*
 * Keeps the ray objects and lights of a frame in step with the document's objects and with what
 * its render instances show. A plain object has one record with one handle, while an instance is
 * expanded into many. Two methods recurse into each other for that: followInstance goes through
 * the elements of an instance, showObject through the linked hierarchy, its caches and nested
 * instances. A Step passed by value carries the transform, render mode, textures and hash
 * downward, and mPath holds the objects being visited, so that cycles end. startFrame must come
 * first, since updates and moves work through the frame data and the copy.
 */
#include "renderer/utils/RayInstanceManager.h"

#include <algorithm>

#include "cinema/NodeTypes.h"
#include "renderer/utils/ObjectVisibility.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "utils/InstanceWrapper.h"

namespace Kestal::Nubrix {

void RayInstanceManager::startFrame(RenderFrameData& frameData, BaseDocument& copy) {
  mFrameData = &frameData;
  mCopy = &copy;
}

// Drops the records, handles and pointers together, as they mean nothing without their frame data.
// Nothing is removed from the frame data itself.
void RayInstanceManager::stopFrame() { *this = {}; }

// --- objects ---

void RayInstanceManager::updateOrCreateObject(BaseObject& object, C4DNodeUuid const& id) {
  using Kind = ObjectRecord::Kind;
  bool const isLight = RenderFrameData::canHaveRayLight(&object);
  if (!isLight && !RenderFrameData::canHaveRayObject(&object)) return removeObject(id);

  Kind const kind = isLight ? Kind::RayLight : Kind::RayObject;
  // Lights and objects have separate handles, so a change of kind needs a new entry. This also
  // replaces a hidden source once its object is to be shown itself.
  if (auto const known = mObjects.find(id); known != mObjects.end() && known->second.kind != kind) removeObject(id);
  auto const [record, isNew] = mObjects.try_emplace(id);
  int& handle = record->second.handle;
  record->second.kind = kind;
  if (isLight) {
    ManualRayLight light(mCopy, &object);
    if (isNew)
      handle = mFrameData->addRayLight(std::move(light)).index;
    else
      mFrameData->setRayLight({handle}, std::move(light));
  } else {
    ManualRayObject shown(*mFrameData->videoPostStruct->vd, mCopy, &object, mFrameData->overrideMaterial);
    if (isNew)
      handle = mFrameData->addRayObject(std::move(shown)).index;
    else
      mFrameData->setRayObject({handle}, std::move(shown));
  }
}

void RayInstanceManager::removeObject(C4DNodeUuid const& id) {
  auto const known = mObjects.find(id);
  if (known == mObjects.end()) return;
  if (known->second.kind == ObjectRecord::Kind::RayLight)
    mFrameData->removeRayLight({known->second.handle});
  else
    mFrameData->removeRayObject({known->second.handle}, true);
  mObjects.erase(known);
}

void RayInstanceManager::moveObject(C4DNodeUuid const& id, Matrix const& world) {
  if (auto const known = mObjects.find(id); known != mObjects.end()) {
    if (known->second.kind == ObjectRecord::Kind::RayLight)
      mFrameData->setRayLightTransform({known->second.handle}, world);
    else
      mFrameData->setRayObjectTransform({known->second.handle}, world);
    return;
  }
  auto const instance = mInstances.find(id);
  if (instance == mInstances.end()) return;
  // The exchange stores the new matrix and gives the former one, so the step is the movement
  // between them. An instance that goes from x = 10 to 15 takes an object at 12 to 17.
  Matrix const step = world * ~std::exchange(instance->second.matrix, world);
  for (RayObjectHandle handle : instance->second.objects)
    mFrameData->setRayObjectTransform(handle, step * mFrameData->tryGetRawRayObject(handle)->transformation);
  for (RayLightHandle handle : instance->second.lights)
    mFrameData->setRayLightTransform(handle, step * mFrameData->getRayLight(handle).getLight()->transformation);
}

// --- render instances ---

void RayInstanceManager::updateOrCreateInstance(BaseObject& object, C4DNodeUuid const& id) {
  // An instance is always expanded anew, since its elements and what they show may differ in
  // number from before.
  removeInstance(id);
  InstanceData& expanded = mInstances[id];
  expanded.object = &object;
  expanded.matrix = object.GetMg();

  // The instance wears what lies on it or above it, unless what it shows has textures of its own.
  Step step{expanded};
  // The nearest object with a texture tag wins, but the climb goes on to the top: mPath needs all
  // ancestors, for the modes below and so that a link back to one of them is noticed.
  for (BaseObject* above = &object; above; above = getAbove(*above)) {
    mPath.push_back(above);
    if (step.textureOwner || !above->GetTag(NodeType::TextureTag)) continue;
    step.textureOwner = above;
    step.textureMatrix = above->GetMg();
  }
  // From the top down, because AsParent takes what was resolved above it: 1, 2, 2 gives 1, and 1,
  // 2, 0 gives 0.
  for (size_t i = mPath.size(); i-- > 0;)
    step.renderMode = ObjectVisibility::resolveRenderMode(*mPath[i], step.renderMode);
  followInstance(object, id, step);
  mPath.clear();
  // The expansion has gathered the linked objects, nested ones included. Entered here, each of
  // them leads back to this instance.
  for (C4DNodeUuid const& linked : expanded.linked) mInstancesByObject[linked].insert(id);
}

void RayInstanceManager::followInstance(BaseObject& instance, C4DNodeUuid const& id, Step step) {
  BaseObject* const linked = findShownObject(instance, mCopy);
  if (!linked) return;
  // Noted before the checks that may end the expansion, so that a hidden instance is still found
  // through its linked object.
  step.expanded.linked.insert(C4DNodeUuid(linked));
  if (!ObjectVisibility::showsLinkedObject(instance, mCopy) ||
      std::find(mPath.begin(), mPath.end(), linked) != mPath.end())
    return;

  // The ids of the instances on the way and then the element's index go into the hash, which tells
  // apart several showings of one object.
  Hash const hash = HashBuilder{step.hash}.add(id.getHash()).value;
  // Taking away the linked object's own matrix puts it exactly at the element's place: with no
  // outer transform, a linked object at x = 100 and an element at x = 5 give 5. The outer matrix
  // is kept apart because the loop overwrites the one in the step.
  Matrix const outer = step.toWorld, fromLinked = ~linked->GetMg();
  // The chain lives on the stack and points to the outer one, so it is valid only during this
  // call.
  InstanceChain const path{step.path, &instance, linked};
  step.path = &path;
  for (C4DInstanceData const& element : iterateInstances(&instance)) {
    Matrix const place = outer * element.matrix;
    step.element = element;
    step.toWorld = place * fromLinked;
    step.hash = HashBuilder{hash}.add(uint64_t(element.index)).value;
    // Textures on the instance itself go along with each element. Those from further up keep their
    // own matrix.
    if (step.textureOwner == &instance) step.textureMatrix = place;
    showObject(*linked, step);
  }
}

// The step is a copy, so what is changed here reaches the objects below but not the siblings.
void RayInstanceManager::showObject(BaseObject& object, Step step) {
  if (isLeftOut(object)) return;
  step.renderMode = ObjectVisibility::resolveRenderMode(object, step.renderMode);
  Matrix const place = step.toWorld * object.GetMg();
  if (object.GetTag(NodeType::TextureTag)) {
    step.textureOwner = &object;
    step.textureMatrix = place;
  }
  mPath.push_back(&object);

  // A hidden object does not end the descent, since a child may be switched on by its own mode.
  if (ObjectVisibility::isVisibleAndRenderable(object, step.renderMode, mCopy)) {
    if (RenderFrameData::canHaveRayObject(&object)) {
      RayObjectHandle const source = getOrCreateSource(object);
      step.element.matrix = place;
      step.expanded.objects.push_back(mFrameData->addRayObject(ManualRayObject::createInstanced(
          *mFrameData->videoPostStruct->vd, mCopy, mFrameData->getRayObject(source), source.index, step.element,
          step.textureMatrix, *step.path, step.textureOwner, mFrameData->overrideMaterial, step.hash)));
    } else if (RenderFrameData::canHaveRayLight(&object)) {
      step.expanded.lights.push_back(
          mFrameData->addRayLight(ManualRayLight::createInstanced(ManualRayLight(mCopy, &object), place, *step.path)));
    }
  }

  for (BaseObject* child = object.GetDown(); child; child = child->GetNext()) showObject(*child, step);
  BaseObject* const deformed = object.GetDeformCache();
  if (BaseObject* const cache = deformed ? deformed : object.GetCache()) showObject(*cache, step);
  if (object.IsInstanceOf(Oinstance)) followInstance(object, C4DNodeUuid(&object), step);
  mPath.pop_back();
}

// The ray object whose geometry instances share. When the document hides the object itself, only they are shown.
RayObjectHandle RayInstanceManager::getOrCreateSource(BaseObject& object) {
  // A record that exists already is used as it is, whether its object is shown itself or only
  // serves as a source.
  auto const [record, isNew] = mObjects.try_emplace(C4DNodeUuid(&object));
  if (isNew) {
    ManualRayObject source(*mFrameData->videoPostStruct->vd, mCopy, &object, mFrameData->overrideMaterial);
    record->second = {mFrameData->addRayObject(std::move(source), false).index, ObjectRecord::Kind::HiddenRayObject};
  }
  mFrameData->moveGeometry({record->second.handle});  // instances share it
  return {record->second.handle};
}

void RayInstanceManager::removeInstance(C4DNodeUuid const& id) {
  auto const known = mInstances.find(id);
  if (known == mInstances.end()) return;
  for (RayObjectHandle handle : known->second.objects) mFrameData->removeRayObject(handle, false);
  for (RayLightHandle handle : known->second.lights) mFrameData->removeRayLight(handle);
  // Each linked id was entered when the instance was expanded, so the lookup finds it. Empty sets
  // are erased, so that findInstancesOf answers null for an object without instances.
  for (C4DNodeUuid const& linked : known->second.linked) {
    auto const users = mInstancesByObject.find(linked);
    users->second.erase(id);
    if (users->second.empty()) mInstancesByObject.erase(users);
  }
  mInstances.erase(known);
}

// Updating or removing an instance can change or erase this set, so a caller that does so while
// going through it needs a copy of the ids.
std::unordered_set<C4DNodeUuid> const* RayInstanceManager::findInstancesOf(C4DNodeUuid const& id) const {
  auto const found = mInstancesByObject.find(id);
  return found == mInstancesByObject.end() ? nullptr : &found->second;
}

}
