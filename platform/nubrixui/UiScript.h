#pragma once

#include "foundation/Optional.h"
#include "foundation/Stack.h"
#include "nubrixui/LightMixSetup.h"

namespace Kestal::Nubrix {

struct LightMixAnswer {
  ILightMixSetup::GroupingMode mode = ILightMixSetup::GroupingMode::EachLight;
  Flags<ILightMixSetup::Options> options;
};

// The user's answers to the framework's dialogs. Without one a dialog counts as cancelled. Main thread.
class UiScript {
 public:
  struct LightMixShown {
    bool hadElements = false;
    int layers = 0;
    int64_t bytes = 0;
  };
  static UiScript& get();
  // confirm with these; used up in order
  void answerLightMix(ILightMixSetup::GroupingMode, Flags<ILightMixSetup::Options>);
  Stack<LightMixShown> takeLightMixShown();

 private:
  friend void launchLightMixSetupDialog(SharedPtr<ILightMixSetup> const&);
  Stack<LightMixAnswer> mLightMixAnswers;
  Stack<LightMixShown> mLightMixShown;
};

}
