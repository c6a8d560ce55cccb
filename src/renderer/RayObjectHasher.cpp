#include "renderer/RayObjectHasher.h"

#include <algorithm>

#include "cinema/NodeTypes.h"
#include "renderer/utils/ObjectVisibility.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "utils/InstanceWrapper.h"

namespace Kestal::Nubrix {

namespace {

constexpr int LINKED_OBJECT = 1001, INSTANCE_MODE = 1002, RENDER_INSTANCE = 1, MULTI_INSTANCE = 2;
constexpr int RENDER_PERFECT = 1113;

Hash mix(Hash hash, uint64_t number) { return HashBuilder{hash}.add(number).value; }

}

void RayObjectHasher::assignHashes(RenderFrameData& frameData, BaseDocument& document) {
  mFrameData = &frameData;
  mDocument = &document;
  mCounter = 0;
  mHasInstances = false;
  for (bool instancePass : {false, true}) {
    if (instancePass && !mHasInstances) break;
    for (BaseObject* object = document.GetFirstObject(); object; object = object->GetNext())
      assignHashesRecursively(instancePass, false, object, 0, HashBuilder().value);
  }
}

void RayObjectHasher::assignHashesRecursively(bool instancePass, bool insideInstance, BaseObject* object,
                                              int parentMode, Hash hash) {
  if (isLeftOut(*object)) return;
  int const mode = ObjectVisibility::resolveRenderMode(*object, parentMode);
  mPath.push_back(object);

  // The first pass counts what stands in the document itself, the second what instances show.
  if (instancePass == insideInstance && RenderFrameData::canHaveRayObject(object) &&
      ObjectVisibility::isVisibleAndRenderable(*object, mode, mDocument)) {
    if (ManualRayObject* stored = mFrameData->getObjects().find({mCounter})) {
      bool const isKnown = stored->getRayObject() && stored->getRayObject()->link == object;
      stored->setHash(mix(hash, (isKnown ? stored->getUuid() : C4DNodeUuid(object, &mPositions)).getHash()));
    }
    ++mCounter;
  }

  for (BaseObject* child = object->GetDown(); child; child = child->GetNext())
    assignHashesRecursively(instancePass, insideInstance, child, mode, hash);
  BaseObject* deformCache = object->GetDeformCache();
  if (BaseObject* cache = deformCache ? deformCache : object->GetCache())
    assignHashesRecursively(instancePass, insideInstance, cache, mode, hash);
  if (object->IsInstanceOf(Oinstance)) {
    mHasInstances = true;
    if (instancePass) followInstances(*object, mode, hash);
  }

  mPath.pop_back();
}

void RayObjectHasher::followInstances(BaseObject& instanceObject, int mode, Hash hash) {
  BaseContainer const& settings = *instanceObject.GetDataInstance();
  int const kind = settings.GetInt32(INSTANCE_MODE);
  if (kind != RENDER_INSTANCE && kind != MULTI_INSTANCE) return;
  BaseObject* linked = settings.GetObjectLink(LINKED_OBJECT, mDocument);
  if (!linked || std::find(mPath.begin(), mPath.end(), linked) != mPath.end()) return;

  Hash const instanceHash = mix(hash, C4DNodeUuid(&instanceObject, &mPositions).getHash());
  int64_t const count = iterateInstances(&instanceObject).size();
  for (int64_t index = 0; index < count; ++index)
    assignHashesRecursively(true, true, linked, mode, mix(instanceHash, index));
}

bool RayObjectHasher::checkConsistency(ManualRayObject const& stored, BaseObject* object, bool isInstance) {
  if (!object) return false;
  BaseObject* expected = object;
  BaseObject* generator = object->GetCacheParent();
  bool const isPerfectSphere =
      generator && generator->IsInstanceOf(Osphere) && generator->GetDataInstance()->GetBool(RENDER_PERFECT);
  if (isPerfectSphere) expected = generator;
  RayObject const* rayObject = stored.getRayObject();
  if (!rayObject || rayObject->link != expected) return false;
  return (!isPerfectSphere && isInstance) != !rayObject->instance;
}

}
