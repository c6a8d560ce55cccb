/*
 * Describes a sky tag as one section with the model, three real values as members and a table of
 * carried ones. The model is an enumeration taken from the sky map, so tag and map share its
 * numbers.
 */
#pragma once

#include "conversion/scene/definitions/Definitions.h"
#include "lights/SkyParameters.h"
#include "plugin/PluginIds.h"
#include "tintora/SkyMap.h"

namespace Conversion::Tags::Nubrix {

namespace SkyParameter = Kestal::Nubrix::SkyParameter;

// Turns a host sky into a physical one.
struct SkyTag : TagDefinition<SkyTag> {
  static constexpr Int32 TYPE = Kestal::Nubrix::TagType::Sky;
  using Definition::Definition;

  struct Sky : Section<Sky> {
    using Model = Kestal::SkyMap::Model;
    // The default is named outright and does not depend on which enumerator comes first.
    Enum<Model> model{this, SkyParameter::SkyModel, Model::prg};
    CReal multiplier{this, SkyParameter::Multiplier, 1};
    CReal horizonBlur{this, SkyParameter::HorizonBlur, 0};
    CReal turbidity{this, SkyParameter::Turbidity, 2.5};
    static constexpr Row REST[] = {Grey(SkyParameter::GroundColor, 0.25), Switch(SkyParameter::SkyLightsGround, true),
                                   Real(SkyParameter::SunGlow, 1), Real(SkyParameter::SideGlow, 0.2f)};
    Carried rest{this, REST};
  } sky;

  static auto sections(auto& d) { return std::tie(d.sky); }
};

}
