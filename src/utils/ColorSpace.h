#pragma once

#include "cinema/ShaderSampling.h"

namespace Kestal::Nubrix {

// Whether the colours of a document are display colours, which the core needs made linear. Without a document they are
// linear.
inline bool hasDisplayColors(InitRenderStruct const& scene) {
  enum { Srgb = 0, Linear = 1 };
  return scene.colourProfile == Srgb || (scene.colourProfile != Linear && !scene.linearWorkflow);
}

}
