/*
 * Finds the screen area of the active view and the native window behind a StandardWindow, giving
 * an empty result where there is none.
 */
#include "utils/debugging/UiTesting.h"

#include "app/Plugin.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "nubrixui/WxVfb.h"
#include "renderer/RenderSession.h"
#include "utils/Utils.h"

namespace Kestal::Nubrix::UiTesting {

FrameRegion getWindowRegion(StandardWindow window) {
  BaseDocument const* const document = window == StandardWindow::ActiveView ? GetActiveDocument() : nullptr;
  BaseDraw const* const view = document ? document->GetActiveView() : nullptr;
  if (!view) return {};
  Int32 left = 0, top = 0, right = 0, bottom = 0;
  view->GetFrameScreen(&left, &top, &right, &bottom);
  if (right < left || bottom < top) return {};
  // GetFrameScreen gives the last pixel inside, the region ends at the first one outside: left 0
  // and right 99 become 0 and 100.
  return {{left, top}, {right + 1, bottom + 1}};
}

Optional<WindowHandle> getMainWindowHandle(StandardWindow window) {
  if (window == StandardWindow::Main || window == StandardWindow::ActiveView) return getMainC4DWindowHandle();
  SharedPtr<RenderSession> const& session = getNubrixPlugin()->globalSession;
  // PictureViewer and HostMessage end here empty, as does FrameBuffer before a session with a core
  // exists.
  if (window != StandardWindow::FrameBuffer || !session || !session->core) return {};
  WxVfb const* const frameBuffer = WxVfb::of(*session->core);
  return frameBuffer ? Optional<WindowHandle>(frameBuffer->getNativeHandle()) : Optional<WindowHandle>();
}

}
