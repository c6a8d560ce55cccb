#pragma once

#include "cinema/BaseShader.h"
#include "foundation/Function.h"

namespace Kestal::Nubrix {

// The window in which the user chooses a material or shader of the document.
class ShaderSelectDialog {
 public:
  enum class Entity : int { Shaders = 1, Materials = 2 };
  // Null: cancelled. `current` is chosen at first; what the filter refuses is grey. An empty one takes everything.
  static BaseList2D* executeModal(BaseDocument&, Flags<Entity>, BaseShader* current,
                                  Function<bool(BaseList2D*)> const& filter);
};

}
