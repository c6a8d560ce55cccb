// Controls that the plug-in brings for its parameters.
#include <optional>

#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/CustomData.h"
#include "cinema/Desktop.h"
#include "cinema/HostGuis.h"
#include "cinema/HostScript.h"
#include "cinema/NodeTypes.h"
#include "gui/DistanceGui.h"
#include "gui/TimeLimitGui.h"
#include "support/RunningPlugin.h"

using namespace Kestal::Nubrix;

namespace {

// WINDOW is the number by which a test finds the open dialog again; PLACE is the control's number
// within it.
constexpr Int32 PLACE = 1, WINDOW = 4712, NON_MODAL = 20;

// A dialog around a single control. It stays empty-handed until the control first reports a
// change, so tests look at value only after an input.
struct Around : GeDialog {
  Around(Int32 gui, char const* title) : id(gui) { SetTitle(title); }
  Bool CreateLayout() override {
    BaseContainer settings;
    settings.SetBool(FourCC("hfit"), true);
    // The pointer doubles as the result: a control that cannot be made lets the layout fail.
    // Before the dialog opens, gui is null.
    return (gui = AddGui(PLACE, id, "", BFH_SCALEFIT, 0, 0, settings));
  }
  // As a panel does: it keeps the value and shows it again.
  Bool Command(Int32 used, BaseContainer const& message) override {
    if (used != PLACE) return false;
    value = message.GetData(BFM_ACTION_VALUE);
    // Giving the value back checks that a control bears being set from within its own message.
    gui->SetValue(*value);
    return true;
  }
  // Initialised from the constructor's parameter, which there hides the member gui.
  Int32 const id;
  BaseCustomGui* gui = nullptr;
  std::optional<GeData> value;
};

class Fields : public RunningPlugin {
 protected:
  DialogDriver open(GeDialog& dialog) {
    EXPECT_TRUE(dialog.Open(NON_MODAL, WINDOW));
    // The host has to work once before the dialog can be found by its number.
    host->Pump();
    return HostScript::Get().Find(WINDOW);
  }
};

// Each case sets a time, types into one field and compares the total in seconds. It runs twice, as
// a plain time and as a date, and the answer must come back in the kind that was set.
TEST_F(Fields, OfTimeCarryOverAndKeepTheKind) {
  enum { Seconds = 1001, Minutes, Hours };
  Around dialog(TimeLimitGuiData::PLUGIN_ID, "Time limit");
  DialogDriver user = open(dialog);
  struct Case {
    int before, field, typed, after;
  };
  // 59 s with 60 typed as seconds carries over to 60. 3630 s is 1:00:30, and -1 minutes makes it
  // 0:59:30, which is 3570. Results outside the day are held within it: -1 minutes at 30 s leaves
  // 30, and 24 hours end at 86399, the last second.
  for (Case const& each : {Case{59, Seconds, 60, 60}, Case{60, Seconds, -1, 59}, Case{30, Minutes, -1, 30},
                           Case{3630, Minutes, -1, 3570}, Case{86399, Seconds, 60, 86399},
                           Case{86370, Minutes, 60, 86370}, Case{0, Minutes, 120, 7200}, Case{0, Hours, 24, 86399}}) {
    SCOPED_TRACE(testing::Message() << each.before << " s, " << each.field << " = " << each.typed);
    dialog.gui->SetValue(GeData(BaseTime(each.before)));
    EXPECT_TRUE(user.Set(each.field, each.typed));
    ASSERT_TRUE(dialog.value);
    EXPECT_EQ(dialog.value->GetType(), DataType::Time);
    EXPECT_EQ(dialog.value->GetTime().Get(), each.after);

    DateTimeData date;
    // Splits the seconds into hours, minutes and seconds: 3630 gives 1, 0 and 30. The sum further
    // down reverses this.
    date.Set({2000, 1, 1, each.before / 3600, each.before / 60 % 60, each.before % 60}, false, true);
    dialog.gui->SetValue(GeData(1009398, date));
    EXPECT_TRUE(user.Set(each.field, each.typed));
    auto const* const answer = static_cast<DateTimeData*>(dialog.value->GetCustomData(1009398));
    ASSERT_TRUE(answer);
    DateTime const time = answer->Get();
    EXPECT_EQ(time.hour * 3600 + time.minute * 60 + time.second, each.after);
  }
  PictureWindows(SOURCE_DIR "/build/windows/fields");
}

TEST_F(Fields, OfDistanceAreTypedMeasuredOrPicked) {
  enum { Distance = 1011, Pick, Modes };
  BaseDocument* const document = BaseDocument::Alloc();
  InsertDocument(document);
  SetActiveDocument(document);
  BaseObject* const cube = BaseObject::Alloc(Ocube);
  document->InsertObject(cube, nullptr, nullptr);
  host->Pump();

  Around dialog(DistanceGuiData::PLUGIN_ID, "Distance");
  DialogDriver user = open(dialog);
  // Reads the latest value anew on each call, because every input replaces it and a pointer kept
  // from before would be stale. It needs at least one input to have been made.
  auto const getDistance = [&] {
    return static_cast<DistanceDataType*>(dialog.value->GetCustomData(DistanceDataType::ID));
  };
  EXPECT_TRUE(user.Set(Distance, 12.5));
  EXPECT_EQ(getDistance()->value, 12.5);

  // The next click into the view says where.
  EXPECT_TRUE(user.Press(Pick));
  HostScript::Get().Click(document->GetActiveView(), 400, 300);
  EXPECT_GT(getDistance()->value, 100);
  // The button releases itself once the click has been taken, so one press serves for one pick.
  EXPECT_FALSE(user.Value(Pick).GetBool());

  // The answer is laid ready before the press, since the popup asks for it while the press is
  // being handled.
  HostScript::Get().Answer(Ask::Popup, "Whole scene");
  EXPECT_TRUE(user.Press(Modes));
  EXPECT_EQ(getDistance()->mode, DistanceDataType::Mode::Scene);
  // The whole scene needs no number, so the field for it is switched off in this mode.
  EXPECT_FALSE(user.Enabled(Distance));
  PictureWindows(SOURCE_DIR "/build/windows/fields");

  HostScript::Get().Answer(Ask::Popup, "Target object");
  EXPECT_TRUE(user.Press(Modes));
  EXPECT_TRUE(user.Press(Pick));
  AtomArray picked;
  picked.Append(cube);
  HostScript::Get().Pick(document, picked);
  // The control stores a link and not a pointer, so the target is looked up in the document.
  EXPECT_EQ(getDistance()->target.GetLink(document), cube);

  // A window that closes waits for nothing any more.
  EXPECT_TRUE(user.Press(Pick));
  dialog.Close();
  host->Pump();
  // Nothing is compared here: the pick comes after the dialog has closed, and the test passes if
  // it is handled without trouble.
  HostScript::Get().Pick(document, picked);
}

}
