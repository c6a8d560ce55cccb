// Films, from a new document to the pictures in the viewer.
#include <QLabel>
#include <QListWidget>
#include <QPushButton>

#include "cinema/BaseDocument.h"
#include "cinema/CommandData.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "cinema/src/HostCommands.h"
#include "menu/DeskWithRenderer.h"
#include "renderer/RenderParameters.h"
#include "utils/RenderSettingsParameters.h"

namespace {

constexpr Int32 Patience = 60000;

// Adds a light and a short frame range to the main window, and reads the results from the list in
// the picture viewer.
class Films : public DeskWithRenderer {
 protected:
  // Of five frames, from 3 on.
  void SetUp() override {
    using namespace Kestal::Nubrix::RenderSettingsParameter;
    constexpr Int32 Manual = 0, Rate = 24;
    // An ASSERT that fails in the base SetUp returns from that function alone. Without this check
    // the next line would go on with a window that may be null.
    ASSERT_NO_FATAL_FAILURE(DeskWithRenderer::SetUp());
    ASSERT_TRUE(Choose("Nubrix/Nubrix Light"));
    BaseDocument& document = *GetActiveDocument();
    document.SetFps(Rate);
    BaseContainer& settings = *document.GetActiveRenderData()->GetDataInstance();
    settings.SetInt32(Width, 32);
    settings.SetInt32(Height, 20);
    settings.SetInt32(FrameSequence, Manual);
    // Both ends count: frames 3, 4, 5, 6 and 7 make five pictures.
    settings.SetTime(FirstFrame, BaseTime(3, Rate));
    settings.SetTime(LastFrame, BaseTime(7, Rate));
  }
  // Needs an active render setting with a video post. It is fetched anew at each call, so it
  // follows the active document.
  static BaseContainer& GetRenderer() {
    return *GetActiveDocument()->GetActiveRenderData()->GetFirstVideoPost()->GetDataInstance();
  }
  // Null as long as no viewer is open, which callers that wait have to allow for.
  static QListWidget* FindPictures() {
    QWidget* const viewer = DeskHand::FindWindow("Picture Viewer");
    return viewer ? viewer->findChild<QListWidget*>() : nullptr;
  }
  // Without a viewer the list is empty, so this can be polled from the start. A name has two
  // lines, such as "Untitled" and "Frame 3".
  static QStringList ListPictures() {
    QStringList names;
    for (int i = 0; FindPictures() && i < FindPictures()->count(); ++i) names += FindPictures()->item(i)->text();
    return names;
  }
};

}  // namespace

TEST_F(Films, WithoutALimitOfferOne) {
  GetRenderer().SetInt32(Kestal::Nubrix::RenderParameters::PassLimit, 0);
  ASSERT_TRUE(Choose("Render/Render to Picture Viewer"));
  QPushButton* offer = nullptr;
  // Polled until the button shows up in some window. It keeps the button in offer for the click
  // that follows.
  auto const isOffered = [&] {
    for (QWidget* const window : QApplication::topLevelWidgets())
      for (auto* const button : window->findChildren<QPushButton*>())
        if (button->isVisible() && button->text().startsWith("Start again with 100 passes")) offer = button;
    return offer != nullptr;
  };
  ASSERT_TRUE(host->PumpUntil(isOffered, Patience));
  Hand::Click(*offer);
  // The click must change the setting itself, not just the render it starts.
  EXPECT_EQ(GetRenderer().GetInt32(Kestal::Nubrix::RenderParameters::PassLimit), 100);
  EXPECT_TRUE(WaitForRender(Patience));
  // The last picture may reach the list after the render has ended, so it gets a wait of its own.
  EXPECT_TRUE(host->PumpUntil([] { return ListPictures().endsWith("Untitled\nFrame 7"); }, Patience));
}

TEST_F(Films, StandInTheViewerWithTheirNumbersAndOnceEach) {
  GetRenderer().SetInt32(Kestal::Nubrix::RenderParameters::PassLimit, 1);
  QStringList expected;
  for (int frame = 3; frame <= 7; ++frame) expected += QString("Untitled\nFrame %1").arg(frame);
  ASSERT_TRUE(Choose("Render/Render to Picture Viewer"));
  ASSERT_TRUE(WaitForRender(Patience));
  // At least five, not exactly five: a picture too many also ends the wait and then shows up in
  // the comparison of the lists.
  ASSERT_TRUE(host->PumpUntil([&] { return ListPictures().size() >= 5; }, Patience));
  constexpr Int32 LongerThanColoursTake = 500;
  // The condition never holds, so the full time passes and a late duplicate would have come in.
  host->PumpUntil([] { return false; }, LongerThanColoursTake);
  EXPECT_EQ(ListPictures(), expected);
  auto const& state = *DeskHand::FindWindow("Picture Viewer")->findChild<QLabel*>("state");
  // Frame 7 is the fifth picture, as 7 - 3 + 1 = 5.
  EXPECT_TRUE(state.text().contains("Frame 7, picture 5 of 5")) << state.text().toStdString();

  // Its colours may be edited then, in a picture behind it.
  auto const expose = [](Float exposure) {
    GetActiveDocument()->UserSetParameter(GetActiveDocument()->GetActiveRenderData()->GetFirstVideoPost(),
                                          DescID(Kestal::Nubrix::RenderParameters::Exposure), GeData(exposure));
  };
  expose(-2);
  // The five frames stay and one picture with the new colours joins them.
  EXPECT_TRUE(host->PumpUntil([] { return ListPictures().size() == 6; }, Patience));

  // Whoever has looked at an older one sees the next render all the same.
  QListWidget& pictures = *FindPictures();
  // Clicks expect a place within the viewport of the list, which is also what visualItemRect
  // gives.
  QPoint const first = pictures.visualItemRect(pictures.item(0)).center();
  Hand::Click(*pictures.viewport(), first.x(), first.y());
  ASSERT_EQ(pictures.currentRow(), 0);
  expose(-1);
  host->PumpUntil([] { return false; }, LongerThanColoursTake);
  EXPECT_EQ(pictures.currentRow(), 0) << "that was no render";
  ASSERT_TRUE(Choose("Render/Render to Picture Viewer"));
  // Rows 0 to 5 hold the five frames and the picture with edited colours, so a row above 5 lies
  // behind all of those.
  EXPECT_TRUE(host->PumpUntil([&] { return pictures.currentRow() > 5; }, Patience));
  // The test waits for the end, so that no render is left running when the fixture is taken down.
  EXPECT_TRUE(WaitForRender(Patience));
}
