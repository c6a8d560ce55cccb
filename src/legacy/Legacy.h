#pragma once

#include "cinema/BaseMaterial.h"
#include "dialogs/BackwardCompatibilityDialog.h"
#include "materials/utils/Channels.h"

// Upgrades of documents that older versions saved. Main thread, but for the notes on emission.
namespace Kestal::Nubrix::Legacy {

// Render settings, whose node a file stored with that level: first what it tells alone, then what depends on the rest
// of the loaded document. Where the renderer behaves otherwise now, the document keeps the former behaviour unless the
// user wants the new one.
void convertRenderVP(BaseVideoPost&, int level);
void convertRenderVPDelayed(BaseDocument&, BaseVideoPost&, int level, bool askUser);
// The second without its dialog.
Stack<BackwardCompatibilityDialog::QuestionInfo> keepFormerBehaviour(BaseDocument&, BaseVideoPost&, int level);

// The render passes were a list in a video post. They move into the document's list.
void convertLegacyMultipass(BaseDocument&);

// General materials were lamps, too. The first notes one that was, the second tells the user of all.
void materialEmissionNotification(BaseMaterial&);
void showMaterialEmissionNotification();

// Materials had their own preview settings without a switch for them.
void convertMaterialPreviewOverride(BaseMaterial&);
// The brightness scaled the colour as it is shown; now it scales the light.
void convertLegacyBrightnessToLevel(BaseMaterial&, ColorChannel const&, bool colorManaged, bool multiplyOnly);
// What render elements show was a switch, now it is a choice.
void maskPropagationUpgrade(BaseMaterial&);
// The subsurface colour once tinted the surface, too. A grey surface had its colour from there alone: it takes it over.
void keepSubsurfaceColor(BaseMaterial&);
// Black emission darkened the environments that the material belongs to. For documents that are complete.
void disableEnvironmentBlackEmission(BaseMaterial&);

}
