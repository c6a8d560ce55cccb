// The render passes at the start-up.
#include "gui/multipass/passes/BasePassInterface.h"
#include "plugin/PluginInitialization.h"

void PluginInitialization::RegisterMultipassManager() { Kestal::Nubrix::Multipass::BasePassInterface::initialize(); }
