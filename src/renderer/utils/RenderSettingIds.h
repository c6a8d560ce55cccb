/*
 * Pairs settings of the core with the parameters of the renderer's node that hold them. The
 * settings synchronizer walks the table to give each parameter the core's limits and default in
 * the description, and again to write the defaults into the node's container. For each row the
 * core id finds the property descriptor and the container id finds the parameter. A value may
 * still change its type or unit on the way, as the parameter's GUI asks, but it is not combined
 * with other settings.
 */
#pragma once

#include "nubrixcore/SettingIds.h"
#include "renderer/RenderParameters.h"

namespace Kestal::Nubrix {

// Core settings that stand as they are in the parameters of the renderer's node.
struct RenderSettingsIdMapping {
  // Both are plain numbers, so the compiler would not notice a swapped pair: the core id comes
  // first.
  int coreId, containerId;
};
// A row added here takes part in both walks without further code, and the rows do not depend on
// each other's order. For PassLimit, the core's minimum, maximum and default go to the description
// of that parameter, and a reset stores the default under its id. The two names of a row can
// differ, as in EnviroLightType and EnvironmentSampling, so match them by meaning.
inline constexpr RenderSettingsIdMapping RENDER_SETTINGS_IDS[] = {
    {Setting::SamplesPerPass, RenderParameters::SamplesPerPass},
    {Setting::StampInWindow, RenderParameters::StampInWindow},
    {Setting::PixelFilter, RenderParameters::PixelFilter},
    {Setting::FilterWidth, RenderParameters::FilterWidth},
    {Setting::GiSamples, RenderParameters::GiSamples},
    {Setting::LightSamples, RenderParameters::LightSamples},
    {Setting::MaxSampleIntensity, RenderParameters::MaxSampleIntensity},
    {Setting::DisplacementInWorldSize, RenderParameters::DisplacementInWorldSize},
    {Setting::DisplacementPixels, RenderParameters::DisplacementPixels},
    {Setting::DisplacementWorldSize, RenderParameters::DisplacementWorldSize},
    {Setting::AutoBump, RenderParameters::AutoBump},
    {Setting::CachePrecompute, RenderParameters::CachePrecompute},
    {Setting::CacheQuality, RenderParameters::CacheQuality},
    {Setting::CacheDensity, RenderParameters::CacheDensity},
    {Setting::CacheSize, RenderParameters::CacheSize},
    {Setting::CacheStrictness, RenderParameters::CacheStrictness},
    {Setting::CacheMode, RenderParameters::CacheMode},
    {Setting::CacheFiltering, RenderParameters::CacheFiltering},
    {Setting::PassLimit, RenderParameters::PassLimit},
    {Setting::TimeLimit, RenderParameters::TimeLimit},
    {Setting::NoiseLimit, RenderParameters::NoiseLimit},
    {Setting::DenoiseMode, RenderParameters::DenoiseMode},
    {Setting::DenoiseRadius, RenderParameters::DenoiseRadius},
    {Setting::AdaptiveGroups, RenderParameters::AdaptiveGroups},
    {Setting::Caustics, RenderParameters::Caustics},
    {Setting::CausticsInReflections, RenderParameters::CausticsInReflections},
    {Setting::CausticTemporalBlend, RenderParameters::CausticTemporalBlend},
    {Setting::CausticRadius, RenderParameters::CausticRadius},
    {Setting::CausticSharpness, RenderParameters::CausticSharpness},
    {Setting::CausticIterations, RenderParameters::CausticIterations},
    {Setting::CausticElements, RenderParameters::CausticElements},
    {Setting::RouletteStart, RenderParameters::RouletteStart},
    {Setting::MaxRayDepth, RenderParameters::MaxRayDepth},
    {Setting::MaxTransparencyDepth, RenderParameters::MaxTransparencyDepth},
    {Setting::MaxVolumeDepth, RenderParameters::MaxVolumeDepth},
    {Setting::RayEpsilon, RenderParameters::RayEpsilon},
    {Setting::ClampDirect, RenderParameters::ClampDirect},
    {Setting::RoughenAfterDiffuse, RenderParameters::RoughenAfterDiffuse},
    {Setting::InteractiveScale, RenderParameters::InteractiveScale},
    {Setting::LegacyMedia, RenderParameters::LegacyMedia},
    {Setting::SamplerKind, RenderParameters::SamplerKind},
    {Setting::LockSampling, RenderParameters::LockSampling},
    {Setting::BvhQuality, RenderParameters::BvhQuality},
    {Setting::AdaptiveSampling, RenderParameters::AdaptiveSampling},
    {Setting::Adaptivity, RenderParameters::Adaptivity},
    {Setting::AdaptiveInterval, RenderParameters::AdaptiveInterval},
    {Setting::LightSolverType, RenderParameters::LightSolver},
    {Setting::LightSamplingMode, RenderParameters::LightSampling},
    {Setting::EnviroLightType, RenderParameters::EnvironmentSampling},
    {Setting::ClearFrameBuffer, RenderParameters::ClearFrameBuffer},
};

}
