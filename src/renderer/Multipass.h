#pragma once

#include "cinema/BaseDocument.h"
#include "renderer/utils/FrameChannelCopier.h"

namespace Kestal::Nubrix::Multipass {

// The document's list of render passes. Not built yet: no document has one.
class NubrixMultipassHook {
 public:
  static NubrixMultipassHook* getActiveMultipass(BaseDocument const&) { return nullptr; }
  Stack<FrameChannelCopier> allocateCopiers() { return {}; }
};

}
