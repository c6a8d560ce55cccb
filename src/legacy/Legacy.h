#pragma once

#include "cinema/Forward.h"

// Upgrades of documents that older versions saved. Not built yet: settings stay as they were read.
namespace Kestal::Nubrix::Legacy {
inline void convertRenderVP(GeListNode*, int /* version */) {}
inline void convertRenderVPDelayed(BaseDocument*, GeListNode*, int /* version */, bool /* askUser */) {}
}
