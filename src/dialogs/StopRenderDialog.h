#pragma once

#include "cinema/GeDialog.h"
#include "foundation/Function.h"

// Shown while a render that was told to stop still ends its pass, denoises, or waits for other computers. Closes itself
// with the end of the render; its Cancel ends that at once, without the denoised picture. Main thread.
class StopRenderDialog : public GeModalDialog {
 public:
  using Step = Kestal::Function<bool()>;
  // Returns when it has closed; nothing happens while one is open. `endPasses` is called until it answers true.
  static void open(Step const& endPasses = {});

  Bool CreateLayout() override;
  Bool InitValues() override;
  void Timer(BaseContainer const&) override;
  Bool Message(BaseContainer const& message, BaseContainer& result) override;
  Bool Command(Int32 id, BaseContainer const&) override;
  Bool AskClose() override;

 private:
  explicit StopRenderDialog(Step const& endPasses) : mEndPasses(endPasses) {}
  void updateTitle();

  Step mEndPasses;  // empty: they are over
};
