#pragma once

#include "cinema/Types.h"

// Parameters of the host's render settings.
namespace Kestal::Nubrix::RenderSettingsParameter {
constexpr Int32 Width = 5008, Height = 5009;  // in pixels
constexpr Int32 FirstFrame = 5017, LastFrame = 5018, FrameRate = 5020, FrameStep = 5081;
constexpr Int32 SavesImage = 5076, ImageFile = 5041, SavesPasses = 5200;
constexpr Int32 Alpha = 5036, Multipass = 5202, ColourProfile = 28507;
}
