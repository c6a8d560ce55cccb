#pragma once

#include "cinema/GeDialog.h"

// Names the renderer, its version and its state, and leads to the pages of its maker. Opened modal.
class AboutDialog : public GeDialog {
 public:
  using NotBuiltYet = void;  // its command is grey until this line goes
};
