// Whatever the user does, in whatever order: the interactive picture is that of a fresh render.
#include "RandomEdits.h"
#include "renderer/InteractiveViewport.h"

namespace {

class InteractiveEdits : public RandomEdits, public testing::WithParamInterface<bool> {
 protected:
  // In a view that shows as many pixels as a final render has, or in the window.
  void start() {
    using Kestal::Nubrix::InteractiveViewport;
    openAsUser(OBJECTS, MATERIALS);
    Kestal::Flags<Interface::StartFlag> flags = Interface::StartFlag::Interactive;
    if (GetParam()) {
      document->GetRenderBaseDraw()->Resize(WIDTH, HEIGHT);
      InteractiveViewport::setDetail(1);
      flags = flags | Interface::StartFlag::Viewport;
    }
    ASSERT_TRUE(Interface::startRendering(flags));
  }
  void TearDown() override {
    Kestal::Nubrix::InteractiveViewport::setDetail(0.5f);
    RandomEdits::TearDown();
  }
};

}

// NUBRIX_EDITS=1000 makes it long.
TEST_P(InteractiveEdits, OfAllKindsReachThePicture) {
  char const* const wantedCount = std::getenv("NUBRIX_EDITS");
  start();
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

INSTANTIATE_TEST_SUITE_P(, InteractiveEdits, testing::Bool(),
                         [](auto const& inView) { return inView.param ? "InView" : "InWindow"; });
