#include "renderer/InteractiveViewport.h"

#include <atomic>

#include "cinema/BaseDocument.h"

namespace Kestal::Nubrix {

namespace {
std::atomic<Flags<InteractiveViewport::Option>> gOptions;
std::atomic<float> gDetail{0.5f};
}

Flags<InteractiveViewport::Option> InteractiveViewport::getOptions() { return gOptions; }
void InteractiveViewport::setOptions(Flags<Option> options) { gOptions = options; }
float InteractiveViewport::getDetail() { return gDetail; }
void InteractiveViewport::setDetail(float detail) { gDetail = detail; }

InteractiveViewport::FollowedCamera InteractiveViewport::getCamera() {
  BaseDocument* const document = GetActiveDocument();
  BaseDraw* const view = document ? document->GetRenderBaseDraw() : nullptr;
  if (!view) return {};
  if (BaseObject* const camera = view->GetSceneCamera(document)) return {camera, false};
  return {view->GetEditorCamera(), true};
}

// Not built yet: no view shows a render.
BaseDraw* InteractiveViewport::getTarget(bool) { return nullptr; }
void InteractiveViewport::prepare(BaseDocument&, BaseDraw&, RenderSession&, BaseDocument&, RenderData&) {}
void InteractiveViewport::redraw() {}
void InteractiveViewport::draw(BaseDraw&, SCENEHOOKDRAW) {}
void InteractiveViewport::forget() {}

}
