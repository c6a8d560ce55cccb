#pragma once

#include "cinema/Forward.h"

namespace Conversion {

// A shader's inputs often lie beside it, with the node that uses it. The copy has copies of them below itself, so that
// it can go anywhere. The caller owns it; null: no memory.
BaseShader* copyWithInputs(BaseShader const&);

}
