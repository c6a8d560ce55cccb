#pragma once

#include "utils/ContainerWrapper.h"

// Upgrades of documents that older versions saved. Not built yet: settings stay as they were read.
namespace Kestal::Nubrix::Legacy {
inline void convertRenderVP(GeListNode*, int /* version */) {}
inline void convertRenderVPDelayed(BaseDocument*, GeListNode*, int /* version */, bool /* askUser */) {}

// Of materials
inline void materialEmissionNotification(BaseList2D*) {}  // notes the material for the next
inline void showMaterialEmissionNotification() {}
inline void convertMaterialPreviewOverride(GeListNode*) {}
inline void convertLegacyBrightnessToLevel(BaseDocument*, ContainerWrapper, int /* brightnessId */, int /* levelId */,
                                           int /* colorId */, int /* textureId */, bool /* colorManaged */,
                                           bool /* multiplyOnly */) {}
inline void maskPropagationUpgrade(GeListNode*) {}
inline void disableEnvironmentBlackEmission(GeListNode*) {}
}
