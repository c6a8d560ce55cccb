#pragma once

#include "conversion/scene/Conversion.h"
#include "conversion/scene/definitions/materials/NubrixLightMaterial.h"
#include "dataobjects/MaterialHandles.h"
#include "nubrix/Forward.h"

namespace Conversion {

// A foreign light with an area, in a render: a surface that shines. Its geometry group has nothing else.
class RenderAreaLight : public ImplicitTask {
 public:
  RenderAreaLight(Kestal::Nubrix::ManualRayLight const& light, Kestal::Nubrix::MaterialPool* pool, BaseThread* thread)
      : ImplicitTask(pool, thread), mLight(light) {}

 protected:
  Kestal::EntityHolder<Kestal::Nubrix::IMaterialHandle> createMaterial(Materials::Nubrix::LightMaterial const&) const;
  void addInstance(Kestal::Nubrix::IGeometryGroup&, Kestal::AffineTm const&,
                   Kestal::Nubrix::RaySwitcherMtlData const&) const;

  Kestal::Nubrix::ManualRayLight const& mLight;
};

}
