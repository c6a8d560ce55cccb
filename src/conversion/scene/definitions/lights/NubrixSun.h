/*
 * Describes the renderer's sun object: one section has named members for its light, visibility and
 * direction, and REST carries the other parameters with their defaults.
 */
#pragma once

#include <numbers>

#include "conversion/scene/definitions/Definitions.h"
#include "lights/SunParameters.h"
#include "plugin/PluginIds.h"

namespace Conversion::Lights::Nubrix {

namespace SunParameter = Kestal::Nubrix::SunParameter;

// The renderer's sun object. Its direction and rotation follow the two angles.
struct Sun : ObjectDefinition<Sun> {
  static constexpr Int32 TYPE = Kestal::Nubrix::ObjectType::Sun;
  using Definition::Definition;

  // Inside Sun, this name hides the light object of the same namespace.
  struct Light : Section<Light> {
    CReal intensity{this, SunParameter::Intensity, 1};
    // On by default, so a sun that is to show `color` needs this switched off as well.
    Fields::Bool isRealistic{this, SunParameter::Realistic, true};  // else it has the colour
    Fields::Color color{this, SunParameter::Color};
    Fields::Bool visibleDirectly{this, SunParameter::VisibleDirectly, true};
    Fields::Bool visibleInReflections{this, SunParameter::VisibleInReflections, true};
    // Both in radians: a new sun stands at pi / 4, which is 45 degrees above the horizon.
    CReal azimuth{this, SunParameter::Azimuth, 0}, elevation{this, SunParameter::Elevation, std::numbers::pi / 4};
    static constexpr Row REST[] = {
        Switch(SunParameter::Enabled, true),       Real(SunParameter::Size, 1),
        Real(SunParameter::Distance, 100),         Switch(SunParameter::Textured, false),
        Switch(SunParameter::UseRgb, false),       Switch(SunParameter::UseTemperature, false),
        Real(SunParameter::Temperature, 6500),     Switch(SunParameter::VisibleThroughRefractions, true),
        Switch(SunParameter::ShowInViewport, true)};
    Carried rest{this, REST};
  } light;

  // Returns references into `d`, which has to live as long as the tuple is used.
  static auto sections(auto& d) { return std::tie(d.light); }
};

}
