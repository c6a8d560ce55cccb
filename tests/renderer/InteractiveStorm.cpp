// Users, scripts and other plug-ins do anything at any moment.
#include <iostream>

#include "RandomEdits.h"
#include "cinema/BaseDraw.h"
#include "cinema/HostScript.h"
#include "renderer/InteractiveViewport.h"

using Kestal::Flags;
using Kestal::Nubrix::InteractiveViewport;

namespace {

// Takes random steps as a user, a script or the host might, then checks that renders still work.
// SetUp() opens a first document, and act() draws a step from its table, runs it and takes over
// the document that is active afterwards. A drag may post one more step, which runs amid it. All
// choices come from pick(), whose order therefore decides what a storm does.
class InteractiveStorm : public RandomEdits {
 protected:
  using StartFlag = Interface::StartFlag;
  using StopFlag = Interface::StopFlag;
  using Option = InteractiveViewport::Option;

  void SetUp() override {
    RandomEdits::SetUp();
    // Answers in advance, as nobody is there to click.
    HostScript::Get().Always(Ask::Question, GeData(true));
    openDocument();
  }
  void TearDown() override {
    // Options and detail belong to no document or render, so they would reach into the next test.
    InteractiveViewport::setOptions({});
    InteractiveViewport::setDetail(0.5f);
    stop();
    while (BaseDocument* open = GetFirstDocument()) KillDocument(open);
    // The loop has closed this one, too. The TearDown() of InteractiveTest closes whatever is
    // still named here.
    document = nullptr;
    RandomEdits::TearDown();
  }

  // Runs one step. Within a drag it draws again until a step fits.
  void act(bool isInDrag = false) {
    struct Action {
      char const* name;
      void (InteractiveStorm::*act)();
      bool fitsIntoDrag = true;  // the user has one hand only, but renders and documents come and go by themselves
    };
    // What stands here twice comes up more often. A new row changes what every seed does.
    static constexpr Action ACTIONS[] = {
        {"edit", &InteractiveStorm::edit, false},
        {"edit", &InteractiveStorm::edit, false},
        {"edit unseen", &InteractiveStorm::editUnseen, false},
        {"undo", &InteractiveStorm::undo, false},
        {"redo", &InteractiveStorm::redo, false},
        {"drag", &InteractiveStorm::drag, false},
        {"look around", &InteractiveStorm::lookAround, false},
        {"start in the window", &InteractiveStorm::startInWindow},
        {"start in a view", &InteractiveStorm::startInView},
        {"start a final render", &InteractiveStorm::startFinal},
        {"stop", &InteractiveStorm::stopAndWait},
        {"stop soon", &InteractiveStorm::stopSoon},
        {"stop after the pass", &InteractiveStorm::stopAfterPass},
        {"wait", &InteractiveStorm::wait, false},
        {"wait for the picture", &InteractiveStorm::waitForPictureOrEnd, false},
        {"wait for the picture", &InteractiveStorm::waitForPictureOrEnd, false},
        {"open a document", &InteractiveStorm::openDocument},
        {"switch documents", &InteractiveStorm::switchDocument},
        {"close the document", &InteractiveStorm::closeDocument},
        {"open a view", &InteractiveStorm::openView},
        {"change a view", &InteractiveStorm::changeView},
        {"close a view", &InteractiveStorm::closeView},
    };
    Action const* action;
    // Ends, as starts, stops, documents and views all fit into a drag.
    do action = &ACTIONS[pick(int(std::size(ACTIONS)))];
    while (isInDrag && !action->fitsIntoDrag);
    // Written before the step runs, and flushed, so the last name is there even if the step
    // crashes. Steps amid a drag are indented.
    if (std::getenv("NUBRIX_STORM")) std::cerr << (isInDrag ? "  " : "") << action->name << std::endl;
    (this->*action->act)();
    // The step may have closed, opened or switched documents, and the next one works on this
    // pointer.
    document = GetActiveDocument();
  }

  // --- the document ---

  void edit() {
    makeEdits();
    finishEdit();
  }
  // Without finishEdit() the edits lie in the document until some later step brings an event, so a
  // render may start or stop in between.
  void editUnseen() { makeEdits(); }
  void undo() {
    // One to three steps. There may be fewer in the history, so the result does not count.
    for (int count = 1 + pick(3); count > 0; --count) document->Undo();
    finishEdit();
  }
  void redo() {
    document->Redo();
    finishEdit();
  }
  void actInDrag() {
    // Every other drag or so. Should the drag be over first, the step runs when the main loop next
    // turns, which may be amid another action.
    if (pick(2)) PostToMainThread([this] { act(true); });
  }
  void drag() {
    BaseObject* const object = pickObject();
    document->SetSelection(object, 0);
    actInDrag();
    // One to 20 steps that are all alike, as the pair is drawn once and then repeated. Each way
    // goes from -4 to 4, so the mouse may also stand still.
    HostScript::Get().DragHandle(object, -1, std::vector<MouseStep>(size_t(1 + pick(20)), {pick(9) - 4, pick(9) - 4}));
  }
  void lookAround() {
    actInDrag();
    HostScript::Get().MoveCamera(pickView(), MatrixMove(Vector(0, 100, -700) + pickVector(100)), 1 + pick(20));
  }

  // --- renders ---

  void startInWindow() { Interface::startRendering(pickRestart() | StartFlag::Interactive); }
  void startInView() {
    // From 0 to 7, which is any mix of the three lowest bits.
    InteractiveViewport::setOptions(Flags<Option>(pick(8)));
    InteractiveViewport::setDetail(float(pick(0.1, 1)));
    Interface::startRendering(pickRestart() | StartFlag::Interactive | StartFlag::Viewport);
  }
  // By the renderer, or by the host's command.
  void startFinal() {
    auto const flags = pickRestart() | (pick(2) ? StartFlag::FrameBufferWindow : StartFlag::PictureViewer);
    // About one in three goes through the host's command. A start may be refused, so nothing is
    // expected of it.
    pick(3) ? Interface::startRendering(flags) : Interface::resumeLastRender(flags);
  }
  void stopAndWait() { stop(); }
  // Without the wait, so that the next step can meet a render that is still ending.
  void stopSoon() { Interface::cancelRendering({}); }
  void stopAfterPass() { Interface::tryStopRendering({}); }
  void wait() {
    // The condition never holds, so the main loop turns for the whole time, up to 99 ms.
    host->PumpUntil([] { return false; }, pick(100));
  }
  void waitForPictureOrEnd() {
    // A render without an interactive session has to end, an interactive one has to catch up. The
    // session is fetched anew at each look, because the render may be another one by then.
    auto const isThere = [] {
      auto const session = Interface::getInteractiveSession();
      return !Interface::getRunningState() || (session && session->interactiveHandler.isUpToDate());
    };
    EXPECT_TRUE(host->PumpUntil(isThere, LONGEST_WAIT_MS));
  }
  Flags<StartFlag> pickRestart() { return pick(2) ? Flags(StartFlag::Restart) : Flags<StartFlag>(); }

  // --- documents and views ---

  void openDocument() {
    openAsUser(OBJECTS, MATERIALS);
    document->GetRenderBaseDraw()->Resize(80, 60);
  }
  void switchDocument() {
    // After the last document comes the first again. With one document alone, that one is
    // activated once more.
    BaseDocument* other = document->GetNext();
    SetActiveDocument(other ? other : GetFirstDocument());
  }
  void closeDocument() {
    // Either the active one or the first, which may lie in the background while another one
    // renders.
    BaseDocument* closed = pick(2) ? document : GetFirstDocument();
    KillDocument(closed);
    // Keeps a document active, as the steps use it without asking.
    if (!GetActiveDocument()) openDocument();
  }
  BaseDraw* pickView() { return document->GetView(pick(document->GetViewCount())); }
  // From 1 to 100, so no side is ever 0.
  void openView() { document->AddView(1 + pick(100), 1 + pick(100)); }
  void changeView() {
    BaseDraw* const view = pickView();
    if (pick(2))
      view->Activate();
    else
      view->Resize(1 + pick(100), 1 + pick(100));
  }
  void closeView() { pickView()->CloseView(); }
};

}

// NUBRIX_STORM=1000 makes it long and names what it does; NUBRIX_SEED=2 is another storm.
TEST_F(InteractiveStorm, LeavesRendersThatWork) {
  char const* const wanted = std::getenv("NUBRIX_STORM");
  // 60 steps unless told otherwise, and none if the text is not a number. It ends with the first
  // failure, so the last name printed is the step after which things went wrong.
  for (int i = wanted ? std::atoi(wanted) : 60; i > 0 && !HasFailure(); --i) act();

  finishEdit();  // with what was still to happen in a drag
  stop();
  // The storm may have resized or closed any view, so the check brings one of a known size.
  document->AddView(WIDTH, HEIGHT)->Activate();
  InteractiveViewport::setOptions(Option::SelectedView);
  ASSERT_TRUE(Interface::startRendering(Flags(StartFlag::Interactive) | StartFlag::Viewport));
  expectSameTree();
  stop();
  // Only the render in the window is compared with a fresh one. The view's detail is still what
  // the storm left.
  ASSERT_TRUE(Interface::startRendering(StartFlag::Interactive));
  expectSameTree();
  expectLikeFreshRender();
}
