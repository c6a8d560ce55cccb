#include "renderer/newir/SettingsChanges.h"

namespace Kestal::Nubrix {

// Not built yet: the render keeps the settings with which it started.
void SettingsChanges::checkDocumentUpdates(BaseDocument&) {}
bool SettingsChanges::applyUpdates(RenderedCopy&, RenderSession&, Interrupt const&) { return false; }
void SettingsChanges::applyObjectDependentSettings(RenderSession&) {}
void SettingsChanges::applyPostProcessUpdates(RenderFrameData&) {}
void SettingsChanges::reset() {}

}
