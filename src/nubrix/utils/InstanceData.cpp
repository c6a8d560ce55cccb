/*
 * Links a core instance to the host ray object or light it was made from, and answers what shading
 * asks about that source. Both constructAsProperties overloads build the data and pass it to
 * attachInstanceData, which hangs it on the instance together with plain values such as colour and
 * hash. During shading, get takes it back from the shade context, and the queries combine it with
 * the resolver and the context's hit. A constructor sets either mRayObject or mLight; the other
 * stays null, and the methods branch on that.
 */
#include "nubrix/utils/InstanceData.h"

#include "cinema/RayTypes.h"
#include "conversion/ObjectConverter.h"
#include "renderer/utils/EnhancedRayObject.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "tags/CompositingTag.h"
#include "tintora/Randomizer.h"

namespace Kestal::Nubrix {

InstanceData::InstanceData(VolumeData& volumeData, ManualRayObject const& rayObject,
                           GeometryMaterialAssignmentsConverter const& assignments, TexData& fallback)
    : mRayObject(&rayObject), mTexDataCache(volumeData, *rayObject.getRayObject(), assignments, fallback) {}
InstanceData::InstanceData(RayLight& light) : mLight(&light), mTexDataCache(light) {}

// The buffer ids come first because storeAdditionalProperties writes one of them to the instance.
// The property receives a copy of the shared pointer, so the instance keeps the data alive after
// the caller lets go of its own.
static SharedPtr<InstanceData> attachInstanceData(IInstance& instance, SharedPtr<InstanceData> data, BaseTag* tag) {
  data->updateBufferIds(tag);
  instance.setUserProperties({InstanceData::KEY}, {Any(data)});
  data->storeAdditionalProperties(instance);
  data->storeNumbers(instance);
  return data;
}
SharedPtr<InstanceData> InstanceData::constructAsProperties(IInstance& instance, ManualRayObject const& rayObject,
                                                            VolumeData& volumeData,
                                                            GeometryMaterialAssignmentsConverter const& assignments,
                                                            TexData& fallback, BaseTag* compositingTag) {
  return attachInstanceData(instance, makeSharedPtr<InstanceData>(volumeData, rayObject, assignments, fallback),
                            compositingTag);
}
SharedPtr<InstanceData> InstanceData::constructAsProperties(IInstance& instance, RayLight& light,
                                                            BaseTag* compositingTag) {
  return attachInstanceData(instance, makeSharedPtr<InstanceData>(light), compositingTag);
}
InstanceData const* InstanceData::get(IShadeContext const& context) {
  // The cast holds only while attachInstanceData stores exactly a shared pointer to InstanceData
  // under KEY; the compiler would not notice another type there.
  auto* data = static_cast<SharedPtr<InstanceData> const*>(context.getUserPropertyImpl(0, KEY));
  return data ? data->get() : nullptr;
}

TexData* InstanceData::getTexData(IShadeContext const& context, ObjectTexDataResolver const& resolver) const {
  // The address of this data stands for the instance: the resolver compares it with the one given
  // to setActiveMapping.
  return resolver.resolveTexData(context.getMaterialId(), this, mTexDataCache);
}
TexData* InstanceData::getTexture(int index) const {
  bool isKnown = index >= 0 && index < mTexDataCache.textures.size();
  return isKnown ? mTexDataCache.textures[index] : nullptr;
}
int InstanceData::getSubmaterialIndex(int slot) const {
  bool isKnown = slot >= 0 && slot < mTexDataCache.assignments.size();
  // A known slot can also give -1, when its record uses the fallback, so the result does not tell
  // the two cases apart.
  return isKnown ? mTexDataCache.assignments[slot].textureIndex : -1;
}

void InstanceData::retrieveC4DHitInfo(IShadeContext const& context, ManualRayObject const*& rayObject,
                                      RayHitID& hit) const {
  rayObject = mRayObject;
  hit = {};
  if (mRayObject) retrieveC4DHitInfoInternal(context, *mRayObject, hit);
}
void InstanceData::retrieveC4DHitInfoAndTexData(IShadeContext const& context, ObjectTexDataResolver const& resolver,
                                                ManualRayObject const*& rayObject, RayHitID& hit,
                                                TexData*& texData) const {
  retrieveC4DHitInfo(context, rayObject, hit);
  // For a light texData is not written, so the caller has to give it a value beforehand.
  if (mRayObject) texData = getTexData(context, resolver);
}
void InstanceData::retrieveC4DHitInfoInternal(IShadeContext const& context, ManualRayObject const& rayObject,
                                              RayHitID& hit) const {
  hit = {};
  RayObject const* hostObject = rayObject.getRayObject();
  if (context.getHitType() != HitType::Surface || hostObject->type != RayObjectType::Polygons) return;

  // What hands over its geometry itself has no polygons in the host.
  CustomGeometryGroupData const* const geometry = CustomGeometryGroupData::get(context);
  if (!geometry) return;
  CustomGeometryGroupData::Entry const triangle = geometry->getPolygon(context.getPrimitiveIndex());
  // Polygon 7 with half 1 becomes polygon 7 with the flag true; another half gives false.
  hit = RayHitID(VolumeData::GetObjectNumber(nullptr, hostObject), triangle.polygon, triangle.half == 1);
}

void InstanceData::updateBufferIds(BaseTag* compositingTag) {
  CompositingTag::BufferIds ids;
  if (compositingTag) ids = CompositingTag::GetObjectBufferIDs(compositingTag);
  mBufferIds = std::move(ids.ids);
  mBufferFlag = ids.flag;
}
void InstanceData::storeAdditionalProperties(IInstance& instance) const {
  Vector colour;
  if (mRayObject) colour = mRayObject->getRayObject()->colour;
  if (mLight) colour = mLight->colour;
  // Only the first id goes into the plain property, and 0 stands for an empty set; getBufferIds
  // has the full set.
  uint32_t bufferId = mBufferIds.empty() ? 0 : *mBufferIds.begin();
  instance.setUserProperties({BUFFER_ID_KEY}, {Any(bufferId)});
  instance.setUserProperties({COLOR_KEY}, {Any(Rgb(float(colour.x), float(colour.y), float(colour.z)))});
  instance.setUserProperties({HASH_KEY}, {Any(getInstanceHash())});
}
// By identity, not by place in a list: the colours of random choices and render passes stay with their objects when
// others come and go, in a film and in the processes that render it.
void InstanceData::storeNumbers(IInstance& instance) const {
  auto const* const source = static_cast<BaseObject const*>(instance.getSource().pointer);
  // Without a ray object the light must be set, which the constructors see to.
  uint64_t const geometry = mRayObject ? mRayObject->getUuid().getHash() : C4DNodeUuid(mLight->link).getHash();
  instance.setUserProperties({Randomizer::SOURCE_NUMBER, Randomizer::GEOMETRY_NUMBER},
                             {Any(uint64_t(C4DNodeUuid(source).getHash())), Any(geometry)});
}
uint64_t InstanceData::getInstanceHash() const {
  if (mLight) return C4DNodeUuid(mLight->link).getHash();
  // Ray objects without a user pointer share the value 0, so the hash does not tell them apart.
  if (!mRayObject || !mRayObject->getRayObject()->userPointer) return 0;
  return mRayObject->getHash();
}

}
