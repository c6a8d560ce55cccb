#pragma once

#include <map>

#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// Render-document objects to the user's objects.
class ObjectsTranslationMap : public std::map<BaseObject const*, BaseObject*> {};

// Follows the user's edits in a running render. Not built yet: no session is interactive.
class InteractiveHandler {
 public:
  explicit InteractiveHandler(RenderSession&) {}
  void onFrameDataReady(RenderFrameData*) {}
  bool tryPerformUpdate(BaseThread*) { return false; }
  void onRenderStopped() {}
};

}
