#pragma once

#include "cinema/Description.h"

namespace Kestal::Nubrix {

// Lets the plug-in's custom GUIs draw the labels of their parameters themselves; false: no description. These GUIs are
// not built yet, so the host draws all labels.
inline Bool handleExtendedDescription(Description* description) { return description != nullptr; }

}
