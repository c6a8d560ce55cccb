#pragma once

namespace Kestal::Nubrix {

// Questions to the user when a render starts or ends; true: yes, go on.
namespace Questions {
bool disableExternalReferences();  // an interactive render cannot follow them
bool changePixelFilter();          // denoising needs a narrow one
bool endRender();                  // the one that is running
}

}
