#pragma once

#include "cinema/BaseObject.h"

namespace Kestal::Nubrix {

// The host light that one of the renderer's lights generates: by it viewport and host render show that light. It
// carries a pointer to the light's node data under the light's type. Null: no memory.
BaseObject* allocHostLight(NodeData& owner, Int32 ownerType, ::Vector const& color, bool isShownInViewport);

}
