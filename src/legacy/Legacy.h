#pragma once

#include "cinema/BaseMaterial.h"
#include "materials/utils/Channels.h"

// Upgrades of documents that older versions saved. Main thread, but for the notes on emission.
namespace Kestal::Nubrix::Legacy {

// Of render settings. Not built yet: they stay as they were read.
inline void convertRenderVP(GeListNode*, int /* version */) {}
inline void convertRenderVPDelayed(BaseDocument*, GeListNode*, int /* version */, bool /* askUser */) {}

// The passes were a list in a video post. They move into the document's list of passes.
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
// Black emission darkened the environments that the material belongs to. For documents that are complete.
void disableEnvironmentBlackEmission(BaseMaterial&);

}
