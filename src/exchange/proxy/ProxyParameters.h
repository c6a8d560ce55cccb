#pragma once

#include "cinema/Types.h"

// Parameters of the proxy object and the values of its choices.
namespace Kestal::Nubrix::ProxyParameter {

constexpr Int32 File = 17001, ExportObject = 17002, ConvertToMesh = 17003, Summary = 17005, Reload = 17008;
constexpr Int32 KeepLoaded = 17009, Display = 17010, PointShare = 17011;
constexpr Int32 Animate = 17013, AnimationMode = 17014, AnimationOffset = 17015, AnimationSpeed = 17016;
constexpr Int32 MaterialGroup = 17017, NoMaterials = 17018, FirstMaterial = 17100, LastMaterial = 17500;

enum Displays : Int32 { Box = 0, TaggedBox = 1, PointCloud = 2, FullMesh = 3 };

}

// Settings of the saver that writes mesh files.
namespace Kestal::Nubrix::ProxyExportParameter {

constexpr Int32 FilePerObject = 19005, SelectedOnly = 19011, WithChildren = 19012;
constexpr Int32 Animation = 19021, FromFrame = 19022, ToFrame = 19023, FrameStep = 19024, StepDivisor = 19025,
                RedrawViews = 19026;
constexpr Int32 Timing = 19031, TimingCount = 19032, TimingOffset = 19033, TimingScale = 19034, LastOfAnimation = 19120;
constexpr Int32 SourceElement = 19040, ResultFile = 19091,
                SourceObject = 19092;  // the last two: for the proxy's button

enum Animations : Int32 { None = 0, CustomRange = 1, DocumentRange = 2, PreviewRange = 3 };

}
