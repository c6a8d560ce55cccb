#pragma once

#include "cinema/BaseDocument.h"
#include "plugin/PluginIds.h"
#include "renderer/utils/FrameChannelCopier.h"

namespace Kestal::Nubrix::Multipass {

// What the passes may use to build their render elements; a copy of a finished picture has only the core.
struct PassInitializationData {
  enum class InitializationType : int { Full = 0, CoreOnly = 1 };
  RenderSession& session;
  InitializationType type;
};

// The document's list of render passes. Not built yet: no document has one.
class NubrixMultipassHook {
 public:
  static constexpr Int32 PLUGIN_ID = HiddenType::PassesHook;
  static Bool registerPlugin() { return true; }
  static void unregisterPlugin() {}
  static NubrixMultipassHook* getActiveMultipass(BaseDocument const&) { return nullptr; }
  Stack<FrameChannelCopier> allocateCopiers() { return {}; }
  void buildPasses(IFrameBuffer&, PassInitializationData const&, Stack<FrameChannelCopier>&) {}
};

}
