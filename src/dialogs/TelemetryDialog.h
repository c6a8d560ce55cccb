#pragma once

#include "cinema/GeDialog.h"

// Says what product usage data is collected for. Opened modal.
class TelemetryDialog : public GeDialog {
 public:
  using NotBuiltYet = void;  // its command is grey until this line goes
};
