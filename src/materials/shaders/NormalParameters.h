#pragma once

#include "materials/utils/Channels.h"

// Parameters of the shader of normals.
namespace Kestal::Nubrix::NormalParameter {

constexpr Int32 Texture = 11321, Space = 11301, FlipRed = 11311, FlipGreen = 11312, FlipBlue = 11313,
                SwapRedGreen = 11317;
constexpr ValueChannel Bump{11331, 11332};

}
