#pragma once

#include "api/NubrixPluginInterface.h"

namespace Kestal::Nubrix {

// Installs the table of functions for other host plug-ins; false: the host has one already.
bool registerPluginApi();
NubrixPluginApi::Table const& getPluginApiLibrary();

}
