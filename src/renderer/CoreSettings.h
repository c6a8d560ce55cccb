/*
 * Compile-time names for the integers by which the core's settings are looked up, so that callers
 * write session.settings->get(Setting::DenoiseMode) and not a bare 996. There is no state here and
 * nothing to initialise, and the numbers ascend through the groups.
 */
#pragma once

// Settings of the render core, by their numbers.
namespace Kestal::Nubrix::Setting {

// Two names with the same number would compile without complaint and reach one setting, so look
// through the neighbours before adding one.
constexpr int WindowTitle = 100, DirectLighting = 101, PrimaryGi = 102, SecondaryGi = 103, GiVersusAa = 109,
              RefreshInterval = 118, LightSolver = 120, TimeLimit = 136, PassLimit = 144, StampText = 149,
              DisplacementSize = 169, Seed = 175, AutosaveCount = 177, AutosaveFolder = 178, StampOn = 180,
              AutosaveOldRenders = 181, ThreadCount = 183, AutosaveOn = 186;
constexpr int CacheLiveDensity = 319, CacheLiveSize = 321, Iso = 341, FNumber = 342, Shutter = 343, LutFile = 384,
              GrowRefreshInterval = 398, RefreshGrowth = 399;
constexpr int Interactive = 812, NoiseStopAllowed = 814, StartChannel = 816, CachePrecompute = 817, KeepHistory = 820,
              DiskMemoryLimit = 821, HostButtonLabel = 825, RenderRegions = 826, KeepWindowImage = 827,
              RenderRegionsOn = 828, InteractiveScale = 829, NoiseCheckInterval = 836;
constexpr int CausticTemporalBlend = 946, CausticPhotons = 950, EnvironmentCaustics = 953, SceneName = 966,
              FrameText = 967, CameraName = 968, ExtraText = 969, NoiseLimit = 995, DenoiseMode = 996;
constexpr int AutosaveInterval = 1071, CachePrecision = 1073, UnsupportedAsDefault = 2173;

}
