// Another texture for each way in which a surface is seen.
#include "cinema/NodeTypes.h"
#include "cinema/ShaderSampling.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "plugin/ShaderPlugin.h"
#include "tintora/RaySwitcherMap.h"

namespace Kestal::Nubrix {

namespace {

// This texture fills every slot first, so it is what a ray sees when no other texture is linked
// for its kind.
constexpr Int32 Texture = 11411;
// Each entry ties a link of the node to the kind of ray that should see it, and makeMap walks the
// table in this order.
constexpr struct {
  Int32 texture;
  RayType rays;
} OVERRIDES[] = {{11421, RayType::reflected}, {11431, RayType::refracted}, {11441, RayType::direct}};

class RaySwitchShader final : public NubrixShaderPlugin<RaySwitchShader, ShaderType::RaySwitch> {
 public:
  static Bool registerPlugin() { return registerShader("xrayswitchshader", 0); }
  int defaultSubshaderId() const override { return Texture; }

  EntityHolder<IMap> makeMap(Inputs& inputs) override {
    constexpr auto AS_STORED = Flags(ShaderFlag::InitializeShader) | ShaderFlag::NoColorConversion;
    auto const map = makeEntity<RaySwitcherMap>();
    ColorOrMap const all = inputs.getTexture(Texture, AS_STORED);
    // The general texture is fetched once and put into all four slots. An override then replaces
    // it only where a shader is linked, so an empty link falls back to the general texture. With a
    // shader only under 11421, reflected rays get that one and the rest keep `all`.
    map->data.maps = StaticArray<ColorOrMap, 4>{{all, all, all, all}};
    for (auto const& [texture, rays] : OVERRIDES)
      if (inputs.parameters.GetLink(texture, inputs.request.document, NodeType::Shader))
        map->addOverride(inputs.getTexture(texture, AS_STORED), rays);
    return map;
  }

  // The host knows no kinds of rays.
  Int32 initializeExternalRender(BaseShader*, InitRenderStruct const&) override {
    return InitRenderResult::AssetMissing;
  }
};

}

template<> void registerNode<ShaderType::RaySwitch>() { getPluginRegister().registerNubrixPlugin<RaySwitchShader>(); }

}
