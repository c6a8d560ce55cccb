#include "nubrixui/UiScript.h"

namespace Kestal::Nubrix {

UiScript& UiScript::get() {
  static UiScript script;
  return script;
}

void UiScript::answerLightMix(ILightMixSetup::GroupingMode mode, Flags<ILightMixSetup::Options> options) {
  mLightMixAnswers.push_back(LightMixAnswer{mode, options});
}

Stack<UiScript::LightMixShown> UiScript::takeLightMixShown() { return std::exchange(mLightMixShown, {}); }

void launchLightMixSetupDialog(SharedPtr<ILightMixSetup> const& setup) {
  if (!setup) return;
  UiScript& script = UiScript::get();
  bool const confirmed = !script.mLightMixAnswers.empty();
  auto const choice =
      confirmed ? script.mLightMixAnswers[0] : UiScript::LightMixAnswer{ILightMixSetup::GroupingMode::EachLight, {}};
  if (confirmed) script.mLightMixAnswers.erase(0);

  script.mLightMixShown.push_back(UiScript::LightMixShown{setup->hasLightSelectElements(),
                                                     setup->getNumLayers(choice.mode, choice.options),
                                                     setup->getElementSize(choice.options)});
  if (confirmed) setup->createElements(choice.mode, choice.options);
}

}
