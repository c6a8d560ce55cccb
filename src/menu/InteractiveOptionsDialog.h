#pragma once

#include "cinema/GeDialog.h"

namespace Kestal::Nubrix {

// How the interactive render in a view goes about it, with buttons to start and stop it. It shows what the render has,
// whoever changed that.
class InteractiveOptionsDialog : public GeDialog {
 public:
  Bool CreateLayout() override;
  Bool InitValues() override;
  Bool Command(Int32 id, BaseContainer const& message) override;
  void Timer(BaseContainer const& message) override;
};

}
