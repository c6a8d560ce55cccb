/*
 * Hands the shared descriptions to the plug-in register, then the shaders, hidden nodes and
 * materials, and last the common importers. RegisterMaterials() walks two fixed tables, so a new
 * node needs both its own registerNode() specialization and an entry in REGISTRATIONS. The place
 * of that entry counts, since importers are asked in the same order.
 */
#include "cinema/NodeTypes.h"
#include "materials/utils/MaterialImporter.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginInitialization.h"
#include "plugin/PluginRegister.h"

using namespace Kestal::Nubrix;

namespace {

// Parameters that all materials share, and their tooltips.
constexpr struct {
  Int32 id;
  char const* name;
} DESCRIPTIONS[] = {{1036275, "mnubrixbase"},
                    {1036277, "mnubrixadvanced"},
                    {1057334, "mnubrixadvanced_tooltips"},
                    {1036276, "mnubrixeditor"}};

using Registration = void (*)();

// In the order in which the host gets them and importers are asked.
constexpr Registration REGISTRATIONS[] = {
    registerNode<ShaderType::AmbientOcclusion>,
    registerNode<ShaderType::Bitmap>,
    registerNode<ShaderType::ColorMix>,
    registerNode<ShaderType::Output>,
    registerNode<ShaderType::TonemapControl>,
    registerNode<ShaderType::Imported>,
    registerNode<ShaderType::Normal>,
    registerNode<ShaderType::RaySwitch>,
    registerNode<ShaderType::RoundEdges>,
    registerNode<ShaderType::Wire>,
    registerNode<ShaderType::Triplanar>,
    registerNode<ShaderType::Multi>,
    registerNode<ShaderType::Select>,
    registerNode<ShaderType::UvwRandomizer>,
    registerNode<ShaderType::Sky>,
    registerNode<ShaderType::Distance>,
    registerNode<ShaderType::Mixture>,
    registerNode<NodeType::NormalDirectionShader>,  // the core's version of the host's shader
    registerNode<ShaderType::Shared>,

    registerNode<HiddenType::MaterialNodesHook>,
    registerNode<HiddenType::ShaderControl>,
    registerNode<HiddenType::EditorView>,

    registerNode<MaterialType::Layered>,
    registerNode<MaterialType::Portal>,
    registerNode<MaterialType::External>,
    registerNode<MaterialType::Light>,
    registerNode<MaterialType::ShadowCatcher>,
    registerNode<MaterialType::Volume>,
    registerNode<MaterialType::RaySwitch>,
    registerNode<MaterialType::Skin>,
    registerNode<MaterialType::Hair>,
    registerNode<MaterialType::Select>,
    registerNode<MaterialType::Physical>,
    registerNode<MaterialType::General>,
    MaterialImporter::registerCommonImporters,
};

}

void PluginInitialization::RegisterMaterials() {
  for (auto const& description : DESCRIPTIONS)
    getPluginRegister().registerDescription(description.id, description.name);
  // The order decides who sees an imported material first. Light stands ahead of Physical and
  // General, so LightMaterial::importMaterial() can take a pure lamp before they are asked, and it
  // returns null for what it does not want. An entry moved up may take materials from those that
  // now follow it.
  for (Registration const registerIt : REGISTRATIONS) registerIt();
}
