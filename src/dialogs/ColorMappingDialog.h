#pragma once

// Edits the post-processing of the last render. Not built yet: it is never open.
class ColorMappingDialog {
 public:
  static void reloadPostProcessData() {}  // shows the present values
};
