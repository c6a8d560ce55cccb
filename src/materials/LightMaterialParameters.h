/*
 * Gives the ids under which the light material stores its values; a changed number loses what
 * saved files hold.
 */
#pragma once

#include "materials/utils/Channels.h"

// Parameters of the light material.
namespace Kestal::Nubrix::LightMaterialParameter {

constexpr ColorChannel Emission(14101), Opacity(14201);
constexpr Int32 OpacityOn = 14002;
constexpr Int32 Intensity = 14110, Directionality = 14115, Caustics = 4207;
constexpr Int32 TwoSided = 14121, SurfaceVisible = 14122, GivesLight = 14123, Unsampled = 14124;
constexpr Int32 ListMode = 14260, List = 14270, ListWithChildren = 14280;
// Had another meaning in old files, so LightMaterial::Read() clears it there.
constexpr Int32 VisibleInAlpha = 14304;

}
