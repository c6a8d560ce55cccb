#pragma once

#include "renderer/newir/IrLinkTranslator.h"

namespace Kestal::Nubrix {

// Follows the user's edits in a running render. Not built yet: no session is interactive.
class InteractiveHandler {
 public:
  explicit InteractiveHandler(RenderSession&) {}
  void onFrameDataReady(RenderFrameData*) {}
  bool tryPerformUpdate(BaseThread*) { return false; }
  void onRenderStopped() {}

  IrLinkTranslator linkTranslator;
};

}
