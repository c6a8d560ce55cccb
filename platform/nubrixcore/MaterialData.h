/*
 * Describes the materials a host can hand over, as groups of named properties with default values.
 * Shared parts are embedded by value: CommonMtlData for opacity, displacement and identity,
 * EmissionData for glowing surfaces. Layered and ray-switching materials hold no shading values of
 * their own but refer to other materials through handles. The nested entries and layers are plain
 * structs, so they need the serializeValue functions declared beside them.
 */
#pragma once

#include <array>

#include "dataobjects/BumpData.h"
#include "dataobjects/IMaterialHandle.h"
#include "dataobjects/SimpleMediumParams.h"
#include "foundation/StaticArray.h"
#include "kestal/NodeHandles.h"
#include "nubrixcore/IesLight.h"

namespace Kestal::Nubrix {

// Off by default, and with both levels at 0 the range between them is empty until it is set.
struct DisplacementMaterialData : DataObject<DisplacementMaterialData> {
  Property<bool> enabled{"enabled", false};
  Property<float> minLevel{"minLevel", 0};
  Property<float> maxLevel{"maxLevel", 0};
  Property<MaterialMapSlot> map{"map"};
  // A switch of its own, because 0 is a usable water level and could not also mean "none".
  Property<bool> waterLevelEnabled{"waterLevelEnabled", false};
  Property<float> waterLevel{"waterLevel", 0};
};

// Embedded in the materials that shade by themselves; LayeredMtlData and RaySwitcherMtlData have
// none and leave these values to the materials they refer to.
struct CommonMtlData : DataObject<CommonMtlData> {
  Property<RenderElementPropagation> renderElementPropagation{"renderElementPropagation",
                                                              RenderElementPropagation::All};
  Property<MaterialMapSlot> opacity{"opacity", 1};
  // An opacity of 0.49 becomes 0 and 0.5 becomes 1, so no partly transparent values remain.
  Property<bool> opacityClip{"opacityClip", false};  // below half = 0, else 1
  Property<DisplacementMaterialData> displacement{"displacement"};
  Property<String> name{"name"};
  Property<uint32_t> id{"id", 0};  // of getMaterialGBufferId
};

// For the directionality d below, 0.5 gives the exponent 1 and 0.9 gives 9: at 60 degrees from the
// normal the radiance falls to 0.5 or to about 0.002 of its peak. The formula has no value at d =
// 1.
struct EmissionData : DataObject<EmissionData> {
  Property<MaterialMapSlot> color{"color"};  // radiance
  // 0 every direction; d: radiance x cos^(d/(1-d)) to the normal, peak unchanged
  Property<float> directionality{"directionality", 0};
  Property<bool> twoSided{"twoSided", false};
  Property<bool> shadowless{"shadowless", false};                 // its light passes all objects
  // The profile's values are relative to its largest, so the brightest direction keeps the full
  // radiance and a direction with half the candela gets half. It can only darken.
  Property<EntityHolder<Io::IesLight>> iesProfile{"iesProfile"};  // multiplies the radiance; axis = surface normal
  Property<ExcludedNodes> excludedNodes{"excludedNodes"};         // objects it does not light (or the only ones)
  // Decides first whether the surface is a light at all; unsampled below matters only while this
  // is false.
  Property<bool> emissive{"emissive", false};    // true: glows but casts no light; false: a real light, sampled
  Property<bool> unsampled{"unsampled", false};  // real light found by surface rays only
  Property<bool> generatesCaustics{"generatesCaustics", true};  // also forwarded for environments made from materials
};

// Reflection and refraction have separate colours, glossiness and indices here, so one can be
// changed without the other.
struct NativeMtlData : DataObject<NativeMtlData> {
  Property<CommonMtlData> common{"common"};
  Property<MaterialMapSlot> diffuse{"diffuse"};
  Property<MaterialMapSlot> translucency{"translucency"};
  Property<MaterialMapSlot> reflect{"reflect"};
  Property<MaterialMapSlot> refract{"refract"};
  Property<MaterialMapSlot> translucencyFraction{"translucencyFraction", 0};
  Property<MaterialMapSlot> sssAmount{"sssAmount", 0};
  Property<MaterialMapSlot> sssDiffuse{"sssDiffuse"};
  Property<MaterialMapSlot> sssScatterColor{"sssScatterColor", Rgb(1, 0.35f, 0.2f)};
  Property<MaterialMapSlot> sssRadius{"sssRadius", 1};
  Property<MaterialMapSlot> refractGlossiness{"refractGlossiness", 1};
  Property<MaterialMapSlot> refractIor{"refractIor", 1.52f};
  // An empty optional says that no number was given, where PhysicalMtlData pairs a plain number
  // with dispersionEnabled.
  Property<Optional<float>> abbeNumber{"abbeNumber"};  // 12
  Property<GlassMode> glassMode{"glassMode", GlassMode::Straight};
  Property<MaterialMapSlot> reflectGlossiness{"reflectGlossiness", 1};
  // The neutral value is 0.5, so writing 0 does not switch the effect off.
  Property<MaterialMapSlot> anisotropy{"anisotropy", 0.5f};               // 0.5 none
  // 0.25 is a quarter turn, 90 degrees.
  Property<MaterialMapSlot> anisotropyRotation{"anisotropyRotation", 0};  // turns
  // Separate from refractIor, so the strength of reflection need not follow the bending of light.
  // Seen head-on, 1.52 reflects ((1.52 - 1)/(1.52 + 1))^2, about 4.3 %, while 100 would already
  // give about 96 %.
  Property<MaterialMapSlot> fresnelIor{"fresnelIor", 1.52f};              // 100 or more: mirror
  Property<BsdfLobeType> lobeType{"lobeType", BsdfLobeType::Default};
  Property<BsdfAnisotropyMode> anisotropyMode{"anisotropyMode", BsdfAnisotropyMode::Uvw};
  Property<int> anisotropyIndex{"anisotropyIndex", 0};
  Property<EmissionData> emission{"emission"};
  Property<BumpData> bump{"bump"};
  Property<AlphaInteraction> alphaInteraction{"alphaInteraction", AlphaInteraction(4)};
  Property<Flags<BsdfFlag>> bsdfFlags{"bsdfFlags", BsdfFlag::Physical};  // 28
  Property<EntityHolder<IMediumParams>> medium{"medium"};
};

struct PhysicalMtlData : DataObject<PhysicalMtlData> {
  enum class RoughnessMode : uint8_t { Roughness, Glossiness };
  // An index of 1.5 gives F0 = (0.5/2.5)^2 = 0.04 and therefore s = 0.5; s = 1 gives F0 = 0.08, an
  // index of about 1.79.
  enum class IorMode : uint8_t { Ior, Specular };  // F0 = 0.08 s, s = ((n - 1)/(n + 1))^2 / 0.08
  struct MetalReflection {
    // EdgeColor goes with the edgeColor property, ComplexIor with complexIorN and complexIorK.
    enum class Mode : uint8_t { EdgeColor = 0, ComplexIor = 1 };
  };
  Property<CommonMtlData> common{"common"};
  Property<MaterialMapSlot> metalness{"metalness", 0};
  Property<RoughnessMode> roughnessMode{"roughnessMode", RoughnessMode::Roughness};
  Property<IorMode> iorMode{"iorMode", IorMode::Ior};
  Property<bool> thinWalled{"thinWalled", false};
  Property<MaterialMapSlot> baseColor{"baseColor", Rgb(0.5f, 0.5f, 0.5f)};
  Property<MaterialMapSlot> baseRoughness{"baseRoughness", 0.75f};
  // As in NativeMtlData, 0.5 means none.
  Property<MaterialMapSlot> anisotropy{"anisotropy", 0.5f};
  Property<MaterialMapSlot> anisotropyRotation{"anisotropyRotation", 0};
  Property<BsdfAnisotropyMode> anisotropyMode{"anisotropyMode", BsdfAnisotropyMode::Uvw};
  Property<int> anisotropyIndex{"anisotropyIndex", 0};  // 10
  Property<MaterialMapSlot> baseIor{"baseIor", 1.5f};
  Property<BumpData> baseBump{"baseBump"};
  Property<MetalReflection::Mode> metalReflectionMode{"metalReflectionMode", MetalReflection::Mode::EdgeColor};
  Property<MaterialMapSlot> edgeColor{"edgeColor", Rgb(1, 1, 1)};
  // Index and absorption per colour channel. Together with complexIorK, ((n - 1)^2 + k^2)/((n +
  // 1)^2 + k^2) gives a head-on reflection of about 0.97, 0.73 and 0.34, a golden tone.
  Property<MaterialMapSlot> complexIorN{"complexIorN", Rgb(0.126f, 0.466f, 1.342f)};
  Property<MaterialMapSlot> complexIorK{"complexIorK", Rgb(4.24f, 2.21f, 1.646f)};
  Property<MaterialMapSlot> refractionAmount{"refractionAmount", 0};
  Property<bool> refractionFlag{"refractionFlag", false};  // true: fully traced glass
  Property<bool> dispersionEnabled{"dispersionEnabled", false};
  // Has a value even while dispersion is off, so dispersionEnabled has to be checked first.
  Property<float> abbeNumber{"abbeNumber", 40};  // 20
  Property<MaterialMapSlot> translucencyFraction{"translucencyFraction", 0};
  Property<MaterialMapSlot> translucencyColor{"translucencyColor", Rgb(0.5f, 0.5f, 0.5f)};
  Property<MaterialMapSlot> refractionColor{"refractionColor", Rgb(1, 1, 1)};
  // At 0 there is no coating, whatever the roughness, index and colour below say.
  Property<MaterialMapSlot> coatingAmount{"coatingAmount", 0};
  Property<MaterialMapSlot> coatingRoughness{"coatingRoughness", 0};
  // The usual index of clear lacquer, which reflects 4 % head-on.
  Property<MaterialMapSlot> coatingIor{"coatingIor", 1.5f};
  Property<MaterialMapSlot> coatingColor{"coatingColor", Rgb(1, 1, 1)};
  Property<BumpData> coatingBump{"coatingBump"};
  Property<MaterialMapSlot> sheenAmount{"sheenAmount", 0};
  Property<MaterialMapSlot> sheenColor{"sheenColor", Rgb(1, 1, 1)};  // 30
  Property<MaterialMapSlot> sheenRoughness{"sheenRoughness", 0.3f};
  Property<MaterialMapSlot> sssAmount{"sssAmount", 0};
  Property<MaterialMapSlot> sssScatterColor{"sssScatterColor", Rgb(1, 0.35f, 0.2f)};
  Property<MaterialMapSlot> sssRadius{"sssRadius", 1};
  Property<EntityHolder<IMediumParams>> medium{"medium"};
  Property<EmissionData> emission{"emission"};
  Property<AlphaInteraction> alphaInteraction{"alphaInteraction", AlphaInteraction::Opaque};
};

// Stacks materials on a base; the layers carry the amounts, the base has none.
struct LayeredMtlData : DataObject<LayeredMtlData> {
  struct MtlEntry {
    // Compared by identity: two separate materials with equal settings make two entries unequal.
    EntityHolder<IMaterialHandle> material;
    MaterialMapSlot amount;                            // 0 adds nothing
    bool operator==(MtlEntry const&) const = default;  // same entity, equal slot
  };
  Property<EntityHolder<IMaterialHandle>> baseMaterial{"baseMaterial"};
  // With two entries the first lies on the base and the second on top of both, so a changed order
  // changes the picture.
  ListProperty<MtlEntry> layers{"layers"};  // over the base in list order
};
// MtlEntry is no DataObject, so its fields are listed by hand in MaterialData.cpp; a new field has
// to be added there too.
void serializeValue(SerializationVisitor&, LayeredMtlData::MtlEntry&);

// both halves in RayType order
struct RaySwitcherMtlData : DataObject<RaySwitcherMtlData> {
  // Serves its own ray type and also stands in for empty entries, so leaving it empty removes that
  // fallback.
  Property<EntityHolder<IMaterialHandle>> normalMaterial{"normalMaterial"};
  // this and the next two: empty = the normal one
  Property<EntityHolder<IMaterialHandle>> reflectedMaterial{"reflectedMaterial"};
  Property<EntityHolder<IMaterialHandle>> refractedMaterial{"refractedMaterial"};
  Property<EntityHolder<IMaterialHandle>> directMaterial{"directMaterial"};
  // Separate from the materials, because an empty handle already means "use the normal one" and
  // cannot mean "invisible".
  Property<bool> normalVisible{"normalVisible", true};  // false: rays of that type pass through
  Property<bool> reflectedVisible{"reflectedVisible", true};
  Property<bool> refractedVisible{"refractedVisible", true};
  Property<bool> directVisible{"directVisible", true};
  // Picks the member by the numeric value of the ray type: 1 gives reflectedMaterial. The list
  // must keep the order of RayType, and a value above 3 would read past its end. The reference
  // points to the member, not to the temporary array, so it stays valid. An empty handle is
  // returned as it is; falling back to the normal material is left to the caller.
  auto& material(RayType type) {
    return *std::array{&normalMaterial, &reflectedMaterial, &refractedMaterial, &directMaterial}[size_t(type)];
  }
  // Works like material() and has to keep the same order, or a ray type would get the visibility
  // of another.
  auto& visible(RayType type) {
    return *std::array{&normalVisible, &reflectedVisible, &refractedVisible, &directVisible}[size_t(type)];
  }
};

struct ShadowCatcherMtlData : DataObject<ShadowCatcherMtlData> {
  // Starts at 1, so a zeroed value is none of the modes, unlike ProjectMode, where 0 is Screen.
  enum class ShadingMode : uint8_t { Shadows = 1, Lighting = 2, Alpha = 3 };
  enum class ProjectMode : uint8_t { Screen = 0, Environment = 1, Surface = 2 };
  Property<CommonMtlData> common{"common"};
  Property<ShadingMode> shadingMode{"shadingMode", ShadingMode::Shadows};
  Property<ProjectMode> projectMode{"projectMode", ProjectMode::Screen};
  Property<bool> boolOption{"boolOption", true};  // receives indirect light
  Property<MaterialMapSlot> projectionMap{"projectionMap"};
  // At 1 shadows have their full strength.
  Property<float> floatOption{"floatOption", 1};  // shadow strength
  Property<MaterialMapSlot> reflectionColor{"reflectionColor"};
  Property<MaterialMapSlot> reflectionIor{"reflectionIor", 1.52f};
  Property<MaterialMapSlot> reflectionValue{"reflectionValue", 0.5f};  // glossiness
  Property<BumpData> bump{"bump"};                                     // 10
  // environmentMap counts only while this is on, so a map can stay assigned without being used.
  Property<bool> overrideEnvironment{"overrideEnvironment", false};
  Property<MaterialMapSlot> environmentMap{"environmentMap"};  // what the catcher's reflections see
};

// The defaults fill a new host material, so they must look like skin, also where the host takes its numbers for display
// values: those become smaller.
struct SkinMtlData : DataObject<SkinMtlData> {
  // The defaults below fill these fields by position, so changing their order would turn radii
  // into amounts without an error.
  struct SubsurfaceLayer {
    MaterialMapSlot color, radius, amount;
    bool operator==(SubsurfaceLayer const&) const = default;
  };
  // valueA IOR, valueB glossiness
  struct ReflectionLayer {
    // The positional defaults below rely on this order: amount, IOR, glossiness.
    MaterialMapSlot amount, valueA, valueB;
    bool operator==(ReflectionLayer const&) const = default;
  };
  Property<CommonMtlData> common{"common"};
  Property<MaterialMapSlot> skinColor{"skinColor", Rgb(0.62f, 0.42f, 0.32f)};
  // Scales the three layers together: 2 turns the default radii 0.25, 0.38 and 0.6 into 0.5, 0.76
  // and 1.2.
  Property<float> sssFactor{"sssFactor", 1};  // radius scale
  Property<MaterialMapSlot> sssAmount{"sssAmount", 0.85f};
  // From the first layer to the last the radius grows, the colour turns redder and the amount
  // falls, because red light travels farthest through skin.
  Property<StaticArray<SubsurfaceLayer, 3>> sssLayers{
      "sssLayers", StaticArray<SubsurfaceLayer, 3>{{{Rgb(0.68f, 0.47f, 0.36f), 0.25f, 0.74f},
                                                    {Rgb(0.8f, 0.36f, 0.24f), 0.38f, 0.62f},
                                                    {Rgb(0.9f, 0.12f, 0.06f), 0.6f, 0.48f}}}};
  // A broad highlight with amount 0.6 and glossiness 0.6 under a sharper one with 0.4 and 0.78.
  // The index 1.16 reflects only about 0.5 % head-on.
  Property<StaticArray<ReflectionLayer, 2>> reflectionLayers{
      "reflectionLayers", StaticArray<ReflectionLayer, 2>{{{0.6f, 1.16f, 0.6f}, {0.4f, 1.16f, 0.78f}}}};
  Property<BumpData> bump{"bump"};
};
// Both layer structs are written field by field in MaterialData.cpp, like MtlEntry.
void serializeValue(SerializationVisitor&, SkinMtlData::SubsurfaceLayer&);
void serializeValue(SerializationVisitor&, SkinMtlData::ReflectionLayer&);

struct HairMtlData : DataObject<HairMtlData> {
  Property<CommonMtlData> common{"common"};
  // White leaves the colour that the pigments below produce unchanged; the three tints further
  // down start the same way.
  Property<MaterialMapSlot> tint{"tint", Rgb(1, 1, 1)};
  Property<MaterialMapSlot> diffuse{"diffuse"};
  Property<MaterialMapSlot> ior{"ior", 1.55f};
  Property<MaterialMapSlot> coloredGlossiness{"coloredGlossiness", 0.5f};
  Property<MaterialMapSlot> softness{"softness", 1};
  Property<MaterialMapSlot> colorlessGlossiness{"colorlessGlossiness", 0};
  // The default 0.4 is a shift of 2 degrees.
  Property<MaterialMapSlot> highlightShift{"highlightShift", 0.4f};  // x 5 degrees
  Property<MaterialMapSlot> melanin{"melanin", 0.5f};
  Property<MaterialMapSlot> pheomelanin{"pheomelanin", 0};
  // Varies melanin, not pheomelanin, despite its name; 0 gives every hair the same amount.
  Property<float> pheomelaninExtra{"pheomelaninExtra", 0};  // random variation of melanin
  Property<MaterialMapSlot> colorlessTint{"colorlessTint", Rgb(1, 1, 1)};
  Property<MaterialMapSlot> coloredTint{"coloredTint", Rgb(1, 1, 1)};
  Property<MaterialMapSlot> transmissionTint{"transmissionTint", Rgb(1, 1, 1)};
  Property<MaterialMapSlot> glint{"glint", 0.2f};
  Property<BumpData> bump{"bump"};
  // 0.5 splits the diffuse part evenly between front and back.
  Property<float> extraFactor{"extraFactor", 0.5f};  // share of the diffuse part lit from behind
};

// renders as a dark checker
struct UnsupportedMtlData : DataObject<UnsupportedMtlData> {
  // Opacity, displacement, name and id are kept even though the shading itself is replaced.
  Property<CommonMtlData> common{"common"};
};
// Just a colour on top of the common values; white by default.
struct ParticleMtlData : DataObject<ParticleMtlData> {
  Property<CommonMtlData> common{"common"};
  Property<MaterialMapSlot> color{"color", Rgb(1, 1, 1)};
};
// Has no reflecting or refracting part, so what is seen comes from the emission alone.
struct EmissiveMtlData : DataObject<EmissiveMtlData> {
  Property<CommonMtlData> common{"common"};
  Property<EmissionData> emission{"emission"};
};

}
