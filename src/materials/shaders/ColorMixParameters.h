#pragma once

#include "materials/utils/Channels.h"

// Parameters of the colour mix shader.
namespace Kestal::Nubrix::ColorMixParameter {

constexpr ColorChannel Color(11701);
constexpr Int32 Invert = 11709;
constexpr Int32 ColorLevel = 11710;  // scales the colour alone, also beyond white

}
