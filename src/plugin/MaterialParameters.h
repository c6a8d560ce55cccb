#pragma once

#include "cinema/Types.h"

// Parameters that every material of the renderer has.
namespace CommonMaterial {

constexpr Int32 TextureExponent = 500, TextureSize = 4050;  // of the viewport: the host's value, the user's choice
constexpr Int32 SmallestExponent = 6, LargestExponent = 14;
constexpr Int32 Preview = 4001;
constexpr Int32 OpacityOn = 4109;
constexpr Int32 RaySwitches[] = {4201, 4202, 4203, 4204, 4206, 4221};
constexpr Int32 ConversionGroup = 4231, ConversionChoice = 4233, ConvertAndReplace = 4234, Convert = 4235;
constexpr Int32 Option = 4240, FirstOption = 4241;
constexpr Int32 DisplayValue = 4901, DisplaySwitch = 4902, DisplayExclusive = 4903, DisplayOn = 4904;

}
