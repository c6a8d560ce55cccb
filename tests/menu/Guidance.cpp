// What the desk says by itself, and offers, when a picture is not what its user expects.
#include <QLabel>
#include <QListWidget>
#include <QMainWindow>
#include <QPushButton>
#include <QStatusBar>
#include <QTreeWidget>

#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/CommandData.h"
#include "cinema/HostScript.h"
#include "cinema/PictureViewer.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "cinema/src/render/PictureNodes.h"
#include "menu/CommandIds.h"
#include "menu/DeskWithRenderer.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderSession.h"

namespace {

// Builds small scenes through the desk's menus, renders them into the Picture Viewer, a view or
// the frame buffer, and waits for what the desk then says or offers. The fixture shrinks the
// picture and gives access to the renderer's settings, where the tests write limits and read back
// what a clicked offer changed. Nothing arrives at once: a test pumps the host's events until a
// label, button or setting is as expected, or Patience runs out. A render with Passes at 0 has no
// end of its own, so such tests must stop it themselves.
constexpr Int32 Patience = 60000, Passes = 2501, Exposure = 2603, Regions = 3024, RegionsOn = 3025;

class Guidance : public DeskWithRenderer {
 protected:
  // The base class must have set up the desk and its document first. If it fails, the macro
  // returns here, before the document is dereferenced. The small picture of 64 by 40 keeps passes
  // short.
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(DeskWithRenderer::SetUp());
    constexpr Int32 Width = 5008, Height = 5009;
    RenderData& render = *GetActiveDocument()->GetActiveRenderData();
    render.GetDataInstance()->SetInt32(Width, 64);
    render.GetDataInstance()->SetInt32(Height, 40);
  }
  // Looks the settings up anew at each call, so it follows whichever document is active. Nothing
  // is checked on the way: the active render data must already have a video post.
  static BaseContainer& GetRenderer() {
    return *GetActiveDocument()->GetActiveRenderData()->GetFirstVideoPost()->GetDataInstance();
  }
  // Needed wherever Passes is 0. The wait keeps a test from going on, or ending, while the render
  // is still at work.
  void StopRendering() {
    CallCommand(HostCommand::StopRendering);
    EXPECT_TRUE(WaitForRender(Patience));
  }
  // Searches the widgets of the whole application, so a test need not know which window makes the
  // offer. Hidden buttons are passed over and the text must match exactly. With no match it
  // returns null, which lets it serve as a condition to wait for.
  static QPushButton* FindButton(char const* text) {
    for (QWidget* const widget : QApplication::allWidgets())
      if (auto* const button = qobject_cast<QPushButton*>(widget); button && button->isVisible())
        if (button->text() == text) return button;
    return nullptr;
  }
};

}  // namespace

TEST_F(Guidance, WhiteDaylightOffersItsExposureAfterTheFirstPass) {
  BaseDocument& document = *GetActiveDocument();
  for (char const* const entry : {"Create/Floor", "Nubrix/Nubrix Sky", "Nubrix/Nubrix Sun"}) ASSERT_TRUE(Choose(entry));
  // Without a limit the offer has to come while the render is under way, not as a remark at its
  // end.
  GetRenderer().SetInt32(Passes, 0);
  ASSERT_TRUE(Choose("Render/Render to Picture Viewer"));
  QPushButton* offer = nullptr;
  // The condition also stores the button it finds, so after the assertion the pointer is set and
  // can be clicked.
  ASSERT_TRUE(host->PumpUntil([&] { return (offer = FindButton("Set Exposure to -5")) != nullptr; }, Patience));
  EXPECT_TRUE(CheckIsRunning(3)) << "it has no limit";
  Hand::Click(*offer);
  EXPECT_TRUE(host->PumpUntil([] { return GetRenderer().GetFloat(Exposure) == -5; }, Patience));
  StopRendering();
  CallCommand(HostCommand::Undo);
  EXPECT_EQ(GetRenderer().GetFloat(Exposure), 0);
  // Objects made later stand first in the list, so the sun is at the front. It would be missing if
  // the undo had taken back more than the exposure.
  EXPECT_EQ(document.GetFirstObject()->GetTypeName(), "Nubrix Sun") << "one step, no other";
}

// Also when the sun comes while it renders.
TEST_F(Guidance, InteractiveRendersOfferTheExposureForDaylight) {
  ASSERT_TRUE(Choose("Create/Floor"));
  ASSERT_TRUE(Choose("Nubrix/Interactive Render"));
  using Render = Kestal::Nubrix::GlobalRenderInterface;
  // Reports 0 while no interactive session exists, so the wait below covers both the start of the
  // session and its first pass.
  auto const getPasses = [] {
    auto const session = Render::getInteractiveSession();
    return session ? session->core->getStats().getPassCount() : 0;
  };
  // The floor alone must have had a pass before sky and sun are added. Otherwise the daylight
  // might be there from the beginning, and the test would not show that a running render notices
  // it.
  ASSERT_TRUE(host->PumpUntil([&] { return getPasses() > 0; }, Patience));
  for (char const* const entry : {"Nubrix/Nubrix Sky", "Nubrix/Nubrix Sun"}) ASSERT_TRUE(Choose(entry));
  QPushButton* offer = nullptr;
  ASSERT_TRUE(host->PumpUntil([&] { return (offer = FindButton("Set Exposure to -5")) != nullptr; }, Patience));
  Hand::Click(*offer);
  EXPECT_TRUE(host->PumpUntil([] { return GetRenderer().GetFloat(Exposure) == -5; }, Patience));
  // Asked without a further wait: by the time the exposure has changed, the button must already be
  // out of sight.
  EXPECT_FALSE(FindButton("Set Exposure to -5"));
  EXPECT_TRUE(Render::getInteractiveSession()) << "it goes on";
  // The session would run on after the test, so it is ended here and waited for.
  Render::cancelRendering(Render::StopFlag::Wait);
}

TEST_F(Guidance, DaylightInAViewIsRenderedAnewOnceItHasItsExposure) {
  for (char const* const entry : {"Create/Floor", "Nubrix/Nubrix Sky", "Nubrix/Nubrix Sun"}) ASSERT_TRUE(Choose(entry));
  GetRenderer().SetInt32(Passes, 0);
  ASSERT_TRUE(Choose("Render/Render View"));
  QPushButton* offer = nullptr;
  ASSERT_TRUE(host->PumpUntil([&] { return (offer = FindButton("Set Exposure to -5")) != nullptr; }, Patience));
  Hand::Click(*offer);
  host->Pump();  // any edit ends the render in the view
  EXPECT_EQ(GetRenderer().GetFloat(Exposure), -5);
  // The edit has ended the old picture, so a view that shows a rendered one again proves that a
  // new render was started for it.
  EXPECT_TRUE(host->PumpUntil([] { return GetActiveDocument()->GetActiveView()->ShowsRendered(); }, Patience));
  StopRendering();
  CallCommand(HostCommand::Undo);
  EXPECT_EQ(GetRenderer().GetFloat(Exposure), 0);
  EXPECT_EQ(GetActiveDocument()->GetFirstObject()->GetTypeName(), "Nubrix Sun") << "one step, no other";
}

TEST_F(Guidance, ANewSunLightsWhatTheViewShows) {
  BaseDocument& document = *GetActiveDocument();
  BaseObject& camera = *document.GetActiveView()->GetEditorCamera();
  // Three headings, so that a sun with one fixed direction could not pass for all of them.
  for (Float const heading : {0.0, 2.0, -1.5}) {
    camera.SetRelRot({heading, -0.3, 0});
    ASSERT_TRUE(Choose("Nubrix/Nubrix Sun"));
    BaseObject const& sun = *document.GetActiveObject();
    Vector const light = sun.GetMg().zAxis, view = camera.GetMg().zAxis;
    // The dot product of the level parts of both directions is positive when the light travels the
    // way the camera looks. With unit axes it can reach about 0.83 here: the camera's pitch of
    // -0.3 leaves 0.96 of its axis level, and a light falling steeper than -0.5 at most 0.87.
    EXPECT_GT(light.x * view.x + light.z * view.z, 0.4) << heading;
    EXPECT_LT(light.y, -0.5) << "from above";
    constexpr Int32 DirectionToSun = 7020;
    // The setting points to the sun and the object's z axis away from it, so the two must cancel
    // out to nearly zero.
    EXPECT_LT((sun.GetData().GetVector(DirectionToSun) + light).GetLength(), 1e-6) << "the renderer's direction";
    CallCommand(HostCommand::Undo);
    EXPECT_FALSE(document.GetFirstObject()) << "one step";
    CallCommand(HostCommand::Redo);
    EXPECT_LT((document.GetFirstObject()->GetMg().zAxis - light).GetLength(), 1e-6);
    // Takes the redone sun away again. The next heading starts from an empty document, which its
    // own check for a single undo step relies on.
    CallCommand(HostCommand::Undo);
  }
}

TEST_F(Guidance, TheViewerNamesAForgottenRegionAndSwitchesItOff) {
  ASSERT_TRUE(Choose("Nubrix/Nubrix Sky"));
  BaseContainer corners;
  // Entry 0 holds the number of corners and entries 1 to 4 the corners themselves, in order around
  // a square from 0.2 to 0.4.
  corners.SetInt32(0, 4);
  Int32 next = 1;
  for (Vector const& corner : {Vector(0.2, 0.2, 0), Vector(0.4, 0.2, 0), Vector(0.4, 0.4, 0), Vector(0.2, 0.4, 0)})
    corners.SetVector(next++, corner);
  GetRenderer().SetContainer(Regions, corners);
  GetRenderer().SetBool(RegionsOn, true);
  // A limit of two lets the render finish by itself, and the viewer's label is later expected to
  // name this number.
  GetRenderer().SetInt32(Passes, 2);
  ASSERT_TRUE(Choose("Render/Render to Picture Viewer"));
  ASSERT_TRUE(WaitForRender(Patience));
  QWidget* const viewer = DeskHand::FindWindow("Picture Viewer");
  ASSERT_TRUE(viewer);
  auto const& state = *viewer->findChild<QLabel*>("state");
  auto& offer = *viewer->findChild<QPushButton*>("offer");
  EXPECT_TRUE(host->PumpUntil([&] { return offer.isVisible() && state.text().contains("2 passes"); }, Patience))
      << state.text().toStdString();
  EXPECT_TRUE(state.text().contains("Render Regions ON")) << state.text().toStdString();
  Hand::Click(offer);
  EXPECT_TRUE(host->PumpUntil([&] { return !GetRenderer().GetBool(RegionsOn) && !offer.isVisible(); }, Patience));
  CallCommand(HostCommand::Undo);
  // The offer depends on the setting and not on having been clicked: when undo switches the
  // regions on again, it has to return.
  EXPECT_TRUE(host->PumpUntil([&] { return GetRenderer().GetBool(RegionsOn) && offer.isVisible(); }, Patience));
}

TEST_F(Guidance, ARenderWithoutAnEndSaysSoWhereverItGoes) {
  using Interface = Kestal::Nubrix::GlobalRenderInterface;
  ASSERT_TRUE(Choose("Nubrix/Nubrix Sky"));
  GetRenderer().SetInt32(Passes, 0);
  // Takes the first label found in the main window's status bar. The reference stays in use for
  // the whole test, so that label must not be replaced meanwhile.
  auto const& status = *static_cast<QMainWindow*>(window)->statusBar()->findChild<QLabel*>();
  ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::FrameBufferWindow));
  EXPECT_TRUE(host->PumpUntil([&] { return status.text().contains("no limit"); }, Patience));
  EXPECT_TRUE(Interface::cancelRendering(Interface::StopFlag::Wait));
  EXPECT_TRUE(host->PumpUntil([&] { return status.text() == "Ready"; }, Patience));

  ASSERT_TRUE(Choose("Render/Render to Picture Viewer"));
  QWidget* viewer = nullptr;
  ASSERT_TRUE(host->PumpUntil([&] { return (viewer = DeskHand::FindWindow("Picture Viewer")); }, Patience));
  auto const& state = *viewer->findChild<QLabel*>("state");
  EXPECT_TRUE(host->PumpUntil([&] { return state.text().contains("no limit"); }, Patience));
  StopRendering();
  // How many passes were done before the stop is not known. The text with its leading space fits
  // "1 pass" as well as "7 passes".
  EXPECT_TRUE(host->PumpUntil([&] { return state.text().contains(" pass"); }, Patience)) << state.text().toStdString();
}

// What the user types afterwards colours the last picture, but only until the next render begins.
TEST_F(Guidance, AFinishedPictureIsAsItWasOnceAnotherRenderBegins) {
  ASSERT_TRUE(Choose("Nubrix/Nubrix Sky"));
  // Puts the renderer's settings into the panel, so that the values entered next go to them as if
  // typed by a user.
  ASSERT_TRUE(DeskHand::ClickRow(*window->findChild<QTreeWidget*>("document"), "Nubrix"));
  EXPECT_TRUE(Enter(Passes, GeData(2)));
  EXPECT_TRUE(Enter(Exposure, GeData(-6.0)));
  // Reads one pixel near the corner of the picture at this place in the list, and holds the
  // pictures meanwhile. A place beyond the end gives -1, so a wait for a brighter red goes on
  // until the picture exists.
  auto const getRed = [](std::size_t index) {
    auto const hold = HoldPictures();
    std::vector<BaseList2D*> const pictures = ListPictures();
    Int32 r = -1, g = 0, b = 0;
    if (index < pictures.size()) GetPicture(pictures[index])->GetPixel(5, 5, r, g, b);
    return r;
  };
  ASSERT_TRUE(Choose("Render/Render to Picture Viewer"));
  ASSERT_TRUE(WaitForRender(Patience));
  Int32 const finished = getRed(0);
  // A black pixel would look alike at every exposure and make the comparisons below worthless.
  EXPECT_GT(finished, 0);
  window->activateWindow();
  host->Pump();
  EXPECT_TRUE(Enter(Exposure, GeData(0.0)));
  EXPECT_TRUE(host->PumpUntil([&] { return getRed(0) > finished + 50; }, Patience)) << "it follows";
  ASSERT_TRUE(Choose("Render/Render to Picture Viewer"));
  ASSERT_TRUE(WaitForRender(Patience));
  // The new picture comes second and has the new exposure. The first must return to exactly the
  // red it had when it was finished, not merely become darker.
  EXPECT_TRUE(host->PumpUntil([&] { return getRed(0) == finished && getRed(1) > finished + 50; }, Patience))
      << finished << ", " << getRed(0) << ", " << getRed(1);
}

TEST_F(Guidance, AFinishedPictureStaysWhenItsDocumentIsClosed) {
  ASSERT_TRUE(Choose("Nubrix/Nubrix Sky"));
  GetRenderer().SetInt32(Passes, 2);
  ASSERT_TRUE(Choose("Render/Render to Picture Viewer"));
  ASSERT_TRUE(WaitForRender(Patience));
  constexpr Int32 Moment = 1000;  // longer than edits take to reach it
  std::vector<BaseList2D*> finished;
  // Compares the nodes by their addresses, so a picture replaced by another counts as a change
  // just as an added or removed one does.
  auto const changes = [&] { return ListPictures() != finished; };
  while (host->PumpUntil(changes, Moment)) finished = ListPictures();  // the render's own last colours come first
  ASSERT_EQ(finished.size(), 1u);
  EXPECT_EQ(finished[0]->GetName(), "Untitled");
  BaseDocument* closed = GetActiveDocument();
  // The pointer needs a variable of its own, since KillDocument takes it by reference.
  KillDocument(closed);
  EventAdd();
  // Here running out of time is the success: for a whole Moment the list must remain as it was.
  EXPECT_FALSE(host->PumpUntil(changes, Moment)) << "it would be unsaved again";
}

// Opened before the first render, closed never.
TEST_F(Guidance, ColourMappingFollowsTheExposureThatIsTypedElsewhere) {
  constexpr Int32 Shown = 1913;
  ASSERT_TRUE(Choose("Nubrix/Nubrix Sky"));
  ASSERT_TRUE(CallCommand(Kestal::Nubrix::CommandId::ColorMapping));
  DialogDriver user = HostScript::Get().Find(Kestal::Nubrix::CommandId::ColorMapping);
  ASSERT_TRUE(user);
  auto const goTo = [&](QWidget& other) {  // as a click into it does on a screen
    other.activateWindow();
    host->Pump();
  };
  // Goes back to the main window and picks the renderer's row before typing, because the dialog
  // may have been in front. A failed assertion leaves just this lambda, not the test.
  auto const type = [&](Float exposure) {
    goTo(*window);
    ASSERT_TRUE(DeskHand::ClickRow(*window->findChild<QTreeWidget*>("document"), "Nubrix"));
    EXPECT_TRUE(Enter(Exposure, exposure));
  };
  GetRenderer().SetInt32(Passes, 2);
  type(-5);
  ASSERT_TRUE(Choose("Render/Render to Picture Viewer"));
  ASSERT_TRUE(WaitForRender(Patience));
  EXPECT_TRUE(host->PumpUntil([&] { return user.Value(Shown).GetFloat() == -5; }, Patience / 10));
  type(-3);
  EXPECT_TRUE(host->PumpUntil([&] { return user.Value(Shown).GetFloat() == -3; }, Patience / 10));
  goTo(*DeskHand::FindWindow("Colour mapping"));
  // Now the other way round: a value set in the dialog has to reach the renderer's settings.
  EXPECT_TRUE(user.Set(Shown, -4.0));
  EXPECT_TRUE(host->PumpUntil([] { return GetRenderer().GetFloat(Exposure) == -4; }, Patience / 10));

  constexpr Int32 TableFile = 1950, ChooseTable = 1956;
  // The answer must be waiting before the button is pressed, as the press asks for a file. Only
  // the name is checked; no such file is written here.
  HostScript::Get().Answer(Ask::File, Filename("/looks/warm.cube"));
  EXPECT_TRUE(user.Press(ChooseTable));
  EXPECT_EQ(user.Text(TableFile), "/looks/warm.cube");
}

// Also when it goes on from where it was stopped.
TEST_F(Guidance, ARenderInTheFrameBufferGrowsInTheViewerAndSaysHowFarItIs) {
  ASSERT_TRUE(Choose("Nubrix/Nubrix Sky"));
  GetRenderer().SetInt32(Passes, 0);
  ASSERT_TRUE(Choose("Render/Picture Viewer…"));
  auto* const pictures = DeskHand::FindWindow("Picture Viewer")->findChild<QListWidget*>();
  // Looks at the middle pixel of the last thumbnail. An empty list asks for row -1 and gets null,
  // which counts as not seen, as does a picture that is still black.
  auto const isLastSeen = [&] {
    QListWidgetItem const* const last = pictures->item(pictures->count() - 1);
    QImage const image = last ? last->icon().pixmap(pictures->iconSize()).toImage() : QImage();
    return !image.isNull() && qGray(image.pixel(image.width() / 2, image.height() / 2)) > 0;
  };
  // Recognises the frame buffer among the top windows by its child named "canvas", so a pass count
  // shown in another window does not satisfy the wait.
  auto const tellsPasses = [] {  // in the frame buffer
    for (QWidget* const window : QApplication::topLevelWidgets())
      if (window->findChild<QWidget*>("canvas"))
        for (auto const* const label : window->findChildren<QLabel*>())
          if (label->text().startsWith("Pass ")) return true;
    return false;
  };
  using Render = Kestal::Nubrix::GlobalRenderInterface;
  for (bool const resumes : {false, true}) {
    SCOPED_TRACE(resumes);
    auto const place = Render::StartFlag::FrameBufferWindow;
    ASSERT_TRUE(resumes ? Render::resumeLastRender(place) : Render::startRendering(place));
    // The started render gives the list one entry. The resumed one adds its own, so two are
    // expected in the second round.
    EXPECT_TRUE(host->PumpUntil([&] { return pictures->count() == 1 + resumes && isLastSeen(); }, Patience));
    EXPECT_TRUE(host->PumpUntil(tellsPasses, Patience));
    EXPECT_TRUE(Render::getRunningState()) << "it has no limit";
    Render::tryStopRendering(Render::StopFlag::Wait);
    // The second round resumes what the first one leaves behind, so the render must really have
    // ended before the loop goes on.
    ASSERT_TRUE(host->PumpUntil([] { return !Render::getRunningState(); }, Patience));
  }
}
