#pragma once

#include "cinema/Types.h"

namespace Kestal::Nubrix {

namespace SharedShaderParameter {
constexpr Int32 Texture = 11901, Id = 1038380;  // of the share, a container
constexpr Int32 Select = 11902, Clear = 11903, Create = 11905, UnshareHere = 11910, Unshare = 11911;  // buttons
constexpr Int32 EmptyHint = 11906;
constexpr Int32 FirstEmbedded = 10000000, LastEmbedded = 19999999;  // parameters of the texture
}

// What an instance hears of the shaders in its copy.
namespace WatchedEvent {
constexpr Int32 UndoStep = 102, Message = 103;
}

}
