#pragma once

#include "cinema/Types.h"

// Parameters of the tone-mapping control shader.
namespace Kestal::Nubrix::TonemapControlParameter {

constexpr Int32 Texture = 11650, Exposure = 11652, ToneMapping = 11653, Lut = 11654;

}
