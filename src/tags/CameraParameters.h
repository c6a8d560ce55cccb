/*
 * Names the integer parameter ids of two nodes, in separate namespaces because the same name
 * occurs in both: FNumber is 1201 on the host's camera and 9012 on the tag. CameraTag.cpp pairs
 * such ids to carry values across. They are keys into stored containers, so a changed number would
 * no longer find values saved under the old one.
 */
#pragma once

// What a render reads of cameras: parameters of the host's camera and of the renderer's camera tag.
namespace Kestal::Nubrix {
namespace HostCamera {
// FocusObject is read as a link; while it is set, the tag's FocusDistance cannot be edited.
constexpr int FocalLength = 500, Zoom = 1000, Projection = 1001, SensorWidth = 1006, FieldOfView = 1008,
              FocusDistance = 1010, FilmOffsetX = 1118, FilmOffsetY = 1119, NearClip = 1122, NearClipOn = 1123,
              FarClip = 1128, FarClipOn = 1129, FocusObject = 1130, FNumber = 1201, ShutterTime = 1211, Iso = 1231,
              WhiteBalance = 1311;
}

namespace CameraTagParameter {
constexpr int SensorWidth = 9011, FNumber = 9012, FocusDistance = 9013, Shutter = 9014, Iso = 9018;
// Whole numbers derived from the values above, 0 when no preset fits.
constexpr int ShutterPreset = 9015, FNumberPreset = 9016, SensorPreset = 9017, IsoPreset = 9019;
constexpr int Dof = 9010, Aperture = 9030, Blades = 9031, BladeRotation = 9032, BokehShader = 9033, CenterBias = 9035,
              Vignetting = 9036, Anisotropy = 9037;
constexpr int ProjectionOn = 9050, Projection = 9051, CylinderHeight = 9052;
constexpr int EyeDistance = 9053, NeckDistance = 9054, ConvergenceMode = 9055, Convergence = 9056, Stereo = 9057;
constexpr int FisheyeFov = 9075, FisheyeFormat = 9076, FisheyeMappingPreset = 9077, FisheyeCrop = 9078,
              FisheyeFocalLength = 9088, FisheyeMapping = 9089;
// Switches that open the tag's exposure and depth of field parameters for editing.
constexpr int ExposureOn = 9090, DofOn = 9095;

// Post-processing: the values that the tag overrides in the render settings, and a switch for each group of them.
constexpr int Exposure = 9041, HighlightCompression = 9042, Contrast = 9043, WhiteBalance = 9044,
              PhotographicExposure = 9045, Tint = 9046, FilmicShadows = 9047, FilmicHighlights = 9048,
              Saturation = 9049, ToneMapping = 9079, HighlightKnee = 9110;
constexpr int Vignette = 9060, BloomIntensity = 9062, BloomThreshold = 9063, GlareIntensity = 9064,
              ColorIntensity = 9065, ColorShift = 9066, StreakCount = 9067, StreakRotation = 9068, StreakBlur = 9069,
              BloomGlare = 9070, BloomSize = 9001;
constexpr int SharpenAmount = 9071, SharpenRadius = 9072, BlurRadius = 9073, Sharpening = 9074;
// 9095 is missing from this run because it is DofOn, which belongs to the lens.
constexpr int OverrideExposure = 9091, OverrideToneMapping = 9092, OverrideVignette = 9093, OverrideBloomGlare = 9094,
              OverrideSharpening = 9096;
}
}
