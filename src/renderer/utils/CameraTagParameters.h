/*
 * Names the integer ids by which code can find the camera tag on an object and look up values in
 * its container. The ids are keys into stored data, so a changed number misses what was saved
 * under the former one.
 */
#pragma once

// The renderer's camera tag: its type and the parameters that a render reads.
namespace Kestal::Nubrix {
inline constexpr int CAMERA_TAG = 1032177;
namespace CameraTagParameter {
constexpr int SensorWidth = 2304, FocusDistance = 2313;
constexpr int FNumber = 9012, Shutter = 9014, Iso = 9018;
constexpr int Dof = 9010, Aperture = 9030, Blades = 9031, BladeRotation = 9032, BokehShader = 9033, CenterBias = 9035,
              Vignetting = 9036, Anisotropy = 9037;
constexpr int ProjectionOn = 9050, Projection = 9051, CylinderHeight = 9052;
constexpr int EyeDistance = 9053, NeckDistance = 9054, ConvergenceMode = 9055, Convergence = 9056, Stereo = 9057;
constexpr int FisheyeFov = 9075, FisheyeFormat = 9076, FisheyeCrop = 9078, FisheyeFocalLength = 9088,
              FisheyeTilt = 9089;
constexpr int ExposureOn = 9090, DofOn = 9095;
}
}
