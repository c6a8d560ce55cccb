// Dirt in corners, light on worn edges: colours by how much of the world close by covers a point.
#include "cinema/ShaderSampling.h"
#include "conversion/ContainerConverter.h"
#include "materials/maps/SimpleMaps.h"
#include "materials/utils/SlotImport.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "plugin/ShaderPlugin.h"
#include "renderer/materials/ShaderMaps.h"
#include "tintora/AoMap.h"
#include "tintora/ColorMathMap.h"
#include "utils/Converter.h"
#include "utils/DocumentUtils.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

constexpr ColorChannel Occluded(11010), Unoccluded(11020), Distance(11030);
constexpr Int32 Spread = 11004, Falloff = 11005, Samples = 11006, Side = 11007, Direction = 11008;
constexpr Int32 Objects = 11060, List = 11070, ListWithChildren = 11080;
// The order counts: isEnabled and makeMap compare with All, so the two choices that use the list
// must stay below it.
enum ObjectsChoice { OnlyList = 0, AllButList = 1, All = 2, OwnObject = 3, OtherObjects = 4 };

// The distance has no brightness.
constexpr ColorMapIdSet DISTANCE{Distance.color, Distance.texture, 0, Distance.mode, Distance.amount};

// makeMap turns the parameters into the core's AoMap and importShader goes the other way. Both
// must agree on the ids and on how a distance is split into a number and a texture, which is the
// work of setDistance and getDistance.
class AoShader final : public NubrixShaderPlugin<AoShader, ShaderType::AmbientOcclusion> {
 public:
  static constexpr Default DEFAULTS[] = {{Unoccluded.color, ::Vector(1, 1, 1)},
                                         {Unoccluded.level, 1.0},
                                         {Unoccluded.amount, 1.0},
                                         {Occluded.color, ::Vector(0, 0, 0)},
                                         {Occluded.level, 1.0},
                                         {Occluded.amount, 1.0},
                                         {Distance.color, 100.0},
                                         {Distance.amount, 1.0},
                                         {Samples, 50},
                                         {Objects, All},
                                         {ListWithChildren, true}};

  static Bool registerPlugin() { return registerShader("xaoshader", 0); }

  bool isEnabled(Int32 id, BaseContainer const& c) const override {
    if (id == List) return c.GetInt32(Objects) < All;
    return BaseNubrixShader::isEnabled(id, c);
  }

  EntityHolder<IMap> makeMap(Inputs& inputs) override {
    BaseContainer const& c = inputs.parameters;
    ColorOrMap const unoccluded = inputs.getSlot(toIds(Unoccluded));
    if (inputs.request.properties.bits & MapProperties::Displacement) {
      // There are no surfaces yet that could cover one.
      constexpr int GEOMETRY_NEEDED = 10001;
      String const shader = describeShader(*static_cast<BaseShader*>(GetNode()));
      reportWarning(shader + " depends on geometry: it has no effect on displacement.", {.code = GEOMETRY_NEEDED});
      // Only the input is set, so the unoccluded slot with its texture still reaches the
      // displacement.
      auto const plain = makeEntity<ColorMathMap>();
      plain->data.input = unoccluded;
      return plain;
    }

    auto const map = makeEntity<AoMap>();
    AoMap::Data& data = map->data;
    data.unoccludedColor = unoccluded;
    data.occludedColor = inputs.getSlot(toIds(Occluded));
    // The map's own values serve as presets here and in the next two lines, so a parameter missing
    // from the container leaves the core's default.
    data.samples = c.GetInt32(Samples, data.samples.get());
    data.falloff = float(c.GetFloat(Falloff, data.falloff.get()));
    data.spread = float(c.GetFloat(Spread, data.spread.get()));
    Int32 const side = c.GetInt32(Side);
    // A stored number below 0 or beyond Both becomes mode 0, so that no value outside the enum
    // gets to the core.
    data.normalMode = AoMap::NormalMode(side >= 0 && side <= int(AoMap::NormalMode::Both) ? side : 0);
    data.direction = vectorCast<Dir>(Converter::toPos(c.GetVector(Direction)));
    // The distance is a length and not a colour; a conversion of colour spaces would change the
    // number.
    setDistance(inputs.getParts(DISTANCE, ShaderFlag::NoColorConversion), data);

    ExcludedNodes listed;
    // All matches none of the branches: the list stays empty and the exclude mode keeps the core's
    // default.
    Int32 const objects = c.GetInt32(Objects);
    if (objects < All)
      ContainerConverter::toExcludedNodes(listed, inputs.request.document, c, List, Objects, ListWithChildren);
    else if (objects == OwnObject)
      data.excludeMode = AoMap::ExcludeMode::SameObject;
    else if (objects == OtherObjects)
      data.excludeMode = AoMap::ExcludeMode::OtherObjects;
    data.excluded = listed;
    return map;
  }

  // The host has no surroundings to look at.
  Int32 initializeExternalRender(BaseShader* shader, InitRenderStruct const& init) override {
    // Only the unoccluded slot is prepared, as if nothing covered the point.
    mExternalMap = initializeExternalMixBlock(shader, init, toIds(Unoccluded));
    return InitRenderResult::Ok;
  }

  // Gives a newly allocated shader that the caller owns, or null if the host cannot allocate one.
  static BaseShader* importShader(EntityHolder<AoMap> const& map, BaseDocument* document,
                                  ImportSettings const& settings) {
    BaseShader* const shader = BaseShader::Alloc(PLUGIN_ID);
    if (!shader) return nullptr;
    AoMap::Data const& data = map->data;
    auto const import = [&](ColorOrMap const& value, ColorMapIdSet const& ids) {
      importMixedMapSlot(*shader, document, settings, C4DColorMixedMapSlot(value), ids);
    };
    import(data.unoccludedColor.get(), toIds(Unoccluded));
    import(data.occludedColor.get(), toIds(Occluded));
    // With settings.scale at 1000 and a document unit of 10 mm the factor is 100, so a distance of
    // 2 is stored as 200.
    float const scale = float(settings.scale / getDocumentToMmUnitScale(document));
    importMixedMapSlot(*shader, document, settings, getDistance(data, scale), DISTANCE,
                       Flags(MixedMapSlotImportFlag::Linear) | MixedMapSlotImportFlag::Scalar);

    BaseContainer& c = *shader->GetDataInstance();
    c.SetInt32(Side, int(data.normalMode.get()));
    c.SetInt32(Samples, data.samples.get());
    c.SetFloat(Spread, data.spread.get());
    c.SetFloat(Falloff, data.falloff.get());
    c.SetVector(Direction, vectorCast<::Vector>(data.direction.get()));
    return shader;
  }

 private:
  // A texture that only scales the number leaves it as the distance.
  static void setDistance(C4DColorMixedMapSlot const& slot, AoMap::Data& data) {
    using Mode = C4DColorMixedMapSlot::MixMode;
    // The number sits in the slot as a shade of grey, so the mean of the channels gives it back.
    float const value = slot.mColor.getMean();
    auto const mode = Mode(slot.mMixMode);
    // MultiplyMix equals a plain product only at the full amount; a small tolerance absorbs
    // rounding.
    bool const isWhole = std::abs(slot.mMixAmount - 1) <= 1e-4f;
    if (!slot.mMap) {
      data.maxDistance = value;
    } else if (mode == Mode::Multiply || (mode == Mode::MultiplyMix && isWhole)) {
      // A value of 100, an amount of 1 and a multiplier of 0.5 give a maximum of 50, which the
      // bare texture then scales.
      data.maxDistance = value * slot.mMixAmount * slot.mMultiplier;
      data.distanceMap = ColorOrMap(slot.mMap);
    } else {
      // Other blends cannot be split into a number and a texture. The whole slot becomes the map,
      // and a maximum of 1 leaves its result as the distance.
      data.maxDistance = 1;
      data.distanceMap = slot.toColorOrMap(C4DColorMixedMapSlot::ConversionFlag::Simplify);
    }
  }
  static C4DColorMixedMapSlot getDistance(AoMap::Data const& data, float scale) {
    ColorOrMap const texture = data.distanceMap.get();
    float const distance = data.maxDistance.get() * scale;
    // A factor of 1 changes nothing, so the texture or colour fills the slot as it is. This also
    // brings back what setDistance stored with a maximum of 1, if the scale is 1.
    if (std::abs(distance - 1) <= 1e-4f) return C4DColorMixedMapSlot(texture);
    C4DColorMixedMapSlot slot;
    // Without a map the product is the final number: a colour of 0.5 and a distance of 200 give
    // 100.
    slot.mColor = texture.color * distance;
    if (!texture.map) return slot;
    // With a map the number takes the place of the colour and the texture multiplies it, a form
    // that setDistance splits into the same two parts again.
    slot.mColor = Rgb(distance, distance, distance);
    slot.mMap = texture.map;
    slot.mMixMode = int(C4DColorMixedMapSlot::MixMode::MultiplyMix);
    // A map that is switched off stays in the slot, but with no share in the result.
    slot.mMixAmount = texture.useMap ? 1 : 0;
    return slot;
  }
};

}

template<> void registerNode<ShaderType::AmbientOcclusion>() { getPluginRegister().registerNubrixPlugin<AoShader>(); }

}
