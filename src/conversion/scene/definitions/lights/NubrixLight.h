/*
 * Describes the renderer's light object in a single section: what a conversion sets has a named
 * member, and the remaining parameters stand in REST with their defaults. Kind, shape and sizes
 * work together, as the kind and the shape decide which of the sizes matter.
 */
#pragma once

#include "conversion/scene/definitions/Definitions.h"
#include "lights/LightParameters.h"
#include "plugin/PluginIds.h"

namespace Conversion::Lights::Nubrix {

namespace LightParameter = Kestal::Nubrix::LightParameter;

// The renderer's light object. It shines along its z axis.
struct Light : ObjectDefinition<Light> {
  // Written out from Kestal on, since a plain `Nubrix` would mean the namespace around this
  // struct.
  static constexpr Int32 TYPE = Kestal::Nubrix::ObjectType::Light;
  using Definition::Definition;

  struct General : Section<General> {
    Enum<LightParameter::Kinds> kind{this, LightParameter::Kind};
    Enum<LightParameter::ShapeCode> flatShape{this, LightParameter::FlatShape};
    CReal width{this, LightParameter::SizeX, 50}, height{this, LightParameter::SizeY, 50};
    // Half a width: the default radius of 25 spans the same 50 as the default rectangle, so a size
    // taken from a full width has to be halved.
    CReal radius{this, LightParameter::Radius, 25};
    CReal directionality{this, LightParameter::Directionality, 0};
    Fields::Bool twoSided{this, LightParameter::TwoSided, false};
    // The same, once as the renderer has it and once in the unit of the panel: of a new light, they are equal.
    CReal intensity{this, LightParameter::Intensity, 50}, shownIntensity{this, LightParameter::UnitIntensity, 50};
    // On by default, while the switch for the temperature in REST is off: a new light takes its
    // colour from `color`, and the 4500 below has no effect.
    Fields::Bool hasColor{this, LightParameter::UseRgb, true};
    Fields::Color color{this, LightParameter::Color};
    Fields::Bool visibleDirectly{this, LightParameter::VisibleDirectly, true};
    // The unit of `shownIntensity` is among these rows, so a change of the unit concerns that
    // member as well.
    static constexpr Row REST[] = {Whole(LightParameter::SectorShape, LightParameter::Cap),
                                   Whole(LightParameter::SolidShape, LightParameter::Sphere),
                                   Real(LightParameter::SizeZ, 50),
                                   Real(LightParameter::Opening, LightParameter::DefaultOpening),
                                   Whole(LightParameter::Segments, 30),
                                   Whole(LightParameter::Unit, 0),
                                   Switch(LightParameter::UseTemperature, false),
                                   Real(LightParameter::Temperature, 4500),
                                   Switch(LightParameter::VisibleInReflections, true),
                                   Switch(LightParameter::VisibleThroughRefractions, true),
                                   Switch(LightParameter::VisibleSurface, true),
                                   Switch(LightParameter::ShowInViewport, true),
                                   Switch(LightParameter::EvenSurface, true)};
    Carried rest{this, REST};
  } general;

  // With one section this is still a tuple, so that code for all definitions can treat it like
  // those with several.
  static auto sections(auto& d) { return std::tie(d.general); }
};

}
