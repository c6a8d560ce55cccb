// A colour mixed with a texture, as materials have it, for places that take only a texture.
#include "materials/shaders/ColorMixParameters.h"
#include "materials/utils/SlotImport.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "plugin/ShaderPlugin.h"
#include "tintora/ColorMathMap.h"
#include "tintora/ConstantColorMap.h"

namespace Kestal::Nubrix {

namespace {

using namespace ColorMixParameter;

class ColorMixShader final : public NubrixShaderPlugin<ColorMixShader, ShaderType::ColorMix> {
 public:
  static constexpr Default DEFAULTS[] = {{Color.color, ::Vector(1, 1, 1)},
                                         {Color.level, 1.0},
                                         {Color.amount, 1.0},
                                         {Color.mode, 0},
                                         {ColorLevel, 1.0},
                                         {Invert, false}};

  static Bool registerPlugin() { return registerShader("xnubrixcolormix", 1); }
  int defaultSubshaderId() const override { return Color.texture; }

  EntityHolder<IMap> makeMap(Inputs& inputs) override {
    // The shader's own level is passed as the scale of the colour, so it leaves the texture alone.
    ColorMapIdSet ids = toIds(Color);
    ids.colorScaleId = ColorLevel;
    EntityHolder<IMap> const map = inputs.getParts(ids).toMap({});
    // The parts may come back as different kinds of map. A calculation has a flag for inversion,
    // while a constant is inverted on the spot, 0.2 becoming 0.8; other kinds are returned
    // unchanged.
    if (!inputs.parameters.GetBool(Invert)) return map;
    if (auto const math = dynamicPointerCast<ColorMathMap>(map))
      math->data.invert = true;
    else if (auto const constant = dynamicPointerCast<ConstantColorMap>(map))
      constant->data.color = Rgb(1, 1, 1) - constant->data.color.get();
    return map;
  }

  static BaseShader* importShader(EntityHolder<ColorMathMap> const& map, BaseDocument* document,
                                  ImportSettings const& settings) {
    // What the shader has no parameters for is left to others.
    ColorMathMap::ColorMathMapData const& data = map->data;
    if (data.clamp.get() || data.alphaFromRgb.get()) return nullptr;
    // The slot is tried with a copy that doesn't invert, because the shader has its own parameter
    // for that and the caller's map must stay as it is.
    auto const upright = makeEntity<ColorMathMap>();
    upright->data = data;
    upright->data.invert = false;
    C4DColorMixedMapSlot const slot{ColorOrMap(upright)};
    // A slot that still holds the copy itself could not split it into colour, texture and amount,
    // so the map is left to others.
    if (slot.mMap == upright) return nullptr;

    // Allocated only after the checks, so the early returns have nothing to free. The new shader
    // is handed to the caller.
    BaseShader* const shader = BaseShader::Alloc(PLUGIN_ID);
    if (!shader) return nullptr;
    // Taken from the original data, since the copy had its flag cleared.
    shader->GetDataInstance()->SetBool(Invert, data.invert.get());
    importMixedMapSlot(*shader, document, settings, slot, toIds(Color));
    return shader;
  }
};

}

template<> void registerNode<ShaderType::ColorMix>() { getPluginRegister().registerNubrixPlugin<ColorMixShader>(); }

}
