#pragma once

#include "cinema/Filename.h"
#include "kestal/Path.h"

namespace Kestal::Nubrix {

// Colour look-up tables to choose from. Only the ones that come with the plug-in: choosing folders is not built yet.
class LutFileSelectionHelper {
 public:
  static Io::Path getDefaultPath();  // the folder of the built-in tables; empty when there is none
  Filename getC4DPath() const;       // the first of them
};

}
