#include "conversion/scene/converters/RenderAreaLight.h"

#include "conversion/scene/definitions/Keeper.h"
#include "nubrix/utils/InstanceData.h"
#include "renderer/utils/EnhancedRayLight.h"
#include "tags/CompositingTag.h"

namespace Conversion {

using namespace Kestal::Nubrix;

Kestal::EntityHolder<IMaterialHandle> RenderAreaLight::createMaterial(
    Materials::Nubrix::LightMaterial const& definition) const {
  RawMaterialData raw;
  DisplacementMaterialData displacement;
  Keeper keeper{*mPool, mThread, raw, displacement};
  definition.save(keeper);
  return raw.createMaterial();
}

void RenderAreaLight::addInstance(IGeometryGroup& group, Kestal::AffineTm const& transform,
                                  RaySwitcherMtlData const& materials) const {
  RayLight& light = *mLight.getLight();
  IInstance& instance = *group.addInstance(transform, Kestal::OpaqueHandle(mLight.getTopObject()));
  InstanceData::constructAsProperties(instance, light, CompositingTag::GetCompositing(light.link));
  mLight.setNubrixInstance(&instance);
  instance.addMaterial(RawMaterialData::createMaterial<RaySwitcherMtlHandle>(materials));
}

}
