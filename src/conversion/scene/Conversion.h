#pragma once

#include "cinema/Forward.h"

// Conversion of foreign materials and lights. Not built yet: documents stay as they are, and nothing is converted while
// a render is prepared.
namespace Conversion {
inline bool allowNewImplicit(BaseDocument*) { return false; }
inline void convertScene(BaseDocument*, int /* kinds */) {}
}
