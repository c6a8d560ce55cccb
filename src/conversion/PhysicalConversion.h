#pragma once

#include "dataobjects/MaterialHandles.h"

namespace Kestal::Nubrix {

// Materials that may look different after their conversion.
class ConversionReport {
 public:
  void showInErrorWindow() const {}
};

// The physical material that looks like this one. Not built yet: there is none, and nothing to report.
inline EntityHolder<PhysicalMtlHandle> convertLegacyMaterialToPhysical(EntityHolder<NativeMtlHandle> const&,
                                                                       ConversionReport*) {
  return {};
}

}
