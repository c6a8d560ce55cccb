#pragma once

#include "plugin/PluginIds.h"

// What the sky tag, the sky object and the sky shader have in common. Each keeps its brightness where it likes.
namespace Kestal::Nubrix::SkyParameter {

constexpr Int32 SkyModel = 5010, Multiplier = 5020, HorizonBlur = 5030, GroundColor = 5040, SkyLightsGround = 5050;
constexpr Int32 SunLink = 5060, SunLinkMode = 5070;
constexpr Int32 Zenith = 5210, Horizon = 5220, SunGlow = 5230, SideGlow = 5250;  // of the painted model
constexpr Int32 Turbidity = 5310, Altitude = 5311, Atmosphere = 5320, AtmosphereScale = 5321;
constexpr Int32 IncludedSun = ObjectType::Sun;  // a sun's parameters, for a sky outside its document

enum SunLinkModes : Int32 { Automatic = 0, Manual = 1 };

}

namespace Kestal::Nubrix::SkyObjectParameter {

constexpr Int32 EnvironmentType = 21001, Intensity = 21010;
constexpr Int32 ColorGroup = 21100, Color = 21101, SkyGroup = 21200, ShaderGroup = 21300, MaterialGroup = 21400;
constexpr Int32 Shader = 21301, Projection = 21302, OffsetX = 21303, OffsetY = 21304, LengthX = 21305, LengthY = 21306,
                PreviewSize = 21307;
constexpr Int32 VisibleDirectly = 21501, VisibleInReflections = 21502, VisibleThroughRefractions = 21503,
                Lights = 21504;

}
