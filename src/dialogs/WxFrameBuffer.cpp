#include "dialogs/WxFrameBuffer.h"

#include "plugin/Plugin.h"
#include "renderer/RenderSession.h"

using Kestal::Nubrix::getNubrixPlugin;

Kestal::SharedPtr<WxFrameBuffer> WxFrameBuffer::constructInstance() {
  auto bridge = Kestal::makeSharedPtr<WxFrameBuffer>();
  auto const& session = getNubrixPlugin()->globalSession;
  if (getNubrixPlugin()->isUiAllowed() && session && session->core)
    bridge->mWindow = Kestal::Nubrix::WxVfb::of(*session->core);
  return bridge;
}

Kestal::SharedPtr<WxFrameBuffer> WxFrameBuffer::getInstance() { return getNubrixPlugin()->frameBuffer; }

bool WxFrameBuffer::open() {
  constexpr int BRING_TO_FRONT = 2;
  if (mWindow) mWindow->open(BRING_TO_FRONT);
  return mWindow;
}

void WxFrameBuffer::update() {
  if (mWindow) mWindow->redraw(0);
}

void WxFrameBuffer::reloadPostProcessingData() {
  if (!mWindow) return;
  auto const info = Kestal::Nubrix::CameraPostProcessingProperties::getInfoTextGlobal();
  mWindow->setPostProcessingInfo(info.text, info.controlMask);
}

void WxFrameBuffer::updateStatus(Kestal::String const& text, StatusBarUpdateType) {
  if (mWindow) mWindow->setStatusText(text);
}
