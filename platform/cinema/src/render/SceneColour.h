#pragma once

#include "cinema/Vector.h"

// Colours typed by the user become linear when the document keeps them as sRGB: colour profile 0, or 2 while linear
// workflow is off.
Vector ToSceneColour(Vector const& colour, Int32 colourProfile, Bool linearWorkflow);
Vector ToSceneColour(BaseDocument const* document, Vector const& colour);  // null document: profile 2, workflow on
