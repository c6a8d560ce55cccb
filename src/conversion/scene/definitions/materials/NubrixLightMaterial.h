/*
 * Describes the renderer's light material: what it emits, how opaque it is and which rays see it.
 * Emission and Opacity go into renders through their saveToNubrix, whereas Advanced has none and
 * is only carried.
 */
#pragma once

#include "conversion/scene/definitions/materials/Slots.h"
#include "materials/LightMaterialParameters.h"
#include "plugin/MaterialParameters.h"
#include "plugin/PluginIds.h"

namespace Conversion::Materials::Nubrix {

namespace LightParameter = Kestal::Nubrix::LightMaterialParameter;

// The renderer's light material, for the emitters of foreign lights.
struct LightMaterial : MaterialDefinition<LightMaterial> {
  static constexpr Int32 TYPE = Kestal::Nubrix::MaterialType::Light;
  using Definition::Definition;

  struct Emission : Section<Emission> {
    ColorSlot slot{this, LightParameter::Emission};
    // saveToNubrix turns this round: true clears `emissive` and lets a changed opacity dim the
    // colour.
    Fields::Bool givesLight{this, LightParameter::GivesLight, true};
    Fields::Bool twoSided{this, LightParameter::TwoSided, false};
    Fields::Bool unsampled{this, LightParameter::Unsampled, false};
    CReal directionality{this, LightParameter::Directionality, 0};
    // Not used by saveToNubrix, so hiding the surface has no effect on the render data made there.
    static constexpr Row REST[] = {Switch(LightParameter::SurfaceVisible, true)};
    Carried rest{this, REST};

    void saveToNubrix(LightMaterial const&, Keeper&) const;
  } emission;

  struct Opacity : Section<Opacity> {
    static constexpr Int32 ID = LightParameter::OpacityOn;
    // Read twice in a render: as the opacity itself and, for a lamp, as a factor of the emission.
    ColorSlot slot{this, LightParameter::Opacity};

    void saveToNubrix(LightMaterial const&, Keeper&) const;
  } opacity;

  struct Advanced : Section<Advanced> {
    // The five visibility switches start as true, so nothing is hidden unless one is changed.
    static constexpr Row REST[] = {
        Switch(CommonMaterial::VisibleToCamera, true), Switch(CommonMaterial::VisibleInReflections, true),
        Switch(CommonMaterial::VisibleInRefractions, true), Switch(CommonMaterial::VisibleInAlpha, true),
        Switch(CommonMaterial::RenderElementsShowBehind, true)};
    Carried rest{this, REST};
  } advanced;

  static auto sections(auto& d) { return std::tie(d.emission, d.opacity, d.advanced); }
};

}
