/*
 * Describes the parameters of the host's hair material. Only the colour section has named members,
 * for the gradient, the textures and the way they blend; the other sections consist of rows that
 * are carried with their defaults. Each id stands in one place only, either as a member or as a
 * row, and has to leave its table when it becomes a member.
 */
#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"

namespace Conversion::Materials::Cinema {

// The host's hair material. Its ways to blend textures are those of the host's layers.
struct HairMaterial : MaterialDefinition<HairMaterial> {
  static constexpr Int32 TYPE = NodeType::HairMaterial;
  using Definition::Definition;

  // These are the host's own numbers, with gaps between them, so each needs its value written out.
  // The host may have stored a mode that has no name here, and a switch over the enum has to allow
  // for that.
  enum class BlendMode : Int32 { Normal = 1, Multiply = 2, Add = 18, Subtract = 19 };

  struct Color : Section<Color> {
    // Of the five sections, just this one and BacklitColor have an ID.
    static constexpr Int32 ID = 1500;
    Fields::Gradient gradient{this, 3139};  // from root to tip
    CReal brightness{this, 3141, 1};
    ShaderLink texture{this, 3001};
    // The tint has its own mode and strength in the next two members, so the three have to be read
    // and written together.
    Texture tint{this, 3007};
    Enum<BlendMode> tintMode{this, 3148, BlendMode::Normal};
    CReal tintStrength{this, 3107, 1};
    static constexpr Row LENGTH[] = {Whole(3105, 1), Real(3104, 1), Real(3002, 0),
                                     Real(3003, 0),  Real(3004, 0), Real(3008, 0.1)};
    // A Linked row has an id but no default, as a link starts out empty.
    static constexpr Row ENDS[] = {Linked(3000), Whole(3145, 1), Real(3144, 1), Switch(3149, true),
                                   Linked(3146), Whole(3143, 1), Real(3142, 1)};
    static constexpr Row SURFACE[] = {Switch(3150, false), Switch(3181, true), Switch(3151, true),
                                      Switch(3152, true),  Whole(3153, 1),     Real(3154, 1)};
    // Three tables in place of one REST, each with its own Carried; a table without one would not
    // belong to the section.
    Carried length{this, LENGTH}, ends{this, ENDS}, surface{this, SURFACE};
  } color;

  struct BacklitColor : Section<BacklitColor> {
    static constexpr Int32 ID = 1515;
    static constexpr Row REST[] = {Real(3156, 1),      Linked(3157),        Whole(3158, 1),     Real(3159, 1),
                                   Real(3161, 0),      Real(3162, 0),       Real(3163, 0),      Linked(3164),
                                   Whole(3165, 1),     Real(3166, 1),       Switch(3167, true), Linked(3168),
                                   Whole(3169, 1),     Real(3170, 1),       Linked(3171),       Whole(3172, 1),
                                   Real(3173, 1),      Switch(3174, false), Switch(3182, true), Switch(3175, true),
                                   Switch(3176, true), Whole(3177, 1),      Real(3178, 1)};
    Carried rest{this, REST};
  } backlitColor;

  struct Specular : Section<Specular> {
    static constexpr Row REST[] = {Grey(3186, 1),   Real(3109, 0.6), Real(3113, 0.5), Linked(3130),
                                   Real(3119, 0.8), Real(3120, 0.3), Linked(3131),    Real(3188, 0.9)};
    Carried rest{this, REST};
  } specular;

  struct Transparency : Section<Transparency> {
    static constexpr Row REST[] = {Real(3137, 1), Switch(3213, false), Linked(3183), Whole(3184, 1), Real(3185, 1)};
    Carried rest{this, REST};
  } transparency;

  struct Thickness : Section<Thickness> {
    static constexpr Row REST[] = {Real(3009, 1), Real(3010, 0.1), Real(3012, 0), Linked(3013)};
    Carried rest{this, REST};
  } thickness;

  // Holds references to the sections of `d`; one that is missing here is passed over by code that
  // goes through them.
  static auto sections(auto& d) { return std::tie(d.color, d.backlitColor, d.specular, d.transparency, d.thickness); }
};

}
