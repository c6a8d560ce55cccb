#include "cinema/program/DeskGuard.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "cinema/Desktop.h"
#include "cinema/program/ExitCode.h"
#include "cinema/src/HostState.h"
#include "cinema/src/gui/desk/Rescue.h"

namespace {

// From wherever the main thread stands, perhaps below a question that nobody will answer: so nothing is unwound.
void SaveAndEnd() {
  constexpr unsigned LongestSeconds = 300;
  alarm(LongestSeconds);  // what hangs must not outlive its screen
  OnScreenLost(nullptr);
  Bool const hasSaved = Rescue::SaveAll();
  SaveWorldPreferences();
  for (std::FILE* const stream : {stdout, stderr}) std::fflush(stream);  // others may be held by who waits for a client
  std::_Exit(Fail(Unfinished,
                  hasSaved ? "ended from outside; the next start offers what was not saved" : "ended from outside"));
}

}  // namespace

DeskGuard::DeskGuard(int copySeconds)
    : mTimer([this, copySeconds] {
        if (!EndRequest::IsThere()) return void(Rescue::KeepCopies(copySeconds * 1000));
        mTimer.Start(0);  // it would turn while a render ends
        SaveAndEnd();
      }) {
  constexpr Int32 EveryMs = 50;
  mTimer.Start(EveryMs);
  OnScreenLost(SaveAndEnd);
}

DeskGuard::~DeskGuard() {
  mTimer.Start(0);
  OnScreenLost(nullptr);
  IsDesktopOpen() ? void(Rescue::SaveAll()) : Rescue::ForgetAll();
}
