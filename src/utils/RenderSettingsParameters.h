#pragma once

#include "cinema/Types.h"

// Parameters of the host's render settings.
namespace Kestal::Nubrix::RenderSettingsParameter {
constexpr Int32 Width = 5008, Height = 5009;  // in pixels
constexpr Int32 Alpha = 5036, Multipass = 5202, ColourProfile = 28507;
}
