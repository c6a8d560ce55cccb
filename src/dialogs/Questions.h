#pragma once

namespace Kestal::Nubrix {

// Questions to the user when a render starts or ends; true: yes, go on. Their dialogs are not built yet: the host asks.
namespace Questions {
bool disableExternalReferences();  // an interactive render cannot follow them
bool changePixelFilter();          // denoising needs a narrow one
bool endRender();                  // the one that is running
}

// Shown while the core denoises and the render cannot end at once. Not built yet: nothing is shown.
class StopRenderDialog {
 public:
  static void open() {}
};

}
