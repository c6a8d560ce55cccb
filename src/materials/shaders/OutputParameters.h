/*
 * Fixes the ids under which the output shader keeps its values, also in saved files, so they must
 * not change; isCurve needs those in Curves to be consecutive.
 */
#pragma once

#include "cinema/Types.h"

// Parameters of the output shader.
namespace Kestal::Nubrix::OutputParameter {

constexpr Int32 Texture = 11601;
constexpr Int32 Brightness = 11602, Saturation = 11603, Contrast = 11604, Invert = 11606, HueShift = 11607,
                Gamma = 11608, Temperature = 11609, GreenTint = 11615, Exposure = 11631, Multiplier = 11632;
constexpr Int32 LutOn = 11611, LutFile = 11612, LutLog = 11613, LutStrength = 11614;
constexpr Int32 CurvesOn = 11616, Curves[] = {11622, 11623, 11624, 11625};  // all, red, green, blue

}
