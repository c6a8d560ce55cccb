#pragma once

#include "cinema/BaseMaterial.h"

// What physical materials begin with, and the substances that one can choose for them.
namespace Kestal::Nubrix {

// All that makes a substance, as in a new material. Opacity, displacement, emission and bump strengths stay.
void resetPhysicalSubstance(BaseMaterial&);
// Sets on top of that what the core knows of a preset, in the modes and units of the material and its document. Other
// choices than the core's presets set nothing.
void applyPhysicalPreset(BaseMaterial&, Int32 choice);
void listPhysicalPresets(BaseContainer& choices);  // adds them by name

// Reflection seen from the front, as an index of refraction (from 1 to 3) or as a share of 8 %.
float toSpecular(float ior);
float toIor(float specular);

}
