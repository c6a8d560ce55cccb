#pragma once

#include <atomic>

#include "cinema/C4DThread.h"
#include "cinema/GeDialog.h"

// Brings the last render, as the post-processing settings make it look now, into the host's picture viewer.
class ColorMappingUpdateThread : public C4DThread {
 public:
  ~ColorMappingUpdateThread() override { End(true); }
  // A burst of requests is one picture, shortly after the last of them. `stays`: also after the next render. Main
  // thread
  void request(bool stays);

  void Main() override;
  char const* GetThreadName() override { return "NubrixPvPostProcessThread"; }

 private:
  static constexpr int BURST_MS = 100, ENDING = -1;
  std::atomic<int> mDelay{0};  // ms to wait for further requests; 0: at work
  std::atomic<bool> mStays{false};
};

// Edits the post-processing of the last render while the host's picture viewer shows it. The object lives as long as
// its command; opening and closing the window does not end it. Main thread.
class ColorMappingDialog : public GeDialog {
 public:
  ColorMappingDialog();
  ~ColorMappingDialog() override;
  static void reloadPostProcessData();  // somebody changed the values

  Bool CreateLayout() override;
  Bool InitValues() override;
  Bool CoreMessage(Int32 id, BaseContainer const& message) override;
  Bool Command(Int32 id, BaseContainer const& message) override;

 private:
  void updateValues(bool force);
  void updateGui();
  void updatePictureViewer();

  static ColorMappingDialog* sInstance;
  int mShownVersion = -1;  // of the settings
  bool mIsEdited = false;  // here, not in the document
  ColorMappingUpdateThread mThread;
};
