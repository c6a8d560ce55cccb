/*
 * Fills one slot for each special kind with its data and the core material made from it. build
 * must run before the slots are read, and detach needs the same pool, because the opacity map asks
 * it.
 */
#include "renderer/materials/SpecialMaterials.h"

#include "materials/maps/MaterialStackMaps.h"
#include "tintora/DebugMap.h"

namespace Kestal::Nubrix {

void SpecialMaterials::build(MaterialPool& pool) {
  auto set = [this](Kind kind, RawMaterialData::Data const& data) {
    BaseMaterialSlot& slot = mSlots[int(kind)];
    slot.data.data = data;
    slot.material = slot.data.createMaterial();
  };
  set(Kind::Unsupported, UnsupportedMtlData());

  // What has no material shows in its wire colour.
  EntityHolder<DebugMap> const wireColor = makeEntity<DebugMap>();
  wireColor->data.mode = DebugMap::Mode::wireColor;
  NativeMtlData native;
  native.diffuse = MaterialMapSlot(Rgb(1, 1, 1), wireColor);
  set(Kind::Default, native);

  // The same wire colour where no texture tag covers the surface.
  mExitOpacity = makeEntity<MaterialStackExitOpacityMap>(pool);
  // The Default slot has its own data by now, so the opacity goes to ExitOpacity alone.
  CommonMtlData common = native.common.get();
  common.opacity = MaterialMapSlot(Rgb(1, 1, 1), mExitOpacity);
  native.common = common;
  set(Kind::ExitOpacity, native);
}

void SpecialMaterials::detach(MaterialPool& pool) {
  // A second call does nothing.
  if (mExitOpacity) mExitOpacity->detachFromRenderContext(&pool);
  mExitOpacity.reset();
}

}
