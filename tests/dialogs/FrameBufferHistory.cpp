// Pictures that the frame buffer keeps, each with its colours and its light mix.
#include <QListWidget>
#include <QPushButton>
#include <filesystem>
#include <fstream>

#include "FrameBufferTest.h"
#include "cinema/WorldContainer.h"
#include "gui/GlobalPreferences.h"
#include "gui/multipass/passes/LightSelectParameters.h"
#include "nubrixui/Ui.h"
#include "plugin/PluginIds.h"

namespace {

// These tests fill the list of kept pictures, choose a row and press a button, then compare three
// things: the session's settings, the light measured in the window, and the look stored in the
// document. Show brings a kept picture and its look into the window and leaves the document alone,
// while Use look writes exposure and mix into the document. The list has the newest picture in row
// 0. Pictures are kept in the background, so a test waits for the count before it relies on a row.
class FrameBufferHistory : public FrameBufferWindow {
 protected:
  void SetUp() override {
    FrameBufferWindow::SetUp();
    WorldPreferences(RenderVP::PLUGIN_ID)->SetBool(GlobalPreferences::VfbHistory, true);
  }
  static ISettings& getSettings() { return *getNubrixPlugin()->globalSession->settings; }
  // The two lamps stay at 1 and only the third value, for all other lights, changes; getMix reads
  // the same one.
  static void mix(float rest) { getSettings().set(Setting::LightMixIntensity, Kestal::Stack<float>{1, 1, rest}); }
  static float getMix() {
    Kestal::Nubrix::Property const stored = getSettings().get(Setting::LightMixIntensity);
    // Without three values there is no mix to speak of, and -1 equals none of the mixes that the
    // tests wait for.
    return stored.toFloatArray().size() == 3 ? stored.toFloatArray()[2] : -1;
  }
  // Exposure and mix of the document
  std::pair<Float, Float> getLook() {
    // The look lies in two places: the exposure in the render settings, the mix of the other
    // lights in the scene hook. A mix that was not stored counts as 1.
    BaseContainer const& rest = *document->FindSceneHook(HiddenType::PassesHook)->GetDataInstance();
    return {RenderVP::find(document)->GetDataInstance()->GetFloat(RenderParameters::Exposure),
            rest.GetFloat(Multipass::LightSelectParameter::Intensity, 1)};
  }
  void press(char const* button) {
    // A failure here ends only this function, and the caller goes on. The text must be that of a
    // button in the open window.
    ASSERT_TRUE(host->PumpUntil([&] { return find<QPushButton>(button)->isEnabled(); }, LONGEST_WAIT_MS)) << button;
    find<QPushButton>(button)->click();
  }
};

}

TEST_F(FrameBufferHistory, TwoLooksCanBeComparedAndTheDocumentTakesOne) {
  ASSERT_NO_FATAL_FAILURE(openSmall(SOURCE_DIR "/examples/lightmix.json", 4));
  getWindow().open(2);
  auto* const list = findCanvas()->window()->findChild<QListWidget*>();
  auto const waitForCount = [&](int count) {
    return host->PumpUntil([&] { return list->count() == count; }, LONGEST_WAIT_MS);
  };
  // Light is measured in the loop below and later tells which of the pictures is in the window.
  struct {
    float exposure, mix;
    double light;
  } looks[] = {{0, 1, 0}, {-1, 0.5f, 0}, {1, 2, 0}};
  for (auto& look : looks) {
    getSettings().set(Setting::Exposure, look.exposure);
    // The first look leaves the mix untouched, which the document reports as 1.
    if (look.mix != 1) mix(look.mix);
    std::pair<Float, Float> const wanted(look.exposure, look.mix);
    // The document takes the settings over in the event loop. A render started earlier could still
    // have the look before.
    ASSERT_TRUE(host->PumpUntil([&] { return getLook() == wanted; }, LONGEST_WAIT_MS));
    // The last one is a matter of colours alone.
    if (&look != &looks[2]) {
      // Looks 0 and 1 get a render each, so the list has 1 and then 2 entries. Look 2 only changes
      // the colours and mix of the second picture.
      VfbUser(getWindow()).start(IVfbCallbacks::Start::Render);
      ASSERT_TRUE(waitForEnd());
      ASSERT_TRUE(waitForCount(int(&look - looks) + 1));
    }
    look.light = measureLight();
  }
  // If the looks gave nearly the same light, the comparisons below could not tell them apart.
  ASSERT_GT(looks[2].light, looks[1].light * 1.5);
  std::pair<Float, Float> const kept = getLook();

  // The newest stands first. Whoever looks at another one finds the last one beside them; the document stays as it is.
  list->setCurrentRow(0);
  // Row 0 is the second render as it was made. The window has look 2 by now, which is in no entry
  // yet, so it is kept first and becomes the third.
  press("Show");
  ASSERT_TRUE(waitForCount(3));
  for (int const shown : {1, 0, 2, 1}) {
    SCOPED_TRACE(shown);
    // With three entries and the newest first, look 2 is in row 0, look 1 in row 1 and look 0 in
    // row 2. The round ends with look 1, and the steps below build on that.
    list->setCurrentRow(2 - shown);
    press("Show");
    auto const isShown = [&] {
      return getMix() == looks[shown].mix && std::abs(measureLight() - looks[shown].light) < 1e-6;
    };
    ASSERT_TRUE(host->PumpUntil(isShown, LONGEST_WAIT_MS)) << measureLight() << " instead of " << looks[shown].light;
    EXPECT_EQ(getSettings().get(Setting::Exposure).toFloat(), looks[shown].exposure);
    EXPECT_EQ(getLook(), kept);
  }
  // Going back and forth between kept pictures adds no entries.
  EXPECT_EQ(list->count(), 3);

  // A damaged file costs nothing.
  std::filesystem::path const history =
      std::filesystem::path(Ui::getApplicationContext()->getDataDirectory().nativeStr().toUtf8()) / "history";
  std::filesystem::path damaged;
  // The greatest file name belongs to the newest entry, the one in row 0.
  for (auto const& file : std::filesystem::directory_iterator(history))
    if (file.path().extension() == ".nbxr") damaged = std::max(damaged, file.path());
  // Writing into the file as it stands would reach the other one through the shared data. Once it
  // is removed, the text goes into a new file.
  std::filesystem::remove(damaged);  // it shares its samples with another one
  std::ofstream(damaged) << "no picture";
  list->setCurrentRow(0);
  press("Show");
  ASSERT_TRUE(
      host->PumpUntil([&] { return getWindow().getStatusText().toUtf8().find("cannot be read") != std::string::npos; },
                      LONGEST_WAIT_MS));
  // The picture that was there before the failed attempt is still shown.
  EXPECT_NEAR(measureLight(), looks[1].light, 1e-6);
  list->setCurrentRow(1);

  // An interactive render that waits for edits makes room.
  RenderVP::find(document)->SetParameter(DescID(RenderParameters::InteractivePassLimit), GeData(Int32(2)));
  VfbUser(getWindow()).start(IVfbCallbacks::Start::Interactive);
  ASSERT_TRUE(waitForPicture());
  ASSERT_TRUE(host->PumpUntil([&] { return find<QPushButton>("Show")->isEnabled(); }, LONGEST_WAIT_MS));
  press("Show");
  ASSERT_TRUE(host->PumpUntil([&] { return getMix() == looks[1].mix; }, LONGEST_WAIT_MS));
  // Showing a kept picture has ended the interactive render.
  EXPECT_TRUE(waitForEnd());
  EXPECT_NEAR(measureLight(), looks[1].light, 1e-6);

  // With what was made of it since
  getSettings().set(Setting::Exposure, -1.5f);
  press("Use look");
  EXPECT_EQ(getLook(), (std::pair<Float, Float>(-1.5, looks[1].mix)));
  EXPECT_EQ(getMix(), looks[1].mix);
  // Exposure and mix lie in different objects, yet a single undo must bring both back.
  ASSERT_TRUE(document->Undo());
  EXPECT_EQ(getLook(), kept) << "in one step";

  // A render that was not finished is kept before another picture takes its place.
  RenderVP::find(document)->SetParameter(DescID(RenderParameters::PassLimit), GeData(Int32(100000)));
  VfbUser(getWindow()).start(IVfbCallbacks::Start::Render);
  IFrameBuffer const& frame = getNubrixPlugin()->globalSession->core->getFrameBuffer();
  IStats const& stats = getNubrixPlugin()->globalSession->core->getStats();
  // There must be an image with at least one pass, or there would be nothing to keep.
  ASSERT_TRUE(host->PumpUntil([&] { return stats.getProgress() && frame.hasImage() && stats.getPassCount(); },
                              LONGEST_WAIT_MS));
  VfbUser(getWindow()).stop(true);
  ASSERT_TRUE(waitForEnd());
  // The count is taken after the stop and before Show, so the one more entry is the unfinished
  // picture.
  int const count = list->count();
  list->setCurrentRow(0);
  press("Show");
  EXPECT_TRUE(waitForCount(count + 1));
}

// Without opening it, and what was made of it since stands beside it.
TEST_F(FrameBufferHistory, ANewPictureGivesBackTheLookThatItWasRenderedWith) {
  ASSERT_NO_FATAL_FAILURE(openSmall(SOURCE_DIR "/examples/lightmix.json", 1));
  getWindow().open(2);
  auto* const list = findCanvas()->window()->findChild<QListWidget*>();
  VfbUser(getWindow()).start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(waitForEnd());
  ASSERT_TRUE(host->PumpUntil([&] { return list->count() == 1; }, LONGEST_WAIT_MS));
  // The edit changes only the look of the finished picture. The document then has the edited
  // exposure, while the kept entry has the rendered one.
  Float const rendered = getLook().first, edited = rendered - 2;
  getSettings().set(Setting::Exposure, float(edited));
  ASSERT_TRUE(host->PumpUntil([&] { return getLook().first == edited; }, LONGEST_WAIT_MS));
  // In the first round the list has one entry, so count - 1 is row 0. Using it puts the edited
  // look beside it as a second entry; from then on the edited one is row 0 and the rendered one
  // row 1, and the count stays at 2.
  for (Float const wanted : {rendered, edited, rendered}) {
    list->setCurrentRow(wanted == rendered ? list->count() - 1 : 0);  // the newest stands first
    press("Use look");
    EXPECT_EQ(getLook().first, wanted);
    ASSERT_TRUE(host->PumpUntil([&] { return list->count() == 2; }, LONGEST_WAIT_MS));
  }
  list->setCurrentRow(0);
  press("Show");  // after all that is still being kept
  ASSERT_TRUE(host->PumpUntil([&] { return getSettings().get(Setting::Exposure).toFloat() == float(edited); },
                              LONGEST_WAIT_MS));
  EXPECT_EQ(list->count(), 2);
}

// A bake leaves nothing of the mix in the document; what the lights have of it is no part of the look.
TEST_F(FrameBufferHistory, TheLookOfAPictureFromBeforeABakeHasTheMixOnce) {
  ASSERT_NO_FATAL_FAILURE(openSmall(SOURCE_DIR "/examples/lightmix.json", 8));
  getWindow().open(2);
  auto* const list = findCanvas()->window()->findChild<QListWidget*>();
  // Assertions that end a function need one without a result, so callers wrap this in
  // ASSERT_NO_FATAL_FAILURE. The end of the render is not enough, as the entry comes into the list
  // later.
  auto const render = [&] {
    int const count = list->count();
    VfbUser(getWindow()).start(IVfbCallbacks::Start::Render);
    ASSERT_TRUE(waitForEnd());
    ASSERT_TRUE(host->PumpUntil([&] { return list->count() > count; }, LONGEST_WAIT_MS));
  };
  auto const getFirstLamp = [] { return getSettings().get(Setting::LightMixIntensity).toFloatArray()[0]; };
  ASSERT_NO_FATAL_FAILURE(render());
  getSettings().set(Setting::LightMixIntensity, Kestal::Stack<float>{4, 1, 1});
  // The document takes over the mix here, so that the next render begins with 4 for the first
  // lamp.
  host->Pump();
  ASSERT_NO_FATAL_FAILURE(render());
  ASSERT_EQ(getFirstLamp(), 4);
  // Entries are added at the front, so the distance from the end stays the same. With 2 entries
  // now and 3 later, this picture is in row 3 - 2 = 1.
  int const older = list->count();  // the newest stands first
  double const mixed = measureLight(LIGHT_ALONE);
  auto const entries = findCanvas()->window()->findChildren<QAction*>();
  auto const bake = std::ranges::find_if(entries, [](QAction* each) { return each->text().startsWith("Bake"); });
  ASSERT_NE(bake, entries.end());
  (*bake)->trigger();
  ASSERT_NO_FATAL_FAILURE(render());
  // The factor of 4 is in the lamp now, so the mix starts again at 1 and the light stays as it
  // was, but for the noise of new samples.
  EXPECT_EQ(getFirstLamp(), 1);
  EXPECT_NEAR(measureLight(LIGHT_ALONE), mixed, mixed * 0.05);

  // From its file, then as it is shown
  for (bool const isShown : {false, true}) {
    SCOPED_TRACE(isShown);
    // In the first round the baked picture stays in the window and its mix stays 1. In the second
    // the old picture is shown, whose lamp is still the old one and needs its 4.
    list->setCurrentRow(list->count() - older);
    if (isShown) {
      press("Show");
      ASSERT_TRUE(host->PumpUntil([&] { return getFirstLamp() == 4; }, LONGEST_WAIT_MS));
    }
    press("Use look");
    host->Pump();
    EXPECT_EQ(getFirstLamp(), isShown ? 4 : 1);
    EXPECT_NEAR(measureLight(LIGHT_ALONE), mixed, mixed * 0.05);
    // A new render shows what the document really has. If the look had brought the mix along, the
    // lamp would have 4 * 4 = 16 times its first light instead of 4.
    ASSERT_NO_FATAL_FAILURE(render());
    EXPECT_EQ(getFirstLamp(), 1);
    EXPECT_NEAR(measureLight(LIGHT_ALONE), mixed, mixed * 0.05);
  }
}
