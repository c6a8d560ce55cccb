#pragma once

#include "cinema/BaseShader.h"
#include "foundation/Function.h"

namespace Kestal::Nubrix {

// The window in which the user chooses a shader of the document. Not built yet: it answers as if cancelled.
class ShaderSelectDialog {
 public:
  static BaseShader* executeModal(BaseDocument&, BaseShader* /*current*/,
                                  Function<bool(BaseList2D*)> const& /*filter*/) {
    return nullptr;
  }
};

}
