// The render passes at the start-up.
#include "gui/multipass/passes/BasePassInterface.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginInitialization.h"
#include "plugin/PluginRegister.h"

namespace Kestal::Nubrix::Multipass {

// Several kinds of passes share a description.
static void registerDescriptions() {
  getPluginRegister().registerDescription(1033783, "multipass_config");
  // Kinds without a description of their own, such as Alpha and Shadows, all return the id
  // 1033778; it is registered for the first of them and skipped for the rest.
  FlatSet<Int32> registered;
  for (BasePassInfo const& pass : BasePassInterface::getAllPasses()) {
    BasePassInterface::DescriptionResource const description = pass.passInterface->getDescription();
    if (!registered.contains(description.id)) getPluginRegister().registerDescription(description.id, description.name);
    registered.insert(Int32(description.id));
  }
}

}

void PluginInitialization::RegisterMultipassManager() {
  using namespace Kestal::Nubrix;
  // Comes first, since getPassInfo reads the table by type that this call fills, and each new node
  // asks it.
  Multipass::BasePassInterface::initialize();
  registerNode<HiddenType::Pass>();
  Multipass::registerDescriptions();
}
