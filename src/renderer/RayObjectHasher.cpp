#include "renderer/RayObjectHasher.h"

#include <algorithm>

#include "cinema/NodeTypes.h"
#include "renderer/utils/ObjectVisibility.h"
#include "utils/InstanceWrapper.h"

namespace Kestal::Nubrix {

namespace {

Hash mix(Hash hash, uint64_t number) { return HashBuilder{hash}.add(number).value; }

}

void RayObjectHasher::assignHashes(RenderFrameData& frameData, BaseDocument& document) {
  int nextObject = 0, nextLight = 0;
  walk(document, [&](BaseObject& object, Step const& step) {
    if (RenderFrameData::canHaveRayLight(&object)) {
      ManualRayLight* const light = frameData.getLights().find({nextLight++});
      if (light && step.path && light->getLight()->link == &object) light->setRenderInstance(*step.path);
      return;
    }
    ManualRayObject* const stored = frameData.getObjects().find({nextObject++});
    if (!stored) return;
    if (step.path && stored->getRayObject()) stored->setRenderInstance(*step.path);
    bool const isKnown = stored->getRayObject() && stored->getRayObject()->link == &object;
    stored->setHash(mix(step.hash, (isKnown ? stored->getUuid() : C4DNodeUuid(&object, &mPositions)).getHash()));
  });
}

void RayObjectHasher::forEachObject(BaseDocument& document, Visitor const& visitor) {
  walk(document, [&](BaseObject& object, Step const& step) {
    if (RenderFrameData::canHaveRayLight(&object)) return;
    visitor(mix(step.hash, C4DNodeUuid(&object, &mPositions).getHash()), object, step.toWorld);
  });
}

void RayObjectHasher::walk(BaseDocument& document, Found const& found) {
  mDocument = &document;
  mFound = found;
  for (bool instancePass : {false, true}) {
    if (instancePass && !mHasInstances) break;
    for (BaseObject* object = document.GetFirstObject(); object; object = object->GetNext())
      visit(instancePass, object, 0, {});
  }
}

void RayObjectHasher::visit(bool instancePass, BaseObject* object, int parentMode, Step step) {
  step.hasLightsOnly |= isLeftOut(*object);
  int const mode = ObjectVisibility::resolveRenderMode(*object, parentMode);
  mPath.push_back(object);

  // The first pass finds what stands in the document itself, the second what instances show.
  bool const isWanted =
      RenderFrameData::canHaveRayLight(object) || (!step.hasLightsOnly && RenderFrameData::canHaveRayObject(object));
  if (instancePass == bool(step.path) && isWanted && ObjectVisibility::isVisibleAndRenderable(*object, mode, mDocument))
    mFound(*object, step);

  for (BaseObject* child = object->GetDown(); child; child = child->GetNext()) visit(instancePass, child, mode, step);
  BaseObject* deformCache = object->GetDeformCache();
  if (BaseObject* cache = deformCache ? deformCache : object->GetCache()) visit(instancePass, cache, mode, step);
  if (object->IsInstanceOf(Oinstance)) {
    mHasInstances = true;
    if (instancePass && ObjectVisibility::showsLinkedObject(*object, mDocument)) followInstances(*object, mode, step);
  }

  mPath.pop_back();
}

void RayObjectHasher::followInstances(BaseObject& instanceObject, int mode, Step const& step) {
  BaseObject* const linked = findShownObject(instanceObject, mDocument);
  if (!linked || std::find(mPath.begin(), mPath.end(), linked) != mPath.end()) return;

  Hash const hash = mix(step.hash, C4DNodeUuid(&instanceObject, &mPositions).getHash());
  Matrix const fromLinked = ~linked->GetMg();
  InstanceChain const path{step.path, &instanceObject, linked};
  for (C4DInstanceData const& element : iterateInstances(&instanceObject)) {
    Matrix const place = step.path ? step.toWorld * element.matrix : element.matrix;
    visit(true, linked, mode, {mix(hash, element.index), place * fromLinked, &path, step.hasLightsOnly});
  }
}

bool RayObjectHasher::checkConsistency(ManualRayObject const& stored, BaseObject* object, bool isInstance) {
  if (!object) return false;
  BaseObject* expected = object;
  BaseObject* generator = object->GetCacheParent();
  bool const isPerfect = isPerfectSphere(generator);
  if (isPerfect) expected = generator;
  RayObject const* rayObject = stored.getRayObject();
  if (!rayObject || rayObject->link != expected) return false;
  return (!isPerfect && isInstance) != !rayObject->instance;
}

}
