#pragma once

#include <atomic>

#include "dialogs/PictureSaver.h"
#include "foundation/Guarded.h"
#include "foundation/Optional.h"
#include "foundation/SharedPtr.h"
#include "nubrixui/WxVfb.h"

class BaseDocument;

// Between the core's frame-buffer window and the plug-in: what its buttons do, what it says, and in which colours it
// shows the picture. There is one as long as the plug-in runs. Main thread, but where it is said.
class WxFrameBuffer : public Kestal::Noncopyable,
                      public Kestal::Nubrix::IVfbCallbacks,
                      public Kestal::EnableSharedFromThis<WxFrameBuffer> {
 public:
  // A held status stays until it is overridden or released; what else arrives meanwhile is dropped.
  enum class StatusBarUpdateType : int { Normal = 0, Hold = 1, Override = 2, Release = 3 };
  static Kestal::SharedPtr<WxFrameBuffer> constructInstance();
  static Kestal::SharedPtr<WxFrameBuffer> getInstance();

  WxFrameBuffer();
  // The document that the picture is of, which need not be in front; once it is closed, the one in front. Main thread.
  static BaseDocument* findDocument();
  static Kestal::String describe(BaseDocument const&);  // by its name, for a sentence
  // The same for what the user does with its objects. Null: another document is in front, and the user was told.
  BaseDocument* findDocumentInFront();
  bool open();  // false: there is no window
  void update();
  void reloadPostProcessingData();
  void updateStatus(Kestal::String const&, StatusBarUpdateType);  // any thread
  Kestal::Pixel getCanvasSize() const;                            // any thread; (0, 0): never opened
  int getDisplayedChannel() const { return -1; }

  // Of a channel, with what the whole display chain does to it; `withEffects`: also bloom, vignette and look-up table.
  // Any thread.
  static Kestal::BitmapImpl<Kestal::Rgb, false> getImageData(Kestal::Nubrix::IFrameBuffer const&, int channel,
                                                             bool withEffects);
  void finishSaving();  // waits until all pictures are stored, and tells how far they are

 private:
  // The user's clicks
  void windowClosed() override;
  void notifyVfbTabStateChanged(Kestal::Nubrix::VfbTabState const&) override {}
  void canvasSizeChanged(Kestal::Pixel) override;
  void renderStartClicked(Start) override;
  void renderStopClicked(bool cancel) override;
  void historyResumeFromFileClicked(Kestal::Nubrix::Io::Path const&) override;
  void duplicateClicked(int) override;
  void saveClicked(Kestal::Nubrix::IFrameBuffer const&, int channel) override;
  void saveAllClicked() override;
  void dumpVfbClicked() override;
  bool bakeLightMixClicked(Kestal::Nubrix::RenderElementParams::LightSelect const&, Kestal::Rgb const& color,
                           float intensity) override;
  void modifyLightSelectionClicked(Kestal::ArrayView<Kestal::OpaqueHandle const>, Kestal::SelectionAction) override;
  void modifyPreviewBitmap(Kestal::BitmapImpl<Kestal::Rgb, false>&, bool convert) override;

  bool isDropped(StatusBarUpdateType);
  void save(Kestal::Stack<Kestal::Nubrix::PictureSaver::File>);
  static void showSaving(Kestal::String const& progress, bool isOver);  // any thread

  Kestal::Nubrix::WxVfb* mWindow = nullptr;  // null without a user interface
  Kestal::Nubrix::PictureSaver mSaver;
  mutable Kestal::Guarded<Kestal::Pixel> mCanvasSize;
  std::atomic<bool> mStatusHeld{false};
  Kestal::Guarded<Kestal::Optional<Kestal::String>> mNewStatus;  // until the main thread shows it
};
