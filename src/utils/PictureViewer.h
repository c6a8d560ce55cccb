#pragma once

#include "cinema/Forward.h"

namespace Kestal::Nubrix {

// Ties renders to the host's picture viewer. Not built yet: the host shows its own renders, no other is shown there.
class PictureViewerUtils {
 public:
  static void initializeSystem() {}
  static void storeLastNode(BaseDocument&) {}
  static void nextFrame(BaseDocument&) {}
};

}
