#include "renderer/materials/MaterialDependencies.h"

namespace Kestal::Nubrix {

// Not built yet: nothing is recorded, so a node has no dependants.
void MaterialDependencies::record(BaseMaterial&, BaseDocument const&) {}
void MaterialDependencies::record(BaseShader&, BaseDocument const&) {}
void MaterialDependencies::forget(BaseList2D const*) {}
MaterialDependencies::Dependants MaterialDependencies::take(BaseList2D const&) { return {}; }

void MaterialDependencies::clear() {
  auto const graph = mGraph.access();
  *graph = {};
}

}
