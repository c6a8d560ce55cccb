#pragma once

#include "cinema/BaseMaterial.h"
#include "kestal/Base.h"

namespace Kestal::Nubrix {
// A new material of another type with some parameters of this one, given as pairs of their ids in both; textures are
// copied. Null: there is no such type.
BaseMaterial* convertMaterialSubset(BaseMaterial&, int newType, ArrayView<std::pair<int, int> const>);
}
