// The light mix of the frame buffer: its controls, the picture and the document say the same at every step.
#include <QAction>
#include <QCheckBox>
#include <QDoubleSpinBox>
#include <QPushButton>
#include <sstream>

#include "FrameBufferTest.h"
#include "cinema/src/gui/Hand.h"
#include "gui/multipass/passes/LightSelectParameters.h"
#include "nubrixui/PictureLook.h"
#include "plugin/PluginIds.h"
#include "renderer/Multipass.h"

namespace {

// The fixture describes the mix twice, once from the controls in the window and once from the
// document, in the same form, so that one expected string serves for both. An edit on either side
// reaches the other through the event loop, which expectMix runs until both agree. Only then do
// the tests measure the light, without the picture's colours, to see that the picture follows as
// well.
class FrameBufferMix : public FrameBufferWindow {
 protected:
  // These are the texts of the check boxes. Their order is also that of the nodes in
  // describeDocument.
  static constexpr char const* LAMPS[] = {"Left lamp", "Right lamp", "All other lights"};

  // The number has no text to find it by, so the way goes through the check box that shares its
  // parent.
  static QDoubleSpinBox& getField(int lamp) {
    return *find<QCheckBox>(LAMPS[lamp])->parentWidget()->findChild<QDoubleSpinBox*>();
  }
  // Each lamp gives its switch and its intensity: with the left one at 3 the text is "1 3; 1 1; 1
  // 1; ".
  std::string describeControls() {
    std::ostringstream text;
    for (int lamp = 0; lamp < 3; ++lamp)
      text << find<QCheckBox>(LAMPS[lamp])->isChecked() << " " << getField(lamp).value() << "; ";
    return text.str();
  }
  std::string describeDocument() {
    std::ostringstream text;
    BaseList2D* const list = document->FindSceneHook(HiddenType::PassesHook);
    // The list of passes must begin with the two lamps, left before right. The part for all other
    // lights is in the scene hook itself. Values that were not stored count as on and 1.
    GeListNode* const left = Multipass::NubrixMultipassHook::getActiveMultipassHead(*document)->GetFirst();
    for (GeListNode* node : {left, left->GetNext(), static_cast<GeListNode*>(list)}) {
      BaseContainer const& c = *static_cast<BaseList2D*>(node)->GetDataInstance();
      text << c.GetBool(Multipass::LightSelectParameter::On, true) << " "
           << c.GetFloat(Multipass::LightSelectParameter::Intensity, 1) << "; ";
    }
    return text.str();
  }
  void expectMix(std::string const& mix) {
    // The wait ends early on success. After a failure the message has the last state of both
    // sides, and the test goes on.
    EXPECT_TRUE(
        host->PumpUntil([&] { return describeControls() == mix && describeDocument() == mix; }, LONGEST_WAIT_MS))
        << mix << " is " << describeControls() << " in the window and " << describeDocument() << " in the document";
  }
};

}

TEST_F(FrameBufferMix, UndoAndRedoReachControlsAndPictureAndTheNextRenderHasTheMix) {
  constexpr int PASSES = 24;
  ASSERT_NO_FATAL_FAILURE(openSmall(SOURCE_DIR "/examples/lightmix.json", PASSES));
  getWindow().open(2);
  VfbUser user(getWindow());
  for (bool const isInteractive : {false, true}) {
    SCOPED_TRACE(isInteractive ? "in an interactive render" : "after a render");
    user.start(isInteractive ? IVfbCallbacks::Start::Interactive : IVfbCallbacks::Start::Render);
    ASSERT_TRUE(isInteractive ? waitForPicture() : waitForEnd());
    host->Pump();

    // Each string is the state after one more edit: left lamp to 3, right lamp to 0.5, left lamp
    // off.
    std::vector<std::string> const steps{"1 1; 1 1; 1 1; ", "1 3; 1 1; 1 1; ", "1 3; 1 0.5; 1 1; ",
                                         "0 3; 1 0.5; 1 1; "};
    std::vector<double> light{measureLight(LIGHT_ALONE)};
    // The number of measurements so far is the index of the next state: with one value in light,
    // the first call expects steps[1] and stores light[1].
    auto const note = [&] {
      expectMix(steps[light.size()]);
      light.push_back(measureLight(LIGHT_ALONE));
    };
    expectMix(steps[0]);
    getField(0).setValue(3);
    note();
    getField(1).setValue(0.5);
    note();
    find<QCheckBox>(LAMPS[0])->click();
    note();
    // Reset changes a switch and two numbers, yet it is a single step: one undo leads straight
    // back to steps[3].
    find<QPushButton>("Reset")->click();
    expectMix(steps[0]);
    ASSERT_TRUE(document->Undo());
    expectMix(steps[3]);
    EXPECT_GT(light[1], light[0] * 1.5);
    EXPECT_LT(light[3], light[0] * 0.5);

    // A finished picture keeps its samples, so the same mix gives the same light but for rounding.
    double const tolerance = isInteractive ? 0.05 : 1e-6;  // its passes go on
    // The last state is already there, so the loop visits 2, 1 and 0.
    for (size_t step = steps.size() - 1; step-- > 0;) {
      ASSERT_TRUE(document->Undo());
      // Undo was called on the document directly, so the host is told of the change here.
      EventAdd();
      expectMix(steps[step]);
      EXPECT_NEAR(measureLight(LIGHT_ALONE), light[step], light[step] * tolerance);
    }
    for (size_t step = 1; step < steps.size(); ++step) {
      ASSERT_TRUE(document->Redo());
      EventAdd();
      expectMix(steps[step]);
      EXPECT_NEAR(measureLight(LIGHT_ALONE), light[step], light[step] * tolerance);
    }

    user.stop(true);
    ASSERT_TRUE(waitForEnd());
    // From steps[3] this leads to steps[2], a mix with two changed lamps that the next render has
    // to take over from the document.
    ASSERT_TRUE(document->Undo());
    EventAdd();
    expectMix(steps[2]);
    user.start(IVfbCallbacks::Start::Render);
    ASSERT_TRUE(waitForEnd());
    expectMix(steps[2]);
    // The samples are new, so only about the same light can be expected.
    EXPECT_NEAR(measureLight(LIGHT_ALONE), light[2], light[2] * 0.05);
    // Two more steps back, from 2 to 0, so that the second round begins with an untouched mix.
    ASSERT_TRUE(document->Undo());
    ASSERT_TRUE(document->Undo());
    EventAdd();
    expectMix(steps[0]);
  }
}

// The picture has the lights of before until the next render, whose mix begins anew.
TEST_F(FrameBufferMix, WhatWasBakedIsInThePictureOnce) {
  ASSERT_NO_FATAL_FAILURE(openSmall(SOURCE_DIR "/examples/lightmix.json", 8));
  getWindow().open(2);
  VfbUser user(getWindow());
  // The action is found by the start of its text. A failed assertion leaves only this lambda.
  auto const bakeLeftLamp = [] {
    auto const entries = findCanvas()->window()->findChildren<QAction*>();
    auto const bake = std::ranges::find_if(entries, [](QAction* each) { return each->text().startsWith("Bake"); });
    ASSERT_NE(bake, entries.end());
    (*bake)->trigger();
  };
  user.start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(waitForEnd());
  getField(0).setValue(4);
  expectMix("1 4; 1 1; 1 1; ");
  double const mixed = measureLight(LIGHT_ALONE);
  bakeLeftLamp();
  // There is no pumping before this line: the document has its mix back at 1 as soon as the action
  // returns.
  EXPECT_EQ(describeDocument(), "1 1; 1 1; 1 1; ");
  host->Pump();
  // No sample has changed and the window still applies its 4, so the light is exactly the same.
  EXPECT_EQ(measureLight(LIGHT_ALONE), mixed);
  // The picture still has the lamp of before the bake, while the lamp in the document is 4 times
  // as bright. A 2 in the window is therefore 2 / 4 = 0.5 in the document.
  getField(0).setValue(2);
  EXPECT_TRUE(host->PumpUntil([&] { return describeDocument() == "1 0.5; 1 1; 1 1; "; }, LONGEST_WAIT_MS));
  EXPECT_EQ(describeControls(), "1 2; 1 1; 1 1; ");
  double const dimmed = measureLight(LIGHT_ALONE);

  user.start(IVfbCallbacks::Start::Interactive);
  ASSERT_TRUE(waitForPicture());
  // The new picture has the baked lamp, so the window now shows the 0.5 of the document; 4 * 0.5
  // gives the same light as the 2 before.
  expectMix("1 0.5; 1 1; 1 1; ");
  EXPECT_NEAR(measureLight(LIGHT_ALONE), dimmed, dimmed * 0.1);
  // This time an interactive render is running and takes the new lights over by itself, so
  // controls and document both return to 1 without another start.
  bakeLeftLamp();
  expectMix("1 1; 1 1; 1 1; ");  // as soon as the picture has the new lights
  ASSERT_TRUE(waitForPicture());
  EXPECT_NEAR(measureLight(LIGHT_ALONE), dimmed, dimmed * 0.1);
  // Its look would else add the mix to the document's lights again.
  EXPECT_NEAR(getNubrixPlugin()->globalSession->settings->get(Setting::BakedIntensity).toFloatArray()[0], 4 * 0.5,
              1e-4);
}

// Else the frame that runs just then would have another one than the rest.
TEST_F(FrameBufferMix, AFilmKeepsTheMixThatItBeganWith) {
  ASSERT_NO_FATAL_FAILURE(openSmall(SOURCE_DIR "/examples/lightmix.json", 1));
  getWindow().open(2);
  VfbUser user(getWindow());
  user.start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(waitForEnd());
  auto const waitForControls = [&](bool areEnabled) {
    return host->PumpUntil([&] { return getField(0).isEnabled() == areEnabled; }, LONGEST_WAIT_MS);
  };
  EXPECT_TRUE(waitForControls(true));

  RenderData& output = *document->GetActiveRenderData();
  output.SetParameter(DescID(RenderSettingsParameter::FrameSequence), GeData(Int32(0)));
  // The output ends at 1/25 of a second, which makes it a sequence instead of a single picture.
  output.SetParameter(DescID(RenderSettingsParameter::LastFrame), GeData(BaseTime(1, 25)));
  // The first frame has so many passes that it is still rendering while the controls are looked
  // at.
  RenderVP::find(document)->SetParameter(DescID(RenderParameters::PassLimit), GeData(Int32(100000)));
  user.start(IVfbCallbacks::Start::Render);
  EXPECT_TRUE(waitForControls(false)) << "in its first frame, too";
  user.stop(true);
  ASSERT_TRUE(waitForEnd());
  // The lock ends with the film, even if it was stopped.
  EXPECT_TRUE(waitForControls(true));
}

// From this window, undo means the document of its picture.
TEST_F(FrameBufferMix, KeysUndoInTheDocumentOfThePicture) {
  ASSERT_NO_FATAL_FAILURE(openSmall(SOURCE_DIR "/examples/lightmix.json", 1));
  getWindow().open(2);
  VfbUser(getWindow()).start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(waitForEnd());
  host->Pump();
  // The other document is the active one and has an undo step of its own. If the keys went to the
  // active document, they would take away its cube.
  BaseDocument* const other = BaseDocument::Alloc();
  InsertDocument(other);
  SetActiveDocument(other);
  other->StartUndo();
  BaseObject* const cube = BaseObject::Alloc(5159);
  other->InsertObject(cube, nullptr, nullptr);
  // The step for a new object is noted after the insertion.
  other->AddUndo(UNDOTYPE::NEWOBJ, cube);
  other->EndUndo();

  getField(0).setValue(3);
  // The edit, too, goes to the document of the picture and not to the active one.
  expectMix("1 3; 1 1; 1 1; ");
  QWidget& window = *findCanvas()->window();
  Hand::Key(window, 'Z', QUALIFIER::Ctrl);
  expectMix("1 1; 1 1; 1 1; ");
  Hand::Key(window, 'Y', QUALIFIER::Ctrl);
  expectMix("1 3; 1 1; 1 1; ");
  // The cube is still there, so neither key has touched the other document.
  EXPECT_EQ(other->GetFirstObject(), cube);
}
