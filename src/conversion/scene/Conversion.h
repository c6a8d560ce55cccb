#pragma once

#include "cinema/Forward.h"
#include "dataobjects/Sun.h"
#include "foundation/Stack.h"

// Conversion of foreign materials and lights. Not built yet: documents stay as they are, and nothing is converted while
// a render is prepared.
namespace Conversion {
// Suns are not built yet: documents have none.
namespace Environment {
inline BaseObject* collectAllSuns(BaseDocument&, Kestal::Stack<BaseObject*>* /* out */) { return nullptr; }
inline void sunData(BaseObject& /* sun */, Kestal::Nubrix::Sun& /* out */) {}
}

inline bool allowNewImplicit(BaseDocument*) { return false; }
inline void convertScene(BaseDocument*, int /* kinds */) {}
}
