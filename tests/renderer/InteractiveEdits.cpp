// Whatever the user does, in whatever order: the interactive picture is that of a fresh render.
#include "RandomEdits.h"

using InteractiveEdits = RandomEdits;

// NUBRIX_EDITS=1000 makes it long.
TEST_F(InteractiveEdits, OfAllKindsReachThePicture) {
  char const* const wantedCount = std::getenv("NUBRIX_EDITS");
  start(OBJECTS, MATERIALS);
  std::string done;
  for (int i = wantedCount ? std::atoi(wantedCount) : 20; i > 0 && !HasFailure(); --i) {
    done += (done.empty() ? "" : ", ") + makeEdits();
    if (!pick(3)) {
      document->Undo(), done += ", undone";
      if (!pick(2)) finishEdit();
      if (!pick(2)) document->Redo(), done += ", redone";
    }
    SCOPED_TRACE(done);
    finishEdit();
    expectSameTree();
    expectLikeFreshRender();
  }
}
