#pragma once

#include <algorithm>

#include "cinema/Colour.h"
#include "cinema/ShaderSampling.h"
#include "kestal/Color.h"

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

// From linear or display colours to linear or display colours.
inline Vector changeColorSpace(Vector const& color, bool isDisplay, bool becomesDisplay) {
  if (isDisplay == becomesDisplay) return color;
  return TransformColor(color, becomesDisplay ? LinearToSrgb : SrgbToLinear);
}

// What a glowing body of this temperature looks like; linear, from 0 to 1.
inline Rgb getTemperatureColor(double kelvin) {
  Rgb const c = convertXyzToRgb(blackbodyColor(float(kelvin)));
  float const scale = 1 / std::max({c.r, c.g, c.b, 1.f});
  return {std::max(c.r, 0.f) * scale, std::max(c.g, 0.f) * scale, std::max(c.b, 0.f) * scale};
}

}
