// A physical sky as a texture. It shares its parameters, and its way to a sun, with the sky tag and the sky object.
#include "cinema/BaseDocument.h"
#include "lights/NubrixSkyUi.h"
#include "lights/SkyParameters.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "plugin/ShaderPlugin.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/MaterialDependencies.h"

namespace Kestal::Nubrix {

namespace {

// Offers the sky's parameters as a shader and turns them into a SkyMap. NubrixSkyUi does the work
// at each stage: Init writes its defaults into the node's container, GetDDescription adds its
// fields to the dialog, and makeMap reads the container back and then adds the sun.
constexpr Int32 SkyGroup = 805;

class SkyShader final : public NubrixShaderPlugin<SkyShader, ShaderType::Sky> {
 public:
  static Bool registerPlugin() { return registerShader("xnubrixsky", 0); }

  Bool Init(GeListNode* node) override {
    // The colour profile and the multiplier id must be the ones that makeMap reads with, or a
    // stored value could come back as a different one.
    NubrixSkyUi::writeSkyParams({}, static_cast<BaseShader*>(node), CinemaColorProfile::AsStored,
                                SkyParameter::Multiplier);
    return BaseNubrixShader::Init(node);
  }

  Bool GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) override {
    ConstContainerWrapper const container = ContainerWrapper(static_cast<BaseShader*>(node));
    if (!container || !description || !BaseNubrixShader::GetDDescription(node, description, flags)) return false;
    // Visibility is settled only once the fields are there; if filling fails, the base description
    // still stands and the call succeeds.
    if (NubrixSkyUi::fillSkyDescription(*description, PLUGIN_ID, SkyGroup, false))
      NubrixSkyUi::handleDescriptionVisibility(*description, container, PLUGIN_ID);
    return true;
  }

  EntityHolder<IMap> makeMap(Inputs& inputs) override {
    auto* const shader = static_cast<BaseShader*>(GetNode());
    MaterialPool* const pool = inputs.request.pool;
    if (MaterialDependencies* const dependencies = pool ? pool->getDependencies() : nullptr)
      dependencies->recordUse(*inputs.request.document, *shader);  // whose sun it has, unless it links another one
    auto const map = makeEntity<SkyMap>();
    map->data = NubrixSkyUi::readSkyParams(shader, SkyParameter::Multiplier, CinemaColorProfile::AsStored);
    // Has to follow the read above, whose assignment replaces all of the map's data, the sun
    // included.
    NubrixSkyUi::fillSunParamsForNode(shader, {}, map->data);
    return map;
  }
};

}

template<> void registerNode<ShaderType::Sky>() { getPluginRegister().registerNubrixPlugin<SkyShader>(); }

}
