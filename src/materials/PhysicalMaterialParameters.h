#pragma once

#include "materials/utils/Channels.h"
#include "plugin/MaterialParameters.h"

// Parameters of the physical material. They lie in layers of a hundred, and most layers have a switch of their own.
namespace Kestal::Nubrix::PhysicalMaterialParameter {

constexpr Int32 FirstSwitch = 20001, FirstLayer = 20100, End = 22000;
constexpr Int32 RefractionOn = 20003, OpacityOn = 20004, DisplacementOn = 20005, CoatingOn = 20006, SheenOn = 20007,
                VolumeOn = 20008, SubsurfaceOn = 20009, EmissionOn = 20010, RefractionColorOn = 20012,
                TranslucencyOn = 20013;
// Of a parameter's layer; also for layers that have none.
constexpr Int32 getLayerSwitch(Int32 id) { return id < FirstLayer ? id : 20000 + (id - 20000) / 100; }

constexpr Int32 MetalnessGroup = 20051, MetalnessLabel = 20101;  // of the node editor
constexpr Int32 MetalMode = 20102, MetalnessTexture = 20103, Preset = 20104;
enum MetalModeChoice : Int32 { IsMetal = 0, IsNonMetal = 1 };  // a metalness texture overrules it
enum PresetChoice : Int32 { CustomPreset = 0, NoPreset = 1, FirstPreset = 2 };

constexpr ColorChannel BaseColor(20201), EdgeColor(20227);  // the edge is that of metals
constexpr ValueChannel BaseRoughness{20208, 20209}, BaseIor{20211, 20212}, Anisotropy{20220, 20221},
    AnisotropyRotation{20223, 20224};  // anisotropy from -1 to 1, rotation in degrees
constexpr Int32 BaseBumpOn = 20225, BaseBumpStrength = 20217, BaseBumpTexture = 20218;
constexpr Int32 Alpha = 4222, AnisotropyDirection = 4223, AnisotropyUvwSet = 4224;

constexpr ValueChannel RefractionAmount{20302, 20303};
constexpr Int32 GlassTraced = 20312, ThinWalled = 20313, DispersionOn = 20315, AbbeNumber = 20316;
constexpr ColorChannel RefractionColor(21201);  // its level is stored, but acts on nothing
constexpr ColorChannel TranslucencyColor(21302);
constexpr ValueChannel TranslucencyFraction{21308, 21309};

constexpr ColorChannel Opacity(20401);
constexpr Int32 OpacityClip = 20407;
constexpr Int32 DisplacementMaximum = 20502, WaterLevelOn = 20504, WaterLevel = 20505;
constexpr DisplacementIdSet Displacement(20501);

constexpr ValueChannel CoatingAmount{20602, 20603}, CoatingRoughness{20605, 20606}, CoatingIor{20608, 20609};
constexpr ColorChannel CoatingColor(20611);
constexpr Int32 CoatingBumpOn = 20620, CoatingBumpStrength = 20618, CoatingBumpTexture = 20619;

constexpr ValueChannel SheenAmount{20702, 20703}, SheenRoughness{20705, 20706};
constexpr ColorChannel SheenColor(20708);

constexpr ColorChannel Absorption(20804), Scattering(20812);
constexpr Int32 AbsorptionDistance = 20810, ScatteringDirectionality = 20818, SingleScattering = 20819;
constexpr MediumChannel Medium{Absorption, Scattering, AbsorptionDistance, ScatteringDirectionality, SingleScattering};

constexpr ValueChannel SubsurfaceAmount{20902, 20903}, SubsurfaceRadius{20905, 20906};
constexpr ColorChannel SubsurfaceColor(20908);

constexpr ColorChannel Emission(21002);
constexpr Int32 EmissionDirectionality = 21001;

// What the numbers named roughness and IOR mean, and how metals reflect.
constexpr Int32 RoughnessMode = 21101, IorMode = 21109;
enum RoughnessModeChoice : Int32 { AsRoughness = 0, AsGlossiness = 1 };
enum IorModeChoice : Int32 { AsIor = 0, AsSpecular = 1 };
constexpr Int32 ComplexIorOn = 21103, ComplexIorN = 21107, ComplexIorK = 21108;

// What was there before refraction had a colour and surfaces a translucency; only in old files.
constexpr Int32 OldTranslucencyFraction = 20214, OldTranslucencyTexture = 20215, OldRefractionColor = 20305,
                OldRefractionColorTexture = 20306, OldRefractionMixAmount = 20308, OldRefractionMixMode = 20309;

// Names that say which mode their value is in: each stands before its value and the value's texture.
constexpr Int32 BaseRoughnessLabel = 20207, BaseIorLabel = 20210, CoatingRoughnessLabel = 20604,
                CoatingIorLabel = 20607, SheenRoughnessLabel = 20704;

}
