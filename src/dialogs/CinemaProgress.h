#pragma once

#include "cinema/Execution.h"
#include "cinema/GeDialog.h"
#include "foundation/Function.h"
#include "kestal/Base.h"

namespace Kestal::Nubrix {

enum class CinemaProgressFlag : int {
  Dialog = 1,    // in a dialog of the host's, on its thread; the user can cancel there
  StatusBar = 2  // text, spinner and bar
};

// What a long job tells the user, and hears from them. Belongs to the job's thread.
struct CinemaProgressInfo {
  ProgressDialog* dialog = nullptr;
  BaseThread* thread = nullptr;
  Flags<CinemaProgressFlag> flags;

  bool isCanceled() const;
  void setProgress(double fraction) const;
};
using CinemaProgressJob = Function<EXECUTIONRESULT(CinemaProgressInfo const&)>;

// Runs the job and answers with its result; user break when the dialog was cancelled. Without a user interface the job
// runs all the same and nothing shows. Main thread with `Dialog`.
EXECUTIONRESULT runWithCinemaProgress(CinemaProgressJob const& job, Flags<CinemaProgressFlag> flags,
                                      ::String const& text);

}
