/*
 * Gives the area lights of a render their material and their instance in the scene:
 * createMaterial() turns a light definition into a material handle, and addInstance() places the
 * light's shape with its materials.
 */
#include "conversion/scene/converters/RenderAreaLight.h"

#include "conversion/scene/definitions/Keeper.h"
#include "nubrix/utils/InstanceData.h"
#include "renderer/utils/EnhancedRayLight.h"

namespace Conversion {

using namespace Kestal::Nubrix;

Kestal::EntityHolder<IMaterialHandle> RenderAreaLight::createMaterial(
    Materials::Nubrix::LightMaterial const& definition) const {
  RawMaterialData raw;
  DisplacementMaterialData displacement;
  // The keeper collects into the two local structures, so these have to outlive the save. The
  // handle is then made from the raw data alone.
  Keeper keeper{*mPool, mThread, raw, displacement};
  definition.save(keeper);
  return raw.createMaterial();
}

void RenderAreaLight::addInstance(IGeometryGroup& group, Kestal::AffineTm const& transform,
                                  RaySwitcherMtlData const& materials) const {
  IInstance& instance = *group.addInstance(transform, Kestal::OpaqueHandle(mLight.getTopObject()));
  InstanceData::constructAsProperties(instance, *mLight.getLight(), mLight.getCompositingTag());
  mLight.setNubrixInstance(&instance);
  instance.addMaterial(RawMaterialData::createMaterial<RaySwitcherMtlHandle>(materials));
}

}
