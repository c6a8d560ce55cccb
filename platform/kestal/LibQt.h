#pragma once

#include "foundation/String.h"
#include "kestal/LibWx.h"

namespace Kestal::LibQt {
// callers: "Nubrix for Cinema 4D", HostPlugin, 9
void startup(String const& applicationName, LibWx::ApplicationType, int attributes);
void shutdown();
}
