// The frame-buffer window in the host: what its buttons do, and what a click on the picture selects.
#include <sys/resource.h>

#include <QAction>
#include <QApplication>
#include <QCheckBox>
#include <QDoubleSpinBox>
#include <QImage>
#include <QLabel>
#include <QLayout>
#include <QListWidget>
#include <QPushButton>
#include <QSlider>
#include <QWidget>
#include <atomic>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <random>
#include <set>
#include <sstream>

#include "FrameBufferTest.h"
#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/DocumentFile.h"
#include "cinema/HostScript.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/PictureViewer.h"
#include "cinema/RenderData.h"
#include "cinema/WorldContainer.h"
#include "cinema/src/gui/Hand.h"
#include "dialogs/ColorMappingDialog.h"
#include "dialogs/WxFrameBuffer.h"
#include "gui/GlobalPreferences.h"
#include "kestal/FileDialogs.h"
#include "menu/CommandIds.h"
#include "nubrixui/Ui.h"
#include "nubrixui/UiScript.h"
#include "nubrixui/WxVfb.h"
#include "plugin/PluginIds.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/Multipass.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/newir/InteractiveHandler.h"
#include "renderer/utils/CameraPostProcessing.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "support/RunningPlugin.h"
#include "tags/CameraParameters.h"
#include "utils/PictureViewer.h"
#include "utils/RenderSettingsParameters.h"

using namespace Kestal::Nubrix;

// Drives the frame-buffer window of a running host as a user would, then compares what the window
// shows with the session's settings, the parameters stored in the document and the host's picture
// viewer. Tests load a scene, start a render, pump the host's main loop and check the result.
// Settings travel between window and document while that loop turns, so their arrival is polled
// with a time limit rather than read at once. Answers to dialogs are laid ready before the action
// that asks for them.
TEST_F(FrameBufferWindow, AClickSelectsWhatTheHostPicksThere) {
  // A fatal assertion in a helper only leaves the helper, so this wrapper is what ends the test
  // when the scene could not be opened.
  ASSERT_NO_FATAL_FAILURE(openStillLife(12));
  getWindow().open(2);
  VfbUser user(getWindow());
  user.start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(Interface::getRunningState());

  BaseDraw* const view = document->GetRenderBaseDraw();
  // With the view as large as the picture, pixel x, y of the picture is also the place to ask for
  // in the view.
  view->Resize(WIDTH, HEIGHT);
  // Gives the expected answer, from the host's own picking. Null means that nothing is there, and
  // a click must then leave the selection empty.
  auto const pickInHost = [&](int x, int y) -> BaseObject* {
    AtomArray hits;
    if (!ViewportSelect::PickObject(view, document, x, y, 0, 0, hits) || hits.GetCount() < 1) return nullptr;
    return static_cast<BaseObject*>(hits.At(0));
  };
  // Compares the pixel and its eight neighbours. Where one of them shows something else, a
  // rounding difference could decide the pick, so such places are not compared. It reads one pixel
  // beyond x and y on each side, which callers must leave room for.
  auto const isOnOutline = [&](int x, int y, BaseObject const* object) {
    for (int const dx : {-1, 0, 1})
      for (int const dy : {-1, 0, 1})
        if (pickInHost(x + dx, y + dy) != object) return true;
    return false;
  };
  // The seed is fixed, so a failing place comes up again in the next run.
  std::mt19937 random(7);
  int checked = 0, found = 0;
  // With the mouse on the canvas, or by the place in the picture alone.
  QWidget* canvas = nullptr;
  // Without a canvas, x and y are pixels of the picture and are passed on as the relative place of
  // the pixel's centre: pixel 0 becomes 0.5 / WIDTH. With one they are coordinates of the widget.
  // The variable is captured by reference, so setting it later switches all further clicks.
  auto const click = [&](int x, int y) {
    if (!canvas) return user.click({(float(x) + 0.5f) / WIDTH, (float(y) + 0.5f) / HEIGHT}, MouseButton::Primary);
    Hand::Click(*canvas, x, y);
  };
  // Goes on until this many more places were compared; skipped ones do not count. ASSERT needs a
  // function that returns nothing, and a mismatch ends this round of clicks, not the whole test.
  auto const check = [&](int count) {
    for (int const end = checked + count; checked < end;) {
      // Gives 1 to WIDTH - 2 and 1 to HEIGHT - 2, so the neighbours read by isOnOutline lie in the
      // picture.
      int x = int(random() % (WIDTH - 2)) + 1, y = int(random() % (HEIGHT - 2)) + 1;
      int const clickX = canvas ? int(random() % canvas->width()) : x,
                clickY = canvas ? int(random() % canvas->height()) : y;
      if (canvas) {
        // On the canvas the click is chosen first and its pixel follows from it. Places without a
        // pixel, or on the picture's border, are drawn again.
        auto const pixel = getWindow().findPixel({clickX, clickY});
        if (!pixel || pixel->x < 1 || pixel->y < 1 || pixel->x >= WIDTH - 1 || pixel->y >= HEIGHT - 1) continue;
        x = pixel->x, y = pixel->y;
      }
      BaseObject* const wanted = pickInHost(x, y);
      if (isOnOutline(x, y, wanted)) continue;
      if (++checked % 20 == 0) host->Pump();  // a user's clicks have turns of the main loop between them
      // Without this, a click that does nothing would pass whenever the object of the click before
      // is wanted again.
      document->SetSelection(nullptr, 0);
      click(clickX, clickY);
      BaseObject* const selected = document->GetActiveObject();
      if (wanted) ++found;
      ASSERT_EQ(selected, wanted) << x << ", " << y << ": " << (selected ? selected->GetName().ToUtf8() : "nothing")
                                  << " instead of " << (wanted ? wanted->GetName().ToUtf8() : "nothing");
    }
  };
  auto const tellsPass = [&] {  // only while it renders
    auto const labels = findCanvas()->window()->findChildren<QLabel*>();
    return std::ranges::any_of(labels, [](QLabel* each) { return each->text().startsWith("Pass "); });
  };
  EXPECT_TRUE(host->PumpUntil(tellsPass, LONGEST_WAIT_MS));
  // The clicks begin once a first pass is there, while the render may still be going on.
  ASSERT_TRUE(host->PumpUntil([&] { return getNubrixPlugin()->globalSession->core->getStats().getPassCount() > 0; },
                              LONGEST_WAIT_MS));
  check(300);
  ASSERT_TRUE(waitForEnd());
  check(400);
  // Now the canvas shows a zoomed part, so these clicks also test how a place on the widget is
  // turned into a pixel.
  user.zoom({0.4f, 0.6f}, 3.3f);
  canvas = findCanvas();
  ASSERT_TRUE(canvas);
  check(300);
  // Of the 300 + 400 + 300 = 1000 places compared, more than half must have hit an object. Clicks
  // on empty background alone would prove little.
  EXPECT_GT(found, 500);
}

// The lights of a group join the selection and leave it, by the menu beside the group.
TEST_F(FrameBufferWindow, TheLightMixSelectsItsLights) {
  ASSERT_NO_FATAL_FAILURE(openStillLife(1));
  BaseList2D* const passes = document->FindSceneHook(HiddenType::PassesHook);
  // The passes must be enabled and the light mix set up before the render starts, as the window's
  // rows are expected to come from it.
  passes->SetParameter(DescID(Multipass::PassListParameter::Enabled), true);
  UiScript::get().answerLightMix(ILightMixSetup::GroupingMode::EachLight, {});
  document->UserPressButton(passes, Multipass::PassListParameter::LightMixSetup);
  getWindow().open(2);
  VfbUser(getWindow()).start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(waitForEnd());
  host->Pump();

  // Triggers the first action with exactly this text in a visible top-level window, and tells
  // whether there was one. With several groups the same entry exists more than once, so the test
  // learns from the document which light it got.
  auto const choose = [&](char const* entry) {
    for (QWidget* const window : QApplication::topLevelWidgets())
      for (QAction* const action : window->isVisible() ? window->findChildren<QAction*>() : QList<QAction*>())
        if (action->text() == entry) return action->trigger(), true;
    return false;
  };
  auto const countSelected = [&] {
    AtomArray selected;
    document->GetActiveObjects(selected);
    return selected.GetCount();
  };
  ASSERT_TRUE(choose("Select"));
  BaseObject* const light = document->GetActiveObject();
  ASSERT_TRUE(light);
  EXPECT_EQ(countSelected(), 1);
  // Some object other than the light: the first of the document, or the one after it if the light
  // itself is first.
  BaseObject* const other = document->GetFirstObject() == light ? light->GetNext() : document->GetFirstObject();
  // Replaces the selection, so the light is out of it again and adding it must raise the count
  // from 1 to 2.
  document->SetSelection(other, 0);
  EXPECT_TRUE(choose("Add to selection"));
  EXPECT_EQ(countSelected(), 2);
  EXPECT_TRUE(choose("Remove from selection"));
  EXPECT_EQ(countSelected(), 1);
  // The count alone would not tell which of the two was removed.
  EXPECT_EQ(document->GetActiveObject(), other);

  // Each row has the intensity of its own lights.
  auto* const rest = find<QCheckBox>("All other lights");
  ASSERT_TRUE(rest);
  // The spin box of this row is found through the parent it shares with the check box.
  rest->parentWidget()->findChild<QDoubleSpinBox*>()->setValue(3);
  IRenderingCore& core = *getNubrixPlugin()->globalSession->core;
  Kestal::Nubrix::Property const stored = core.getSettings().get(Setting::LightMixIntensity);
  auto const intensities = stored.toFloatArray();
  // At least two entries, so that the first and the last are different groups. The last is that of
  // the remaining lights, and the first must have kept its 1.
  ASSERT_GE(intensities.size(), 2);
  EXPECT_EQ(intensities[0], 1);
  EXPECT_EQ(intensities[int(intensities.size()) - 1], 3);

  // But for the mix, no file of a pass shows the picture.
  Kestal::Wx::FileDialogScript::get().answer(
      {Kestal::Io::Path(Kestal::String::fromUtf8((folder / "mix.png").string()))});
  HostScript::Get().OnDialog("Image save", [](DialogDriver& dialog) { dialog.Press(1); });
  VfbUser(getWindow()).saveAll();
  // Must come before the files are read back.
  WxFrameBuffer::getInstance()->finishSaving();
  QImage const picture(QString::fromStdString((folder / "mix.png").string()));
  // Two null images compare equal. If the mix could not be read, the count below would still come
  // out right, so this has to be checked first.
  ASSERT_FALSE(picture.isNull());
  // Counts the pictures that differ from the mix. The mix is in the folder too and equals itself:
  // with 5 elements there are 5 files, and 4 must differ.
  int others = 0;
  for (auto const& file : std::filesystem::directory_iterator(folder))
    if (file.path().extension() == ".png") others += QImage(QString::fromStdString(file.path().string())) != picture;
  EXPECT_EQ(others, core.getFrameBuffer().getElementCount() - 1);
}

// Finds the controls by their visible texts, uses them by hand and reads the core's settings
// afterwards. A changed label or layout breaks the search, not only a changed function.
TEST_F(FrameBufferWindow, ItsControlsChangeWhatTheyName) {
  ASSERT_NO_FATAL_FAILURE(openStillLife(1));
  getWindow().open(2);
  VfbUser(getWindow()).start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(waitForEnd());
  host->Pump();
  ISettings& settings = getNubrixPlugin()->globalSession->core->getSettings();

  // A slider, by the label beside it: a quarter of the way from 2000 to 12000 K
  auto* const label = find<QLabel>("White balance");
  ASSERT_TRUE(label);
  // Several sliders share the parent. The right one is in the same row, with its centre less than
  // 4 pixels above or below that of the label.
  for (QSlider* const slider : label->parentWidget()->findChildren<QSlider*>())
    if (std::abs(slider->geometry().center().y() - label->geometry().center().y()) < 4)
      slider->setValue(slider->maximum() / 4);
  // 2000 + (12000 - 2000) / 4 = 4500. The comparison is exact, so the slider's steps must reach
  // this value.
  EXPECT_EQ(settings.get(Setting::WhiteBalance).toFloat(), 4500);

  // A point in the curve of one colour
  auto* const red = find<QPushButton>("Red");
  ASSERT_TRUE(red);
  red->click();
  // Found by its index in the layout, so another order of the items there breaks this.
  QWidget* const curve = red->parentWidget()->layout()->itemAt(1)->widget();
  Hand::Click(*curve, curve->width() / 2, curve->height() / 4);
  auto const countPoints = [&](int channel) { return int(settings.get(channel).toVec2Array().size()); };
  // The click adds one point to the two ends of the curve. That the other channel has fewer than 3
  // shows that only the chosen colour was edited.
  EXPECT_EQ(countPoints(Setting::Curve1), 3);
  EXPECT_LT(countPoints(Setting::Curve0), 3);

  // A region lies where it was drawn.
  find<QPushButton>("Region")->click();
  QWidget& canvas = *findCanvas();
  // A rectangle of 90 by 40 canvas pixels near the middle, from 60 left and 50 above it to 30
  // right and 10 above it.
  Kestal::Pixel const from{canvas.width() / 2 - 60, canvas.height() / 2 - 50}, to{from.x + 90, from.y + 40};
  Hand::Press(canvas, from.x, from.y);
  Hand::Move(canvas, to.x, to.y);
  Hand::Release(canvas, to.x, to.y);
  Kestal::Nubrix::Property const regions = settings.get(Setting::RenderRegions);
  auto const corners = regions.toVec2Array();
  ASSERT_EQ(corners.size(), 4);
  // Regions are stored as fractions of the picture, corner after corner around the rectangle.
  // Corners 0 and 2 are therefore opposite: where the button was pressed and where it was
  // released.
  for (auto const& [corner, place] : {std::pair(corners[0], from), std::pair(corners[2], to)}) {
    auto const pixel = getWindow().findPixel(place);
    ASSERT_TRUE(pixel);
    // The tolerance covers the step from a position between pixels to a whole pixel.
    EXPECT_NEAR(corner.x * WIDTH, pixel->x, 1.5);
    EXPECT_NEAR(corner.y * HEIGHT, pixel->y, 1.5);
  }

  // The menu beside "Render"
  std::string const missing = (folder / "missing.nbxr").string();
  Kestal::Wx::FileDialogScript::get().answer({Kestal::Io::Path(Kestal::String::fromUtf8(missing))});
  // Drops earlier output, so that the lines taken below come from this action alone.
  ClearConsole();
  for (QAction* const action : findCanvas()->window()->findChildren<QAction*>())
    if (action->text() == "Resume from file…") action->trigger();
  std::vector<std::string> const said = takeLines();
  // Fatal, because the next check reads the first line.
  ASSERT_EQ(said.size(), 1u);
  EXPECT_TRUE(said[0].starts_with(missing + " cannot be resumed")) << said[0];
}

// The preferences limit its disk space: the oldest pictures make room.
TEST_F(FrameBufferWindow, TheHistoryKeepsTheLatestPictures) {
  ASSERT_NO_FATAL_FAILURE(openStillLife(1));
  // Set before the window opens and the render starts.
  WorldPreferences(RenderVP::PLUGIN_ID)->SetBool(GlobalPreferences::VfbHistory, true);
  std::filesystem::path const history =
      std::filesystem::path(Ui::getApplicationContext()->getDataDirectory().nativeStr().toUtf8()) / "history";
  std::filesystem::create_directories(history);
  // Its name carries an early date, which makes it the oldest entry and lets the test recognise it
  // in the list.
  std::filesystem::path const old = history / "2001-01-01 00.00.00.nbxr";
  std::ofstream(old) << "";
  // The size counts 1 TiB, which has to exceed the limit for the history. The cast is needed,
  // since 1 << 40 does not fit an int.
  std::filesystem::resize_file(old, uintmax_t(1) << 40);  // takes no room, since nothing is in it
  getWindow().open(2);
  auto* const list = findCanvas()->window()->findChild<QListWidget*>();
  ASSERT_TRUE(list);
  EXPECT_EQ(list->count(), 1);
  VfbUser(getWindow()).start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(waitForEnd());
  // The list has one entry before and after, so the count alone cannot show the change. The text
  // tells whether the entry is still the old one.
  EXPECT_TRUE(host->PumpUntil([&] { return list->count() != 1 || !list->item(0)->text().startsWith("2001"); },
                              LONGEST_WAIT_MS));
  EXPECT_EQ(list->count(), 1);
  // The file has to go as well, not only its entry in the list.
  EXPECT_FALSE(std::filesystem::exists(old));
}

// In the window of its own: every control changes its setting, and shows what it is.
TEST_F(FrameBufferWindow, ColorMappingHasTheSameSettings) {
  ASSERT_NO_FATAL_FAILURE(openStillLife(1));
  VfbUser(getWindow()).start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(waitForEnd());
  ASSERT_TRUE(CallCommand(CommandId::ColorMapping));
  host->Pump();
  DialogDriver user = HostScript::Get().Find(CommandId::ColorMapping);
  ASSERT_TRUE(user);
  SynchronizedSettings& settings = *getNubrixPlugin()->globalSession->settings;
  int used = 0;
  // Walks the table that links settings to controls of the dialog. Properties without a control
  // are skipped, and so are controls that are disabled when their turn comes.
  for (PostProcessPropertyInfo const& info : PostProcessPropertyInfo::getProperties()) {
    if (info.dialogId <= 0 || !user.Enabled(info.dialogId)) continue;
    SCOPED_TRACE(info.coreId);
    if (info.type == PropertyType::Bool) {
      // Read before the press, so the check holds whatever the default is.
      bool const former = settings.get(info.coreId).toBool();
      EXPECT_TRUE(user.Press(info.dialogId));
      EXPECT_EQ(settings.get(info.coreId).toBool(), !former);
      ++used;
    } else if (info.type == PropertyType::Float) {
      PropertyDescriptor const& range = *PropertyDescriptor::get(info.coreId);
      // A quarter of the way up the range: from -2 to 2 that is -1.
      float const smallest = range.minimum.toFloat(), value = smallest + (range.maximum.toFloat() - smallest) / 4;
      EXPECT_TRUE(user.Set(info.dialogId, Float(value)));
      // Allows for rounding by the control: 1 percent of the value plus 0.01, the latter for
      // values near zero. For 100 that is 1.01.
      EXPECT_NEAR(settings.get(info.coreId).toFloat(), value, std::abs(value) * 0.01 + 0.01);
      // The dialog has to show the new value too, not only pass it on.
      EXPECT_NEAR(user.Value(info.dialogId).GetFloat(), value, std::abs(value) * 0.01 + 0.01);
      ++used;
    }
  }
  // The loop passes without a check if it skips all controls; this count rules that out.
  EXPECT_GT(used, 20);
}

// At any zoom from 1 up, the pixel under the pointer is that of the saved picture.
TEST_F(FrameBufferWindow, ShowsThePixelsThatAreSaved) {
  ASSERT_NO_FATAL_FAILURE(openStillLife(2));
  getWindow().open(2);
  VfbUser user(getWindow());
  user.start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(waitForEnd());
  // Saves the picture through both dialogs and reads it back. The answers are set anew for each
  // call, before the save that asks for them.
  auto const save = [&](char const* name) {
    std::string const file = (folder / name).string();
    Kestal::Wx::FileDialogScript::get().answer({Kestal::Io::Path(Kestal::String::fromUtf8(file))});
    HostScript::Get().OnDialog("Image save", [](DialogDriver& dialog) { dialog.Press(1); });
    user.save(-1);
    WxFrameBuffer::getInstance()->finishSaving();
    return QImage(QString::fromStdString(file));
  };
  // Saved before the effects are switched on, for comparison.
  QImage const plain = save("plain.png");
  IRenderingCore& core = *getNubrixPlugin()->globalSession->core;
  core.getSettings().set(Setting::BloomGlare, true);
  core.getSettings().set(Setting::BloomThreshold, 0.8f);
  core.getSettings().set(Setting::Vignette, 1.f);
  // The render is finished, so the changed effects have to be applied to the picture it left.
  core.reapplyPostProcessing();

  QImage const saved = save("saved.png");
  // The loop below uses pixels of the render as coordinates in the saved file, which needs equal
  // sizes.
  ASSERT_EQ(saved.size(), QSize(WIDTH, HEIGHT));
  // The vignette darkens the corners: a grey of 100 near the corner must fall below 95.
  EXPECT_LT(qGray(saved.pixel(2, 2)), qGray(plain.pixel(2, 2)) * 0.95) << "the effects are saved, too";

  QWidget* const canvas = findCanvas();
  ASSERT_TRUE(canvas);
  double zoom = 1;
  // Each factor is applied on top of the zoom before, which gives 1, 1.7, 5.1 and 10.2.
  for (float const factor : {1.f, 1.7f, 3.f, 2.f}) {
    zoom *= factor;
    user.zoom({0.4f, 0.6f}, factor);
    // Declared outside the condition, so the message can name the deviation of the last attempt.
    int worst = 0;
    // The canvas may need some turns of the loop to draw the new zoom, so it is photographed again
    // until it matches.
    bool const isSame = host->PumpUntil(
        [&] {
          QImage const shown = canvas->grab().toImage();
          worst = 0;
          int const middleX = shown.width() / 2, middleY = shown.height() / 2;
          // Compares 40 rows of 42 places around the middle of the canvas, 1680 in all. Those
          // beside the picture have no pixel and are skipped.
          for (int dy = -140; dy < 140; dy += 7)
            for (int dx = -230; dx < 230; dx += 11) {
              auto const pixel = getWindow().findPixel({middleX + dx, middleY + dy});
              if (!pixel) continue;
              QColor const a = shown.pixelColor(middleX + dx, middleY + dy), b = saved.pixelColor(pixel->x, pixel->y);
              for (int const difference : {a.red() - b.red(), a.green() - b.green(), a.blue() - b.blue()})
                worst = std::max(worst, std::abs(difference));
            }
          // Up to 2 of 255 levels per channel are allowed for rounding.
          return worst <= 2;
        },
        LONGEST_WAIT_MS);
    EXPECT_TRUE(isSame) << "at a zoom of " << zoom << " a pixel is off by " << worst;
  }
}

// Renders of the window get an entry in the host's picture viewer; colour mapping puts another picture into its place.
TEST_F(FrameBufferWindow, ItsRendersAreInThePictureViewer) {
  ASSERT_NO_FATAL_FAILURE(openStillLife(1));
  constexpr Int32 FIRST_FRAME = 5017, LAST_FRAME = 5018, FRAME_STEP = 5081;
  RenderData& settings = *document->GetActiveRenderData();
  // Times are fractions of a second, so the range runs from 0/25 to 1/25.
  settings.SetParameter(DescID(FIRST_FRAME), GeData(BaseTime(0, 25)));
  settings.SetParameter(DescID(LAST_FRAME), GeData(BaseTime(1, 25)));
  settings.SetParameter(DescID(FRAME_STEP), GeData(Int32(0)));

  PictureViewer& viewer = *CreatePictureViewer(-2);
  // The window's entries are expected behind this one. Counting from it leaves out what the viewer
  // held before.
  BaseList2D* const marker = viewer.OpenRendering("marker", 1, 0, 0, {});
  // Collected anew for each use, since a replaced picture may be another node and an old pointer
  // would no longer hold.
  auto const getEntries = [&] {
    std::vector<BaseList2D*> entries;
    for (BaseList2D* entry = marker->GetNext(); entry; entry = entry->GetNext()) entries.push_back(entry);
    return entries;
  };
  VfbUser(getWindow()).start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(waitForEnd());
  ASSERT_EQ(getEntries().size(), 1u);
  int const brightness = measureBrightness(getEntries()[0]);
  // From 0 the brightness could not fall, and the check below would wait in vain.
  EXPECT_GT(brightness, 0);

  getNubrixPlugin()->globalSession->settings->set(Setting::Exposure, -3.f);
  ColorMappingDialog::reloadPostProcessData();
  // An exposure of -3 leaves an eighth of the light. Half the brightness is a loose bound, as the
  // shown values need not be linear.
  EXPECT_TRUE(host->PumpUntil([&] { return measureBrightness(getEntries()[0]) < brightness / 2; }, LONGEST_WAIT_MS));
  EXPECT_EQ(getEntries().size(), 1u);

  // Animations keep their frames: the other picture stands behind them.
  MultipassBitmap* frame = MultipassBitmap::Alloc(8, 8, ColourMode::RgbaFloat);
  // Gives the first entry a second frame, as an animation would. The bitmap belongs to the test,
  // which frees it once the rendering has ended.
  viewer.EndRendering(viewer.BeginRendering(getEntries()[0], frame, "", {}, 1, {}), 1);
  MultipassBitmap::Free(frame);
  getNubrixPlugin()->globalSession->settings->set(Setting::Exposure, -4.f);
  ColorMappingDialog::reloadPostProcessData();
  // A picture that was on its way still has the former exposure.
  auto const isDarker = [&] {
    return getEntries().size() == 2 && measureBrightness(getEntries()[1]) < measureBrightness(getEntries()[0]);
  };
  ASSERT_TRUE(host->PumpUntil(isDarker, LONGEST_WAIT_MS));

  // They stay when the window shows an interactive render, which comes there only when the user wants it.
  int const darkened = measureBrightness(getEntries()[1]);
  VfbUser user(getWindow());
  user.start(IVfbCallbacks::Start::Interactive);
  RenderSession& session = *getNubrixPlugin()->globalSession;
  // The passes of the former render are forgotten by then.
  ASSERT_TRUE(host->PumpUntil(
      [&] { return session.interactiveHandler.isUpToDate() && session.core->getStats().getPassCount() > 0; },
      LONGEST_WAIT_MS));
  user.stop(true);
  ASSERT_TRUE(waitForEnd());
  getNubrixPlugin()->globalSession->settings->set(Setting::Exposure, 0.f);
  ColorMappingDialog::reloadPostProcessData();
  // Waits a second for a change that must not come. The result is ignored on purpose: running out
  // of time is the good case, and the next line decides.
  host->PumpUntil([&] { return measureBrightness(getEntries()[1]) != darkened; }, 1000);
  EXPECT_EQ(measureBrightness(getEntries()[1]), darkened);
  user.duplicate(-1);
  ASSERT_EQ(getEntries().size(), 3u);
  // The copy has the present exposure of 0, the entry before it still has -4.
  EXPECT_GT(measureBrightness(getEntries()[2]), darkened);

  // What the user has deleted does not come back.
  BaseList2D* entry = getEntries()[0];
  // Taken out of the list before it is freed. The clearing that follows must succeed although one
  // of the window's entries is gone.
  entry->Remove();
  BaseList2D::Free(entry);
  EXPECT_TRUE(PictureViewerUtils::clearRenders());
}

// Until then it follows the colours of its document. What the user made of it in Colour Mapping stays.
TEST_F(FrameBufferWindow, AFinishedPictureIsAsItWasOnceAnotherRenderBegins) {
  ASSERT_NO_FATAL_FAILURE(openStillLife(1));
  PictureViewer& viewer = *CreatePictureViewer(-2);
  BaseList2D* const marker = viewer.OpenRendering("marker", 1, 0, 0, {});
  // Counts from the marker, with 0 as the oldest render. Later renders are appended, so an entry
  // keeps its index.
  auto const getBrightness = [&](int entry) {
    BaseList2D* node = marker->GetNext();
    while (node && entry-- > 0) node = node->GetNext();
    return measureBrightness(node);
  };
  auto const render = [&] {
    VfbUser(getWindow()).start(IVfbCallbacks::Start::Render);
    return waitForEnd();
  };
  BaseList2D* const settings = RenderVP::find(document);
  // Edits the document, as in the render settings. The dialog used further down edits the same
  // value from the other side, and the two must have different effects on a finished picture.
  auto const expose = [&](Float stops) {
    document->UserSetParameter(settings, DescID(RenderParameters::Exposure), stops);
  };
  ASSERT_TRUE(render());
  int const finished = getBrightness(0);
  // Edited twice, so what returns later must be the picture as it was finished, not the one before
  // the last edit.
  for (Float const stops : {-3, -4}) {
    expose(stops);
    ASSERT_TRUE(host->PumpUntil([&] { return getBrightness(0) < finished / 2; }, LONGEST_WAIT_MS));
  }
  ASSERT_TRUE(render());
  // The second render begins, and the first picture drops the exposures it followed.
  EXPECT_TRUE(host->PumpUntil([&] { return getBrightness(0) == finished; }, LONGEST_WAIT_MS));
  int const dark = getBrightness(1);
  EXPECT_LT(dark, finished / 2);
  // The latest picture, entry 1, is now the one that follows the document.
  expose(-6);
  ASSERT_TRUE(host->PumpUntil([&] { return getBrightness(1) < dark; }, LONGEST_WAIT_MS));

  ASSERT_TRUE(CallCommand(CommandId::ColorMapping));
  host->Pump();
  DialogDriver user = HostScript::Get().Find(CommandId::ColorMapping);
  // Looks up the exposure's control in the table. The braces keep the if and else inside the macro
  // apart from the if before it.
  for (PostProcessPropertyInfo const& info : PostProcessPropertyInfo::getProperties())
    if (info.coreId == Setting::Exposure && info.dialogId > 0) { ASSERT_TRUE(user.Set(info.dialogId, -1.0)); }
  ASSERT_TRUE(host->PumpUntil([&] { return getBrightness(1) > dark * 2; }, LONGEST_WAIT_MS));
  int const chosen = getBrightness(1);
  expose(-4);
  ASSERT_TRUE(host->PumpUntil([&] { return getBrightness(1) < chosen / 2; }, LONGEST_WAIT_MS));
  ASSERT_TRUE(render());
  // Back to the exposure of -1 chosen in the dialog: neither the -4 it was rendered with nor the
  // -4 set in the document afterwards.
  EXPECT_TRUE(host->PumpUntil([&] { return getBrightness(1) == chosen; }, LONGEST_WAIT_MS));
}

// Its settings were already replaced by then.
TEST_F(FrameBufferWindow, ARenderThatIsStoppedAtOnceLeavesAPictureThatFollowsItsSettings) {
  ASSERT_NO_FATAL_FAILURE(openStillLife(1));
  VfbUser user(getWindow());
  user.start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(waitForEnd());
  RenderSession& session = *getNubrixPlugin()->globalSession;
  // Sums the green of the middle row. The upper bound of the area is exclusive, so the image has
  // one row of WIDTH pixels.
  auto const getBrightness = [&] {
    auto const image =
        session.core->getFrameBuffer().getImage(-1, {{0, HEIGHT / 2}, {WIDTH, HEIGHT / 2 + 1}}, AS_SHOWN);
    return std::accumulate(image.data(), image.data() + WIDTH, 0.f,
                           [](float sum, auto& pixel) { return sum + pixel.g; });
  };
  auto const getStored = [&] {
    return RenderVP::find(document)->GetDataInstance()->GetFloat(RenderParameters::Exposure);
  };
  float const bright = getBrightness();
  session.settings->set(Setting::Exposure, -4.f);
  // An exposure of -4 leaves a sixteenth of the light, safely below an eighth. The document must
  // have the value too before the next render starts from it.
  ASSERT_TRUE(host->PumpUntil([&] { return getBrightness() < bright / 8 && getStored() == -4; }, LONGEST_WAIT_MS));

  using Phase = RenderSession::RenderCallbackPhase;
  // Atomic, since the callback may run on another thread. It is declared before the callback's
  // handle and so outlives it.
  std::atomic<bool> hasEnded = false;
  auto const stopAtOnce = session.addRenderCallback([&](RenderSession&, float, Phase phase) {
    // Cancels at the earliest phase, before the new render has a picture of its own.
    if (phase == Phase::SequenceStarted) Interface::cancelRendering({});
    if (phase == Phase::SequenceEnded) hasEnded = true;
  });
  user.start(IVfbCallbacks::Start::Interactive);
  ASSERT_TRUE(host->PumpUntil([&] { return hasEnded && !Interface::getRunningState(); }, LONGEST_WAIT_MS));
  EXPECT_LT(getBrightness(), bright / 8) << "the former picture stays";
  EXPECT_EQ(session.settings->get(Setting::Exposure).toFloat(), -4);
  session.settings->set(Setting::Exposure, 0.f);
  // An empty picture would have been dark as well. Only light that comes back shows that the
  // former one is still there and still follows its settings.
  EXPECT_TRUE(host->PumpUntil([&] { return getBrightness() > bright / 2 && getStored() == 0; }, LONGEST_WAIT_MS));
}

TEST_F(FrameBufferWindow, ItsEditsCanBeUndone) {
  ASSERT_NO_FATAL_FAILURE(openStillLife(1));
  VfbUser(getWindow()).start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(waitForEnd());
  // A reference to the live container, not a copy, so the conditions below see later changes.
  BaseContainer const& stored = *RenderVP::find(document)->GetDataInstance();
  getNubrixPlugin()->globalSession->settings->set(Setting::Exposure, -2.f);
  // Undo can only take back what has reached the document.
  ASSERT_TRUE(host->PumpUntil([&] { return stored.GetFloat(RenderParameters::Exposure) == -2; }, LONGEST_WAIT_MS));
  ASSERT_TRUE(document->Undo());
  EXPECT_TRUE(waitForShown(Setting::Exposure, 0));
  EXPECT_EQ(stored.GetFloat(RenderParameters::Exposure), 0);

  // Also those of the camera's exposure
  getNubrixPlugin()->globalSession->settings->set(Setting::Iso, 800.f);
  ASSERT_TRUE(host->PumpUntil([&] { return stored.GetFloat(RenderParameters::Iso) == 800; }, LONGEST_WAIT_MS));
  EXPECT_TRUE(waitForShown(Setting::Iso, 800));
  ASSERT_TRUE(document->Undo());
  // 200 is the value from before the edit.
  EXPECT_TRUE(waitForShown(Setting::Iso, 200));
}

// The render begins with a copy of the document.
TEST_F(FrameBufferWindow, EditsWhileARenderBeginsAreKept) {
  ASSERT_NO_FATAL_FAILURE(openStillLife(1));
  RenderSession& session = *getNubrixPlugin()->globalSession;
  // hasBegun tells the test that the render stands at its start; isEdited lets it go on.
  std::atomic<bool> hasBegun = false, isEdited = false;
  auto const wait = session.addRenderCallback([&](RenderSession&, float, RenderSession::RenderCallbackPhase phase) {
    if (phase != RenderSession::RenderCallbackPhase::SequenceStarted) return;
    hasBegun = true;
    // Holds the render here until the flag changes, and returns at once if it already has. This
    // relies on the callback running beside the main thread, which has to make the edit meanwhile.
    isEdited.wait(false);
  });
  VfbUser user(getWindow());
  user.start(IVfbCallbacks::Start::Interactive);
  // Only noted for now: leaving the test here would leave the callback waiting for a flag that
  // nobody sets. It is asserted after the release.
  bool const isReached = host->PumpUntil([&] { return hasBegun.load(); }, LONGEST_WAIT_MS);
  BaseVideoPost* const renderer = RenderVP::find(document);
  renderer->SetParameter(DescID(RenderParameters::Exposure), GeData(-2.), DESCFLAGS_SET::UserInteraction);
  EventAdd();
  // The value is set before the notification, since the waiting side looks at the value again when
  // it wakes.
  isEdited = true;
  isEdited.notify_all();
  ASSERT_TRUE(isReached);
  EXPECT_TRUE(waitForPicture());
  EXPECT_TRUE(waitForShown(Setting::Exposure, -2));
  EXPECT_EQ(renderer->GetDataInstance()->GetFloat(RenderParameters::Exposure), -2);
}

// Each edit of the scene has the render read its copy of the document anew.
TEST_F(FrameBufferWindow, EditsOfDocumentAndWindowInTurnsAreKept) {
  ASSERT_NO_FATAL_FAILURE(openStillLife(1));
  BaseObject& camera = *document->FindObject("Camera");
  BaseTag& tag = *camera.MakeTag(TagType::Camera);
  // With this the camera tag holds the vignette, while exposure and contrast stay with the
  // renderer. The edits therefore go to two places.
  tag.SetParameter(DescID(CameraTagParameter::OverrideVignette), GeData(true));
  BaseVideoPost& renderer = *RenderVP::find(document);
  // Stored values are cast to float, the type of the window's settings, so they can be compared
  // exactly.
  auto const getStored = [](BaseList2D& node, Int32 id) { return float(node.GetDataInstance()->GetFloat(id)); };
  VfbUser(getWindow()).start(IVfbCallbacks::Start::Interactive);
  ASSERT_TRUE(waitForPicture());
  ISettings& window = *getNubrixPlugin()->globalSession->settings;

  for (int i = 1; i <= 8; ++i) {
    SCOPED_TRACE(i);
    // Multiples of powers of two, which a float holds exactly. For i = 3 they are -0.75, 0.1875
    // and 1.375.
    float const exposure = -0.25f * float(i), vignette = 0.0625f * float(i), contrast = 1 + 0.125f * float(i);
    // The edit of the scene that makes the render read the document again, while the settings
    // below are changed.
    camera.SetAbsPos(camera.GetAbsPos() + Vector(1, 0, 0));
    EventAdd();
    // 1, 2, 3 and 0 turns, then the same again.
    for (int turns = i % 4; turns--;) host->Pump();  // the update is somewhere else each time
    // Odd rounds set exposure and vignette in the window and contrast in the document, even rounds
    // the other way round. So both sides have an edit to keep in each round.
    bool const inWindow = i % 2;
    if (inWindow) {
      window.set(Setting::Exposure, exposure);
      window.set(Setting::Vignette, vignette);
      renderer.SetParameter(DescID(RenderParameters::Contrast), GeData(contrast));
    } else {
      renderer.SetParameter(DescID(RenderParameters::Exposure), GeData(exposure));
      tag.SetParameter(DescID(CameraTagParameter::Vignette), GeData(vignette));
      window.set(Setting::Contrast, contrast);
    }
    EventAdd();
    ASSERT_TRUE(waitForShown(Setting::Exposure, exposure));
    ASSERT_TRUE(waitForShown(Setting::Vignette, vignette));
    ASSERT_TRUE(waitForShown(Setting::Contrast, contrast));
    ASSERT_TRUE(waitForPicture());
    ASSERT_EQ(getStored(renderer, RenderParameters::Exposure), exposure);
    ASSERT_EQ(getStored(renderer, RenderParameters::Contrast), contrast);
    ASSERT_EQ(getStored(tag, CameraTagParameter::Vignette), vignette);
    ASSERT_EQ(getStored(renderer, RenderParameters::Vignette), 0) << "the camera has its own";
    // Asked once more after the picture is done, in case the re-read document has put back an
    // older value.
    ASSERT_EQ(window.get(Setting::Exposure).toFloat(), exposure);
  }
}

TEST_F(FrameBufferWindow, SaysWhenTheDocumentWasClosed) {
  auto const saysSo = [] {
    auto const labels = findCanvas()->window()->findChildren<QLabel*>();
    return std::ranges::any_of(labels, [](QLabel* each) { return each->text().contains("Document was closed"); });
  };
  // The window is opened on its own here, before the test has loaded a document.
  ASSERT_TRUE(WxFrameBuffer::getInstance()->open());
  EXPECT_FALSE(saysSo()) << "before the first render";
  ASSERT_NO_FATAL_FAILURE(openStillLife(1));
  VfbUser(getWindow()).start(IVfbCallbacks::Start::Render);
  EXPECT_FALSE(saysSo());
  ASSERT_TRUE(waitForEnd());
  host->Pump();
  EXPECT_FALSE(saysSo());
  InsertDocument(BaseDocument::Alloc());  // the host always has one
  // The pointer is invalid from here on, and nothing below uses it.
  KillDocument(document);
  EventAdd();
  EXPECT_TRUE(host->PumpUntil(saysSo, LONGEST_WAIT_MS));
}

TEST_F(FrameBufferWindow, ARightClickFocusesTheCameraInOneStep) {
  ASSERT_NO_FATAL_FAILURE(openStillLife(1));
  VfbUser user(getWindow());
  user.start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(waitForEnd());
  BaseObject& camera = *document->FindObject("Camera");
  auto const getFocus = [&] {
    GeData value;
    camera.GetParameter(DescID(HostCamera::FocusDistance), value);
    return value.GetFloat();
  };
  Float const former = getFocus();
  constexpr Int32 FOCUS_DISTANCE = 900001;
  // Stands for the person's choice in the popup, so it must be ready before the click opens the
  // menu.
  HostScript::Get().Answer(Ask::Popup, FOCUS_DISTANCE);
  // The hit is handed over directly, with a depth of its own, so the result does not depend on the
  // scene.
  user.pick({.depth = 81, .isDepthValid = true}, MouseButton::Secondary);
  EXPECT_EQ(getFocus(), 81);
  // A single undo must bring back the former distance.
  EXPECT_TRUE(document->Undo());
  EXPECT_EQ(getFocus(), former);
}

// By the window's button and by the command.
TEST_F(FrameBufferWindow, StatesThatCannotBeSavedAreNamedAndLeaveTheFormerOne) {
  // Writing beyond the file size limit raises this signal, which ends the process by default.
  // Ignored, it lets the write fail with an error instead.
  signal(SIGXFSZ, SIG_IGN);
  ASSERT_NO_FATAL_FAILURE(openStillLife(1));
  getWindow().open(2);
  VfbUser(getWindow()).start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(waitForEnd());
  std::string const former = "the state of yesterday";
  // The temporary stream closes at the end of the statement, so the text is on disk before the
  // first attempt.
  std::ofstream(folder / "state.nbxr") << former;
  for (bool const byCommand : {false, true})
    for (char const* const name : {"state.nbxr", "missing/state.nbxr", "state.nbxr/below.nbxr"}) {
      SCOPED_TRACE(name);
      std::string const file = (folder / name).string();
      ClearConsole();
      if (byCommand)
        HostScript::Get().Answer(Ask::File, Filename(file.c_str()));
      else
        Kestal::Wx::FileDialogScript::get().answer({Kestal::Io::Path(Kestal::String::fromUtf8(file))});

      // The process may write no more than some bytes: the disk is full.
      rlimit unlimited{};
      getrlimit(RLIMIT_FSIZE, &unlimited);
      // Only the soft limit is lowered. An ordinary process could not raise the hard one again.
      rlimit const full{10000, unlimited.rlim_max};
      setrlimit(RLIMIT_FSIZE, &full);
      if (byCommand)
        CallCommand(CommandId::SaveRenderState);
      else
        VfbUser(getWindow()).dump();
      // The limit has to last until saving is over; lifted earlier, it might let the write
      // succeed.
      WxFrameBuffer::getInstance()->finishSaving();
      setrlimit(RLIMIT_FSIZE, &unlimited);

      EXPECT_EQ(takeLines(), std::vector<std::string>{"Failed to create file " + file});
      std::ostringstream kept;
      kept << std::ifstream(folder / "state.nbxr").rdbuf();
      // Holds after each of the six attempts, so a failed save must not have emptied or cut the
      // existing file.
      EXPECT_EQ(kept.str(), former);
    }
}

// What a region leaves black in a film must not come from another frame, nor from another document.
TEST_F(FrameBufferWindow, ARegionLeavesTheRestOfItsOwnPictureOnly) {
  ASSERT_NO_FATAL_FAILURE(openSmall(SOURCE_DIR "/examples/lightmix.json", 1));
  ISettings& settings = *getNubrixPlugin()->globalSession->settings;
  auto const render = [&] {
    VfbUser(getWindow()).start(IVfbCallbacks::Start::Render);
    return waitForEnd();
  };
  // Of the ground in front, which the region at the left does not reach
  auto const getRest = [&] {
    IFrameBuffer const& frame = getNubrixPlugin()->globalSession->core->getFrameBuffer();
    return frame.getImage(-1, {{WIDTH - 40, 60}, {WIDTH - 39, 61}}, LIGHT_ALONE)(0, 0).g;
  };
  ASSERT_TRUE(render());
  float const rest = getRest();
  EXPECT_GT(rest, 0);
  // The left half of the picture, as fractions of its size.
  settings.set(Setting::RenderRegions, Kestal::Stack<Kestal::Vector2>{{0, 0}, {0.5f, 0}, {0.5f, 1}, {0, 1}});
  settings.set(Setting::RenderRegionsOn, true);
  BaseContainer const& stored = *RenderVP::find(document)->GetDataInstance();
  // The next render starts from the document, so the region has to be stored there first.
  ASSERT_TRUE(host->PumpUntil([&] { return stored.GetBool(RenderParameters::RenderRegionsOn); }, LONGEST_WAIT_MS));
  ASSERT_TRUE(render());
  // The same single picture is rendered again, so outside the region the former result stays.
  EXPECT_EQ(getRest(), rest);

  RenderData& output = *document->GetActiveRenderData();
  output.SetParameter(DescID(RenderSettingsParameter::FrameSequence), GeData(Int32(0)));
  output.SetParameter(DescID(RenderSettingsParameter::FirstFrame), GeData(BaseTime(0, 25)));
  output.SetParameter(DescID(RenderSettingsParameter::LastFrame), GeData(BaseTime(1, 25)));
  ASSERT_TRUE(render());
  // Now two frames are rendered in a row. The rest of the last one must be black, not left over
  // from the frame or the render before.
  EXPECT_EQ(getRest(), 0);
}
