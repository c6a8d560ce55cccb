/*
 * Describes the renderer's hair material as sections of fields and of REST tables with ids and
 * presets. Color alone has a saveToNubrix, so its dye, melanin and pheomelanin reach a render,
 * while the other sections serve the node's parameters. To bring another one into renders, it
 * needs fields that can be read by name and a saveToNubrix of its own.
 */
#pragma once

#include "conversion/scene/definitions/materials/Slots.h"
#include "materials/HairMaterialParameters.h"
#include "plugin/PluginIds.h"

namespace Conversion::Materials::Nubrix {

namespace Hair = Kestal::Nubrix::HairParameter;

// The renderer's hair material. Renders get its colour only; the rest is for the node.
struct HairMaterial : MaterialDefinition<HairMaterial> {
  static constexpr Int32 TYPE = Kestal::Nubrix::MaterialType::Hair;
  using Definition::Definition;

  struct Color : Section<Color> {
    ValueSlot melanin{this, Hair::Melanin, 0.5};
    ValueSlot pheomelanin{this, Hair::Pheomelanin, 0};
    // A CReal and not a ValueSlot, as this parameter comes without a texture.
    CReal melaninVariation{this, Hair::MelaninVariation};
    ColorSlot dye{this, Hair::Dye};
    // The tint is spread over four rows, one for each id: colour, texture, amount and mode.
    // saveToNubrix doesn't use them.
    static constexpr Row REST[] = {Grey(Hair::TransmissionTint.color, 1), Linked(Hair::TransmissionTint.texture),
                                   Real(Hair::TransmissionTint.amount, 1), Whole(Hair::TransmissionTint.mode, 0)};
    Carried rest{this, REST};

    void saveToNubrix(HairMaterial const&, Keeper&) const;
  } color;

  struct ColoredReflection : Section<ColoredReflection> {
    // Has a field of its own, with value and texture, while the tint next to it is only carried.
    ValueSlot glossiness{this, Hair::ColoredGlossiness, 0.5};
    static constexpr Row REST[] = {Grey(Hair::ColoredTint.color, 1), Linked(Hair::ColoredTint.texture),
                                   Real(Hair::ColoredTint.amount, 1), Whole(Hair::ColoredTint.mode, 0)};
    Carried rest{this, REST};
  } coloredReflection;

  struct ColorlessReflection : Section<ColorlessReflection> {
    ValueSlot glossiness{this, Hair::ColorlessGlossiness, 0};
    static constexpr Row REST[] = {Grey(Hair::ColorlessTint.color, 1), Linked(Hair::ColorlessTint.texture),
                                   Real(Hair::ColorlessTint.amount, 1), Whole(Hair::ColorlessTint.mode, 0)};
    Carried rest{this, REST};
  } colorlessReflection;

  // There is no ID here, unlike in the sections below, which name a parameter that switches them
  // on.
  struct Reflection : Section<Reflection> {
    // Value and texture of a parameter are separate rows, as in a ValueSlot, but without a name to
    // reach them by.
    static constexpr Row REST[] = {
        Real(Hair::Softness.value, 1), Linked(Hair::Softness.texture),       Real(Hair::Glint.value, 0.2),
        Linked(Hair::Glint.texture),   Linked(Hair::HighlightShift.texture), Real(Hair::Ior.value, 1.55),
        Linked(Hair::Ior.texture)};
    Carried rest{this, REST};
  } reflection;

  struct Diffuse : Section<Diffuse> {
    static constexpr Int32 ID = Hair::DiffuseOn;
    // The colour starts black, so a level of 1 alone adds no diffuse light.
    static constexpr Row REST[] = {Real(Hair::Diffuse.level, 1), Grey(Hair::Diffuse.color, 0),
                                   Linked(Hair::Diffuse.texture), Real(Hair::Diffuse.amount, 1),
                                   Whole(Hair::Diffuse.mode, 0)};
    Carried rest{this, REST};
  } diffuse;

  struct Opacity : Section<Opacity> {
    static constexpr Int32 ID = Hair::OpacityOn;
    // White is the preset here, unlike in Diffuse: at full level the hair is opaque.
    static constexpr Row REST[] = {Real(Hair::Opacity.level, 1), Grey(Hair::Opacity.color, 1),
                                   Linked(Hair::Opacity.texture), Real(Hair::Opacity.amount, 1),
                                   Whole(Hair::Opacity.mode, 0)};
    Carried rest{this, REST};
  } opacity;

  struct Bump : Section<Bump> {
    static constexpr Int32 ID = Hair::BumpOn;
    static constexpr Row REST[] = {Real(Hair::BumpStrength, 0.1), Linked(Hair::BumpShader)};
    Carried rest{this, REST};
  } bump;

  // Lists the sections of the material; one that is declared but missing here is not part of the
  // tuple.
  static auto sections(auto& d) {
    return std::tie(d.color, d.coloredReflection, d.colorlessReflection, d.reflection, d.diffuse, d.opacity, d.bump);
  }
};

}
