#pragma once

#include "kestal/Path.h"

namespace Kestal::Nubrix {

// Where Qt finds its own plug-ins. None are delivered with this plug-in: Qt takes those of the system.
inline void setupQtPluginsPath(Io::Path const& /* resources */) {}

// Gives widgets the look of the host. Not built yet: they keep Qt's.
inline void setC4DApplicationStyleForQt() {}

}
