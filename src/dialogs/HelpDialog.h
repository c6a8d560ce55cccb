#pragma once

#include "cinema/GeDialog.h"

// The manual in a window of its own. One for the process, made and freed by the help command.
class HelpDialog : public GeDialog {
 public:
  using NotBuiltYet = void;  // its command is grey until this line goes

  static Bool registerPlugin() { return true; }  // the help that the host asks for with F1
  Bool open() { return false; }                  // true: it is open, or was already
};
