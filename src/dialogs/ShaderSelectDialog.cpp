#include "dialogs/ShaderSelectDialog.h"

namespace Kestal::Nubrix {

// Not built yet: it answers as if cancelled.
BaseList2D* ShaderSelectDialog::executeModal(BaseDocument&, Flags<Entity>, BaseShader*,
                                             Function<bool(BaseList2D*)> const&) {
  return nullptr;
}

}
