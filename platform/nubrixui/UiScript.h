#pragma once

#include "foundation/Stack.h"
#include "nubrixui/LightMixSetup.h"

namespace Kestal::Nubrix {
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
};
}
