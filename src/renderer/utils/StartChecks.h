#pragma once

#include "cinema/Forward.h"

namespace Kestal::Nubrix {

// What the user's document lacks or has too much of for a render that is about to start. Main thread.
namespace StartChecks {
bool ensureRenderer(BaseDocument&);  // interactive renders work in documents of other renderers, too
// False: the user keeps external references that generate their objects, which nothing can follow.
bool disableExternalReferences(BaseDocument&);
// Denoising smears what a wide pixel filter has spread. `asks`: the user may keep it.
void narrowPixelFilter(BaseDocument&, bool asks);
void narrowPixelFilter(BaseContainer& settings);  // of the renderer's node
}

}
