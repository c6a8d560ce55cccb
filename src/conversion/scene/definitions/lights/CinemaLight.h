/*
 * Describes the parameters of the host's light as typed members, so that a conversion can work
 * with names in place of ids. The members bind an id to a default; parameters that need no name
 * stand as rows in a REST table and belong to the section through its `rest`. `sections` hands out
 * all sections together, which is how general code reaches them without knowing this type.
 */
#pragma once

#include <numbers>

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"
#include "lights/LightParameters.h"

namespace Conversion::Lights::Cinema {

namespace Host = Kestal::Nubrix::HostLightParameter;

// The host's light.
struct Light : ObjectDefinition<Light> {
  static constexpr Int32 TYPE = Olight;
  using Definition::Definition;

  // The colour and its factor are apart here: an intensity of 1 stands for the colour as it is.
  struct General : Section<General> {
    Fields::Color color{this, Host::Colour};
    CReal intensity{this, Host::Brightness, 1};
    // The kind of row gives the type of the value, so a row must fit what the host stores under
    // that id: Whole for integers, Switch for booleans, Real for floating point numbers.
    static constexpr Row REST[] = {
        Whole(Host::Kind, 0), Whole(Host::Shadow, 0), Whole(90004, 0),      Switch(90009, false), Switch(90006, true),
        Switch(90015, false), Switch(90007, true),    Switch(100018, true), Switch(90008, true),  Switch(100019, true),
        Switch(90033, false), Switch(90034, true),    Switch(100030, true)};
    Carried rest{this, REST};
  } general;

  // What area lights have.
  enum class Shape : Int32 { Disc, Rectangle, Sphere, Cylinder, Cube, Hemisphere, Object, Line, LyingCylinder };
  struct Area : Section<Area> {
    // The enum counts from 0 and its numbers are those of the host: Rectangle is 1, Object is 6,
    // LyingCylinder is 8. A name put in between would shift all that follow.
    Enum<Shape> shape{this, Host::AreaShape, Shape::Rectangle};
    ObjectLink object{this, Host::ShapeLink};  // of the shape `Object`
    CReal sizeX{this, Host::Width, 100}, sizeY{this, Host::Height, 100}, sizeZ{this, Host::Depth, 100};
    // By default an area light shows in reflections and highlights but not to the camera itself,
    // so the three switches have to be read one by one.
    Fields::Bool visibleDirectly{this, Host::VisibleDirectly, false};
    Fields::Bool visibleInReflections{this, Host::VisibleInReflections, true};
    Fields::Bool visibleInHighlights{this, Host::VisibleInHighlights, true};
    CReal visibleIntensity{this, Host::VisibleIntensity, 1};
    static constexpr Row REST[] = {Real(100023, std::numbers::pi / 2), Whole(100016, 40), Switch(100017, false)};
    Carried rest{this, REST};
  } area;

  struct Details : Section<Details> {
    CReal falloff{this, Host::Falloff, 500};  // the distance at which the light has its intensity
    Fields::Bool oneSided{this, Host::OneSided, false};
    // Angles are in radians: the cone's pi / 6 is 30 degrees.
    static constexpr Row REST[] = {Switch(90018, true),  Real(90010, 0),  Real(Host::ConeAngle, std::numbers::pi / 6),
                                   Real(90022, 1),       Real(90021, 0),  Switch(100020, false),
                                   Whole(90014, 0),      Real(90024, 0),  Switch(90020, false),
                                   Switch(90027, false), Real(90029, 0),  Real(90030, 10),
                                   Switch(90028, false), Real(90031, 90), Real(90032, 100)};
    Carried rest{this, REST};
  } details;

  // No member has a name here, so the whole section is only carried. To work with one of its
  // values, take its row out of the table and give it a member with the same id and default.
  struct Visibility : Section<Visibility> {
    static constexpr Row REST[] = {Switch(70001, true),  Real(70004, 1),     Switch(70002, true), Real(70005, 0.5),
                                   Switch(70003, false), Real(70009, 0),     Real(70027, 500),    Grey(70028, 1),
                                   Real(70020, 25),      Real(70019, 1),     Real(70021, 0),      Real(70006, 0),
                                   Switch(70022, false), Switch(70023, true)};
    Carried rest{this, REST};
  } visibility;

  struct Shadow : Section<Shadow> {
    static constexpr Row REST[] = {
        Whole(100027, 0),     Real(50001, 1),       Grey(50013, 0),       Switch(50008, true),
        Switch(50015, false), Whole(1002, 0),       Whole(50005, 250),    Whole(50006, 250),
        Whole(50007, 3),      Switch(50009, true),  Real(50000, 0.01),    Real(50016, 2),
        Real(50002, 500),     Switch(50010, false), Switch(50011, false), Real(50003, std::numbers::pi / 2),
        Switch(50012, true)};
    Carried rest{this, REST};
  } shadow;

  // The tuple holds references into `d`, so it must not outlive the light. A new section has to be
  // added here, or nothing that goes through the sections will see it.
  static auto sections(auto& d) { return std::tie(d.general, d.area, d.details, d.visibility, d.shadow); }
};

}
