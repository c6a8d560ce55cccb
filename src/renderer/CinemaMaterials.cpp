#include "renderer/MaterialPool.h"

namespace Kestal::Nubrix {

// Not built yet: the host's standard materials look like any material that nothing translates.
RawMaterialData MaterialPool::buildCinemaMaterial(BaseMaterial*, BaseThread*, bool /* notHostShaded */) {
  RawMaterialData data;
  if (!mUnsupportedAsDefault) data.data = UnsupportedMtlData();
  return data;
}

}
