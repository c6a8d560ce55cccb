#pragma once

#include "cinema/GeDialog.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// The developers' list of a render's ray objects. Not built yet: it does not open.
class RayObjectLister : public GeDialog {
 public:
  Bool CreateLayout() override { return false; }
  void UpdateRayObjectData(RenderFrameData*) {}
};

}
