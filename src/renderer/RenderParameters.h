#pragma once

#include "cinema/Types.h"

// Parameters of the renderer's node, as the description `vprendersettings` groups and names them. Those that the core
// takes as they are have the names of its settings.
namespace Kestal::Nubrix::RenderParameters {

// General
constexpr Int32 PassLimit = 2501, TimeLimit = 2502, NoiseLimit = 2503, SamplesPerPass = 2113, NewNoisePerFrame = 2135,
                LockSampling = 2136, RenderStamp = 2127, StampInWindow = 2129, PixelFilter = 2123, FilterWidth = 2124,
                DenoiseMode = 2261, DenoiseAmount = 2262, DenoiseRadius = 2263, RemoveFireflies = 2264,
                AdaptiveGroups = 2159;

// Global illumination
constexpr Int32 Solver = 2133, GiPreset = 2145, PresetSecondaryGi = 2146, PrimaryGi = 2141, SecondaryGi = 2142,
                GiSamples = 2143, LightSamples = 2144, MaxSampleIntensity = 2153, LightSolver = 2941,
                LightSampling = 2943, EnvironmentSampling = 2944, DirectLight = 2911, NoiseStopOff = 2205,
                Caustics = 2511, CausticsInReflections = 2512, EnvironmentCaustics = 2513, CausticElements = 2514,
                CausticTemporalBlend = 2981, CausticRadius = 2982, CausticSharpness = 2983, CausticIterations = 2984,
                CausticPhotons = 2985, CausticsHint = 2986, CacheGroup = 2400, UhdCacheGroup = 2414,
                CachePrecompute = 2404, CacheQuality = 2411, CacheDensity = 2412, CacheSize = 2413,
                CacheStrictness = 2409, FourKCacheGroup = 2416, CacheMode = 2417, CacheFiltering = 2418,
                CacheReuse = 2415;

// Camera
constexpr Int32 SensorFromCamera = 0, SensorFromSettings = 1, FNumber = 2302, Shutter = 2303, SensorWidth = 2304,
                Iso = 2305, FocusDistance = 2313, DepthOfField = 2312, Aperture = 2317, Blades = 2314,
                BladeRotation = 2315, ApertureImage = 2320, CenterBias = 2329, Vignetting = 2330, Anisotropy = 2331,
                CameraBlur = 2322, ObjectBlur = 2323, MotionSegments = 2324, FrameOffset = 2325,
                GeometrySegments = 2326;

// Post-processing
constexpr Int32 ToneMapping = 2630, HighlightCompression = 2604, HighlightKnee = 2609, WhiteBalance = 2601,
                Contrast = 2605, Exposure = 2603, Saturation = 2606, FilmicShadows = 2607, FilmicHighlights = 2608,
                Vignette = 2615, LutOn = 2624, LutStrength = 2623, LutLog = 2625, LutFile = 2629, BloomGlare = 2631,
                BloomSize = 2645, AdvancedGlare = 2646, BloomIntensity = 2632, BloomThreshold = 2633,
                GlareIntensity = 2636, ColorIntensity = 2634, ColorShift = 2635, StreakCount = 2637,
                StreakRotation = 2638, StreakBlur = 2639, Glare401 = 2647, Glare402 = 2648, Glare403 = 2649,
                GlareSize = 2654, Glare405 = 2655, Glare406 = 2656, Glare407 = 2657, Glare408 = 2658, Glare409 = 2659,
                Glare410 = 2670, Glare411 = 2671, Glare412 = 2672, Glare413 = 2673, Glare414 = 2674, Glare415 = 2675,
                Glare416 = 2676, Glare417 = 2677, Glare418 = 2678, Glare419 = 2679, Glare420 = 2680, Glare421 = 2681,
                Glare422 = 2682, Glare423 = 2683, Glare424 = 2684, Glare425 = 2685, Glare426 = 2686, Glare427 = 2687,
                Glare428 = 2688, Glare429 = 2689, Glare430 = 2690, Glare431 = 2691, Sharpening = 2650,
                SharpenAmount = 2651, SharpenRadius = 2652, BlurRadius = 2653, Tint = 2610, PhotographicExposure = 2620,
                SimpleExposure = 2621, CurvesOn = 2661, CurveInterpolation0 = 2662, Curve0 = 2663,
                CurveInterpolation1 = 2664, Curve1 = 2665, CurveInterpolation2 = 2666, Curve2 = 2667,
                CurveInterpolation3 = 2668, Curve3 = 2669;

// Environment
constexpr Int32 EnvironmentOn = 2192, EnvironmentMaterial = 2193, CameraOn = 2194, CameraMaterial = 2195,
                ReflectionOn = 2196, ReflectionMaterial = 2197, RefractionOn = 2198, RefractionMaterial = 2199,
                EnvironmentMapping = 3020, EnvironmentProjection = 3000, EnvironmentLengthU = 3003,
                EnvironmentLengthV = 3004, CameraMapping = 3021, CameraProjection = 3005, CameraLengthU = 3008,
                CameraLengthV = 3009, ReflectionMapping = 3022, ReflectionProjection = 3010, ReflectionLengthU = 3013,
                ReflectionLengthV = 3014, RefractionMapping = 3023, RefractionProjection = 3015,
                RefractionLengthU = 3018, RefractionLengthV = 3019, VolumeOn = 2181, VolumeMaterial = 2182;

// Materials and objects
constexpr Int32 OverrideOn = 2203, OverrideMaterial = 2204, OverrideDisplacement = 2202, OverrideLights = 2207,
                OverrideGlass = 2208, OverrideForeign = 2209, OverrideMode = 2220, OverrideList = 2230,
                OverrideChildren = 2240, MaskType = 2460, MaskId = 2451, MaskList = 2470, MaskChildren = 2480,
                ClearFrameBuffer = 2712, UnsupportedAsDefault = 2173, DefaultsInWireColour = 2174,
                DisplacementByScreenSize = 2161, DisplacementInWorldSize = 2162, DisplacementPixels = 2163,
                DisplacementWorldSize = 2164, AutoBump = 2175, ConvertForeignNodes = 2925, GroupDisplacementMode = 2929,
                LightsInDisplayColour = 2928;

// Interactive
constexpr Int32 InteractivePassLimit = 2166, InteractivePathTracing = 2168, InteractiveMotionBlur = 2169,
                InteractiveNullObjects = 2971, InteractiveScale = 2972, InteractiveMotionCopy = 2973,
                InteractiveEveryPass = 2974;

// Team Render
constexpr Int32 TeamRenderMode = 2801, TeamRenderInterval = 2803, TeamRenderPacketSize = 2804;

// Expert
constexpr Int32 Glare432 = 2692, Glare433 = 2693, Glare434 = 2694, Glare435 = 2695, RouletteStart = 2912,
                MaxRayDepth = 2913, MaxTransparencyDepth = 2914, MaxVolumeDepth = 2915, RayEpsilon = 2916,
                ClampDirect = 2918, RoughenAfterDiffuse = 2919, PrepareOnAllProcessors = 2921, SamplerKind = 2922,
                BvhQuality = 2924, LegacyMedia = 2927, AdaptiveSampling = 2931, Adaptivity = 2932,
                AdaptiveInterval = 2933, StringOptions = 2999, RenderRegions = 3024, RenderRegionsOn = 3025;

// Development
constexpr Int32 DevelopmentGroup = 2900, TestMessages = 2902, MemoryUsage = 2903, ListRayObjects = 2905,
                ShownComponent = 2961;

}
