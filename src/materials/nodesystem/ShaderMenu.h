#pragma once

#include "cinema/BaseContainer.h"
#include "kestal/Base.h"

namespace Kestal::Nubrix::NodeSystem {

// A pop-up menu of the shaders that can be made, without those of the given types. The host makes what is chosen.
void buildShaderCreationMenu(BaseContainer& menu, ArrayView<int const> excluded);

}
