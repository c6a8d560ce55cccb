#pragma once

// The settings of the render core by their numbers. Their types, defaults and bounds stand in SettingsTable.inc.
namespace Kestal::Nubrix::Setting {

// Light
constexpr int DirectLighting = 101, PrimaryGi = 102, SecondaryGi = 103, GiSamples = 109, LightSamples = 148,
              MaxSampleIntensity = 108, ClampDirect = 973, LightSolver = 120, LightSolverType = 804,
              LightSamplingMode = 170, EnviroLightType = 822, MaxRayDepth = 143, RouletteStart = 193, RayEpsilon = 808,
              MaxVolumeDepth = 809, MaxTransparencyDepth = 810, RoughenAfterDiffuse = 972, LegacyMedia = 975,
              Caustics = 945, CausticTemporalBlend = 946, CausticRadius = 947, CausticSharpness = 948,
              CausticIterations = 949, CausticPhotons = 950, CausticsInReflections = 952, EnvironmentCaustics = 953,
              CausticElements = 954;

// Sampling, and when a render ends
constexpr int SamplesPerPass = 117, PixelFilter = 139, FilterWidth = 142, SamplerKind = 174, RandomSeed = 175,
              LockSampling = 285, AdaptiveGroups = 990, Adaptivity = 991, AdaptiveInterval = 992,
              AdaptiveSampling = 994, TimeLimit = 136, PassLimit = 144, NoiseStopAllowed = 814,
              NoiseCheckInterval = 836, HoldAtEnd = 837, NoiseLimit = 995, ThreadCount = 183;

// Geometry
constexpr int BvhQuality = 802, DisplacementPixels = 162, DisplacementWorldSize = 169, DisplacementInWorldSize = 811,
              AutoBump = 834, UnsupportedAsDefault = 2173;

// Light cache
constexpr int CacheQuality = 289, CacheSize = 313, CacheDensity = 314, CacheLiveDensity = 319, CacheLiveSize = 321,
              CacheStrictness = 329, CacheMode = 386, CacheFiltering = 388, CachePrecompute = 817, CacheReuse = 1073;

// Post-processing
constexpr int DenoiseMode = 996, DenoiseAmount = 993, DenoiseRadius = 997, RemoveFireflies = 989, Exposure = 340,
              PhotographicExposure = 345, Iso = 341, FNumber = 342, Shutter = 343, WhiteBalance = 333,
              ToneMapping = 331, HighlightCompression = 332, HighlightKnee = 891, Contrast = 339, Tint = 344,
              FilmicHighlights = 346, FilmicShadows = 347, Saturation = 348, Vignette = 349, LutOn = 364, LutFile = 384,
              LutStrength = 366, LutLog = 367, CurvesOn = 369, Curve0 = 370, CurveInterpolation0 = 371, Curve1 = 372,
              CurveInterpolation1 = 373, Curve2 = 374, CurveInterpolation2 = 375, Curve3 = 376,
              CurveInterpolation3 = 377, Sharpening = 383, SharpenAmount = 379, SharpenRadius = 380, BlurRadius = 382,
              LightMixOn = 381, LightMixColor = 362, LightMixIntensity = 363;

// Bloom and glare; those without a name are known by their numbers only
constexpr int BloomGlare = 368, BloomIntensity = 353, BloomThreshold = 354, BloomSize = 387, StreakCount = 355,
              StreakRotation = 356, StreakBlur = 357, ColorIntensity = 358, ColorShift = 359, GlareIntensity = 360,
              AdvancedGlare = 400, GlareSize = 404, Glare401 = 401, Glare402 = 402, Glare403 = 403, Glare405 = 405,
              Glare406 = 406, Glare407 = 407, Glare408 = 408, Glare409 = 409, Glare410 = 410, Glare411 = 411,
              Glare412 = 412, Glare413 = 413, Glare414 = 414, Glare415 = 415, Glare416 = 416, Glare417 = 417,
              Glare418 = 418, Glare419 = 419, Glare420 = 420, Glare421 = 421, Glare422 = 422, Glare423 = 423,
              Glare424 = 424, Glare425 = 425, Glare426 = 426, Glare427 = 427, Glare428 = 428, Glare429 = 429,
              Glare430 = 430, Glare431 = 431, Glare432 = 432, Glare433 = 433, Glare434 = 434, Glare435 = 435;

// Window, refresh and render regions
constexpr int WindowTitle = 100, HostButtonLabel = 825, StartChannel = 816, StampInWindow = 818, KeepHistory = 820,
              DiskMemoryLimit = 821, KeepWindowImage = 827, RefreshInterval = 118, GrowRefreshInterval = 398,
              RefreshGrowth = 399, Interactive = 812, InteractiveScale = 829, RenderRegions = 826,
              RenderRegionsOn = 828, ClearFrameBuffer = 1001;

// Render stamp and the texts in it
constexpr int RenderStampOn = 180, RenderStamp = 149, SceneName = 966, FrameText = 967, CameraName = 968,
              ExtraText = 969;

// Renders that are saved by themselves
constexpr int AutosaveOn = 186, AutosaveFolder = 178, AutosaveInterval = 1071, AutosaveCount = 177,
              AutosaveOldRenders = 181;

}
