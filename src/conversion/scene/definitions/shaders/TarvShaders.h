/*
 * Describes two of Tarv's shaders for reading. The first is a single node type that plays many
 * parts: its kind, in the common section, tells which of the other sections holds the values that
 * matter. The second is a bitmap shader with an optional colour correction. Both keep their file
 * under the number 4999, but their other numbers differ, so the fields of one cannot stand in for
 * those of the other.
 */
#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"

// Tarv's shaders, as conversions read them.
namespace Conversion::Shaders::Tarv {

// The order gives the stored numbers 0 to 2 and differs from the host's ColorProfile, where
// Embedded is 0 and Linear is 1. Convert by name, not by casting.
enum class ColorSpace : Int32 { Linear, Embedded, Gamma22 };

// One node for many kinds of shaders, each with its section.
struct PowerShader : ShaderDefinition<PowerShader> {
  static constexpr Int32 TYPE = NodeType::TarvPowerShader;
  using Definition::Definition;

  // The gaps are kinds without a name here; the field can hold them, so a switch over it needs a
  // default branch.
  enum class Kind : Int32 { None, ColorCorrection = 7, Bitmap = 10, Falloff = 27, Layered = 40, Checker = 47 };
  struct Common : Section<Common> {
    // Read this first. sections() lists all the sections whatever the kind, so the presence of a
    // value in one of them does not show that it is in use.
    Enum<Kind> kind{this, 1000};
  } common;

  struct Checker : Section<Checker> {
    Fields::Color first{this, 245515359}, second{this, 245515360};
  } checker;

  struct ColorCorrection : Section<ColorCorrection> {
    CReal brightness{this, 76800066};
    // In percent, whereas the host's filter shader adds a saturation of which -1 leaves greys; the
    // value cannot be copied over unchanged.
    CReal saturation{this, 76800065};  // in percent
    CReal hue{this, 76800064};
    CReal contrast{this, 76800063};
    CReal exponent{this, 76800062};
    Fields::Color color{this, 76800061};  // what is corrected without an input
    // Check this before using the color above, which counts when nothing is linked.
    ShaderLink input{this, 76821548};
  } correction;

  struct Bitmap : Section<Bitmap> {
    Fields::Filename file{this, 4999};
    CReal exposure{this, 107820122};
    Fields::Bool isFiltered{this, 107820121};
    CReal brightness{this, 107820117}, saturation{this, 107820115};  // in percent
    CReal hue{this, 107820114};
    CReal blur{this, 89981967, 1};
    Enum<ColorSpace> colorSpace{this, 89981968, ColorSpace::Embedded};
    // Starts at 1, which changes nothing, whereas the host's filter uses 0 for that.
    CReal exponent{this, 89981969, 1};
    static constexpr Row REST[] = {Switch(107820120, false), Switch(107820119, false), Switch(107820118, false),
                                   Real(107820116, 1),       Whole(89981966, 1),       Switch(89981971, false),
                                   Whole(89981972, 0)};
    Carried rest{this, REST};
  } bitmap;

  struct Falloff : Section<Falloff> {
    // Z comes first: 0 is Z, 1 is X and 2 is Y. Used directly as an index into x, y and z, the
    // number would pick the wrong axis.
    enum class Axis : Int32 { Z, X, Y };
    Enum<Axis> axis{this, 223109428};
    // Declared in reverse: last has the higher number and starts at 0. Take care not to swap the
    // ends when building a gradient from them.
    Fields::Color last{this, 223109426, 0.}, first{this, 223109425};
    static constexpr Row REST[] = {Real(223109436, 0.5), Linked(223193712),   Switch(223109435, false),
                                   Real(223109432, 100), Real(223109431, 0),  Switch(223109430, false),
                                   Real(223109429, 1.6), Whole(223109427, 0), Linked(223192712),
                                   Linked(223192612)};
    Carried rest{this, REST};
  } falloff;

  static auto sections(auto& d) { return std::tie(d.common, d.checker, d.correction, d.bitmap, d.falloff); }
};

struct AdvBitmapShader : ShaderDefinition<AdvBitmapShader> {
  static constexpr Int32 TYPE = NodeType::TarvBitmapShader;
  using Definition::Definition;

  struct Bitmap : Section<Bitmap> {
    Fields::Filename file{this, 4999};
    CReal exposure{this, 13013};
    CReal blur{this, 13001, 1};
    CReal exponent{this, 13003, 1};
    static constexpr Row REST[] = {Real(13014, 1),       Whole(13006, 0),     Whole(13002, 1),
                                   Switch(13005, false), Switch(13008, true), Switch(13009, false),
                                   Whole(13010, 0),      Whole(13011, 0),     Switch(13012, true)};
    Carried rest{this, REST};
  } bitmap;

  struct Correction : Section<Correction> {
    // The correction has a switch of its own, so its values can differ from their start without
    // taking effect. Read it before the others.
    Fields::Bool isOn{this, 9001};
    CReal hue{this, 3000}, saturation{this, 3001}, brightness{this, 3004};
    CReal contrast{this, 3005, 1};  // 1 changes nothing
    // The first four rows start at 0, 1, 2 and 3, so clearing them all to 0 would not restore a
    // new node.
    static constexpr Row REST[] = {Whole(2000, 0), Whole(2001, 1), Whole(2002, 2),
                                   Whole(2003, 3), Grey(3002, 0),  Real(3003, 0)};
    Carried rest{this, REST};
  } correction;

  // Ties both sections by reference, the correction included when it is off.
  static auto sections(auto& d) { return std::tie(d.bitmap, d.correction); }
};

}
