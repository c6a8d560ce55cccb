// Two colours or textures, one over the other.
#include "materials/nodesystem/PortMessage.h"
#include "materials/shaders/MixtureParameters.h"
#include "materials/utils/SlotImport.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "plugin/ShaderPlugin.h"
#include "tintora/MixMap.h"

namespace Kestal::Nubrix {

namespace {

using namespace MixtureParameter;
constexpr Int32 AmountGroup = 23001;

// Top and Base leave out their levels: makeMap and importShader carry these by hand, as
// multipliers of the mix. In AMOUNT the texture is multiplied by the value, so 0.5 with a texel of
// 0.4 gives 0.2.
constexpr ColorMapIdSet TOP{Top.color, Top.texture, 0, Top.mode, Top.amount},
    BASE{Base.color, Base.texture, 0, Base.mode, Base.amount},
    AMOUNT{.colorId = Amount.value, .shaderId = Amount.texture, .slotType = MapSlotType::TextureTimesColor};

class MixtureShader final : public NubrixShaderPlugin<MixtureShader, ShaderType::Mixture> {
 public:
  // With these a new shader lays white over black at full amount, with levels of 1 and offsets of
  // 0 that change nothing.
  static constexpr Default DEFAULTS[] = {
      {Mode, 0},          {Amount.value, 1.0}, {Clamp, true},    {Top.color, ::Vector(1, 1, 1)},  {Top.level, 1.0},
      {Top.amount, 1.0},  {Top.mode, 0},       {TopOffset, 0.0}, {Base.color, ::Vector(0, 0, 0)}, {Base.level, 1.0},
      {Base.amount, 1.0}, {Base.mode, 0},      {BaseOffset, 0.0}};

  static Bool registerPlugin() { return registerShader("xnubrixmixture", 0); }
  int defaultSubshaderId() const override { return Base.texture; }
  bool takesColors() const override { return true; }

  Bool Message(GeListNode* node, Int32 type, void* data) override {
    // The port message is only added to here; it goes on to the base like the others.
    if (type == NodeSystem::PORTS_MESSAGE) NodeSystem::nameGroup(data, AmountGroup, Amount.texture);
    return BaseNubrixShader::Message(node, type, data);
  }

  // Top goes to the core's input B and Base to input A. importShader reads the same pairs back, so
  // a change in one needs the same change in the other.
  EntityHolder<IMap> makeMap(Inputs& inputs) override {
    BaseContainer const& c = inputs.parameters;
    auto const map = makeEntity<MixMap>();
    MixMap::Data& data = map->data;
    data.mode = MixMap::Mode(c.GetInt32(Mode));
    // The amount is a number, not a colour, and must reach the mix unconverted; importShader marks
    // it as linear and scalar for the same reason.
    data.amount = inputs.getSlot(AMOUNT, ShaderFlag::NoColorConversion);
    data.clamp = bool(c.GetBool(Clamp));
    data.inputB = inputs.getSlot(TOP);
    data.multiplierB = float(c.GetFloat(Top.level));
    data.offsetB = float(c.GetFloat(TopOffset));
    data.inputA = inputs.getSlot(BASE);
    data.multiplierA = float(c.GetFloat(Base.level));
    data.offsetA = float(c.GetFloat(BaseOffset));
    return map;
  }

  static BaseShader* importShader(EntityHolder<MixMap> const& map, BaseDocument* document,
                                  ImportSettings const& settings) {
    // Null when the host cannot allocate; otherwise the new shader is handed to the caller.
    BaseShader* const shader = BaseShader::Alloc(PLUGIN_ID);
    if (!shader) return nullptr;
    MixMap::Data const& data = map->data;
    BaseContainer& c = *shader->GetDataInstance();
    c.SetInt32(Mode, int(data.mode.get()));
    c.SetBool(Clamp, data.clamp.get());
    c.SetFloat(Top.level, data.multiplierB.get());
    c.SetFloat(TopOffset, data.offsetB.get());
    c.SetFloat(Base.level, data.multiplierA.get());
    c.SetFloat(BaseOffset, data.offsetA.get());

    // Shared by the three inputs, which differ just in their ids and flags. It captures by
    // reference and must not outlive this call.
    auto const import = [&](ColorOrMap const& input, ColorMapIdSet const& ids,
                            Flags<MixedMapSlotImportFlag> flags = {}) {
      importMixedMapSlot(*shader, document, settings, C4DColorMixedMapSlot(input), ids, flags);
    };
    import(data.amount.get(), AMOUNT, Flags(MixedMapSlotImportFlag::Linear) | MixedMapSlotImportFlag::Scalar);
    import(data.inputB.get(), TOP);
    import(data.inputA.get(), BASE);
    return shader;
  }
};

}

template<> void registerNode<ShaderType::Mixture>() { getPluginRegister().registerNubrixPlugin<MixtureShader>(); }

}
