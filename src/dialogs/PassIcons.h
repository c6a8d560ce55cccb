#pragma once

#include <map>

#include "cinema/BaseBitmap.h"
#include "cinema/Icons.h"
#include "gui/multipass/passes/BasePassInterface.h"

namespace Kestal::Nubrix {

// Small pictures that tell what a render pass is about: one for each category, and one for folders. Drawn at the first
// use. Main thread.
class PassIcons {
 public:
  bool get(Multipass::RenderPassType, NodeIcon&);  // false: out of memory

 private:
  std::map<int, std::unique_ptr<BaseBitmap>> mPictures;  // by category
};

}
