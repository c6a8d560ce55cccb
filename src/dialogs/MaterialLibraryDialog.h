#pragma once

#include "cinema/GeDialog.h"
#include "qt/MaterialLibraryBrowser.h"

namespace Kestal::Nubrix {

// The material library in a window of the host.
class MaterialLibraryDialog : public GeDialog {
 public:
  using NotBuiltYet = void;  // its command is grey until this line goes

  explicit MaterialLibraryDialog(SharedPtr<MaterialLibraryBrowser> const&) {}
};

}
