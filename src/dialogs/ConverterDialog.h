#pragma once

#include "cinema/GeDialog.h"

// Counts what other renderers left in the active document, and converts it. Opened modal.
class ConverterDialog : public GeDialog {
 public:
  Bool CreateLayout() override;
  Bool InitValues() override;
  Bool Command(Int32 id, BaseContainer const&) override;

 private:
  void updateStats();
  void progressHook();  // one node is converted

  int64_t mProgressCount = 0, mProgressTotal = 0;
};
