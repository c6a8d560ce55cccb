#pragma once

#include "materials/utils/Channels.h"
#include "plugin/MaterialPlugin.h"

namespace Kestal::Nubrix {

// Parameters by which a material glows, and where it can be seen.
struct GlowParameters {
  ColorChannel emission, opacity;
  Int32 opacityOn;
  Int32 directionality = 0;  // 0: the lamp gets its own
};
// Adds the choice to make a light material from such a material, if the plug-in has these.
void offerLightMaterial(Stack<BaseNubrixMaterial::ConversionOption>&, GlowParameters const&);

}
