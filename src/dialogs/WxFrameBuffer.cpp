#include "dialogs/WxFrameBuffer.h"

#include "kestal/MainThread.h"
#include "plugin/Plugin.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/CameraPostProcessing.h"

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

bool WxFrameBuffer::isDropped(StatusBarUpdateType type) {
  switch (type) {
    case StatusBarUpdateType::Normal:
      return mStatusHeld;
    case StatusBarUpdateType::Hold:
      return mStatusHeld.exchange(true);
    case StatusBarUpdateType::Release:
      return !mStatusHeld.exchange(false);
    case StatusBarUpdateType::Override:
      mStatusHeld = false;
  }
  return false;
}

void WxFrameBuffer::updateStatus(Kestal::String const& text, StatusBarUpdateType type) {
  if (!mWindow || isDropped(type)) return;
  {
    auto const status = mNewStatus.access();
    bool const isAwaited = status->has_value();
    *status = text;
    if (isAwaited) return;
  }
  Kestal::executeInMainThread([] {
    Kestal::SharedPtr<WxFrameBuffer> const bridge = getInstance();
    if (!bridge) return;
    auto const status = bridge->mNewStatus.access();
    if (*status) bridge->mWindow->setStatusText(**status);
    status->reset();
  });
}
