#include "nubrixui/WxVfb.h"

#include <algorithm>
#include <atomic>
#include <vector>

#include "kestal/Locks.h"
#include "kestal/MainThread.h"
#include "nubrixui/src/LivingWindows.h"

namespace Kestal::Nubrix {

namespace {

using WindowEvent = UiApplicationContext::WindowEvent;

constexpr int DisplayFlags = 0x7B;  // the whole display chain but the last encoding, which the window does itself
constexpr float Gamma = 2.2f;

SimpleLock gWindowsLock;
std::vector<WxVfb*> gWindows;

}

struct WxVfb::Redraws {
  std::atomic<int> count{0};
  std::atomic<bool> posted{false};
};

WxVfb::WxVfb(IRenderingCore& core) : mCore(core), mRedraws(makeSharedPtr<Redraws>()) {
  std::lock_guard guard(gWindowsLock);
  gWindows.push_back(this);
}

WxVfb::~WxVfb() {
  hide();
  if (mWindow) WindowSystem::destroy(mWindow);
  std::lock_guard guard(gWindowsLock);
  std::erase(gWindows, this);
}

void dropWindowCallbacks() {
  std::vector<WxVfb*> windows;
  {
    std::lock_guard guard(gWindowsLock);
    windows = gWindows;
  }
  for (WxVfb* window : windows) {
    window->setCallbacks({});
    window->setPickCallback({});
  }
}

WxVfb* WxVfb::of(IRenderingCore const& core) { return dynamic_cast<WxVfb*>(core.getFrameBufferWindow()); }

void WxVfb::open(int) {
  if (mOpen) {
    WindowSystem::orderFront(mWindow);
    return;
  }
  bool const isFirst = !mWindow;
  if (isFirst) {
    mWindow = WindowSystem::create("Frame buffer");
    WindowSystem::setFrame(mWindow, {{0, 0}, mCanvasSize});
  }
  mOpen = true;
  WindowSystem::orderFront(mWindow);
  tellApplication(WindowEvent::Opened);
  if (auto const callbacks = mCallbacks; callbacks && isFirst) callbacks->canvasSizeChanged(mCanvasSize);
  mCore.refreshDisplay();
}

void WxVfb::hide() {
  if (!mOpen) return;
  mOpen = false;
  tellApplication(WindowEvent::Closed);
}

bool WxVfb::isOpen() const { return mOpen; }
WindowHandle WxVfb::getNativeHandle() const { return mWindow; }

void WxVfb::tellApplication(WindowEvent event) {
  if (UiApplicationContext* const application = Ui::getApplicationContext())
    application->topLevelWindowChanged(mWindow, event);
}

SharedPtr<IVfbCallbacks> WxVfb::setCallbacks(SharedPtr<IVfbCallbacks> const& callbacks) {
  return std::exchange(mCallbacks, callbacks);
}

void WxVfb::setPickCallback(Function<void(PickObjectResult const&, MouseButton)> const& callback) {
  mPickCallback = callback;
}

void WxVfb::setStatusText(String const& text) { mStatusText = text; }

void WxVfb::setPostProcessingInfo(String const& text, uint32_t enabledControls) {
  mPostProcessingText = text;
  mEnabledControls = enabledControls;
}

void WxVfb::redraw(int) { ++mRedraws->count; }

String const& WxVfb::getStatusText() const { return mStatusText; }
String const& WxVfb::getPostProcessingText() const { return mPostProcessingText; }
uint32_t WxVfb::getEnabledControls() const { return mEnabledControls; }
int WxVfb::getRedrawCount() const { return mRedraws->count; }

BitmapImpl<Rgb, false> WxVfb::getShownImage(int channel) const {
  IFrameBuffer const& frameBuffer = mCore.getFrameBuffer();
  Pixel const size = frameBuffer.getSize();
  if (size.x <= 0 || size.y <= 0) return {};

  BitmapImpl<Rgb, false> image = frameBuffer.getImage(channel, {{0, 0}, size}, DisplayFlags);
  std::for_each_n(image.data(), int64_t(size.x) * size.y, [](Rgb& pixel) {
    pixel.r = powApprox(pixel.r, 1 / Gamma);
    pixel.g = powApprox(pixel.g, 1 / Gamma);
    pixel.b = powApprox(pixel.b, 1 / Gamma);
  });
  if (auto const callbacks = mCallbacks) callbacks->modifyPreviewBitmap(image, true);
  return image;
}

// The core reports every pass; what it reports before the main thread comes round is one redraw.
void WxVfb::postRedraw() {
  if (mRedraws->posted.exchange(true)) return;
  executeInMainThread([redraws = mRedraws] {
    redraws->posted = false;
    ++redraws->count;
  });
}

void WxVfb::displayChanged() { postRedraw(); }
void WxVfb::sizeOrElementsChanged() { postRedraw(); }
void WxVfb::renderStateChanged() { postRedraw(); }

// A callback may replace the callbacks, so the object is held for the span of the call.
template<class... P, class... A> void VfbUser::tell(void (IVfbCallbacks::*operation)(P...), A&&... arguments) {
  if (auto const callbacks = mWindow.mCallbacks) (callbacks.get()->*operation)(std::forward<A>(arguments)...);
}

void VfbUser::resizeCanvas(Pixel size) {
  mWindow.mCanvasSize = size;
  if (mWindow.mWindow) WindowSystem::setFrame(mWindow.mWindow, {WindowSystem::getFrame(mWindow.mWindow).origin, size});
  tell(&IVfbCallbacks::canvasSizeChanged, size);
}

void VfbUser::close() {
  if (!mWindow.isOpen()) return;
  mWindow.hide();
  tell(&IVfbCallbacks::windowClosed);
}

void VfbUser::start(IVfbCallbacks::Start start) { tell(&IVfbCallbacks::renderStartClicked, start); }
void VfbUser::stop(bool cancel) { tell(&IVfbCallbacks::renderStopClicked, cancel); }
void VfbUser::resumeFromFile(Io::Path const& file) { tell(&IVfbCallbacks::historyResumeFromFileClicked, file); }
void VfbUser::duplicate(int channel) { tell(&IVfbCallbacks::duplicateClicked, channel); }
void VfbUser::save(int channel) { tell(&IVfbCallbacks::saveClicked, mWindow.mCore.getFrameBuffer(), channel); }
void VfbUser::saveAll() { tell(&IVfbCallbacks::saveAllClicked); }
void VfbUser::dump() { tell(&IVfbCallbacks::dumpVfbClicked); }

bool VfbUser::bakeLightMix(RenderElementParams::LightSelect const& lights, Rgb const& color, float intensity) {
  auto const callbacks = mWindow.mCallbacks;
  return callbacks && callbacks->bakeLightMixClicked(lights, color, intensity);
}

void VfbUser::selectLights(ArrayView<OpaqueHandle const> lights, SelectionAction action) {
  tell(&IVfbCallbacks::modifyLightSelectionClicked, lights, action);
}

void VfbUser::selectTab(VfbTabState const& state) { tell(&IVfbCallbacks::notifyVfbTabStateChanged, state); }

void VfbUser::pick(PickObjectResult const& result, MouseButton button) {
  if (auto const callback = mWindow.mPickCallback) callback(result, button);
}

}
