#pragma once

#include <atomic>

#include "foundation/Guarded.h"
#include "foundation/Optional.h"
#include "foundation/SharedPtr.h"
#include "nubrixui/WxVfb.h"

// Between the core's frame-buffer window and the plug-in. The window's buttons are not connected yet: the user starts
// renders by the host's commands.
class WxFrameBuffer : public Kestal::Noncopyable {
 public:
  // A held status stays until it is overridden or released; what else arrives meanwhile is dropped.
  enum class StatusBarUpdateType : int { Normal = 0, Hold = 1, Override = 2, Release = 3 };
  static Kestal::SharedPtr<WxFrameBuffer> constructInstance();
  static Kestal::SharedPtr<WxFrameBuffer> getInstance();
  bool open();
  void update();
  void reloadPostProcessingData();
  void updateStatus(Kestal::String const&, StatusBarUpdateType);  // any thread
  int getDisplayedChannel() const { return -1; }

 private:
  bool isDropped(StatusBarUpdateType);

  Kestal::Nubrix::WxVfb* mWindow = nullptr;  // null without a user interface
  std::atomic<bool> mStatusHeld{false};
  Kestal::Guarded<Kestal::Optional<Kestal::String>> mNewStatus;  // until the main thread shows it
};
