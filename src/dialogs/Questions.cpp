#include "dialogs/Questions.h"

#include "cinema/HostDialogs.h"

namespace Kestal::Nubrix {

bool Questions::disableExternalReferences() {
  return QuestionDialog(
      "Interactive rendering cannot follow external references that generate their objects. Switch this off for all of "
      "them and render?");
}

bool Questions::changePixelFilter() {
  return QuestionDialog(
      "The denoiser works best with a narrow pixel filter. Change the pixel filter in the render settings?");
}

bool Questions::endRender() { return QuestionDialog("A render is running. Stop it?"); }

}
