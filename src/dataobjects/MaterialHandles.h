/*
 * Turns each kind of material data into an entity, so that it can be held and passed on as an
 * IMaterialHandle. The structs add no behaviour: each holds one data object, and the rest comes
 * from EntityClass and the shared base. Code that has only the base must find out the concrete
 * type before it can reach the data.
 */
#pragma once

#include "nubrixcore/MaterialData.h"

namespace Kestal::Nubrix {
/* Each handle passes itself as the first template argument, so that EntityClass is a separate
   class for each; a copied declaration must have this name changed too. */
struct NativeMtlHandle : EntityClass<NativeMtlHandle, IMaterialHandle> {
  NativeMtlData data;
};
struct PhysicalMtlHandle : EntityClass<PhysicalMtlHandle, IMaterialHandle> {
  PhysicalMtlData data;
};
struct LayeredMtlHandle : EntityClass<LayeredMtlHandle, IMaterialHandle> {
  LayeredMtlData data;
};
struct RaySwitcherMtlHandle : EntityClass<RaySwitcherMtlHandle, IMaterialHandle> {
  RaySwitcherMtlData data;
};
struct HairMtlHandle : EntityClass<HairMtlHandle, IMaterialHandle> {
  HairMtlData data;
};
struct SkinMtlHandle : EntityClass<SkinMtlHandle, IMaterialHandle> {
  SkinMtlData data;
};
struct ShadowCatcherMtlHandle : EntityClass<ShadowCatcherMtlHandle, IMaterialHandle> {
  ShadowCatcherMtlData data;
};
struct UnsupportedMtlHandle : EntityClass<UnsupportedMtlHandle, IMaterialHandle> {
  UnsupportedMtlData data;
};
struct ParticleMtlHandle : EntityClass<ParticleMtlHandle, IMaterialHandle> {
  ParticleMtlData data;
};
struct EmissiveMtlHandle : EntityClass<EmissiveMtlHandle, IMaterialHandle> {
  EmissiveMtlData data;
};
}
