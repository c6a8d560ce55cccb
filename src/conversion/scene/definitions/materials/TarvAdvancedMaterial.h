/*
 * Maps the numbered parameters of one material node to typed fields grouped in sections, so that
 * converters name a value instead of its number. A field is built from its section, a parameter
 * number and, where given, a start value; the remaining numbers stand with kind and start value in
 * a REST table handed to Carried. The diffuse layers share a template and the specular ones a
 * constructor, because most of their numbers differ by a fixed shift. sections() ties all thirteen
 * sections together by reference, as the one list of what the material consists of.
 */
#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/materials/TarvSpecularLayer.h"

namespace Conversion::Materials::Tarv {

// Tarv's advanced material: two diffuse layers, the first on top, and up to five specular ones.
struct AdvancedMaterial : MaterialDefinition<AdvancedMaterial> {
  static constexpr Int32 TYPE = NodeType::TarvAdvancedMaterial;
  using Definition::Definition;

  // The parameters of the second layer follow those of the first in the same order.
  template<Int32 SWITCH, Int32 SHIFT, Int32 TEXTURE>
  struct DiffuseLayer : Section<DiffuseLayer<SWITCH, SHIFT, TEXTURE>> {
    // The number of the layer's switch, 2000 or 2012. It does not move by SHIFT, so it is an
    // argument of its own.
    static constexpr Int32 ID = SWITCH;
    // With SHIFT 50 the colour of the second layer is 3050 and its transparency 3055. The first
    // layer ends at 3034, so the two ranges do not meet.
    Fields::Color color{this, 3000 + SHIFT};
    CReal colorAmount{this, 3001 + SHIFT};
    CReal textureAmount{this, 3002 + SHIFT};
    // Passed in separately because it does not follow SHIFT either: 4100 and 4131 are 31 apart,
    // not 50.
    Texture texture{this, TEXTURE};
    Enum<TextureMixMode> textureMixMode{this, 3009 + SHIFT};
    Fields::Color transparencyColor{this, 3004 + SHIFT};
    CReal transparency{this, 3005 + SHIFT};  // 0: opaque
    CReal transparencyTextureAmount{this, 3006 + SHIFT};
    Texture transparencyTexture{this, 3007 + SHIFT};
    Enum<TextureMixMode> transparencyMixMode{this, 3010 + SHIFT};
    // Depends on SHIFT, so each of the two layers gets its own table. No number here belongs to a
    // field above; a row that becomes a field has to leave the table, or the parameter would be
    // described twice.
    static constexpr Row REST[] = {
        Switch(3011 + SHIFT, false), Grey(3008 + SHIFT, 1),       Real(3012 + SHIFT, 0),
        Switch(3020 + SHIFT, false), Switch(3021 + SHIFT, false), Switch(3022 + SHIFT, false),
        Whole(3023 + SHIFT, 0),      Real(3025 + SHIFT, 0),       Real(3026 + SHIFT, 0),
        Real(3027 + SHIFT, 0),       Whole(3028 + SHIFT, 0),      Grey(3029 + SHIFT, 1),
        Switch(3030 + SHIFT, false), Switch(3031 + SHIFT, false), Switch(3032 + SHIFT, false),
        Switch(3033 + SHIFT, false), Switch(3034 + SHIFT, false)};
    Carried rest{this, REST};
  };
  DiffuseLayer<2000, 0, 4100> diffuse1;
  DiffuseLayer<2012, 50, 4131> diffuse2;

  struct Bump : Section<Bump> {
    static constexpr Int32 ID = 2004;
    Texture texture{this, 4109};
    CReal amount{this, 3500};
    static constexpr Row REST[] = {Switch(3502, false), Real(3503, 0), Switch(3505, false), Switch(3506, false),
                                   Switch(3507, false)};
    Carried rest{this, REST};
  } bump;

  // These numbers do not form one block: glossiness and the mix mode lie at 3112 and 3116, the
  // others at 3300 and above. They are therefore written out rather than computed from a first
  // one.
  struct Refraction : Section<Refraction> {
    static constexpr Int32 ID = 2002;
    Fields::Color color{this, 3300};
    CReal colorAmount{this, 3301};
    Texture texture{this, 4104};
    CReal textureAmount{this, 3302};
    Enum<TextureMixMode> textureMixMode{this, 3116};
    CReal ior{this, 3308};
    Texture iorTexture{this, 4180};
    Fields::Bool hasDispersion{this, 3323};
    // Runs against intuition: the smaller the Abbe number, the stronger the dispersion.
    CReal abbeNumber{this, 3324};
    CReal glossiness{this, 3112};
    Texture glossinessTexture{this, 4106};
    static constexpr Row REST[] = {Real(3335, 0),       Real(3309, 0),  Switch(3310, false), Whole(3311, 0),
                                   Switch(3115, false), Whole(3319, 0), Switch(3320, false), Grey(3321, 1),
                                   Grey(3322, 1),       Whole(3114, 0), Real(3113, 0),       Switch(3318, false),
                                   Switch(3325, false), Whole(3326, 0), Whole(3327, 0),      Real(3328, 0),
                                   Real(3329, 0),       Whole(3330, 0)};
    Carried rest{this, REST};
  } refraction;

  // The elements are built in place, so the address their fields receive is that of the final
  // layer. First numbers are 100 apart except for the fifth, which starts at 3950 inside the
  // fourth's hundred; this works because the constructor adds at most 25. The textures skip 4122,
  // which belongs to the weight, and the switches skip 2008 and 2009, which belong to the volume
  // and the weight.
  SpecularLayer specular[5] = {{2005, 3600, 4110, SPECULAR_1},
                               {2006, 3700, 4114, SPECULAR_2},
                               {2007, 3800, 4118, SPECULAR_3},
                               {2010, 3900, 4123, SPECULAR_4},
                               {2011, 3950, 4127, SPECULAR_5}};

  struct Subsurface : Section<Subsurface> {
    static constexpr Int32 ID = 2014;
    CReal amount{this, 4059, 1};
    Fields::Color overallColor{this, 4051};
    Texture overallTexture{this, 4157};
    // The decimal points matter: 235 / 255 in whole numbers would be 0, whereas 235 / 255. is
    // about 0.92.
    Fields::Color scatterColor{this, 4053, {235 / 255., 133 / 255., 45 / 255.}};
    Texture scatterTexture{this, 4159};
    Fields::Int radius{this, 4054, 100};
    Texture radiusTexture{this, 4160};
    static constexpr Row REST[] = {Real(4058, 1.5),     Whole(4066, 0),     Switch(4068, false), Real(4070, 0.001),
                                   Real(4069, 16),      Real(4060, -1),     Real(4067, 0),       Whole(4090, 0),
                                   Switch(4071, false), Real(4072, 0.1),    Grey(4073, 0),       Grey(4074, 1),
                                   Whole(4075, 0),      Real(4064, 0),      Whole(4050, 1),      Whole(4061, 8),
                                   Real(4065, 5),       Switch(4055, true), Switch(4056, true),  Switch(4057, false),
                                   Real(4062, 4),       Real(4063, 1.2)};
    Carried rest{this, REST};
  } subsurface;

  struct Luminance : Section<Luminance> {
    static constexpr Int32 ID = 2001;
    Fields::Color color{this, 3200};
    CReal amount{this, 3201, 1};
    Texture texture{this, 4102};
    // Linked takes a number alone, without the start value that the other kinds of rows state.
    static constexpr Row REST[] = {Real(3207, 1),       Grey(3203, 1),      Real(3204, 1),      Linked(4103),
                                   Switch(3208, false), Switch(3206, true), Switch(3209, true), Switch(3210, true),
                                   Switch(3235, false), Switch(3211, false)};
    Carried rest{this, REST};
  } luminance;

  // Where the material shows.
  struct Weight : Section<Weight> {
    static constexpr Int32 ID = 2009;
    Texture texture{this, 4122};
    CReal amount{this, 3102, 1};
    static constexpr Row REST[] = {Switch(3107, false), Switch(3108, false)};
    Carried rest{this, REST};
  } weight;

  // What refracted light passes through.
  struct Volume : Section<Volume> {
    static constexpr Int32 ID = 2008;
    // A different parameter from the ior of the refraction section, which is number 3308.
    CReal ior{this, 4001, 1.6};
    Fields::Color scatterColor{this, 4011, 0.};
    Fields::Color color{this, 4000, 0.95};
    Texture texture{this, 4013};
    CReal amount{this, 4002, 0.1};
    static constexpr Row REST[] = {Real(4010, 0)};
    Carried rest{this, REST};
  } volume;

  // Taking d as auto& lets the same function serve constant and changeable materials. The binding
  // needs exactly five names for the five layers, so another array size fails to compile until
  // this is adapted. The names refer to the array's elements, hence the tuple points into d and
  // must not outlive it.
  static auto sections(auto& d) {
    auto& [first, second, third, fourth, fifth] = d.specular;
    return std::tie(d.diffuse1, d.diffuse2, d.bump, d.refraction, first, second, third, fourth, fifth, d.subsurface,
                    d.luminance, d.weight, d.volume);
  }
};

}
