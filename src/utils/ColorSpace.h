#pragma once

#include "cinema/ShaderSampling.h"

namespace Kestal::Nubrix {

// Whether the colours of a document are display colours, which the core needs made linear. Without a document they are
// linear.
inline bool hasDisplayColors(Int32 colorProfile, bool linearWorkflow) {
  enum { Srgb = 0, Linear = 1 };
  return colorProfile == Srgb || (colorProfile != Linear && !linearWorkflow);
}
inline bool hasDisplayColors(InitRenderStruct const& scene) {
  return hasDisplayColors(scene.colourProfile, scene.linearWorkflow);
}

}
