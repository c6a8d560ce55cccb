/*
 * Describes Tarv's light tag as five sections: the kind of light, values common to lights, and one
 * section each for sun, spot and area. All five bind ids of the same tag, and no id occurs twice
 * among them. Dividing the values this way lets a caller read only the sections it needs, which
 * matters because two of them hold textures.
 */
#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"

namespace Conversion::Tags::Tarv {

// Makes a host light one of Tarv's. Textures are copied when their section is read: who only asks what a light is reads
// `kind` and `sun`.
struct LightTag : TagDefinition<LightTag> {
  static constexpr Int32 TYPE = NodeType::TarvLightTag;
  using Definition::Definition;

  // Counted from 0, so Infinity is 2 and Area is 3; these numbers are what the parameter holds,
  // and their order must stay.
  enum class LightKind : Int32 { Omni, Spot, Infinity, Area, Parallel, Ambient };
  struct Kind : Section<Kind> {
    Enum<LightKind> kind{this, 1095};
  } kind;

  enum class Unit : Int32 { None, LuminousPower, Luminance, RadiantPower, Radiance };
  // Only 0 has a name, but with Int32 as the fixed underlying type the enumeration can hold the
  // numbers 1 to 14 as well. Code that handles it must expect values without an enumerator.
  enum class ColorPreset : Int32 { Own };  // 1 to 14: colours of lamps
  struct Common : Section<Common> {
    Enum<Unit> unit{this, 1060};
    CReal intensity{this, 1061, 1};
    Enum<ColorPreset> colorPreset{this, 1066};
    Fields::Color color{this, 1067};
    // This field makes reading the section copy a texture, even for a caller who only wants the
    // intensity.
    Texture texture{this, 1068};
    Fields::Bool visibleDirectly{this, 1097, true};
    Fields::Bool visibleInReflections{this, 1098, true};
    static constexpr Row REST[] = {Linked(1071),       Real(1062, 0.001),  Real(1111, 1),  Real(1112, 1),
                                   Switch(1110, true), Switch(1080, true), Grey(1081, 0),  Linked(1083),
                                   Real(1000, 0.051),  Real(1001, 0),      Whole(1002, 8), Whole(1003, 500),
                                   Whole(1004, 1000),  Real(1096, 100),    Whole(1069, 0)};
    Carried rest{this, REST};
  } common;

  // Of infinite lights.
  struct Sun : Section<Sun> {
    Fields::Bool isSun{this, 1011, true};
    Fields::Color color{this, 1129};
    // Two intensities with different ids and defaults, 1 here and 0.0375 below. Whoever reads the
    // sun has to choose between them.
    CReal intensityForPhysicalCamera{this, 1015, 1};
    CReal intensity{this, 1026, 0.0375};
    Fields::Bool hasSky{this, 1019, true};
    CReal skyIntensity{this, 1038, 1};
    CReal turbidity{this, 1012, 3};
    Fields::Bool skySeenDirectly{this, 1027, true};
    Fields::Bool skySeenByOthers{this, 1028, true};
    Fields::Bool skySeenInReflections{this, 1029, true};
    Fields::Bool skySeenThroughRefractions{this, 1037, true};
    // Like Kind, this section has no Texture field, and one added here would make the mere
    // question what a light is copy a texture. The id 2130 lies outside the run of the others.
    static constexpr Row REST[] = {Switch(1020, false), Switch(1128, true), Switch(2130, false), Whole(1047, 1),
                                   Real(1013, 0.35),    Real(1014, 2),      Real(1016, 1),       Whole(1131, 0),
                                   Real(1017, 127),     Real(1048, 25000),  Real(1049, 250),     Grey(1130, 0.5),
                                   Real(1135, 5.739),   Real(1136, 0),      Switch(1119, false), Real(1120, 1),
                                   Real(1121, 1),       Real(1122, 0),      Real(1123, 1),       Real(1124, 0),
                                   Real(1125, 1),       Real(1126, 0),      Real(1127, 1)};
    Carried rest{this, REST};
  } sun;

  struct Spot : Section<Spot> {
    static constexpr Row REST[] = {Real(1045, 0), Real(1046, 0), Switch(1040, false), Real(1041, 0),
                                   Real(1042, 0), Real(1043, 0), Real(1044, 0)};
    Carried rest{this, REST};
  } spot;

  enum class AreaShape : Int32 { Flat, Sphere, Dome, Mesh };
  // The numbers have gaps: MirrorBall is set to 3, so Frontal becomes 4, and Cylindrical is set to
  // 7, so ShrinkWrap becomes 8. The values 2, 5 and 6 have no name and may not be closed up.
  enum class DomeMapping : Int32 { Angular, Cubic, MirrorBall = 3, Frontal, Cylindrical = 7, ShrinkWrap };
  struct Area : Section<Area> {
    Enum<AreaShape> shape{this, 1009};
    Fields::Bool isDisc{this, 1105, false};  // the flat shape, which else is a rectangle
    // The default sizes agree: a radius of 100 spans the same 200 as width and height.
    CReal width{this, 1022, 200}, height{this, 1023, 200};
    CReal radius{this, 1024, 100};
    Fields::Bool isInvisible{this, 1010, false};  // to the camera
    Fields::Bool twoSided{this, 1007, false};
    CReal directionality{this, 1104, 0};  // 0 to 1
    ObjectLink mesh{this, 1200};
    // The dome's fields lie in this section since Dome is one of the area shapes, not a kind of
    // light.
    Fields::Bool domeIsSphere{this, 1035, false};
    Fields::Bool usesDomeTexture{this, 1030, false};
    // The second texture of the tag, separate from the one in Common; reading this section copies
    // it.
    Texture domeTexture{this, 1031};
    Enum<DomeMapping> domeMapping{this, 1036};
    static constexpr Row REST[] = {Switch(1099, true), Whole(1005, 8),      Switch(1025, false), Switch(1006, false),
                                   Whole(1008, 0),     Switch(1021, true),  Switch(1100, false), Linked(1101),
                                   Whole(1102, 512),   Real(1103, 1),       Switch(1201, false), Linked(1202),
                                   Whole(1203, 256),   Switch(1253, false), Switch(1300, false), Grey(1301, 0),
                                   Real(1302, 1000),   Whole(1032, 512),    Real(1033, 254),     Real(1034, 381),
                                   Switch(1303, true)};
    Carried rest{this, REST};
  } area;

  static auto sections(auto& d) { return std::tie(d.kind, d.common, d.sun, d.spot, d.area); }
};

}
