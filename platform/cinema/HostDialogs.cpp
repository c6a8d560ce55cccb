#include "cinema/HostDialogs.h"

#include <mutex>

#include "cinema/Console.h"
#include "cinema/Filename.h"
#include "cinema/GeResource.h"
#include "cinema/src/HostState.h"

namespace {

std::mutex gStatusLock;
StatusBar gStatus;

template<class Change> void ChangeStatus(Change change) {
  std::lock_guard guard(gStatusLock);
  change(gStatus);
}

}  // namespace

// Nobody sits at this host: a message counts as read, a question as answered with no, a selection as cancelled.
Bool GeOutString(const String& text, Int32) {
  GePrint(text);
  return HasInterface();
}

Bool QuestionDialog(Int32 stringId) { return QuestionDialog(GeLoadString(stringId)); }

Bool QuestionDialog(const String& text) {
  GePrint(text);
  return false;
}

Bool AskName(String&) { return false; }
Bool AskColor(Vector&) { return false; }
Bool Filename::FileSelect(Int32, Int32, String const&, String const&) { return false; }
void GeShowMouse(Int32) {}

void StatusSetText(const String& text) {
  ChangeStatus([&](StatusBar& bar) { bar.text = text; });
}

void StatusSetBar(Int32 percent) {
  ChangeStatus([&](StatusBar& bar) {
    bar.percent = percent;
    bar.spin = false;
  });
}

void StatusSetSpin() {
  ChangeStatus([](StatusBar& bar) { bar.spin = true; });
}

void StatusClear() {
  ChangeStatus([](StatusBar& bar) { bar = {}; });
}

StatusBar GetStatusBar() {
  std::lock_guard guard(gStatusLock);
  return gStatus;
}
