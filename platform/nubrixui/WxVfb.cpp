/*
 * Connects a rendering core, the Qt view of its picture and the application's callbacks. Reports
 * of the core may arrive on its own threads: displayChanged starts the fetcher at once under
 * mScreenLock, and postRedraw sends one collected redraw to the main thread. Finished pictures
 * reach the view through a queued call. The user's actions go the other way, from VfbUser into the
 * callbacks that WxVfb holds. A hidden window keeps its handle and view for the next opening.
 */
#include "nubrixui/WxVfb.h"

#include <QApplication>
#include <algorithm>
#include <atomic>
#include <vector>

#include "kestal/Locks.h"
#include "kestal/MainThread.h"
#include "nubrixui/src/HistoryPanel.h"
#include "nubrixui/src/LivingWindows.h"
#include "nubrixui/src/VfbView.h"

namespace Kestal::Nubrix {

namespace {

using WindowEvent = UiApplicationContext::WindowEvent;

constexpr float Gamma = 2.2f;

// Guards the list only; it is not held while a window is being worked on.
SimpleLock gWindowsLock;
std::vector<WxVfb*> gWindows;

}

// Lives apart from the window because a posted redraw holds it and may run after the window has
// gone.
struct WxVfb::Redraws {
  std::atomic<int> count{0};
  std::atomic<bool> posted{false};
  WxVfb* window = nullptr;  // main thread; null once it is gone
};

// The order of the members matters: they end in reverse, so the fetcher stops first, while the
// view and the receiver that its callback uses still exist. The view is made in the body because
// it needs the finished fetcher.
struct WxVfb::Screen {
  explicit Screen(WxVfb& window)
      : fetcher(window.mCore, [this](std::shared_ptr<ShownPicture> const& picture) {
          // The queued call runs in a later turn of the receiver's thread, so the fetcher never
          // touches widgets itself. The captured shared pointer keeps the picture until then.
          QMetaObject::invokeMethod(
              &receiver, [this, picture] { view->take(picture); }, Qt::QueuedConnection);
        }) {
    view = std::make_unique<VfbView>(window, window.mCore, fetcher);
  }
  QObject receiver;  // drops what arrives after it has gone
  std::unique_ptr<VfbView> view;
  PictureFetcher fetcher;
};

WxVfb::WxVfb(IRenderingCore& core) : mCore(core), mRedraws(makeSharedPtr<Redraws>()) {
  mRedraws->window = this;
  std::lock_guard guard(gWindowsLock);
  gWindows.push_back(this);
}

WxVfb::~WxVfb() {
  // Comes first, while the handle is still valid, so that the application hears of the closing of
  // an open window.
  hide();
  // Redraws that are still posted find null here and leave the window alone.
  mRedraws->window = nullptr;
  dropView();
  if (mWindow) WindowSystem::destroy(mWindow);
  std::lock_guard guard(gWindowsLock);
  std::erase(gWindows, this);
}

void dropWindowCallbacks() {
  std::vector<WxVfb*> windows;
  {
    std::lock_guard guard(gWindowsLock);
    // Works on a copy, since hide calls into the application, which must not happen under the
    // lock.
    windows = gWindows;
  }
  for (WxVfb* window : windows) {
    window->setCallbacks({});
    window->setPickCallback({});
    window->setLookCallback({});
    window->setUndoCallback({});
    window->hide();
    window->dropView();
  }
}

WxVfb* WxVfb::of(IRenderingCore const& core) { return dynamic_cast<WxVfb*>(core.getFrameBufferWindow()); }

void WxVfb::makeView() {
  if (mScreen || !qobject_cast<QApplication*>(QCoreApplication::instance())) return;
  auto const screen = makeSharedPtr<Screen>(*this);
  screen->view->resizeCanvas(mCanvasSize);
  screen->view->placeOnScreen();
  screen->view->setStatus(mStatusText);
  if (mEnabledControls || !mPostProcessingText.empty())
    screen->view->setPostProcessing(mPostProcessingText, mEnabledControls);
  // The screen is published when it is fully set up: threads of the core see either null or a
  // complete one.
  std::lock_guard guard(mScreenLock);
  mScreen = screen;
}

void WxVfb::dropView() {
  // Declared before the guard and so destroyed after it: the lock is free again by the time the
  // fetcher ends, and threads of the core need not wait for that.
  SharedPtr<Screen> dropped;  // ends outside the lock: it waits for its thread
  // mScreen is changed only here and in makeView, both on the main thread, which may therefore
  // read it without the lock.
  std::lock_guard guard(mScreenLock);
  std::swap(dropped, mScreen);
}

void WxVfb::open(int) {
  if (mOpen) {
    if (mScreen) mScreen->view->raise();
    WindowSystem::orderFront(mWindow);
    return;
  }
  makeView();
  // The handle outlives hide, so a second opening neither makes a window nor reports the canvas
  // size again.
  bool const isFirst = !mWindow;
  if (isFirst) {
    mWindow =
        mScreen ? WindowHandle{reinterpret_cast<void*>(mScreen->view->winId())} : WindowSystem::create("Frame buffer");
    if (!mScreen) WindowSystem::setFrame(mWindow, {{0, 0}, mCanvasSize});
  }
  if (mScreen) mScreen->view->show();
  if (mScreen && isFirst) {
    mScreen->view->resizeCanvas(mCanvasSize);  // now that the rest has its size
    Canvas const& canvas = mScreen->view->getCanvas();
    mCanvasSize = {canvas.width(), canvas.height()};  // a small screen gives less than wanted
  }
  // Until now canvasResized has ignored sizes that came up while the view was laid out; the final
  // one is reported below, once.
  mOpen = true;
  WindowSystem::orderFront(mWindow);
  tellApplication(WindowEvent::Opened);
  if (auto const callbacks = mCallbacks; callbacks && isFirst) callbacks->canvasSizeChanged(mCanvasSize);
  mCore.refreshDisplay();
}

void WxVfb::hide() {
  if (!mOpen) return;
  // Cleared before the view is hidden, so a size change that this causes is not passed on.
  mOpen = false;
  if (mScreen) mScreen->view->hide();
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

void WxVfb::setUndoCallback(Function<void(bool isRedo)> const& callback) { mUndoCallback = callback; }

void WxVfb::setLookCallback(Function<void(PictureLook const&, bool isForDocument)> const& callback) {
  mLookCallback = callback;
}

void WxVfb::setStatusText(String const& text) {
  mStatusText = text;
  if (mScreen) mScreen->view->setStatus(text);
}

void WxVfb::showSaving(String const& progress, bool isOver) {
  if (mScreen) mScreen->view->showSaving(progress, isOver);
}

void WxVfb::showLastSaving(String const& progress) {
  if (!mScreen) return;
  mScreen->view->showSaving(progress + ". The window closes when everything is saved", false);
  QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
}

void WxVfb::setPostProcessingInfo(String const& text, uint32_t enabledControls) {
  mPostProcessingText = text;
  mEnabledControls = enabledControls;
  if (mScreen) mScreen->view->setPostProcessing(text, enabledControls);
}

void WxVfb::redraw(int) {
  // Off the main thread the view must not be touched, so the call takes the way of the core's
  // reports and is counted when the posted redraw runs.
  if (!isMainThread()) return displayChanged();
  ++mRedraws->count;
  if (!mScreen) return;
  mScreen->view->refresh();
  mScreen->fetcher.refresh();
}

void WxVfb::pictureEnds() {
  std::shared_future<void> stored;
  {
    std::lock_guard guard(mScreenLock);
    // Only the future is fetched under the lock. Waiting happens outside it, or the main thread
    // could hang in dropView meanwhile. Without a screen the future stays invalid and there is
    // nothing to wait for.
    if (mScreen) stored = mScreen->view->getHistory().pictureEnds();
  }
  if (stored.valid()) stored.wait();
}

String const& WxVfb::getStatusText() const { return mStatusText; }
String const& WxVfb::getPostProcessingText() const { return mPostProcessingText; }
uint32_t WxVfb::getEnabledControls() const { return mEnabledControls; }
int WxVfb::getRedrawCount() const { return mRedraws->count; }
uint64_t WxVfb::getShownPasses() const { return mScreen ? mScreen->view->getCanvas().getShownPasses() : 0; }

BitmapImpl<Rgb, false> WxVfb::getShownImage(int channel) const {
  IFrameBuffer const& frameBuffer = mCore.getFrameBuffer();
  Pixel const size = frameBuffer.getSize();
  if (size.x <= 0 || size.y <= 0) return {};

  BitmapImpl<Rgb, false> image =
      frameBuffer.getImage(channel, {{0, 0}, size}, getDisplayFlags(mCore) | ReadFlag::Linear);
  // The samples are read linear and encoded here, as modifyPreviewBitmap gets encoded colours: a
  // linear 0.5 becomes about 0.73.
  std::for_each_n(image.data(), int64_t(size.x) * size.y, [](Rgb& pixel) {
    pixel.r = powApprox(pixel.r, 1 / Gamma);
    pixel.g = powApprox(pixel.g, 1 / Gamma);
    pixel.b = powApprox(pixel.b, 1 / Gamma);
  });
  convert(image);
  return image;
}

Optional<Pixel> WxVfb::findPixel(Pixel place) const {
  return mScreen ? mScreen->view->getCanvas().findPixel({double(place.x), double(place.y)}) : Optional<Pixel>();
}

void WxVfb::convert(BitmapImpl<Rgb, false>& image) const {
  if (auto const callbacks = mCallbacks) callbacks->modifyPreviewBitmap(image, true);
}

void WxVfb::canvasResized(Pixel size) {
  // An unchanged size stops here, so the application is not told twice of the same one.
  if (!mOpen || size == mCanvasSize) return;
  mCanvasSize = size;
  if (auto const callbacks = mCallbacks) callbacks->canvasSizeChanged(size);
}

// The core reports every pass; what it reports before the main thread comes round is one redraw.
void WxVfb::postRedraw() {
  // The first report posts, the later ones find true and return: three reports before the main
  // thread's turn give one task and raise the count by one.
  if (mRedraws->posted.exchange(true)) return;
  executeInMainThread([redraws = mRedraws] {
    // Reset before the refresh: a report that arrives during it posts another redraw. Reset
    // afterwards, that report would be lost.
    redraws->posted = false;
    ++redraws->count;
    if (redraws->window && redraws->window->mScreen) redraws->window->mScreen->view->refresh();
  });
}

// The new picture is prepared at once, without a turn of the main thread.
void WxVfb::displayChanged() {
  {
    std::lock_guard guard(mScreenLock);
    // A hidden window fetches nothing; open asks the core for a refresh when it is shown again.
    if (mScreen && mOpen) mScreen->fetcher.refresh();
  }
  postRedraw();
}
void WxVfb::sizeOrElementsChanged() { postRedraw(); }
void WxVfb::renderStateChanged() { postRedraw(); }

// A callback may replace the callbacks, so the object is held for the span of the call.
template<class... P, class... A> void VfbUser::tell(void (IVfbCallbacks::*operation)(P...), A&&... arguments) {
  // Without callbacks the action is dropped silently.
  if (auto const callbacks = mWindow.mCallbacks) (callbacks.get()->*operation)(std::forward<A>(arguments)...);
}

void VfbUser::resizeCanvas(Pixel size) {
  if (mWindow.mScreen) return mWindow.mScreen->view->resizeCanvas(size);
  // Without a view no resize event will come, so the size is stored and reported here, even if it
  // is the same as before.
  mWindow.mCanvasSize = size;
  if (mWindow.mWindow) WindowSystem::setFrame(mWindow.mWindow, {WindowSystem::getFrame(mWindow.mWindow).origin, size});
  tell(&IVfbCallbacks::canvasSizeChanged, size);
}

void VfbUser::close() {
  if (!mWindow.isOpen()) return;
  // Hidden first, so that windowClosed already finds the window closed; a second close returns
  // above and reports nothing.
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
  // The answer is false as well when there are no callbacks to do the baking.
  return callbacks && callbacks->bakeLightMixClicked(lights, color, intensity);
}

void VfbUser::selectLights(ArrayView<OpaqueHandle const> lights, SelectionAction action) {
  tell(&IVfbCallbacks::modifyLightSelectionClicked, lights, action);
}

void VfbUser::selectTab(VfbTabState const& state) { tell(&IVfbCallbacks::notifyVfbTabStateChanged, state); }

void VfbUser::click(Vector2 point, MouseButton button) {
  Optional<PickedSurface> const found = mWindow.mCore.pick(point);
  // A miss is reported too, with an empty object and isDepthValid false, so the application can
  // react to a click beside everything.
  pick(found ? PickObjectResult{found->source, found->depth, true} : PickObjectResult(), button);
}

void VfbUser::zoom(Vector2 point, float factor) {
  if (!mWindow.mScreen) return;
  Canvas& canvas = mWindow.mScreen->view->getCanvas();
  Pixel const size = mWindow.mCore.getFrameBuffer().getSize();
  // The fraction becomes a picture pixel and then a place on the canvas: 0.5 in a picture 1920
  // wide is pixel 960, and Canvas::zoom holds that pixel where it now lies.
  canvas.zoom(canvas.getZoom() * factor, canvas.toCanvas({point.x * double(size.x), point.y * double(size.y)}));
}

void VfbUser::pick(PickObjectResult const& result, MouseButton button) {
  if (auto const callback = mWindow.mPickCallback) callback(result, button);
}

void VfbUser::useLook(PictureLook const& look, bool isForDocument) {
  if (auto const callback = mWindow.mLookCallback) callback(look, isForDocument);
}

void VfbUser::undo(bool isRedo) {
  if (auto const callback = mWindow.mUndoCallback) callback(isRedo);
}

}
