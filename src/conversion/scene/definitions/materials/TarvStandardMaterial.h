/*
 * Describes the parameters of the standard material in seven sections, from the diffuse colour to
 * the bump. Unlike the sections of the advanced material, none of them declares an ID. Most
 * amounts start at 1 and the colours of reflection, refraction and emission at 0, so these three
 * effects contribute nothing until their colour or texture is set. sections() ties the seven
 * together by reference.
 */
#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"

namespace Conversion::Materials::Tarv {

struct StandardMaterial : MaterialDefinition<StandardMaterial> {
  static constexpr Int32 TYPE = NodeType::TarvStandardMaterial;
  using Definition::Definition;

  struct Main : Section<Main> {
    // Divides by 255. to stay out of whole numbers, where the result would be 0; it is about
    // 0.502.
    Fields::Color diffuseColor{this, 2091, 128 / 255.};
    Texture diffuseTexture{this, 2092};
    CReal diffuseAmount{this, 2093};  // of the texture
    CReal opacity{this, 2094, 1};
    Texture opacityTexture{this, 2096};
    CReal opacityAmount{this, 2097, 1};
    static constexpr Row REST[] = {Real(2098, 1), Linked(2099), Real(2100, 1)};
    Carried rest{this, REST};
  } main;

  struct Reflection : Section<Reflection> {
    Fields::Color color{this, 2106, 0.};
    Texture texture{this, 2107};
    CReal amount{this, 2108, 1};
    // Starts out true, so the glossiness counts for nothing until this is cleared. Look here
    // before reading glossiness or its texture.
    Fields::Bool isPolished{this, 2109, true};  // whatever the glossiness says
    CReal glossiness{this, 2113, 1};
    Texture glossinessTexture{this, 2114};
    Fields::Bool hasFresnel{this, 2116, true};
    CReal fresnelIor{this, 2118, 1.6};
    Texture fresnelIorTexture{this, 2119};
    static constexpr Row REST[] = {Real(2112, 1), Real(2110, 1), Linked(2111), Switch(2117, true), Real(2120, 1)};
    Carried rest{this, REST};
  } reflection;

  struct Refraction : Section<Refraction> {
    // Separate from the opacity in the main section: both can let light through, and they are
    // different parameters.
    Fields::Color color{this, 2141, 0.};
    Texture texture{this, 2142};
    CReal amount{this, 2143, 1};
    CReal glossiness{this, 2144, 1};
    Texture glossinessTexture{this, 2145};
    CReal ior{this, 2147, 1.6};
    Texture iorTexture{this, 2148};
    Fields::Bool isThin{this, 2150};
    static constexpr Row REST[] = {Real(2146, 1), Real(2149, 1), Real(2151, 50)};
    Carried rest{this, REST};
  } refraction;

  struct Translucency : Section<Translucency> {
    // Names the one mode that has to be told apart. With Int32 as its fixed underlying type the
    // enumeration can hold the other numbers as well, so compare with None and treat everything
    // else as some translucency.
    enum class Mode : Int32 { None };
    Enum<Mode> mode{this, 2181};
    Fields::Color color{this, 2189};
    Texture texture{this, 2190};
    CReal amount{this, 2191, 1};
    static constexpr Row REST[] = {Real(2186, 0), Real(2187, 0.5), Real(2188, 1000), Real(2192, 1)};
    Carried rest{this, REST};
  } translucency;

  struct Emission : Section<Emission> {
    Fields::Color color{this, 2196, 0.};
    Texture texture{this, 2197};
    CReal amount{this, 2198, 1};
    CReal multiplier{this, 2200, 1};
    static constexpr Row REST[] = {Switch(2199, true)};
    Carried rest{this, REST};
  } emission;

  // The form of the reflections.
  struct Brdf : Section<Brdf> {
    // The sign matters, so test for 0 and not for greater than 0 to find out whether there is any
    // anisotropy.
    CReal anisotropy{this, 2314};  // -1 to 1; 0: none
    Texture anisotropyTexture{this, 2315};
    CReal rotation{this, 2317};
    Texture rotationTexture{this, 2318};
    static constexpr Row REST[] = {Whole(2301, 4), Switch(2310, false), Real(2311, 2), Linked(2312),
                                   Real(2313, 1),  Real(2316, 1),       Real(2319, 1), Whole(2320, 2)};
    Carried rest{this, REST};
  } brdf;

  struct Bump : Section<Bump> {
    // As with the translucency mode, unnamed numbers are valid values; comparing with Bump decides
    // between heights and normals.
    enum class Type : Int32 { Bump };  // others: normals
    Enum<Type> type{this, 3510};
    Texture texture{this, 3501};
    CReal amount{this, 3502, 1};
    static constexpr Row REST[] = {Real(3505, 1),       Switch(3507, false), Switch(3506, true),
                                   Real(3508, 1),       Linked(3503),        Real(3504, 1),
                                   Switch(3520, false), Switch(3521, false), Switch(3522, false)};
    Carried rest{this, REST};
  } bump;

  // Returns references into d, so the tuple is valid as long as the material is.
  static auto sections(auto& d) {
    return std::tie(d.main, d.reflection, d.refraction, d.translucency, d.emission, d.brdf, d.bump);
  }
};

}
