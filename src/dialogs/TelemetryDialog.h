#pragma once

#include "cinema/GeDialog.h"

// Says what product usage data is collected for. Opened modal; the consent itself is a preference.
class TelemetryDialog : public GeDialog {
 public:
  Bool CreateLayout() override;
  Bool Command(Int32 id, BaseContainer const&) override;
};
