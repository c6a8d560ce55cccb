/*
 * Opens a fixed series of seldom seen dialogs in turn and drops whatever they answer.
 */
#include "dialogs/RareDialogs.h"

#include "cinema/BaseDocument.h"
#include "dialogs/BackwardCompatibilityDialog.h"
#include "dialogs/BitmapSaveDialog.h"
#include "dialogs/ShaderSelectDialog.h"
#include "dialogs/StopRenderDialog.h"
#include "dialogs/TelemetryDialog.h"

namespace Kestal::Nubrix {

void openRareDialogs() {
  using SaveOption = BitmapSaveDialog::OptionsFlag;
  constexpr Int32 MODAL = 10, BUMP_TITLE = 1570, BUMP_TEXT = 1571, MEDIA_TITLE = 1572, MEDIA_TEXT = 1573;
  BitmapSaveDialog::open(Flags(SaveOption::ALWAYS_SHOW) | SaveOption::OFFER_ALPHA, Io::Path("picture.exr"));
  // This one lists the contents of a document, so it is left out when none is active.
  if (BaseDocument* const document = GetActiveDocument())
    ShaderSelectDialog::executeModal(
        *document, Flags(ShaderSelectDialog::Entity::Shaders) | ShaderSelectDialog::Entity::Materials, nullptr, {});
  BackwardCompatibilityDialog::executeModal({{BUMP_TITLE, BUMP_TEXT, [] {}}, {MEDIA_TITLE, MEDIA_TEXT, [] {}}});
  // Without a step, it closes itself at its first timer tick if no render reports progress.
  StopRenderDialog::open();
  TelemetryDialog().Open(MODAL, 0);
}

}
