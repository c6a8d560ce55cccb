#pragma once

#include "cinema/GeDialog.h"

// Shown while a render that was told to stop still denoises, or waits for other computers. Closes itself with the end
// of the render; its Cancel ends that at once, without the denoised picture. Main thread.
class StopRenderDialog : public GeModalDialog {
 public:
  static void open();  // returns when it has closed; nothing happens while one is open

  Bool CreateLayout() override;
  Bool InitValues() override;
  void Timer(BaseContainer const&) override;
  Bool Message(BaseContainer const& message, BaseContainer& result) override;
  Bool Command(Int32 id, BaseContainer const&) override;
  Bool AskClose() override;

 private:
  void updateTitle();
};
