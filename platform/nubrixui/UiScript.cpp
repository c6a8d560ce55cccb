/*
 * Runs the light mix setup with a prepared answer or with the user's own. Answers wait in the
 * single UiScript and each launch uses up the oldest; where a QApplication runs, a LightMixDialog
 * has the last word on the choice.
 */
#include "nubrixui/UiScript.h"

#include <QApplication>

#include "nubrixui/src/LightMixDialog.h"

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
  Optional<LightMixAnswer> answer;
  if (!script.mLightMixAnswers.empty()) {
    answer = script.mLightMixAnswers[0];
    script.mLightMixAnswers.erase(0);
  }

  LightMixAnswer choice = answer ? *answer : LightMixAnswer();
  bool isConfirmed = bool(answer);
  if (qobject_cast<QApplication*>(QCoreApplication::instance())) {
    LightMixDialog dialog(*setup, choice);
    isConfirmed = dialog.ask(bool(answer));
    choice = dialog.getChoice();
  }
  // Noted for cancelled dialogs too, and before createElements, so hadElements tells what was
  // there before this launch added anything.
  script.mLightMixShown.push_back(UiScript::LightMixShown{setup->hasLightSelectElements(),
                                                          setup->getNumLayers(choice.mode, choice.options),
                                                          setup->getElementSize(choice.options)});
  if (isConfirmed) setup->createElements(choice.mode, choice.options);
}

}
