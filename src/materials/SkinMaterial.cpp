// Skin: two reflections over three depths of scattered light.
#include "cinema/Colour.h"
#include "conversion/ContainerConverter.h"
#include "materials/SkinMaterialParameters.h"
#include "materials/utils/ChannelBaker.h"
#include "materials/utils/ChannelReader.h"
#include "materials/utils/ChannelWriter.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "utils/Converter.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

namespace {

using namespace SkinMaterialParameter;

// Carries the skin settings both ways: buildMaterial turns the container into SkinMtlData, and
// importMaterial fills a new container from such data. The two use the same channel ids and must
// stay mirror images, or an imported material renders differently from its source.
class SkinMaterial final : public NubrixMaterialPlugin<SkinMaterial, MaterialType::Skin> {
 public:
  static constexpr ::Vector WHITE{1, 1, 1};
  // Holds what Init does not take from the core. The two set different ids, so neither overwrites
  // the other.
  static constexpr Default DEFAULTS[] = {{SubsurfaceOn, true},
                                         {ReflectionOn, true},
                                         {SkinColor.level, 1.0},
                                         {SkinColor.amount, 1.0},
                                         {ReflectionLayers[0].amount.color, WHITE},
                                         {ReflectionLayers[1].amount.color, WHITE},
                                         {Opacity.color, WHITE},
                                         {BumpStrength, 0.1},
                                         {Displacement.maxHeightId, 10.0},
                                         {Displacement.waterLevelId, 5.0}};
  // The textures of the two ior channels are not in this list; buildMaterial reads those as Mixed.
  static constexpr TexturedNumber TEXTURED_NUMBERS[] = {{SubsurfaceAmount.texture},
                                                        {SubsurfaceLayers[0].amount.texture},
                                                        {SubsurfaceLayers[0].radius.texture},
                                                        {SubsurfaceLayers[1].amount.texture},
                                                        {SubsurfaceLayers[1].radius.texture},
                                                        {SubsurfaceLayers[2].amount.texture},
                                                        {SubsurfaceLayers[2].radius.texture},
                                                        {ReflectionLayers[0].glossiness.texture},
                                                        {ReflectionLayers[1].glossiness.texture}};

  static Bool registerPlugin() {
    getPluginRegister().registerDescription(1057331, "mskinmaterial_tooltips");
    return registerMaterial("mskinmaterial", 1, 0x11);
  }

  // The rest of a new material is the core's own skin.
  Bool Init(GeListNode* node) override {
    BaseContainer* const c = getParameters(node);
    if (!c) return false;
    // The core keeps colours linear while the container holds sRGB, hence the conversion. Numbers
    // in setNumber are stored as they are.
    auto const setColor = [c](Int32 id, MaterialMapSlot const& slot) {
      c->SetVector(id, TransformColor(Converter::toVector(C4DColorMixedMapSlot(slot).mColor), LinearToSrgb));
    };
    // A slot holds a colour even where a single number is meant, so the mean of its components is
    // taken.
    auto const setNumber = [c](Int32 id, MaterialMapSlot const& slot) {
      c->SetFloat(id, C4DColorMixedMapSlot(slot).mColor.getMean());
    };
    // A default-constructed SkinMtlData is the source of the start values, so they follow the core
    // if its defaults change.
    SkinMtlData const skin;
    setColor(SkinColor.color, skin.skinColor.get());
    setNumber(SubsurfaceAmount.value, skin.sssAmount.get());
    c->SetFloat(RadiusScale, skin.sssFactor.get());
    for (int i = 0; i < int(std::size(SubsurfaceLayers)); ++i) {
      SkinMtlData::SubsurfaceLayer const layer = skin.sssLayers.get()[i];
      setNumber(SubsurfaceLayers[i].amount.value, layer.amount);
      setColor(SubsurfaceLayers[i].color.color, layer.color);
      setNumber(SubsurfaceLayers[i].radius.value, layer.radius);
    }
    for (int i = 0; i < int(std::size(ReflectionLayers)); ++i) {
      SkinMtlData::ReflectionLayer const layer = skin.reflectionLayers.get()[i];
      // The colour of the reflection is white from DEFAULTS, and the strength goes into its level.
      setNumber(ReflectionLayers[i].amount.level, layer.amount);
      // The core names these fields valueA and valueB; here they are the ior and the glossiness.
      setNumber(ReflectionLayers[i].ior.value, layer.valueA);
      setNumber(ReflectionLayers[i].glossiness.value, layer.valueB);
    }
    setNumber(Opacity.level, CommonMtlData().opacity.get());
    // Textures that are linked later show at once.
    for (SubsurfaceLayer const& layer : SubsurfaceLayers) c->SetFloat(layer.color.amount, 1);
    for (ReflectionLayer const& layer : ReflectionLayers) c->SetFloat(layer.amount.amount, 1);
    c->SetFloat(Opacity.amount, 1);
    return NubrixMaterialPlugin::Init(node);
  }

  // Textures once took the place of their numbers.
  void upgradeInDocument(BaseMaterial& material, Int32 storedLevel) override {
    // Just materials stored at level 0 or below are converted, so later ones keep the way their
    // textures and numbers are combined.
    if (storedLevel <= 0) setTexturedNumbers(material);
  }

  bool isEnabled(Int32 id, BaseContainer const& c) const override {
    // The height of the water level can be edited only while its own switch is on.
    if (id == Displacement.waterLevelId) return c.GetBool(Displacement.waterLevelEnabledId);
    return BaseNubrixMaterial::isEnabled(id, c);
  }

  int getGlPreviewSize(BaseMaterial*, int, int) const override { return 64; }
  bool getGlPreviewColorAndAlpha(BaseMaterial* material, BaseDocument* document, NubrixChannelProperties& color,
                                 NubrixChannelProperties& alpha) const override {
    BaseContainer const* const c = getParameters(material);
    if (!c) return false;
    color.Load(SkinColor.color, *c, document);
    // With opacity off, alpha is left as the caller passed it in.
    if (c->GetBool(OpacityOn)) alpha.Load(Opacity.color, *c, document);
    return true;
  }

  RawMaterialData buildMaterial(BaseMaterial* material, MaterialPool* pool, BaseThread* thread) const override {
    RawMaterialData result;
    BaseContainer const* const parameters = getParameters(material);
    // Without parameters or a pool the caller gets an empty RawMaterialData.
    if (!parameters || !pool) return result;
    BaseContainer const& c = *parameters;
    ChannelReader const channels(*pool, c, thread);
    MaterialMapSlot const NOTHING(0.f);

    SkinMtlData skin;
    CommonMtlData common = ContainerConverter::toMtlData(*material);
    // With the switch off, the opacity that toMtlData has set stays in place.
    if (c.GetBool(OpacityOn)) common.opacity = channels.readColor(Opacity);
    skin.common = common;
    skin.skinColor = channels.readColor(SkinColor);

    // SkinMtlData starts with an amount of its own, so switching the scattering off needs an
    // explicit zero. The factor and the layers may then keep their defaults.
    skin.sssAmount = NOTHING;
    if (c.GetBool(SubsurfaceOn)) {
      skin.sssFactor = float(c.GetFloat(RadiusScale));
      skin.sssAmount = channels.readGrey(SubsurfaceAmount);
      // The layers are gathered in a local array and assigned as a whole, since sssLayers is a
      // property that is read through get().
      StaticArray<SkinMtlData::SubsurfaceLayer, 3> layers;
      for (int i = 0; i < int(std::size(SubsurfaceLayers)); ++i) {
        SubsurfaceLayer const& ids = SubsurfaceLayers[i];
        layers[i].amount = channels.readGrey(ids.amount);
        layers[i].color = channels.readColor(ids.color);
        layers[i].radius = channels.readGrey(ids.radius);
      }
      skin.sssLayers = layers;
    }

    StaticArray<SkinMtlData::ReflectionLayer, 2> reflections;
    for (int i = 0; i < int(std::size(ReflectionLayers)); ++i) {
      ReflectionLayer const& ids = ReflectionLayers[i];
      // Comes before the test of the switch, so that with reflection off both layers are still
      // written with an amount of zero instead of keeping the core's defaults.
      reflections[i].amount = NOTHING;
      if (!c.GetBool(ReflectionOn)) continue;
      reflections[i].amount = channels.readColor(ids.amount);
      // importMaterial writes the ior with the same Mixed type; the two have to agree.
      reflections[i].valueA = channels.readGrey(ids.ior, MapSlotType::Mixed);
      reflections[i].valueB = channels.readGrey(ids.glossiness);
    }
    skin.reflectionLayers = reflections;
    if (c.GetBool(BumpOn))
      skin.bump = parseC4DBumpSlot(*pool, ContainerWrapper(material), BumpShader, BumpStrength, thread);
    result.data = std::move(skin);
    return result;
  }

  DisplacementMaterialData buildDisplacement(BaseMaterial* material, MaterialPool* pool,
                                             BaseThread* thread) const override {
    BaseContainer const* const c = getParameters(material);
    // Displacement is built apart from the surface. An empty result stands for a switch that is
    // off as well as for missing parameters or a missing pool.
    if (!c || !pool || !c->GetBool(DisplacementOn)) return {};
    return ChannelReader(*pool, *c, thread).readDisplacement(Displacement);
  }

  // The handle must not be null. AutoAlloc frees the new material on an early exit, and Release at
  // the end passes it to the caller, who owns it from then on.
  static BaseMaterial* importMaterial(EntityHolder<SkinMtlHandle> const& handle, BaseDocument* document,
                                      ImportSettings const& settings) {
    AutoAlloc<BaseMaterial> material(MaterialType::Skin);
    if (!material) return nullptr;
    SkinMtlData const& skin = handle->data;
    CommonMtlData const common = skin.common.get();
    ChannelWriter const channels(*material, document, settings);
    // Turns lengths of the core into document units: the import scale divided by the size of one
    // document unit in millimetres.
    double const scale = settings.scale / getDocumentToMmUnitScale(document);

    ContainerConverter::toMaterial(common, *material, MaterialType::Skin);
    importDisplacementSlot(*material, document, settings, common.displacement.get(), scale, DisplacementOn,
                           Displacement);
    channels.writeColor(Opacity, common.opacity.get(), OpacityOn, {1, 1, 1});
    channels.writeColor(SkinColor, skin.skinColor.get());
    // This is a plain factor on the radii and is not scaled. The radii of the layers are, and
    // scaling both would apply the unit twice.
    material->GetDataInstance()->SetFloat(RadiusScale, skin.sssFactor.get());
    channels.writeGrey(SubsurfaceAmount, skin.sssAmount.get());
    for (int i = 0; i < int(std::size(SubsurfaceLayers)); ++i) {
      // The names bind by position, not by name, so they must follow the order in which the core
      // declares the fields. If that order changes, channels are swapped without an error from the
      // compiler.
      auto const [color, radius, amount] = skin.sssLayers.get()[i];
      channels.writeGrey(SubsurfaceLayers[i].amount, amount);
      channels.writeColor(SubsurfaceLayers[i].color, color);
      channels.writeGrey(SubsurfaceLayers[i].radius, scaleLength(radius, scale));
    }
    for (int i = 0; i < int(std::size(ReflectionLayers)); ++i) {
      // Also bound by position: the second field is valueA and the third is valueB, as in
      // buildMaterial.
      auto const [amount, ior, glossiness] = skin.reflectionLayers.get()[i];
      channels.writeColor(ReflectionLayers[i].amount, amount);
      channels.writeGrey(ReflectionLayers[i].ior, ior, MapSlotType::Mixed);
      channels.writeGrey(ReflectionLayers[i].glossiness, glossiness);
    }
    importBumpSlot(*material, document, settings, skin.bump.get(), BumpOn, BumpShader, BumpStrength);
    return material.Release();
  }
};

}

template<> void registerNode<MaterialType::Skin>() { getPluginRegister().registerNubrixPlugin<SkinMaterial>(); }

}
