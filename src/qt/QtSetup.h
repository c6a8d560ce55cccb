#pragma once

#include "kestal/Path.h"

namespace Kestal::Nubrix {

// Where Qt finds its own plug-ins, beside the places that it knows. Before Qt starts.
void setupQtPluginsPath(Io::Path const& resources);

// Gives widgets of the process the look of the host, until the plug-in ends. What the host draws itself stays as it is.
void setC4DApplicationStyleForQt();

}
