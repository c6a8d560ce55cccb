/*
 * Describes the renderer's general material as sections, each with fields for the node's
 * parameters and a saveToNubrix for renders. Colours and numbers that can have textures are slots,
 * which bundle several ids. The order of declarations carries meaning: where a brightness and a
 * slot share the level parameter, it decides which is written last, and sections() lists Diffuse
 * before Volumetrics, which builds on it.
 */
#pragma once

#include "conversion/scene/definitions/materials/Slots.h"
#include "materials/NubrixMaterialParameters.h"
#include "plugin/PluginIds.h"

namespace Conversion::Materials::Nubrix {

namespace General = Kestal::Nubrix::GeneralMaterial;

// Medium is 0, the first value of the enum, while Subsurface takes its number from the parameter's
// own constant.
enum class VolumeMode : Int32 { Medium, Subsurface = General::VolumeIsSubsurface };

// The renderer's general material, which most foreign ones become.
// In a render `brightness` scales a slot's colour, `slot.level` the colour with its texture. The node has one parameter
// for both: of two changed ones it gets the brightness in `diffuse`, elsewhere the level.
struct NubrixMaterial : MaterialDefinition<NubrixMaterial> {
  static constexpr Int32 TYPE = Kestal::Nubrix::MaterialType::General;
  using Definition::Definition;

  struct Diffuse : Section<Diffuse> {
    static constexpr Int32 ID = General::DiffuseOn;
    // The braces hold the preset of the colour, a light grey; the slot's level and mix amount
    // start at 1.
    ColorSlot slot{this, General::Diffuse, {0.7, 0.7, 0.7}};
    // Has the same id as slot.level. Standing after the slot, it has the last word on the node;
    // moved before it, the level would win.
    CReal brightness{this, General::Diffuse.level, 1};

    void saveToNubrix(NubrixMaterial const&, Keeper&) const;
  } diffuse;

  struct Alpha : Section<Alpha> {
    static constexpr Int32 ID = General::OpacityOn;
    // There is no brightness here, so the slot's level is the sole user of that parameter.
    ColorSlot slot{this, General::Opacity};  // white: opaque
    Fields::Bool clip{this, General::OpacityClip, false};

    void saveToNubrix(NubrixMaterial const&, Keeper&) const;
  } alpha;

  struct Translucency : Section<Translucency> {
    static constexpr Int32 ID = General::TranslucencyOn;
    // How much of the light goes through, apart from the colour it takes on, which is the slot
    // below.
    ValueSlot fraction{this, General::TranslucencyFraction, 0.5};
    // Stands before the slot that shares its id, so here the slot's level has the last word; keep
    // this order.
    CReal brightness{this, General::Translucency.level, 1};
    ColorSlot slot{this, General::Translucency, {0.7, 0.7, 0.7}};

    void saveToNubrix(NubrixMaterial const&, Keeper&) const;
  } translucency;

  struct Reflection : Section<Reflection> {
    static constexpr Int32 ID = General::ReflectionOn;
    // Before the slot for the same reason as in Translucency.
    CReal brightness{this, General::Reflection.level, 1};
    ColorSlot slot{this, General::Reflection};
    ValueSlot glossiness{this, General::ReflectionGlossiness, 1};
    ValueSlot anisotropy{this, General::Anisotropy, 0.5};                // 0.5: none
    ValueSlot anisotropyRotation{this, General::AnisotropyRotation, 0};  // in degrees
    ValueSlot fresnelIor{this, General::FresnelIor, 1.52};               // 100 or more: a mirror

    void saveToNubrix(NubrixMaterial const&, Keeper&) const;
  } reflection;

  struct Refraction : Section<Refraction> {
    static constexpr Int32 ID = General::RefractionOn;
    CReal brightness{this, General::Refraction.level, 1};
    ColorSlot slot{this, General::Refraction};
    ValueSlot glossiness{this, General::RefractionGlossiness, 1};
    // Starts at 1.52, as for common glass; unlike fresnelIor above, it bends the light that goes
    // through.
    ValueSlot ior{this, General::RefractionIor, 1.52};
    Fields::Bool isTraced{this, General::GlassTraced, false};  // before isThin
    Fields::Bool isThin{this, General::GlassThin, false};
    Fields::Bool hasDispersion{this, General::DispersionOn, false};
    // Only counts with hasDispersion, and renders hold it between 10 and 100. A lower number
    // spreads the colours more.
    CReal abbeNumber{this, General::AbbeNumber, 40};

    void saveToNubrix(NubrixMaterial const&, Keeper&) const;
  } refraction;

  struct Bump : Section<Bump> {
    static constexpr Int32 ID = General::BumpOn;
    CReal strength{this, General::BumpStrength, 0.1};
    // Without a texture the section writes nothing to a render, even when switched on.
    Texture texture{this, General::BumpShader};

    void saveToNubrix(NubrixMaterial const&, Keeper&) const;
  } bump;

  struct Displacement : Section<Displacement> {
    static constexpr Int32 ID = General::DisplacementOn;
    // Minimum and maximum also set the scale for the water level, which renders get as a share of
    // this range.
    CReal minLevel{this, General::DisplacementMinimum, 0};
    CReal maxLevel{this, General::DisplacementMaximum, 10};
    Texture texture{this, General::DisplacementShader};
    Fields::Bool waterLevelEnabled{this, General::WaterLevelOn, false};
    // A height in the same measure as the two levels, not a share: the preset 5 lies halfway
    // between 0 and 10.
    CReal waterLevel{this, General::WaterLevel, 5};

    void saveToNubrix(NubrixMaterial const&, Keeper&) const;
  } displacement;

  struct Volumetrics : Section<Volumetrics> {
    static constexpr Int32 ID = General::VolumeOn;
    // Chooses which of the two groups below a render reads; the fields of the other group are
    // ignored there.
    Enum<VolumeMode> mode{this, General::VolumeMode};
    // a medium
    ColorSlot absorption{this, General::Absorption, {0, 0, 0}};
    Float absorptionDistance = 0;  // for renders only: neither read nor written, and alone no change
    ColorSlot scattering{this, General::Scattering, {0, 0, 0}};
    // From -1, all light scattered back, over 0, evenly, to 1, straight on; renders stop just
    // short of both ends.
    CReal directionality{this, General::ScatteringDirectionality, 0};
    Fields::Bool singleScattering{this, General::SingleScattering, false};
    // below the surface
    ValueSlot fraction{this, General::SubsurfaceFraction, 0};
    // The radius comes from its value together with its texture, as saveToNubrix asks for their
    // product.
    ValueSlot radius{this, General::SubsurfaceRadius, 0};
    ColorSlot subsurface{this, General::Subsurface, {1, 0.35, 0.2}};

    void saveToNubrix(NubrixMaterial const&, Keeper&) const;
  } volumetrics;

  struct Emission : Section<Emission> {
    static constexpr Int32 ID = General::EmissionOn;
    // Saving this also marks the whole material as an emitter, not just its colour.
    ColorSlot slot{this, General::Emission};

    void saveToNubrix(NubrixMaterial const&, Keeper&) const;
  } emission;

  // Keep Diffuse ahead of Volumetrics, whose subsurface mode copies the diffuse slot that has been
  // saved by then.
  static auto sections(auto& d) {
    return std::tie(d.diffuse, d.alpha, d.translucency, d.reflection, d.refraction, d.bump, d.displacement,
                    d.volumetrics, d.emission);
  }
};

}
