#pragma once

#include "cinema/Forward.h"
#include "foundation/SharedPtr.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {
struct DisplacementMaterialData;
}

// Conversion of foreign materials and lights. Not built yet: documents stay as they are, and nothing is converted while
// a render is prepared.
namespace Conversion {
// Converts one material or light for a render and leaves the document alone. True: it wrote all that the node needs.
class ImplicitTask {
 public:
  bool convert(Kestal::Nubrix::IScene&) { return false; }
  bool convert(Kestal::Nubrix::IGeometryGroup&) { return false; }
  bool convert(Kestal::Nubrix::RawMaterialData&, Kestal::Nubrix::DisplacementMaterialData&) { return false; }
};

// Decides by a node's type what converts it: no type yet.
class Factory {
 public:
  static int convertType(BaseMaterial const&) { return 0; }  // 0: nothing converts it
  static int convertType(BaseObject const&) { return 0; }
  static Kestal::SharedPtr<ImplicitTask> createImplicitTask(BaseMaterial&, Kestal::Nubrix::MaterialPool*, BaseThread*) {
    return {};
  }
  static Kestal::SharedPtr<ImplicitTask> createImplicitTask(Kestal::Nubrix::ManualRayLight const&,
                                                            Kestal::Nubrix::MaterialPool*,
                                                            Kestal::Nubrix::RenderFrameData&) {
    return {};
  }
};

inline bool allowNewImplicit(BaseDocument*) { return false; }
}
