/*
 * Runs a job while the host shows its progress in a dialog, in the status bar, in both or not at
 * all. The job gets a CinemaProgressInfo, through which it reports a fraction and asks whether to
 * stop. With the dialog it runs on the dialog's thread, otherwise directly on the caller's.
 */
#include "dialogs/CinemaProgress.h"

#include "app/Plugin.h"
#include "cinema/C4DThread.h"
#include "cinema/HostDialogs.h"
#include "cinema/MainLoop.h"

namespace Kestal::Nubrix {

namespace {

using enum CinemaProgressFlag;

class CinemaProgressDialog final : public ProgressDialog {
 public:
  CinemaProgressDialog(CinemaProgressJob const& job, ::String const& title, Flags<CinemaProgressFlag> flags)
      : mJob(job), mTitle(title), mFlags(flags) {}
  void Main(C4DThread* thread) override { result = mJob({this, thread, mFlags}); }
  ::String GetTitle() override { return mTitle; }

  EXECUTIONRESULT result = EXECUTIONRESULT::OutOfMemory;  // until the job has run

 private:
  // Only a reference: the job has to outlive the dialog, which it does because the dialog is a
  // local of the call that received the job.
  CinemaProgressJob const& mJob;
  ::String const mTitle;
  Flags<CinemaProgressFlag> const mFlags;
};

// The host's status bar speaks of the job as long as one of these lives.
struct StatusLine {
  explicit StatusLine(::String const& text) {
    StatusSetText(text);
    StatusSetSpin();
  }
  StatusLine(StatusLine const&) = delete;
  ~StatusLine() { StatusClear(); }
};

}

bool CinemaProgressInfo::isCanceled() const { return thread && thread->TestBreak(); }

void CinemaProgressInfo::setProgress(double fraction) const {
  if (dialog) dialog->SetPercent(fraction);
  // The bar takes whole percents, rounded: 0.256 gives 25.6 + 0.5 and shows 26.
  if (flags.has(StatusBar)) StatusSetBar(Int32(fraction * 100 + 0.5));
}

EXECUTIONRESULT runWithCinemaProgress(CinemaProgressJob const& job, Flags<CinemaProgressFlag> flags,
                                      ::String const& text) {
  if (!job) return EXECUTIONRESULT::OutOfMemory;
  if (!getNubrixPlugin()->isUiAllowed()) flags = {};
  // Optional, so that the status bar is cleared on each way out, but only if it was set.
  Optional<StatusLine> status;
  if (flags.has(StatusBar)) status.emplace(text);

  if (flags.has(Dialog)) {
    CinemaProgressDialog dialog(job, text, flags);
    // A dialog that was cancelled hides the job's own result.
    return dialog.Open() ? dialog.result : EXECUTIONRESULT::UserBreak;
  }
  // On the main thread there is no thread to ask, so `isCanceled` stays false there and the job
  // runs to its end.
  return job({nullptr, GeIsMainThread() ? nullptr : GetCurrentThread(), flags});
}

}
