#pragma once

#include "materials/utils/Channels.h"

// Parameters of the mixture shader. The levels scale what the mix of a colour and its texture gives.
namespace Kestal::Nubrix::MixtureParameter {

constexpr Int32 Mode = 23002, Clamp = 23005;  // the first as MixMap::Mode
constexpr ValueChannel Amount{23003, 23004};
constexpr ColorChannel Top(23011), Base(23021);
constexpr Int32 TopOffset = 23016, BaseOffset = 23026;

}
