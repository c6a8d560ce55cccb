#include "plugin/PluginApiImplementation.h"

namespace Kestal::Nubrix {

static NubrixPluginApi::Table gTable;

// Not built yet: other plug-ins find no table.
bool registerPluginApi() { return false; }

NubrixPluginApi::Table const& getPluginApiLibrary() { return gTable; }

}
