/*
 * Describes eight shaders of the host, each as a type with one section of fields and a sections()
 * function that ties it. The start values are part of the contract: a field that is assigned its
 * start value counts as unchanged on a new node, so a wrong one here could hide an assignment.
 * Enumerations name the values that converters tell apart, and the remaining parameters stand in
 * REST tables.
 */
#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"

// Shaders of the host that converters read and make: `texture.create<ColorShader>()`. Their fields begin with what new
// nodes have, so that whatever is assigned reaches them.
namespace Conversion::Shaders::Cinema {

struct CheckerBoardShader : ShaderDefinition<CheckerBoardShader> {
  static constexpr Int32 TYPE = NodeType::CheckerboardShader;
  using Definition::Definition;

  struct Board : Section<Board> {
    // The second colour starts black, unlike the first, for which no start value is given here.
    Fields::Color first{this, 1000}, second{this, 1001, 0.};
    static constexpr Row REST[] = {Real(1002, 0), Real(1003, 0)};
    Carried rest{this, REST};
  } board;

  static auto sections(auto& d) { return std::tie(d.board); }
};

struct ColorShader : ShaderDefinition<ColorShader> {
  static constexpr Int32 TYPE = NodeType::ColourShader;
  using Definition::Definition;

  struct Color : Section<Color> {
    Fields::Color color{this, 1000};
    // Starts at 1, which leaves the colour as it is.
    CReal brightness{this, 1001, 1};
  } color;

  static auto sections(auto& d) { return std::tie(d.color); }
};

struct BitmapShader : ShaderDefinition<BitmapShader> {
  static constexpr Int32 TYPE = NodeType::BitmapShader;
  using Definition::Definition;

  enum class ColorProfile : Int32 { Embedded, Linear, Srgb };
  struct Bitmap : Section<Bitmap> {
    Fields::Filename file{this, 1000};
    static constexpr Row REST[] = {Whole(1002, 1)};
    Carried rest{this, REST};
    Enum<ColorProfile> profile{this, 2017};
    // An exposure of 2 makes the image four times as bright, -1 halves it and 0 leaves it alone.
    CReal exposure{this, 2010};  // the image times 2 to the power of it
    CReal exponent{this, 2011};
  } bitmap;

  static auto sections(auto& d) { return std::tie(d.bitmap); }
};

struct FalloffShader : ShaderDefinition<FalloffShader> {
  static constexpr Int32 TYPE = NodeType::FalloffShader;
  using Definition::Definition;

  // World and Camera follow as 2001 and 2002. A plain index of 0 to 2 is not a valid value here.
  enum class Space : Int32 { Object = 2000, World, Camera };
  struct Falloff : Section<Falloff> {
    // Stored in a colour field because both have three components. It starts along the positive y
    // axis, and its components may be negative, so it must not be clamped or colour-converted.
    Fields::Color direction{this, 1001, ::Vector(0, 1, 0)};  // a vector
    Enum<Space> space{this, 1002, Space::Camera};
    static constexpr Row REST[] = {Switch(1003, false)};
    Carried rest{this, REST};
    Fields::Gradient gradient{this, 1004};  // from the side that looks against the direction to the one along it
  } falloff;

  static auto sections(auto& d) { return std::tie(d.falloff); }
};

struct FresnelShader : ShaderDefinition<FresnelShader> {
  static constexpr Int32 TYPE = NodeType::FresnelShader;
  using Definition::Definition;

  struct Fresnel : Section<Fresnel> {
    Fields::Bool isPhysical{this, 1010};
    // A start value of its own: Tarv's materials begin their indices with 1.6, so an index left
    // untouched there still has to be assigned here.
    CReal ior{this, 1011, 1.333};
    static constexpr Row REST[] = {Switch(1001, true), Whole(1002, 2005), Switch(1012, false), Whole(1013, 1118)};
    Carried rest{this, REST};
  } fresnel;

  static auto sections(auto& d) { return std::tie(d.fresnel); }
};

struct NormalDirectionShader : ShaderDefinition<NormalDirectionShader> {
  static constexpr Int32 TYPE = NodeType::NormalDirectionShader;
  using Definition::Definition;

  struct Colors : Section<Colors> {
    // White to black is not implied by the names: the back starts at 0, the front has no start
    // value stated here.
    Fields::Color front{this, 1001}, back{this, 1002, 0.};
  } colors;

  static auto sections(auto& d) { return std::tie(d.colors); }
};

struct FusionShader : ShaderDefinition<FusionShader> {
  static constexpr Int32 TYPE = NodeType::FusionShader;
  using Definition::Definition;

  // Normal is 0, while Multiply is 2019 and does not follow it.
  enum class Mode : Int32 { Normal, Multiply = 2019 };
  struct Fusion : Section<Fusion> {
    Enum<Mode> mode{this, 1001};
    CReal blend{this, 1002, 1};  // how much of the blend channel shows
    static constexpr Row REST[] = {Switch(1003, false), Switch(1004, false), Switch(1005, false), Linked(1007)};
    Carried rest{this, REST};
    // The two channels are 1006 and 1008; the link 1007 between them is a parameter of its own and
    // is carried in the table above.
    Texture blendChannel{this, 1006}, baseChannel{this, 1008};
  } fusion;

  static auto sections(auto& d) { return std::tie(d.fusion); }
};

struct FilterShader : ShaderDefinition<FilterShader> {
  static constexpr Int32 TYPE = NodeType::FilterShader;
  using Definition::Definition;

  struct Filter : Section<Filter> {
    Texture texture{this, 1001};
    // A half turn is about 3.14, so a hue given in degrees has to be multiplied by pi / 180 first.
    CReal hue{this, 1002};         // shifts it, in radians
    CReal saturation{this, 1003};  // added; -1 leaves greys
    CReal lightness{this, 1004};   // added
    CReal brightness{this, 1006};  // added
    static constexpr Row REST[] = {Switch(1005, false)};
    Carried rest{this, REST};
    CReal contrast{this, 1007};
    // Do not use 0 as a power: anything to the power of 0 is 1, which would turn the image white.
    // Treat it like 1.
    CReal exponent{this, 1011};  // 0, which is never written, stands for none
  } filter;

  static auto sections(auto& d) { return std::tie(d.filter); }
};

}
