#pragma once

#include "cinema/Types.h"

// Settings of the saver of mesh files.
namespace Kestal::Nubrix::ProxyExportParameter {

constexpr Int32 FilePerObject = 19005, SelectedOnly = 19011, WithChildren = 19012, SourceText = 19040;
constexpr Int32 Animation = 19021, FromFrame = 19022, ToFrame = 19023, FrameStep = 19024, StepDivisor = 19025,
                RedrawViews = 19026;
constexpr Int32 Timing = 19031, TimingCount = 19032, TimingOffset = 19033, TimingScale = 19034;
constexpr Int32 LastAnimationEntry = 19120;
// Between the saver and whoever starts it: the file that was written; the object to export, taken at the start.
constexpr Int32 ResultFile = 19091, SourceObject = 19092;

}
