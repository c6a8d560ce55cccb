#pragma once

#include "cinema/GeDialog.h"

// Edits the post-processing of the last render. Not built yet: it is never open.
class ColorMappingDialog : public GeDialog {
 public:
  using NotBuiltYet = void;  // its command is grey until this line goes

  static void reloadPostProcessData() {}  // shows the present values
};
