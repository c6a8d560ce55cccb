#pragma once

#include "cinema/Types.h"

// Types of the host's values that are no plain numbers or texts, for GeData and FindCustomData.
namespace Kestal::Nubrix::CustomType {
constexpr Int32 ColourProfile = 200000266, DateTime = 1009398, DescId = 1000486, Gradient = 1000481,
                MaterialPreview = 1011153, Priority = 1009369, Spline = 1009060;
}
