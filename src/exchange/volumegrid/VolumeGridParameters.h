/*
 * Numbers the settings of the volume object and the values of its choices, so that code can name
 * them, as the preview does when it reads PointDensity from the object's container. The host saves
 * such containers with the scene under these ids: a changed or reused number would make existing
 * scenes lose or misread that setting, so a new setting needs a number of its own.
 */
#pragma once

#include "cinema/Types.h"

// Parameters of the volume object and the values of its choices.
namespace Kestal::Nubrix::VolumeGridParameter {

constexpr Int32 ChooseFiles = 17030, Reload = 17031, Help = 17032, Sequence = 17033, IsLoaded = 17034;
constexpr Int32 Animate = 17040, AnimationMode = 17041, AnimationOffset = 17042, AnimationSpeed = 17045,
                UseNearestFile = 17046;
constexpr Int32 Information = 17050, Preview = 17052, PointDensity = 17053;
constexpr Int32 Interpolation = 17201, StepScale = 17202, FlipYz = 17203, MotionBlur = 17204, VelocityGrid = 17205,
                VelocityGridName = 17206, VelocityScale = 17207;

// The three roles share their offsets only up to the textures, at 17305, 17405 and 17505. The
// multipliers already sit at 17307, 17406 and 17506, so adding 100 to an id does not lead to the
// same setting of the next role.
constexpr Int32 Emission = 17300, EmissionGrid = 17301, EmissionGridName = 17302, EmissionTint = 17303,
                UseEmissionTint = 17304, EmissionTexture = 17305, EmissionMapping = 17306, EmissionMultiplier = 17307,
                EmissionTemperature = 17308, EmissionCurve = 17310, EmissionGradient = 17311, EmissionScale = 17312,
                AutoEmissionScale = 17313;
constexpr Int32 Absorption = 17400, AbsorptionGrid = 17401, AbsorptionGridName = 17402, AbsorptionTint = 17403,
                UseAbsorptionTint = 17404, AbsorptionTexture = 17405, AbsorptionMultiplier = 17406,
                UseAbsorptionCurve = 17408, AbsorptionCurve = 17409, AbsorptionGradient = 17410,
                AbsorptionScale = 17411, AutoAbsorptionScale = 17412;
constexpr Int32 Scattering = 17500, ScatteringGrid = 17501, ScatteringGridName = 17502, ScatteringTint = 17503,
                UseScatteringTint = 17504, ScatteringTexture = 17505, ScatteringMultiplier = 17506, MeanCosine = 17507,
                MultipleScattering = 17508, UseScatteringCurve = 17510, ScatteringCurve = 17511,
                ScatteringGradient = 17512, ScatteringScale = 17513, AutoScatteringScale = 17514;

enum MotionBlurModes : Int32 { Disabled = 0, Simple = 1, VelocityBased = 2 };
enum Previews : Int32 { Box = 0, PointCloud = 1 };

}
