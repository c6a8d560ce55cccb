#pragma once

#include "cinema/Types.h"

// How the host's layers ask a texture where it lets show what lies below it.
namespace AlphaSampling {
constexpr Int32 Offered = 0x100;  // what GetRenderInfo says of a shader that has an alpha; others are opaque
constexpr Int32 Asked = 4;        // among ChannelData::textureFlags: Output answers the alpha instead of the colour
}
