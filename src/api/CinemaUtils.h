#pragma once

#include "cinema/BaseBitmap.h"
#include "cinema/Vector.h"

BaseBitmap* c4dLoadIcon(char const* name);  // from the plug-in's resources; the caller frees it, null when missing

namespace C4DMath {
bool matricesEpsEqual(Matrix const& a, Matrix const& b);
double getAbsMaxComponent(Vector const& v);  // with its sign
}
