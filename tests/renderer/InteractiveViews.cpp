// Interactive renders that a view shows, and what the scene hooks do for them.
#include <fstream>
#include <sstream>

#include "InteractiveTest.h"
#include "cinema/BaseDraw.h"
#include "cinema/HostDialogs.h"
#include "cinema/HostScript.h"
#include "nubrixui/WxVfb.h"
#include "renderer/InteractiveViewport.h"
#include "tags/CameraParameters.h"

using Kestal::Flags;
using Kestal::Nubrix::InteractiveViewport;

namespace {

// Shows interactive renders in a view and checks where the picture lies, which view has it and
// when the render ends. openSquares() builds a scene whose colours can be told apart by channel,
// startInView() starts the render, and waitForView() waits until the view has drawn it. Then
// expectPointsInPlace() compares the light in the picture with where the host itself projects the
// objects.
class InteractiveViews : public InteractiveTest {
 protected:
  using Option = InteractiveViewport::Option;
  using StartFlag = Interface::StartFlag;

  void TearDown() override {
    // Both settings outlive the document and its render, so the next test would inherit them.
    InteractiveViewport::setOptions({});
    InteractiveViewport::setDetail(0.5f);
    InteractiveTest::TearDown();
  }

  // Three shining squares that face the camera, a primary colour each.
  void openSquares() {
    std::string materials, objects = R"({ "type": 5103, "id": "cam", "name": "Camera", "pos": [0, 0, -500] })";
    // The places mirror one another in no axis, and the distances from the camera are 500, 600 and
    // 450. A flipped, shifted or wrongly scaled picture therefore shows.
    for (auto const& [name, colour, place] :
         {std::tuple("Red", "[1, 0, 0]", "[-150, 90, 0]"), std::tuple("Green", "[0, 1, 0]", "[150, 60, 100]"),
          std::tuple("Blue", "[0, 0, 1]", "[30, -110, -50]")}) {
      // With its quotes, so that it fits into the text as it is. It is the material's id and the
      // object's name.
      std::string const id = std::string("\"") + name + "\"";
      // The list starts empty, so the first entry goes without a comma. The objects begin with the
      // camera and always need one.
      materials += (materials.empty() ? "" : ",") + (R"({ "type": 1032100, "id": )" + id) +
                   R"(, "params": { "4101": false, "4105": true, "4701": )" + colour + "} }";
      objects += R"(, { "type": 5168, "name": )" + id + R"(, "pos": )" + place +
                 R"(, "params": { "1230": 50.0, "1231": 50.0, "1300": 5 },
                      "tags": [{ "type": 5616, "material": )" +
                 id + "}] }";
    }
    openAsUser(objects, materials);
    // A failed assertion leaves openAsUser() only, so the document may be missing here. The view
    // then stays null, which most tests ask for first.
    if (document) view = document->GetRenderBaseDraw();
  }
  bool startInView() { return Interface::startRendering(Flags(StartFlag::Interactive) | StartFlag::Viewport); }

  // The pointer leads into the view's own records, so look it up again once the host has had a
  // turn.
  static DrawRecord const* findPicture(BaseDraw const& view) {
    for (DrawRecord const& record : view.GetRecords())
      if (record.kind == DrawKind::Texture) return &record;
    return nullptr;
  }
  // Until the view shows the document as it is now, with all passes.
  bool waitForView(BaseDraw const& shown) {
    auto const session = Interface::getSession();
    // The passes being complete is not enough: the session has to be at rest, too. The turn after
    // that lets the view draw the result.
    if (!waitForPicture() || !host->PumpUntil([&] { return session->isAtRest(); }, LONGEST_WAIT_MS)) return false;
    host->Pump();
    return findPicture(shown);
  }

  // The middle of what shines in one colour, in pixels of the view.
  static ::Vector findMiddle(DrawRecord const& shown, int channel) {
    // The mean of all pixel centres, weighted by how bright each is in this channel. It is taken
    // as a share of the texture and then stretched over the rectangle between two opposite
    // corners. If only column 99 of 200 shines and the picture spans 400 pixels from x = 10, that
    // gives 99.5 / 200 = 0.4975 and 10 + 199 = 209. So the texture's resolution does not matter.
    int const width = shown.texture->GetWidth(), height = shown.texture->GetHeight();
    ::Vector const start = shown.points[0], size = shown.points[2] - start;
    std::vector<Float32> row(4 * width);
    double sum = 0;
    ::Vector middle;
    for (int y = 0; y < height; ++y) {
      shown.texture->ReadRow(0, y, width, row.data());
      for (int x = 0; x < width; ++x) {
        sum += row[4 * x + channel];
        middle += ::Vector((x + 0.5) / width, (y + 0.5) / height, 0) * row[4 * x + channel];
      }
    }
    // Without any light the quotient below means nothing, so this names the channel.
    EXPECT_GT(sum, 1) << "of channel " << channel;
    return start + size * (middle / sum);
  }
  // The squares face the camera, so the middle of their light is the projection of their centre.
  // One pixel of the view is allowed either way.
  void expectPointsInPlace(BaseDraw const& shown) {
    DrawRecord const* const picture = findPicture(shown);
    ASSERT_TRUE(picture);
    for (int channel = 0; channel < 3; ++channel) {
      // In the order of the channels: red is 0.
      char const* const name = std::array{"Red", "Green", "Blue"}[channel];
      ::Vector const expected = shown.WorldToScreen(document->FindObject(name)->GetMg().offset);
      ::Vector const middle = findMiddle(*picture, channel);
      EXPECT_NEAR(middle.x, expected.x, 1) << name;
      EXPECT_NEAR(middle.y, expected.y, 1) << name;
    }
  }

  // The whole file as a string, so that two states can be compared byte for byte.
  std::string saved() const {
    std::string const file = folder / "document";
    EXPECT_TRUE(SaveDocument(document, Filename(file.c_str()), 0, DocumentFormat::Binary));
    return (std::ostringstream() << std::ifstream(file).rdbuf()).str();
  }

  static std::string getStatus() {
    using namespace Kestal::Nubrix;
    return WxVfb::of(*getNubrixPlugin()->globalSession->core)->getStatusText().toUtf8();
  }

  BaseDraw* view = nullptr;
};

}

TEST_F(InteractiveViews, PointsLieWhereTheViewHasThem) {
  constexpr Int32 KIND = 1001, ZOOM = 1000, OFFSET_X = 1118, OFFSET_Y = 1119;
  struct Case {
    char const* name;
    Int32 width, height;  // of the view; the render format is 4 : 3
    std::vector<std::pair<Int32, GeData>> camera;
  };
  // 803 x 301 leaves room at the sides of a 4 : 3 picture, 301 x 601 above and below. The odd
  // sizes do not divide evenly: 0.37 of 803 is 297.11. The editor camera has to come last, since
  // nothing gives the view its scene camera back.
  Case const cases[] = {{"wider", 803, 301, {}},
                        {"narrower", 301, 601, {}},
                        {"shifted film", 803, 301, {{OFFSET_X, 0.1}, {OFFSET_Y, 0.05}}},
                        {"parallel", 803, 301, {{KIND, 1}, {ZOOM, 1.5}}},
                        {"editor camera", 803, 301, {}}};
  openSquares();
  ASSERT_TRUE(view);
  BaseContainer& camera = *document->FindObject("Camera")->GetDataInstance();
  // A copy of the values, as `camera` is the object's own container, which the cases write to.
  BaseContainer const before = camera;
  for (Case const& c : cases) {
    view->Resize(c.width, c.height);
    if (c.name == std::string("editor camera")) view->UseCamera(nullptr);
    for (auto const& [id, value] : c.camera) camera.SetData(id, value);
    for (float const detail : {0.1f, 0.37f, 1.f}) {
      SCOPED_TRACE(std::string(c.name) + ", detail " + std::to_string(detail));
      InteractiveViewport::setDetail(detail);
      ASSERT_TRUE(startInView());
      ASSERT_TRUE(waitForView(*view));
      expectPointsInPlace(*view);
      stop();
      // The old picture has to leave the view first, or waitForView() could find it in the next
      // round.
      EXPECT_TRUE(host->PumpUntil([&] { return !findPicture(*view); }, LONGEST_WAIT_MS));
    }
    // Otherwise the shifted film would still be there in the parallel case.
    camera = before;
  }
}

TEST_F(InteractiveViews, ALockedViewKeepsThePictureAndEndsTheRenderWhenItCloses) {
  openSquares();
  ASSERT_TRUE(view);
  BaseDraw* const second = document->AddView(300, 200);
  // The first view is the active one, so the lock ties the render to it.
  InteractiveViewport::setOptions(Flags(Option::SelectedView) | Option::LockedView | Option::Alpha);
  ASSERT_TRUE(startInView());
  ASSERT_TRUE(waitForView(*view));
  EXPECT_TRUE(findPicture(*view)->hasAlpha);

  second->Activate();
  // Both would draw the picture over or change it if the lock did not hold. The first view still
  // has to show the scene through its own camera.
  second->GetEditorCamera()->SetMg(MatrixMove({50, 0, -900}));
  ASSERT_TRUE(waitForView(*view));
  expectPointsInPlace(*view);
  EXPECT_FALSE(findPicture(*second));

  // Without the lock the picture goes to the active view, seen as that one shows it.
  InteractiveViewport::setOptions(Option::SelectedView);
  // The options are not part of the document, so an event has to make the render look at them.
  finishEdit();
  ASSERT_TRUE(waitForView(*second));
  EXPECT_FALSE(findPicture(*second)->hasAlpha);
  EXPECT_FALSE(findPicture(*view));
  expectPointsInPlace(*second);

  // The picture is in the second view now, so the lock takes hold there. When that view closes,
  // the render has to end and not move back to the first.
  InteractiveViewport::setOptions(Flags(Option::SelectedView) | Option::LockedView);
  second->CloseView();
  EXPECT_TRUE(host->PumpUntil([] { return !Interface::getRunningState(); }, LONGEST_WAIT_MS));
}

TEST_F(InteractiveViews, AnotherActiveViewIsFollowedWithoutAnEdit) {
  openSquares();
  ASSERT_TRUE(view);
  InteractiveViewport::setOptions(Option::SelectedView);
  ASSERT_TRUE(startInView());
  ASSERT_TRUE(waitForView(*view));
  BaseDraw* const second = document->AddView(300, 200);
  Matrix const place = MatrixMove({50, 0, -900});
  // Placed before the view becomes active, and no finishEdit() follows: the switch alone has to be
  // noticed.
  second->GetEditorCamera()->SetMg(place);
  second->Activate();
  // Looks into the render's copy of the document, as the render may still count as up to date for
  // the old view. The matrix is expected unchanged, so it is compared exactly.
  auto const isFollowed = [&] {
    auto const copy = Interface::getSession()->interactiveHandler.accessCopy();
    return copy->document->GetRenderBaseDraw()->GetEditorCamera()->GetMg() == place;
  };
  EXPECT_TRUE(host->PumpUntil(isFollowed, LONGEST_WAIT_MS));
}

TEST_F(InteractiveViews, RendersEndWithTheirDocument) {
  for (bool const inView : {false, true}) {
    for (bool const closes : {false, true}) {
      SCOPED_TRACE(std::string(inView ? "view" : "window") + (closes ? ", closed" : ", another one is active"));
      openSquares();
      ASSERT_TRUE(inView ? startInView() : Interface::startRendering(StartFlag::Interactive));
      // A document that comes and goes in the background must not end the render.
      BaseDocument* other = BaseDocument::Alloc();
      InsertDocument(other);
      KillDocument(other);
      EXPECT_TRUE(Interface::getRunningState()) << "of another document nothing matters";

      other = BaseDocument::Alloc();
      InsertDocument(other);
      // Either the rendered document goes, or it stays open and merely stops being the active one.
      // Nobody calls stop(), so the render has to end by itself.
      if (closes)
        KillDocument(document);
      else
        SetActiveDocument(other);
      EXPECT_TRUE(host->PumpUntil([] { return !Interface::getRunningState(); }, LONGEST_WAIT_MS));
      KillDocument(other);
      // In the other case it is closed already. Each round opens its own.
      if (!closes) KillDocument(document);
    }
  }
}

TEST_F(InteractiveViews, ARenderThatIsStoppedBeforeItBeginsLeavesNoStatus) {
  openSquares();
  // The callback sets them while the test waits for them, hence atomic.
  std::atomic<bool> isStopped = false, isLate = false;
  do {  // the scene may have been prepared before the callback was there
    isLate = false;
    ASSERT_TRUE(startInView());
    // Cancels once, when the scene is prepared. If rendering begins without that, the phase had
    // passed before the callback was added: isLate ends the wait, and the loop tries again with a
    // new render.
    auto const callback = Interface::getSession()->addRenderCallback([&](RenderSession& session, float, Phase phase) {
      if (phase == Phase::ScenePrepared && !isStopped.exchange(true)) session.cancelRender(true);
      isLate = phase == Phase::Rendering && !isStopped;
    });
    ASSERT_TRUE(host->PumpUntil([&] { return isLate || !Interface::getRunningState(); }, LONGEST_WAIT_MS));
    stop();
  } while (!isStopped);
  // Gives status messages that are still on their way the chance to arrive.
  host->Pump();
  EXPECT_EQ(GetStatusBar().text, "");
}

TEST_F(InteractiveViews, DocumentsStayTheUsersOwn) {
  openSquares();
  ASSERT_TRUE(view);
  // Lets the host evaluate the document first, so that what this changes is not blamed on the
  // render.
  finishEdit();
  std::string const before = saved();
  BaseContainer const& version = *document->FindSceneHook(Kestal::Nubrix::HiddenType::DocumentHook)->GetDataInstance();
  EXPECT_EQ(version.GetInt32(10000), 7);
  EXPECT_EQ(version.GetInt32(10001), 48);
  EXPECT_EQ(version.GetInt32(10002), 2);
  for (bool const inView : {false, true}) {
    SCOPED_TRACE(inView ? "view" : "window");
    ASSERT_TRUE(inView ? startInView() : Interface::startRendering(StartFlag::Interactive));
    ASSERT_TRUE(waitForPicture());
    EXPECT_EQ(saved(), before) << "while it renders";
    stop();
    // One more event, so that whatever the end of a render puts off is in the file, too.
    finishEdit();
    EXPECT_EQ(saved(), before);
    // Nothing to undo means that the render has left no step in the user's history.
    EXPECT_FALSE(document->Undo());
  }
}

TEST_F(InteractiveViews, DraggedObjectsMoveInThePictureAllTheWay) {
  openSquares();
  ASSERT_TRUE(view);
  view->Resize(640, 360);
  ASSERT_TRUE(startInView());
  ASSERT_TRUE(waitForView(*view));

  // Every turn of the drag lasts a moment, and a longer one while there is nothing new to see, as on a busy machine.
  // The red square's places in the picture are noted on the way.
  BaseObject* const red = document->FindObject("Red");
  double const start = findMiddle(*findPicture(*view), 0).x;
  std::vector<double> places{start};
  int turns = 0;  // since the last new one
  bool isDragged = true, isTold = false;
  // Posts itself again at each turn, so it runs between the steps of the drag. It refers to the
  // test's variables, so the last one posted has to run before the test returns. It does so in
  // waitForView(), finds isDragged false and posts no more.
  std::function<void()> const look = [&] {
    if (!isDragged) return;
    // 10 ms for the first ten turns without news, 20 for the next ten, and 640 from the 60th on.
    // Turn 25 takes 10 << 2 = 40.
    std::this_thread::sleep_for(std::chrono::milliseconds(10 << std::min(turns++ / 10, 6)));
    // Once seen is enough, as the text may change again while the drag goes on.
    isTold |= getStatus() == "IR - editing document";
    // Only a place more than a pixel further right counts, so noise between two pictures is not
    // taken for movement.
    if (DrawRecord const* const picture = findPicture(*view))
      if (double const place = findMiddle(*picture, 0).x; place > places.back() + 1) {
        places.push_back(place);
        turns = 0;
      }
    PostToMainThread(look);
  };
  PostToMainThread(look);
  document->SetSelection(red, 0);
  constexpr int STEPS = 200;
  // 200 steps of one pixel to the right, which is why the square has to end up 200 pixels from its
  // start.
  ASSERT_TRUE(HostScript::Get().DragHandle(red, -1, std::vector<MouseStep>(STEPS, {1, 0})));
  isDragged = false;
  // The start is in the list, so at least four new places have to show before the mouse is
  // released.
  EXPECT_GT(places.size(), 4) << "pictures while the mouse moves";
  EXPECT_TRUE(isTold);
  ASSERT_TRUE(waitForView(*view));
  expectPointsInPlace(*view);
  EXPECT_NEAR(findMiddle(*findPicture(*view), 0).x, start + STEPS, 2);
  EXPECT_NE(getStatus(), "IR - editing document");
}

TEST_F(InteractiveViews, WhiteBalanceShowsWithoutAnInterrupt) {
  openSquares();
  ASSERT_TRUE(view);
  ASSERT_TRUE(startInView());
  ASSERT_TRUE(waitForView(*view));
  // Compared at the end: if it is the same then, the change got into the picture without the
  // render being interrupted.
  int const interruptions = Interface::getSession()->frameData.epoch;
  // One row is enough to see a change of colour. The picture is looked up each time, as the view
  // may have drawn a new one.
  auto const readMiddle = [&] {
    BaseBitmap const& picture = *findPicture(*view)->texture;
    std::vector<Float32> row(4 * picture.GetWidth());
    picture.ReadRow(0, picture.GetHeight() / 3, picture.GetWidth(), row.data());
    return row;
  };
  auto const before = readMiddle();
  document->FindObject("Camera")->SetParameter(DescID(Kestal::Nubrix::HostCamera::WhiteBalance), GeData(4000.));
  finishEdit();
  // Waits for the pixels themselves to change, since the passes were complete before the edit
  // already.
  EXPECT_TRUE(host->PumpUntil([&] { return readMiddle() != before; }, LONGEST_WAIT_MS));
  EXPECT_EQ(Interface::getSession()->frameData.epoch, interruptions);
}
