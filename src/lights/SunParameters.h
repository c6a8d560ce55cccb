#pragma once

#include "cinema/Types.h"

// Parameters of the sun object.
namespace Kestal::Nubrix::SunParameter {

constexpr Int32 Enabled = 7001, Size = 7002, Distance = 7003, Intensity = 7004;  // distance of what the viewport shows
constexpr Int32 Realistic = 7010, Textured = 7005, UseRgb = 7011, Color = 7012, UseTemperature = 7013,
                Temperature = 7014;
constexpr Int32 Direction = 7020, Azimuth = 7021, Elevation = 7022;  // towards the sun; angles in radians
constexpr Int32 VisibleDirectly = 7030, VisibleInReflections = 7031, VisibleThroughRefractions = 7032, Caustics = 7033,
                ShowInViewport = 7035;
constexpr Int32 OffersFormerColor = 7036, FormerColor = 7037;
constexpr Int32 ListMode = 7110, List = 7120, ListWithChildren = 7130;

}
