#pragma once

#include "cinema/Types.h"

// Parameters of the renderer's node that only old documents have.
namespace Kestal::Nubrix::FormerSettings {

constexpr Int32 SharpFilter = 2126, StampSwitch = 2128, CacheOptions[] = {2401, 2402, 2403, 2406, 2407, 2408};
constexpr Int32 HasFinerDisplacement = 2176;  // the size of displaced triangles has its present meaning
// Whether the values of camera tags count.
constexpr Int32 CamerasPostProcess = 2641, CamerasExpose = 2642, CamerasFocus = 2643;

}
