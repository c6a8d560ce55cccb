#pragma once

#include <atomic>

#include "kestal/Locks.h"
#include "kestal/WindowSystem.h"
#include "nubrixcore/Core.h"
#include "nubrixui/Ui.h"
#include "nubrixui/VfbCallbacks.h"

namespace Kestal::Nubrix {

class PictureFetcher;
class VfbView;
struct PictureLook;

// The frame-buffer window. The core owns it and calls its three operations on threads of its own; everything else
// belongs to the main thread. Where no QApplication runs, it keeps records but shows nothing.
class WxVfb : public IFrameBufferWindow, public Noncopyable {
 public:
  explicit WxVfb(IRenderingCore&);  // closed; draws what the core's frame buffer holds
  ~WxVfb() override;
  static WxVfb* of(IRenderingCore const&);  // the window that was handed to this core; null: none
  void open(int mode);                      // callers pass 2: show and bring to the front
  void hide();
  bool isOpen() const;
  WindowHandle getNativeHandle() const;
  SharedPtr<IVfbCallbacks> setCallbacks(SharedPtr<IVfbCallbacks> const&);  // returns the previous object
  void setPickCallback(Function<void(PickObjectResult const&, MouseButton)> const&);
  // Colours and light mix of a picture from the history: to be shown only, or for the document, as one step to undo.
  void setLookCallback(Function<void(PictureLook const&, bool isForDocument)> const&);
  void setUndoCallback(Function<void(bool isRedo)> const&);  // without one the keys are the application's
  void setStatusText(String const&);
  void showSaving(String const& progress, bool isOver);  // of pictures, in the background
  void showLastSaving(String const& progress);  // the same while the application waits for them; takes no clicks
  void setPostProcessingInfo(String const& text, uint32_t enabledControls);
  void redraw(int what);  // callers pass 0; any thread
  void pictureEnds();     // any thread: another one is about to take its place, with other settings

  String const& getStatusText() const;  // from here on for tests
  String const& getPostProcessingText() const;
  uint32_t getEnabledControls() const;
  int getRedrawCount() const;
  uint64_t getShownPasses() const;  // finished ones in the picture on the screen
  BitmapImpl<Rgb, false> getShownImage(int channel = -1) const;
  Optional<Pixel> findPixel(Pixel placeOnCanvas) const;  // of the picture, y from the top

  void displayChanged() override;
  void sizeOrElementsChanged() override;
  void renderStateChanged() override;  // post a redraw to the main thread

 private:
  friend class VfbUser;
  friend class VfbView;
  friend void dropWindowCallbacks();
  struct Redraws;
  struct Screen;
  void tellApplication(UiApplicationContext::WindowEvent);
  void postRedraw();
  void makeView();
  void dropView();
  void canvasResized(Pixel);
  void convert(BitmapImpl<Rgb, false>&) const;  // encoded colours into those of the application

  IRenderingCore& mCore;
  WindowHandle mWindow;
  std::atomic<bool> mOpen{false};  // threads of the core ask, too
  Pixel mCanvasSize{1280, 720};
  SharedPtr<IVfbCallbacks> mCallbacks;
  Function<void(PickObjectResult const&, MouseButton)> mPickCallback;
  Function<void(bool isRedo)> mUndoCallback;
  Function<void(PictureLook const&, bool isForDocument)> mLookCallback;
  String mStatusText, mPostProcessingText;
  uint32_t mEnabledControls = 0;
  SharedPtr<Redraws> const mRedraws;  // shared with posted redraws, which may outlive the window
  SimpleLock mScreenLock;             // guards the pointer: threads of the core use its fetcher
  SharedPtr<Screen> mScreen;          // null before the first opening, and without Qt
};

// the user's hand: each call ends in the callback of the same meaning
class VfbUser {
 public:
  explicit VfbUser(WxVfb& window) : mWindow(window) {}
  void resizeCanvas(Pixel);
  void close();
  void start(IVfbCallbacks::Start);
  void stop(bool cancel);
  void resumeFromFile(Io::Path const&);
  void duplicate(int);
  void save(int channel);
  void saveAll();
  void dump();
  bool bakeLightMix(RenderElementParams::LightSelect const&, Rgb const& color, float intensity);
  void selectLights(ArrayView<OpaqueHandle const>, SelectionAction);
  void selectTab(VfbTabState const&);
  void click(Vector2 point, MouseButton);  // fraction of the picture, y from the top: the core finds what lies there
  void zoom(Vector2 point, float factor);  // around that fraction of the picture
  void pick(PickObjectResult const&, MouseButton);
  bool canUndo() const { return bool(mWindow.mUndoCallback); }
  void undo(bool isRedo);
  void useLook(PictureLook const&, bool isForDocument);

 private:
  template<class... P, class... A> void tell(void (IVfbCallbacks::*)(P...), A&&...);
  WxVfb& mWindow;
};

}
