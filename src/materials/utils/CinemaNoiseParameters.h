/*
 * Names the ids and choice values of the noise shader, so that code can read and write its
 * container without bare numbers.
 */
#pragma once

#include "cinema/Types.h"

// Parameters of the host's noise shader and the values of its choices.
namespace Kestal::Nubrix::CinemaNoise {

constexpr Int32 Kind = 1001, Scale = 1002, RelativeScale = 1003, LoopPeriod = 1005, Attenuation = 1006, Octaves = 1007,
                Color1 = 1009, Color2 = 1010, Absolute = 1011, Cycles = 1012, LowClip = 1013, HighClip = 1014,
                Brightness = 1015, Contrast = 1016, Space = 1022, LoopFactor = 1023, Seed = 1024, OtherLattice = 3000;
enum Kinds : Int32 { Regular = 2013, Turbulence = 2021, Cells = 2027, Chips = 2029 };
// Numbered on from 2099, so RasterSpace is 2105; a name inserted between them would shift those
// behind it.
enum Spaces : Int32 { UvSpace = 2099, TextureSpace, ObjectSpace, WorldSpace, CameraSpace, ScreenSpace, RasterSpace };

}
