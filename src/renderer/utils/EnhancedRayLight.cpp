/*
 * Wraps a host light that is either borrowed or allocated here, and frees it only in the second
 * case. Construction takes the UUID and climbs the cache parents to find the objects that stand
 * for the light and its kind. An instanced light is a new, owned one made from the source's link,
 * after which matrix, top object and compositing tag are replaced by those of the instance.
 */
#include "renderer/utils/EnhancedRayLight.h"

#include <utility>

#include "cinema/BaseObject.h"
#include "lights/LightParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "tags/CompositingTag.h"

namespace Kestal::Nubrix {

ManualRayLight::ManualRayLight(RayLight const* borrowed, SiblingPositions* positions)
    : mLight(const_cast<RayLight*>(borrowed)) {
  if (!mLight) return;
  // `mOwned` stays false here, so `freeData` lets go of a borrowed light without freeing it.
  mUuid = C4DNodeUuid(mLight->link, positions);
  updateCacheParentsAndType();
}

ManualRayLight::ManualRayLight(BaseDocument* document, BaseObject* object) : mLight(AllocRayLight(document, object)) {
  if (!mLight) return;
  mOwned = true;
  mUuid = C4DNodeUuid(object);
  updateCacheParentsAndType();
}

ManualRayLight::ManualRayLight(ManualRayLight&& other) noexcept { *this = std::move(other); }

ManualRayLight& ManualRayLight::operator=(ManualRayLight&& other) noexcept {
  // Without this check, `freeData` would release the very light that is about to be taken over.
  if (this == &other) return *this;
  freeData();
  mLight = std::exchange(other.mLight, nullptr);
  mOwned = std::exchange(other.mOwned, false);
  mKind = std::exchange(other.mKind, Kind::Empty);
  mUuid = std::exchange(other.mUuid, {});
  mLightObject = std::exchange(other.mLightObject, nullptr);
  mTopObject = std::exchange(other.mTopObject, nullptr);
  mIsInstance = other.mIsInstance;
  mInstanceTag = other.mInstanceTag;
  mInstance = std::exchange(other.mInstance, nullptr);
  mShader = std::exchange(other.mShader, nullptr);
  mRefreshMaterial = other.mRefreshMaterial;
  return *this;
}

ManualRayLight ManualRayLight::createInstanced(ManualRayLight const& source, Matrix const& matrix,
                                               InstanceChain const& path) {
  if (!source.mLight || !source.mLight->link) return {};
  ManualRayLight result(source.mLight->link->GetDocument(), source.mLight->link);
  if (!result.mLight) return {};
  result.mLight->transformation = matrix;
  result.mLight->inverse = ~matrix;
  // Has to follow construction, where `updateCacheParentsAndType` set the top object to that of
  // the source; calling that method again would lose the instance's.
  result.setRenderInstance(path);
  return result;
}

void ManualRayLight::freeData() {
  if (mOwned && mLight) FreeRayLight(mLight);
  mLight = nullptr;
  mOwned = false;
}

void ManualRayLight::setNubrixInstance(IInstance* instance) const {
  // Passing null clears the shader as well and so leaves the light without a link to the core.
  mInstance = instance;
  mShader = nullptr;
}
void ManualRayLight::setNubrixShader(ILightShader* shader) const {
  mShader = shader;
  mInstance = nullptr;
}
void ManualRayLight::setRenderInstance(InstanceChain const& path) {
  mTopObject = getTopGenerator(path.getOutermost());
  mIsInstance = true;
  mInstanceTag = CompositingTag::GetCompositing(mLight->link, &path);
}

BaseTag* ManualRayLight::getCompositingTag() const {
  return mIsInstance ? mInstanceTag : CompositingTag::GetCompositing(mLight->link);
}

void ManualRayLight::updateCacheParentsAndType() {
  mTopObject = mLight->link;
  mLightObject = nullptr;
  // The step up is part of the condition, so the linked object itself is not tested. Later finds
  // overwrite earlier ones: for a light made by light A, which generator B made, the light object
  // becomes A and the top object B.
  for (BaseObject* above = mTopObject; above && (above = above->GetCacheParent());) {
    if (above->IsInstanceOf(ObjectType::Light)) mLightObject = above;
    mTopObject = above;
  }
  if (!mLightObject) mLightObject = mTopObject;

  // Without a linked object the type is 0, and the host light's own type decides between geometry
  // and shader.
  int const type = mLightObject ? mLightObject->GetType() : 0;
  if (type == ObjectType::Light)
    mKind = Kind::Geometry;
  else if (type == ObjectType::Sun)
    mKind = Kind::Sun;
  else
    mKind = mLight->type == HostLightParameter::Area ? Kind::Geometry : Kind::Shader;
}

}
