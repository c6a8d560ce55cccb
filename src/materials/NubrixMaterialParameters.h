/*
 * Names the container ids that building, importing, converting and upgrading the general material
 * share. Channels group the ids of one input, so that a reader or writer can take them as a unit.
 * Scenes store values under these numbers, so changing one cuts old files off from their data.
 */
#pragma once

#include "materials/utils/Channels.h"
#include "plugin/MaterialParameters.h"

// Parameters of the general material.
namespace Kestal::Nubrix::GeneralMaterial {

constexpr ColorChannel Diffuse(4300), Translucency(4400), Reflection(4500), Refraction(4600), Absorption(4630),
    Subsurface(4671), Scattering(4680), Emission(4701), Opacity(4750);

constexpr ValueChannel TranslucencyFraction{4405, 4406}, ReflectionGlossiness{4511, 4512}, Anisotropy{4521, 4522},
    AnisotropyRotation{4531, 4532}, FresnelIor{4541, 4542}, RefractionGlossiness{4611, 4612}, RefractionIor{4621, 4622},
    SubsurfaceFraction{4692, 4693}, SubsurfaceRadius{4695, 4696};

constexpr Int32 DiffuseOn = 4101, TranslucencyOn = 4102, ReflectionOn = 4103, RefractionOn = 4104, EmissionOn = 4105,
                DisplacementOn = 4106, BumpOn = 4108, VolumeOn = 4110;
using CommonMaterial::OpacityOn;
// Read by moveRoundEdges, which turns them into a shader; the ids must stay free of other uses.
constexpr Int32 RoundEdges = 4211, RoundEdgesSamples = 4212;  // only in old files
constexpr Int32 Alpha = 4222, AnisotropyDirection = 4223, AnisotropyUvwSet = 4224;
constexpr Int32 AbsorptionDistance = 4639, GlassTraced = 4641, GlassThin = 4642, DispersionOn = 4643, AbbeNumber = 4644;
// A mode other than 1 is read as a medium; importMaterial writes 0 for it.
constexpr Int32 VolumeMode = 4653, VolumeIsSubsurface = 1, MediumGroup = 4654, SubsurfaceGroup = 4655;
constexpr Int32 SingleScattering = 4688, ScatteringDirectionality = 4689, EmissionDirectionality = 4700,
                OpacityClip = 4759;
constexpr MediumChannel Medium{Absorption, Scattering, AbsorptionDistance, ScatteringDirectionality, SingleScattering};
constexpr Int32 DisplacementMinimum = 4800, DisplacementMaximum = 4801, DisplacementShader = 4802, WaterLevelOn = 4810,
                WaterLevel = 4811;
// The constructor takes just the first id, so the water level ids are filled in by a lambda that
// still runs at compile time.
constexpr DisplacementIdSet Displacement = [] {
  DisplacementIdSet ids(DisplacementMinimum);
  ids.waterLevelEnabledId = WaterLevelOn;
  ids.waterLevelId = WaterLevel;
  return ids;
}();
constexpr Int32 BumpStrength = 4850, BumpShader = 4851, ConserveEnergy = 4890;

}
