#pragma once

#include "cinema/GeDialog.h"

// Converts what other renderers need in the active document. Opened modal.
class ConverterDialog : public GeDialog {
 public:
  using NotBuiltYet = void;  // its command is grey until this line goes
};
