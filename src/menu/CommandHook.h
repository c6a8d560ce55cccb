#pragma once

#include "cinema/CommandData.h"

namespace Kestal::Nubrix {

// The host's render commands, which the plug-in may put its own in front of. Not built yet: they are the host's own.
class CommandHook {
 public:
  static bool callOriginalCommand(Int32 id) { return CallCommand(id); }
};

}
