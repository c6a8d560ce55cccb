#pragma once

#include "tintora/ShadeContext.h"

namespace Kestal::Nubrix {

// Chooses among textures by object or material. Not built yet.
class MultiShader {
 public:
  // The material of the shaded point, which the maps that the shader chooses from do not see.
  static int getOriginalGBufferId(IShadeContext const& context) { return context.getMaterialGBufferId(); }
};

}
