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
    Enum<Model> model{this, SkyParameter::SkyModel, Model::hosek};
    CReal multiplier{this, SkyParameter::Multiplier, 1};
    CReal horizonBlur{this, SkyParameter::HorizonBlur, 0.1};
    CReal turbidity{this, SkyParameter::Turbidity, 2.5};
    static constexpr Row REST[] = {Grey(SkyParameter::GroundColor, 0.25), Switch(SkyParameter::SkyLightsGround, true),
                                   Real(SkyParameter::SunGlow, 1), Real(SkyParameter::SideGlow, 1)};
    Carried rest{this, REST};
    Fields::Color zenith{this, SkyParameter::Zenith, {16 / 255., 59 / 255., 132 / 255.}};
    Fields::Color horizon{this, SkyParameter::Horizon, {73 / 255., 115 / 255., 139 / 255.}};
  } sky;

  static auto sections(auto& d) { return std::tie(d.sky); }
};

}
