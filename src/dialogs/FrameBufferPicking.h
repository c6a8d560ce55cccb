#pragma once

#include "nubrixui/VfbCallbacks.h"

namespace Kestal::Nubrix {

// A click on the rendered picture selects the object of the user's document that lies there. The secondary button
// offers to focus the camera on it as well.
void answerPick(PickObjectResult const&, MouseButton);

}
