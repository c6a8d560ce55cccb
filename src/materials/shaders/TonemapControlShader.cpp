// Hands a texture on and says which steps of the display act on it.
#include "materials/shaders/TonemapControlParameters.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "plugin/ShaderPlugin.h"
#include "tintora/TonemapControlMap.h"

namespace Kestal::Nubrix {

namespace {

using namespace TonemapControlParameter;

// Builds a TonemapControlMap from one texture and three switches. makeMap copies the switches as
// flags and computes no colour itself, so applying or skipping exposure, tone mapping and the LUT
// is left to whatever evaluates the map.
class TonemapControlShader final : public NubrixShaderPlugin<TonemapControlShader, ShaderType::TonemapControl> {
 public:
  static Bool registerPlugin() { return registerShader("xnubrixtonemapcontrol", 1); }
  int defaultSubshaderId() const override { return Texture; }
  bool needsTexture() const override { return true; }

  EntityHolder<IMap> makeMap(Inputs& inputs) override {
    auto const map = makeEntity<TonemapControlMap>();
    map->data.inputMap = inputs.getTexture(Texture);
    // The three flags are independent of each other, and a switch missing from the container reads
    // as false, which marks the texture as not affected by that step.
    map->data.exposureAffected = bool(inputs.parameters.GetBool(Exposure));
    map->data.toneMappingAffected = bool(inputs.parameters.GetBool(ToneMapping));
    map->data.lutAffected = bool(inputs.parameters.GetBool(Lut));
    return map;
  }
};

}

template<> void registerNode<ShaderType::TonemapControl>() {
  getPluginRegister().registerNubrixPlugin<TonemapControlShader>();
}

}
