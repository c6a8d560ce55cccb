#pragma once

#include "kestal/Base.h"

namespace Kestal {
enum class AppId : int { NubrixForC4D = 16 };
namespace LibWx {
enum class ApplicationType : int { Standalone = 0, CommandLine = 1, HostPlugin = 2 };
void processWxWidgetsPendingEvents();  // main-thread tasks, then Qt events; main thread only, may nest
}
}
