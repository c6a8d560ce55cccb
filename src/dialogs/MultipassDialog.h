#pragma once

#include "cinema/GeDialog.h"

namespace Kestal::Nubrix {

// The render passes of the active document beside those that the renderer offers.
class MultipassDialog : public GeDialog {
 public:
  using NotBuiltYet = void;  // its command is grey until this line goes
};

}
