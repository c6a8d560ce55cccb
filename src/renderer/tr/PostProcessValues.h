#pragma once

#include "cinema/BaseContainer.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix::TeamRender {

// Clients tell their server how the picture looks after post-processing: their document has been brought to its time.
// The values stand under the numbers of the core's settings.
BaseContainer getPostProcessValues(ISettings const&);
// Takes what is there and makes sense; false: nothing differs.
bool setPostProcessValues(ISettings&, BaseContainer const&);

}
