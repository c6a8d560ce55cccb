/*
 * Describes the host's standard material as sections of typed fields, where a field is tied to a
 * parameter id and often a preset. Parameters with a field of their own can be reached by name;
 * the others stand in REST tables and are held together by a Carried. The sections listed in
 * sections() have fixed ids. The reflection has ids relative to a layer instead, so load() fills
 * it in a second step, once the layer is known.
 */
#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/materials/Slots.h"
#include "materials/utils/CinemaMaterialParameters.h"

namespace Conversion::Materials::Cinema {

namespace Host = Kestal::Nubrix::CinemaMaterial;

// A colour with a texture.
struct Channel {
  // The grey is the preset of the colour alone; brightness and mix strength start at 1 in any
  // case. `section` is the section that holds the channel, so that the parts belong to it and not
  // to the channel.
  Channel(SectionBase* section, Kestal::Nubrix::ColorMapIdSet const& ids, Float grey = 1)
      : color(section, ids.colorId, grey),
        brightness(section, ids.colorScaleId, 1),
        texture(section, ids.shaderId),
        mixMode(section, ids.mixModeId),
        mixStrength(section, ids.mixAmountId, 1) {}

  Fields::Color color;
  CReal brightness;  // of the colour
  Texture texture;
  Enum<MixMode> mixMode;  // one of the first four
  CReal mixStrength;
};

// The host's standard material.
struct CinemaMaterial : MaterialDefinition<CinemaMaterial> {
  static constexpr Int32 TYPE = NodeType::StandardMaterial;
  using Definition::Definition;

  struct Color : Section<Color> {
    static constexpr Int32 ID = Host::ColorOn;
    // The third argument makes the colour's preset a grey of 0.7, where the other channels here
    // keep white.
    Channel channel{this, Host::Color, 0.7};
    // A row gives a parameter's kind, its id and its preset: Real(1138, 1) is a real number at id
    // 1138 that starts at 1. The kind has to match what the node stores under that id.
    static constexpr Row REST[] = {Whole(2110, 0), Real(1136, 0), Real(1138, 1), Real(1135, 0.5)};
    Carried rest{this, REST};
  } color;

  // Darkens the colour.
  struct Diffusion : Section<Diffusion> {
    static constexpr Int32 ID = 2001;
    // There is no colour to this section, so it can't use a Channel and names the remaining four
    // parts one by one.
    CReal brightness{this, 2200, 1};
    static constexpr Row REST[] = {Switch(1002, false), Switch(1000, true), Switch(1001, false)};
    Carried rest{this, REST};
    Texture texture{this, 8001};
    Enum<MixMode> mixMode{this, 2202};
    CReal mixStrength{this, 2201, 1};
  } diffusion;

  struct Luminance : Section<Luminance> {
    static constexpr Int32 ID = Host::LuminanceOn;
    Channel channel{this, Host::Luminance};
  } luminance;

  struct Transparency : Section<Transparency> {
    static constexpr Int32 ID = Host::TransparencyOn;
    Channel channel{this, Host::Transparency};
    // An index of 1 bends no light, so the preset is a plain see-through surface.
    CReal ior{this, Host::RefractionIor, 1};
    CReal glossiness{this, 2404, 1};
    Fields::Color absorption{this, Host::AbsorptionColor};
    // The distance belongs to the absorption colour above; they are separate parameters and have
    // to be taken together.
    CReal absorptionDistance{this, Host::AbsorptionDistance, 1};
    static constexpr Row REST[] = {
        Whole(2409, 0), Switch(1003, true), Switch(2407, true), Switch(1004, false), Real(Host::RefractionRoughness, 0),
        Whole(1122, 5), Whole(1123, 128),   Real(1121, 0.5)};
    Carried rest{this, REST};
  } transparency;

  struct Environment : Section<Environment> {
    static constexpr Int32 ID = 2005;
    // A linked row has no preset, unlike the others: nothing is linked at the start.
    static constexpr Row REST[] = {Grey(2600, 1), Real(2601, 1),  Linked(8005),   Whole(2603, 0),
                                   Real(2602, 1), Whole(1006, 1), Whole(1007, 1), Switch(1028, true)};
    Carried rest{this, REST};
  } environment;

  struct Fog : Section<Fog> {
    static constexpr Int32 ID = 2006;
    static constexpr Row REST[] = {Grey(2700, 1), Real(2701, 1), Whole(1008, 1000)};
    Carried rest{this, REST};
  } fog;

  struct Bump : Section<Bump> {
    static constexpr Int32 ID = 2007;
    // Kept apart from the texture, as the strength is a number that applies whatever shader is
    // linked.
    CReal strength{this, 1009, 0.2};
    static constexpr Row REST[] = {Switch(1010, true)};
    Carried rest{this, REST};
    Texture texture{this, 8006};
  } bump;

  struct Normal : Section<Normal> {
    static constexpr Int32 ID = 2013;
    CReal strength{this, 3300, 1};
    Fields::Int space{this, 3305};  // tangent, object, world
    // Four switches that can be combined freely, hence no enum as for a single choice.
    Fields::Bool flipRed{this, 3302}, flipGreen{this, 3303}, flipBlue{this, 3304}, swapRedGreen{this, 3306};
    Texture texture{this, 8012};
  } normal;

  struct Alpha : Section<Alpha> {
    static constexpr Int32 ID = Host::AlphaOn;
    // Only the colour and shader ids of Host::Alpha are used by fields here, so this is no
    // Channel: it has no brightness and no mixing.
    Fields::Color color{this, Host::Alpha.colorId};
    static constexpr Row REST[] = {Grey(1011, 1), Switch(1014, false), Switch(1012, false), Switch(1027, false)};
    Carried rest{this, REST};
    Fields::Bool isOfImage{this, Host::AlphaOfImage, true};
    Texture texture{this, Host::Alpha.shaderId};
  } alpha;

  struct Glow : Section<Glow> {
    static constexpr Int32 ID = 2011;
    static constexpr Row REST[] = {Grey(3200, 1),  Real(3201, 1), Real(1019, 1), Real(1020, 5),
                                   Real(1021, 10), Real(1022, 0), Real(1023, 1), Switch(1024, true)};
    Carried rest{this, REST};
  } glow;

  struct Displacement : Section<Displacement> {
    static constexpr Int32 ID = 2012;
    // Strength and height are two parameters; neither includes the other, so whoever wants the
    // real extent has to look at both.
    CReal strength{this, 1025, 1};
    CReal height{this, 1026, 5};
    static constexpr Row REST[] = {Whole(3210, 1),      Switch(3202, false), Whole(3203, 4),
                                   Switch(3208, false), Switch(3209, true),  Switch(3211, true),
                                   Switch(3212, false), Switch(3205, true),  Switch(3206, true)};
    Carried rest{this, REST};
    Texture texture{this, 8009};
  } displacement;

  // The first reflectance layer that is on. Its parameters lie from its data id on.
  struct Reflection : Section<Reflection> {
    static constexpr Int32 ID = Host::ReflectanceOn;
    // Built on 0, so its ids are offsets and not yet ids of the node. The layer's data id has to
    // be added: for a data id of 5000 the type lies at 5000 + LAYER.type, which is how load()
    // looks it up.
    static constexpr Host::Layer LAYER{0};
    // Counting goes on from the last number given, so Lambertian is 7 and OrenNayar 8. load() also
    // lets through numbers without a name here, such as 0 or 9, so a switch over the type needs a
    // default.
    enum class Type : Int32 { BlinnHighlight = 1, Anisotropic = 6, Lambertian, OrenNayar, PhongHighlight = 10 };
    Enum<Type> type{this, LAYER.type};
    CReal roughness{this, LAYER.roughness.value, 1};
    // These ids are offsets as well, so the channel can only be read along with a layer's data id.
    Channel channel{this, LAYER.color};
    Fields::Int fresnel{this, LAYER.fresnel};  // 0: none
    CReal ior{this, LAYER.ior.value, 1.35};
    Texture iorTexture{this, LAYER.ior.texture};
    CReal anisotropy{this, LAYER.anisotropy.value, 0.25};
    Texture anisotropyTexture{this, LAYER.anisotropy.texture};
    CReal orientation{this, LAYER.orientation.value};
    Texture orientationTexture{this, LAYER.orientation.texture};
  } reflection;

  bool load() override;

  // The reflection is left out on purpose, as its offsets would be taken for ids of the node. With
  // `auto&` the references in the tuple are const for a const material.
  static auto sections(auto& d) {
    return std::tie(d.color, d.diffusion, d.luminance, d.transparency, d.environment, d.fog, d.bump, d.normal, d.alpha,
                    d.glow, d.displacement);
  }
};

}
