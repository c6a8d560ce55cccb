#pragma once

#include "cinema/Types.h"

// Parameters of the host's render settings.
namespace Kestal::Nubrix::RenderSettingsParameter {
constexpr Int32 Width = 5008, Height = 5009;  // in pixels
}
