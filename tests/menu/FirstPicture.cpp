// What whoever tries the renderer does first, with mouse and keyboard alone.
#include <QCursor>
#include <QLabel>
#include <QListWidget>
#include <QMainWindow>
#include <QScreen>
#include <QStatusBar>
#include <QTimer>
#include <QTreeWidget>
#include <functional>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/CommandData.h"
#include "cinema/HostScript.h"
#include "cinema/MainLoop.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "menu/DeskWithRenderer.h"
#include "renderer/InteractiveViewport.h"

namespace {

class MainWindow : public DeskWithRenderer {};

// The mean over all pixels and the three channels, on the scale of the channels: a single pixel
// (30, 60, 90) gives 60. Dividing by 3.0 keeps the fraction. The picture must not be empty, as the
// last line divides by its width and height.
Float MeanOf(BaseBitmap const& picture) {
  Float sum = 0;
  for (Int32 y = 0; y < picture.GetHeight(); ++y)
    for (Int32 x = 0; x < picture.GetWidth(); ++x) {
      Int32 r, g, b;
      picture.GetPixel(x, y, r, g, b);
      sum += (r + g + b) / 3.0;
    }
  return sum / picture.GetWidth() / picture.GetHeight();
}

}

TEST_F(MainWindow, MakesRendersAndSavesALitGlassBallOnAFloor) {
  constexpr Int32 Refraction = 20003, Roughness = 20208, BloomAndGlare = 2631, Exposure = 2603, Passes = 2501;
  BaseDocument& document = *GetActiveDocument();
  ASSERT_TRUE(Choose("Create/Floor"));
  ASSERT_TRUE(Choose("Create/Sphere"));
  // The command leaves the new sphere active, and the reference is used until the material has
  // been assigned.
  BaseObject& ball = *document.GetActiveObject();
  BaseDraw const& view = *document.GetActiveView();
  // All three points are computed before the drag moves the ball. The drag starts 40 units above
  // the centre, on the arrow, and goes as far on the screen as 100 units are long there: with
  // middle at (200, 150) and top at (200, 110) it goes by (0, -40).
  Vector const middle = view.WorldToScreen(ball.GetMg().offset), above = view.WorldToScreen(Vector(0, 40, 0));
  Vector const top = view.WorldToScreen(Vector(0, 100, 0));
  Drag({above.x, above.y}, {top.x - middle.x, top.y - middle.y});
  // The tolerance is wide because the mouse moves in whole pixels. Sideways there is almost none,
  // as the arrow must keep the ball on its axis.
  EXPECT_NEAR(ball.GetMg().offset.y, 100, 15);  // by the arrow that points up
  EXPECT_NEAR(ball.GetMg().offset.x, 0, 1e-6);

  // The new material is what the attribute manager shows next, so both entries go to it. The ball
  // has to stay selected meanwhile for the assignment to reach it.
  ASSERT_TRUE(Choose("Nubrix/Physical Material"));
  EXPECT_TRUE(Enter(Refraction, GeData(true)));
  EXPECT_TRUE(Enter(Roughness, GeData(0.0)));
  ASSERT_TRUE(Choose("Edit/Assign to Selected Objects"));
  ASSERT_TRUE(Choose("Nubrix/Nubrix Sky"));

  // Clicking the row brings the renderer's settings into the attribute manager; without it the
  // entries below would go to something else.
  ASSERT_TRUE(DeskHand::ClickRow(*window->findChild<QTreeWidget*>("document"), "Nubrix"));
  EXPECT_TRUE(Enter(Passes, GeData(3)));
  EXPECT_TRUE(Enter(Exposure, GeData(-5.0)));  // daylight
  EXPECT_TRUE(Enter(BloomAndGlare, GeData(true)));

  BaseContainer const& settings = *document.GetActiveRenderData()->GetFirstVideoPost()->GetDataInstance();
  // Confirms that what was typed has reached the settings of the render before the render starts.
  ASSERT_EQ(settings.GetInt32(Passes), 3);
  EXPECT_TRUE(settings.GetBool(BloomAndGlare));

  ASSERT_TRUE(Choose("Render/Render to Picture Viewer"));
  ASSERT_TRUE(host->PumpUntil([] { return !CheckIsRunning(3); }, 60000));
  QWidget* const viewer = DeskHand::FindWindow("Picture Viewer");
  ASSERT_TRUE(viewer);
  Filename const file((folder / "ball.png").c_str());
  // Given before the entry is chosen, since saving asks for the file at once.
  HostScript::Get().Answer(Ask::File, GeData(file));
  // Tried again and again, because ChooseMenu returns false while the entry is missing or grey.
  // The first success ends the wait, so it is chosen once.
  ASSERT_TRUE(host->PumpUntil([&] { return DeskHand::ChooseMenu(*viewer, "File/Save Picture As…"); }, 60000));
  auto const& state = *viewer->findChild<QLabel*>("state");
  // The file is read back only after the viewer reports it as saved.
  EXPECT_TRUE(host->PumpUntil([&] { return state.text().endsWith("Saved as ball.png"); }, 60000));
  AutoAlloc<BaseBitmap> picture;
  ASSERT_EQ(picture->Init(file), 1);
  // Wide bounds that rule out a picture nearly black or burnt out, without fixing how the renderer
  // has to look.
  EXPECT_GT(MeanOf(*picture), 30);
  EXPECT_LT(MeanOf(*picture), 225);
}

// Nothing here asks the window to paint: the picture has to come by itself.
TEST_F(MainWindow, ShowsARenderInTheViewUntilTheDocumentChanges) {
  constexpr Int32 Passes = 2501, ToView = 2, Limit = 60000, InteractiveInView = 1052867;
  ASSERT_TRUE(Choose("Nubrix/Nubrix Sky"));
  // So many passes that the render does not finish by itself: where the test sees it end,
  // something has ended it.
  GetActiveDocument()->GetActiveRenderData()->GetFirstVideoPost()->GetDataInstance()->SetInt32(Passes, 1000000);
  QWidget& view = *window->findChild<QWidget*>("view");
  // A point near the upper right corner of the view, converted to window coordinates because the
  // whole window is grabbed.
  QPoint const corner = view.mapTo(window, QPoint(view.width() - 20, 60));
  // Looks at what stands on the screen, not at the bitmap of the render, so a picture that was
  // never painted counts as missing.
  auto const isBright = [&] {
    return window->screen()->grabWindow(window->winId()).toImage().pixelColor(corner).lightness() > 200;
  };
  auto const isOver = [] { return !CheckIsRunning(ToView); };
  // The view must be dark to begin with, or waiting for brightness would prove nothing.
  ASSERT_FALSE(isBright());
  // Gives the document a file now, so that the plain save during the render has somewhere to go.
  HostScript::Get().Answer(Ask::File, GeData(Filename((folder / "scene.json").c_str())));
  ASSERT_TRUE(CallCommand(HostCommand::SaveDocumentAs));

  ASSERT_TRUE(Choose("Render/Render View"));
  ASSERT_TRUE(host->PumpUntil(isBright, Limit)) << "while it renders";
  EXPECT_TRUE(CallCommand(HostCommand::SaveDocument));
  host->Pump();
  EXPECT_TRUE(isBright()) << "saving changes nothing";
  EXPECT_FALSE(isOver());
  EXPECT_NE(static_cast<QMainWindow*>(window)->statusBar()->findChild<QLabel*>()->text(), "Ready");
  ASSERT_TRUE(Choose("Render/Stop Rendering"));
  ASSERT_TRUE(host->PumpUntil(isOver, Limit));
  // Moving the mouse and updating the interface must not wipe the finished picture; only the next
  // edit may.
  Hand::Move(view, view.width() / 2, view.height() / 2);
  GeUpdateUI();
  host->Pump();
  EXPECT_TRUE(isBright()) << "nothing has changed";
  ASSERT_TRUE(Choose("Create/Sphere"));
  EXPECT_TRUE(host->PumpUntil([&] { return !isBright(); }, Limit));

  // An edit ends the render, and the next one shows it.
  ASSERT_TRUE(Choose("Render/Render View"));
  ASSERT_TRUE(host->PumpUntil(isBright, Limit));
  ASSERT_TRUE(Choose("Create/Sphere"));
  // Both must come true together: the render has ended and its picture has left the view.
  EXPECT_TRUE(host->PumpUntil([&] { return isOver() && !isBright(); }, Limit));
  ASSERT_TRUE(Choose("Create/Sphere"));
  ASSERT_TRUE(Choose("Render/Render View")) << "in the same turn";
  ASSERT_TRUE(host->PumpUntil(isBright, Limit));
  ASSERT_TRUE(Choose("Create/Sphere"));
  // Waits for the picture to go but not for the render to end, so that the next one can be started
  // while the former is still stopping.
  ASSERT_TRUE(host->PumpUntil([&] { return !isBright(); }, Limit));
  ASSERT_TRUE(Choose("Render/Render View")) << "while the former may be on its way out";
  ASSERT_TRUE(host->PumpUntil(isBright, Limit));
  ASSERT_TRUE(Choose("Render/Stop Rendering"));
  ASSERT_TRUE(host->PumpUntil(isOver, Limit));

  // Another render takes its place.
  ASSERT_TRUE(Choose("Render/Render View"));
  ASSERT_TRUE(host->PumpUntil(isBright, Limit));
  ASSERT_TRUE(CallCommand(InteractiveInView));
  EXPECT_EQ(CommandState(InteractiveInView), CommandChecked);
  EXPECT_TRUE(host->PumpUntil(isOver, Limit));
  // The command is a switch: the same call that turned the interactive render on turns it off. The
  // wait follows because the state may change later than the call.
  CallCommand(InteractiveInView);
  EXPECT_TRUE(host->PumpUntil([] { return CommandState(InteractiveInView) != CommandChecked; }, Limit));

  // What the interactive render leaves behind is no edit, even when it comes late. One that comes with it still counts.
  ASSERT_TRUE(Choose("Render/Render View"));
  // Also stops waiting if the render has ended too early; the next wait for isOver then succeeds
  // at once and the test reports it.
  ASSERT_TRUE(host->PumpUntil([&] { return isBright() || isOver(); }, Limit));
  Kestal::Nubrix::InteractiveViewport::followTarget();
  // Here the full time has to pass with the render still running.
  EXPECT_FALSE(host->PumpUntil(isOver, 300));
  // The same call again, now with a real edit close behind it, which must not be swallowed along
  // with it.
  Kestal::Nubrix::InteractiveViewport::followTarget();
  ASSERT_TRUE(Choose("Create/Sphere"));
  EXPECT_TRUE(host->PumpUntil(isOver, Limit));

  ASSERT_TRUE(Choose("Render/Render View"));
  ASSERT_TRUE(host->PumpUntil(isBright, Limit));
  Hand::Key(*window, Key::Escape);
  EXPECT_TRUE(host->PumpUntil(isOver, Limit));
}

namespace {

// A screen in the memory, at which somebody sits: then drags follow the pointer.
class MainWindowOfSomebody : public MainWindow {
  // The variable must be set before the base SetUp brings up the window. Afterwards the lower-case
  // spelling is set, whatever stood there before, so later tests in the same process do not
  // inherit this one.
  void SetUp() override {
    setenv("QT_QPA_PLATFORM", "Offscreen", 1);
    MainWindow::SetUp();
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
  }
};

}

TEST_F(MainWindowOfSomebody, GivesAMaterialOnceToWhatItIsDraggedTo) {
  constexpr Int32 Sphere = 5160, PhysicalMaterial = 1056322, TextureTag = 5616, Limit = 60000;
  ASSERT_TRUE(CallCommand(Sphere) && CallCommand(PhysicalMaterial));
  host->Pump();
  BaseDocument const& document = *GetActiveDocument();
  BaseObject const& ball = *document.GetActiveObject();
  // The centre of the ball on the screen is where the material will be let go.
  Vector const middle = document.GetActiveView()->WorldToScreen(ball.GetMg().offset);
  auto const& list = *window->findChild<QListWidget*>("materials");
  QWidget& hand = *list.viewport();  // what was pressed hears of all moves
  QPoint const from = list.visualItemRect(list.item(0)).center();
  // The target in coordinates of the pressed widget, by way of the window: a point at (300, 200)
  // with the list's viewport at (10, 400) gives (290, -200). It may well lie outside the viewport.
  QPoint const to = window->findChild<QWidget*>("view")->mapTo(window, QPoint(int(middle.x), int(middle.y))) -
                    hand.mapTo(window, QPoint());

  constexpr int Steps = 10;
  int step = 0;
  // Each call sends one part of the drag: 0 presses, 1 to 10 move and 11 releases. A
  // std::function, because it hands itself to the timer; it must live until the last call, which
  // the wait below sees to.
  std::function<void()> const move = [&] {
    int const now = step++;
    if (now <= Steps) QTimer::singleShot(1, &hand, move);  // first: the drag has a loop of its own
    // Step 11 is held at the end point by min, so the release happens where the last move went.
    QPoint const at = from + (to - from) * std::min(now, Steps) / Steps;
    QCursor::setPos(hand.mapToGlobal(at));
    if (now == 0) return Hand::Press(hand, at.x(), at.y());
    // Comes halfway, at step 5, and the move of that step still follows. The check for a first
    // material at the end shows that the undo had no effect.
    if (now == Steps / 2) Hand::Key(*window, 'Z', QUALIFIER::Ctrl);  // would take away what is dragged
    now <= Steps ? Hand::Move(hand, at.x(), at.y()) : Hand::Release(hand, at.x(), at.y());
  };
  move();
  // The counter reaches 12 before the release is sent, so one more Pump follows for what the drop
  // sets off.
  ASSERT_TRUE(host->PumpUntil([&] { return step > Steps + 1; }, Limit));
  host->Pump();
  int count = 0;
  // Each comparison adds 0 or 1. Exactly one tag must result: none would mean a missed drop, two a
  // drop handled twice.
  for (BaseTag* tag = ball.GetFirstTag(); tag; tag = tag->GetNext()) count += tag->GetType() == TextureTag;
  EXPECT_EQ(count, 1);
  EXPECT_TRUE(document.GetFirstMaterial());
}
