#pragma once

#include "cinema/Types.h"

// Parameters of the renderer's node, as the description `vprendersettings` names them.
namespace Kestal::Nubrix::RenderParameters {

constexpr Int32 SensorFromCamera = 0, SensorFromSettings = 1;

constexpr Int32 PixelFilter = 2123, PixelFilterWidth = 2124, RenderStamp = 2127;
constexpr Int32 Solver = 2133, NewNoisePerFrame = 2135, PrimaryGi = 2141, SecondaryGi = 2142, GiSamples = 2143,
                GiPreset = 2145, PresetSecondaryGi = 2146, MaxSampleIntensity = 2153, AdaptiveGroups = 2159,
                NoiseStopOff = 2205;
constexpr Int32 DisplacementByScreen = 2161, DisplacementByWorld = 2162, DisplacementPixels = 2163,
                DisplacementWorldSize = 2164;
constexpr Int32 InteractivePassLimit = 2166, InteractivePathTracing = 2168, InteractivePreview = 2169,
                UnsupportedAsDefault = 2173, DefaultsInWireColour = 2174;
constexpr Int32 VolumeOn = 2181, VolumeMaterial = 2182;
constexpr Int32 EnvironmentOn = 2192, CameraOn = 2194, ReflectionOn = 2196, RefractionOn = 2198;
constexpr Int32 EnvironmentMaterial = 2193, CameraMaterial = 2195, ReflectionMaterial = 2197, RefractionMaterial = 2199;
constexpr Int32 OverrideDisplacement = 2202, OverrideOn = 2203, OverrideMaterial = 2204, OverrideLights = 2207,
                OverrideGlass = 2208, OverrideForeign = 2209, OverrideMode = 2220, OverrideList = 2230,
                OverrideChildren = 2240;
constexpr Int32 DenoiseMode = 2261, DenoiseAmount = 2262, DenoiseRadius = 2263, RemoveFireflies = 2264;

constexpr Int32 FNumber = 2302, Shutter = 2303, SensorWidth = 2304, Iso = 2305, DepthOfField = 2312,
                FocusDistance = 2313, Blades = 2314, BladeRotation = 2315, Aperture = 2317, ApertureImage = 2320,
                CenterBias = 2329, Vignetting = 2330, Anisotropy = 2331;
constexpr Int32 CameraBlur = 2322, ObjectBlur = 2323, MotionSegments = 2324, FrameOffset = 2325,
                GeometrySegments = 2326;

constexpr Int32 CacheGroup = 2400, UhdCacheGroup = 2414, CacheMode = 2415, FourKCacheGroup = 2416;
constexpr Int32 MaskId = 2451, MaskType = 2460, MaskList = 2470, MaskChildren = 2480;
constexpr Int32 PassLimit = 2501, Caustics = 2511, CausticsInReflections = 2512, EnvironmentCaustics = 2513,
                CausticElements = 2514;

constexpr Int32 WhiteBalance = 2601, Exposure = 2603, PhotographicExposure = 2620, SimpleExposure = 2621, LutOn = 2624,
                LutFile = 2629;
constexpr Int32 StreakCount = 2637, BloomSize = 2645, AdvancedGlare = 2646, ClearFrameBuffer = 2712;

constexpr Int32 TeamRenderMode = 2801, TeamRenderInterval = 2803, TeamRenderPacketSize = 2804;

constexpr Int32 DevelopmentGroup = 2900, TestMessages = 2902, MemoryUsage = 2903, ListRayObjects = 2905;
constexpr Int32 DirectLight = 2911, PrepareOnAllProcessors = 2921, ConvertForeignNodes = 2925,
                LightsInDisplayColour = 2928, GroupDisplacementMode = 2929, LightSolver = 2941, LightSampling = 2943,
                EnvironmentSampling = 2944, ShownComponent = 2961;
constexpr Int32 InteractiveCamera = 2971, InteractiveCoarseFirst = 2973, InteractiveEveryPass = 2974,
                CausticPhotons = 2985, CausticsHint = 2986, StringOptions = 2999;

// Where the four environment materials lie: the parameters of each, and the group that holds them.
constexpr Int32 EnvironmentProjection = 3000, CameraProjection = 3005, ReflectionProjection = 3010,
                RefractionProjection = 3015;
constexpr Int32 EnvironmentLengthU = 3003, EnvironmentLengthV = 3004, CameraLengthU = 3008, CameraLengthV = 3009,
                ReflectionLengthU = 3013, ReflectionLengthV = 3014, RefractionLengthU = 3018, RefractionLengthV = 3019;
constexpr Int32 EnvironmentMapping = 3020, CameraMapping = 3021, ReflectionMapping = 3022, RefractionMapping = 3023;
constexpr Int32 RenderRegions = 3024;

}
