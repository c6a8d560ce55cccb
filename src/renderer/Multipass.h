#pragma once

#include "cinema/BaseDocument.h"
#include "renderer/utils/FrameChannelCopier.h"

namespace Kestal::Nubrix::Multipass {

// What the passes may use to build their render elements; a copy of a finished picture has only the core.
struct PassInitializationData {
  enum class Type : int { Full = 0, CoreOnly = 1 };
  RenderSession& session;
  Type type;
};

// The document's list of render passes. Not built yet: no document has one.
class NubrixMultipassHook {
 public:
  static NubrixMultipassHook* getActiveMultipass(BaseDocument const&) { return nullptr; }
  Stack<FrameChannelCopier> allocateCopiers() { return {}; }
  void buildPasses(IFrameBuffer&, PassInitializationData const&, Stack<FrameChannelCopier>&) {}
};

}
