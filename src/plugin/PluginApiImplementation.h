#pragma once

namespace Kestal::Nubrix {

// Installs the table of functions for other host plug-ins. Not built yet: they find none.
inline bool registerPluginApi() { return false; }

}
