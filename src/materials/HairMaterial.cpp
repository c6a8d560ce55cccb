// Hair: fibres coloured by their pigments and by dye, with a reflection off the surface and one from inside.
#include "conversion/ContainerConverter.h"
#include "materials/HairMaterialParameters.h"
#include "materials/utils/ChannelBaker.h"
#include "materials/utils/ChannelReader.h"
#include "materials/utils/ChannelWriter.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"

namespace Kestal::Nubrix {

namespace {

using namespace HairParameter;

constexpr ::Vector BLACK, WHITE{1, 1, 1};
constexpr Float DEGREE = 0.017453292519943295;
// The host's parameter is in radians, so the shift is divided by this on the way to the core and
// multiplied on the way back.
constexpr Float SHIFT_UNIT = 5 * DEGREE;  // in which the core measures the highlight's shift

// Core slots and the parameters that hold them.
using Slot = decltype(HairMtlData::tint) HairMtlData::*;
struct ColorSlot {
  Slot slot;
  ColorChannel channel;
};
// The type tells how a texture and the number share the slot. It is kept here so that reading and
// writing can't disagree about it.
struct ValueSlot {
  Slot slot;
  ValueChannel channel;
  MapSlotType type = MapSlotType::TextureTimesColor;
};
constexpr ColorSlot TINTS[] = {{&HairMtlData::tint, Dye},
                               {&HairMtlData::transmissionTint, TransmissionTint},
                               {&HairMtlData::coloredTint, ColoredTint},
                               {&HairMtlData::colorlessTint, ColorlessTint}};
// Both buildMaterial and importMaterial run through these tables, so a slot added here is carried
// in both directions.
constexpr ValueSlot VALUES[] = {{&HairMtlData::ior, Ior, MapSlotType::Mixed},
                                {&HairMtlData::coloredGlossiness, ColoredGlossiness},
                                {&HairMtlData::softness, Softness},
                                {&HairMtlData::colorlessGlossiness, ColorlessGlossiness},
                                {&HairMtlData::melanin, Melanin},
                                {&HairMtlData::pheomelanin, Pheomelanin},
                                {&HairMtlData::glint, Glint}};

// Translates between the host's parameters and the core's hair data. What is in the tables above
// goes through loops; opacity, diffuse, bump and the highlight's shift need a switch or a unit of
// their own and are handled one by one, in buildMaterial and again in importMaterial.
class HairMaterial final : public NubrixMaterialPlugin<HairMaterial, MaterialType::Hair> {
 public:
  static constexpr Default DEFAULTS[] = {{DiffuseOn, true},
                                         {Dye.level, 1.0},
                                         {Melanin.value, 0.5},
                                         {Pheomelanin.value, 0.0},
                                         {MelaninVariation, 0.0},
                                         {Dye.color, WHITE},
                                         {Dye.amount, 1.0},
                                         {TransmissionTint.color, WHITE},
                                         {TransmissionTint.amount, 1.0},
                                         {ColoredGlossiness.value, 0.5},
                                         {ColoredTint.color, WHITE},
                                         {ColoredTint.amount, 1.0},
                                         {ColorlessGlossiness.value, 0.0},
                                         {ColorlessTint.color, WHITE},
                                         {ColorlessTint.amount, 1.0},
                                         {Softness.value, 1.0},
                                         {Glint.value, 0.2},
                                         {HighlightShift.value, 2 * DEGREE},
                                         {Ior.value, 1.55},
                                         {Diffuse.color, BLACK},
                                         {Diffuse.level, 1.0},
                                         {Diffuse.amount, 1.0},
                                         {Opacity.color, WHITE},
                                         {Opacity.level, 1.0},
                                         {Opacity.amount, 1.0},
                                         {BumpStrength, 0.1},
                                         {LitFromBehind, 0.5}};
  // The shift's texture is given the core's unit as its scale, so that a texture value of 1 stands
  // for 5 degrees. The index of refraction is not listed; its slot is the one of type Mixed.
  static constexpr TexturedNumber TEXTURED_NUMBERS[] = {
      {ColoredGlossiness.texture}, {Softness.texture}, {ColorlessGlossiness.texture},       {Melanin.texture},
      {Pheomelanin.texture},       {Glint.texture},    {HighlightShift.texture, SHIFT_UNIT}};

  static Bool registerPlugin() {
    getPluginRegister().registerDescription(1057330, "mnubrixhairmaterial_tooltips");
    return registerMaterial("mnubrixhairmaterial", 1, 0x1);
  }

  // Textures used to stand in place of the value.
  void upgradeInDocument(BaseMaterial& material, Int32 storedLevel) override {
    // Materials stored at level 1 or later are left as they are.
    if (storedLevel <= 0) setTexturedNumbers(material);
  }

  // The viewport draws hair as thin dark lines, whatever its colour.
  int getGlPreviewSize(BaseMaterial*, int, int) const override { return 64; }
  bool getGlPreviewColorAndAlpha(BaseMaterial*, BaseDocument*, NubrixChannelProperties& color,
                                 NubrixChannelProperties& alpha) const override {
    // The same for every hair material, so no parameter is read here.
    color = {};
    alpha = {.color = {0.5f, 0.5f, 0.5f}};
    return true;
  }

  RawMaterialData buildMaterial(BaseMaterial* material, MaterialPool* pool, BaseThread* thread) const override {
    RawMaterialData result;
    if (!material) return result;
    BaseContainer const& c = *getParameters(material);
    ChannelReader const channels(*pool, c, thread);

    HairMtlData data;
    CommonMtlData common = ContainerConverter::toMtlData(*material);
    // Replaces the opacity that the converter put into the common data. With the switch off, the
    // converter's value stays.
    if (c.GetBool(OpacityOn)) common.opacity = channels.readColor(Opacity);
    data.common = common;
    for (auto const& [slot, channel] : TINTS) data.*slot = channels.readColor(channel);
    for (auto const& [slot, channel, type] : VALUES) data.*slot = channels.readNumber(channel, type);
    // From radians to the core's unit: the default of 2 degrees is about 0.0349, and times 1 /
    // 0.0873 that makes 0.4. The scale is applied to the slot as a whole, after the channel has
    // been read.
    data.highlightShift =
        channels.readNumber(HighlightShift, MapSlotType::TextureTimesColor).scaleColor(float(1 / SHIFT_UNIT));
    // Switched off, diffuse and bump are not read at all, and the slots keep what HairMtlData
    // starts with.
    if (c.GetBool(DiffuseOn)) data.diffuse = channels.readColor(Diffuse);
    if (c.GetBool(BumpOn))
      data.bump = parseC4DBumpSlot(*pool, ContainerWrapper(material), BumpShader, BumpStrength, thread);
    // These two are plain numbers without a texture, so they bypass the channel reader.
    data.pheomelaninExtra = float(c.GetFloat(MelaninVariation));
    data.extraFactor = float(c.GetFloat(LitFromBehind));
    result.data = std::move(data);
    result.setVisibilityFromContainer(c);
    return result;
  }

  static BaseMaterial* importMaterial(EntityHolder<HairMtlHandle> const& handle, BaseDocument* document,
                                      ImportSettings const& settings) {
    // Owns the new material until Release, so an early exit would free it.
    AutoAlloc<BaseMaterial> material(PLUGIN_ID);
    if (!material) return nullptr;
    HairMtlData const& data = handle->data;
    BaseContainer& c = *material->GetDataInstance();
    // Comes before the channels are written, so that these have the last word on parameters that
    // both set, such as the opacity.
    ContainerConverter::toMaterial(data.common.get(), *material, PLUGIN_ID);

    ChannelWriter const channels(*material, document, settings);
    // Opacity and diffuse have switches, which are passed along with them. The tints below have
    // none.
    channels.writeColor(Opacity, data.common.get().opacity.get(), OpacityOn, {1, 1, 1});
    channels.writeColor(Diffuse, data.diffuse.get(), DiffuseOn);
    for (auto const& [slot, channel] : TINTS) channels.writeColor(channel, (data.*slot).get());
    // The type must be the one used for reading, or a texture would come back combined with its
    // number in another way.
    for (auto const& [slot, channel, type] : VALUES) channels.writeNumber(channel, (data.*slot).get(), 0, type);
    channels.writeNumber(HighlightShift, data.highlightShift.get(), 0, MapSlotType::TextureTimesColor);
    // The line before stored the core's number, which is now turned into radians: 0.4 becomes
    // about 0.0349, or 2 degrees. It has to follow the writing and may run only once, since it
    // scales whatever is stored.
    c.SetFloat(HighlightShift.value, c.GetFloat(HighlightShift.value) * SHIFT_UNIT);
    importBumpSlot(*material, document, settings, data.bump.get(), BumpOn, BumpShader, BumpStrength);
    c.SetFloat(MelaninVariation, data.pheomelaninExtra.get());
    c.SetFloat(LitFromBehind, data.extraFactor.get());
    // From here on the material belongs to the caller. It has not been inserted into the document
    // by this method.
    return material.Release();
  }
};

}

template<> void registerNode<MaterialType::Hair>() { getPluginRegister().registerNubrixPlugin<HairMaterial>(); }

}
