#pragma once

#include "cinema/GeDialog.h"

// What the host keeps about a dialog, also while it has no window.
struct HostDialog {
  explicit HostDialog(GeDialog& dialog) : owner(dialog) {}
  static HostDialog* Of(GeDialog& dialog) { return dialog.mHost.get(); }

  GeDialog& owner;
  String title;
  Int32 timerMs = 0;
  Int32 gadgetId = 0;  // place in the dialog around it, for GUIs and sub-dialogs
};
