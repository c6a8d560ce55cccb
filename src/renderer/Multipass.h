#pragma once

#include "cinema/BaseDocument.h"
#include "plugin/PluginIds.h"
#include "renderer/utils/FrameChannelCopier.h"

namespace Kestal::Nubrix::Multipass {

// What the passes may use to build their render elements. A copy of a finished picture has only the core.
struct PassInitializationData {
  enum class InitializationType : int { Full = 0, CoreOnly = 1 };
  PassInitializationData() = default;
  PassInitializationData(RenderSession&, InitializationType);
  IRenderingCore* core = nullptr;
  MaterialPool* materialPool = nullptr;
  C4DSky const* sky = nullptr;       // set up: it knows the nodes behind the environment
  BaseDocument* document = nullptr;  // that is rendered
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
