/*
 * Gives names to the numeric ids under which the host's render settings keep image size, frame
 * range, output files and alpha options, so that other code reads them without bare numbers.
 */
#pragma once

#include "cinema/Types.h"

// Parameters of the host's render settings.
namespace Kestal::Nubrix::RenderSettingsParameter {
constexpr Int32 Width = 5008, Height = 5009;  // in pixels
constexpr Int32 FrameSequence = 5016, FirstFrame = 5017, LastFrame = 5018, FrameRate = 5020, FrameStep = 5081;
constexpr Int32 SavesImage = 5076, ImageFile = 5041, ImageFormat = 5033, ImageDepth = 5077;
constexpr Int32 SavesPasses = 5200, PassesFile = 5206, PassesFormat = 5203, PassesDepth = 5207, PassesInOneFile = 5201,
                PassNameAtEnd = 5210;
constexpr Int32 Alpha = 5036, StraightAlpha = 5038, AlphaApart = 5039, Multipass = 5202, ColourProfile = 28507;
}
