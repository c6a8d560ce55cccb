#pragma once

#include "cinema/GeDialog.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// The developers' list of a render's ray objects. Not built yet: an empty dialog that nothing opens.
class RayObjectLister : public GeDialog {
 public:
  void UpdateRayObjectData(RenderFrameData*) {}
};

}
