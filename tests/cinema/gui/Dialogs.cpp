/*
 * Opens dialogs in the running host and plays their user. A dialog that is not modal is opened by
 * open(), which returns a driver to press, set and read its gadgets. A modal one holds the caller
 * inside Open until it is done, so its user has to be given to the script with OnDialog
 * beforehand. Results are read from the return value of Open, from what the dialogs recorded and
 * from the script's transcript. The last test compares pixels instead.
 */
#include <cmath>
#include <memory>

#include "AllGadgets.h"
#include "cinema/BaseBitmap.h"
#include "cinema/C4DThread.h"
#include "cinema/Desktop.h"
#include "cinema/HostScript.h"
#include "cinema/MessageData.h"
#include "support/RunningHost.h"

namespace {

using Ids = AllGadgets::Ids;
// The first two are ways to open a dialog, and Ok and Cancel are the ids of its buttons.
constexpr Int32 Modal = 10, NonModal = 20, Plugin = 1000001, Ok = 1, Cancel = 2;

class Dialogs : public RunningHost {
 protected:
  // Open, and the user's hands on it.
  DialogDriver open(GeDialog& dialog) {
    EXPECT_TRUE(dialog.Open(NonModal, Plugin));
    host->Pump();
    // Found by the same id that Open was given, so one such dialog should be open at a time.
    return script.Find(Plugin);
  }
  Bool hasSeen(char const* kind) const {
    // Searches the whole transcript, so a check that something is absent has to come before the
    // step that causes it.
    return std::ranges::any_of(script.GetTranscript(), [&](UiEvent const& event) { return event.kind == kind; });
  }
  HostScript& script = HostScript::Get();
};

// A dialog that does what a test wants when its only button is pressed.
struct OneButton : GeDialog {
  explicit OneButton(std::function<void(OneButton&)> pressed) : pressed(std::move(pressed)) {}
  Bool CreateLayout() override {
    BeginGroup(10, BFH_SCALEFIT, 1, 0);
    AddPushButton(11, BFH_LEFT, "Press");
    return EndGroup();
  }
  Bool Command(Int32, BaseContainer const&) override {
    // The callback may delete this dialog, so no member may be touched after it.
    pressed(*this);
    return true;
  }
  std::function<void(OneButton&)> const pressed;
};

TEST_F(Dialogs, ShowWhatTheyAreGivenAndReportWhatTheUserSets) {
  AllGadgets dialog;
  DialogDriver user = open(dialog);
  ASSERT_TRUE(user);
  PictureWindows(SOURCE_DIR "/build/windows");

  struct Row {
    Int32 id;
    char const* before;  // as it can be read
    GeData value;
    char const* after;
  };
  // Values are set in the unit they are stored in and read as the user sees them: 0.5 radians
  // become 28.64789 °. The switch and the colour show the same text before and after, so for them
  // the comparisons of the value decide.
  for (Row const& row : {Row{Ids::Name, "still life", "Café", "Café"}, Row{Ids::Mode, "Thorough and slow", 5, "Quick"},
                         Row{Ids::Side, "Right", 0, "Left"}, Row{Ids::Count, "64", 128, "128"},
                         Row{Ids::Detail, "35 %", 0.125, "12.5 %"}, Row{Ids::Angle, "90 °", 0.5, "28.64789 °"},
                         Row{Ids::Shadows, "Shadows", false, "Shadows"}, Row{Ids::Tint, "", Vector(0, 1, 0), ""}}) {
    SCOPED_TRACE(row.id);
    // Without this the last use could be that of the row before.
    dialog.used.clear();
    EXPECT_EQ(user.Text(row.id), row.before);
    EXPECT_TRUE(user.Set(row.id, row.value));
    EXPECT_EQ(user.Text(row.id), row.after);
    ASSERT_FALSE(dialog.used.empty());
    EXPECT_EQ(dialog.used.back().first, row.id);
    EXPECT_TRUE(dialog.used.back().second == row.value);
    EXPECT_TRUE(user.Value(row.id) == row.value);
  }

  dialog.used.clear();
  EXPECT_TRUE(user.Menu("File/Recent/Kitchen"));
  EXPECT_TRUE(user.Press(Ids::Start));
  EXPECT_EQ(dialog.CountUses(2), 1);
  EXPECT_EQ(dialog.CountUses(Ids::Start), 1);
  BaseContainer menu;
  menu.SetString(900001, "Frames");
  EXPECT_TRUE(dialog.SetButtonMenu(Ids::More, menu));
  // The answer has to be waiting already, since the popup opens during Press.
  script.Answer(Ask::Popup, "Frames");
  EXPECT_TRUE(user.Press(Ids::More));
  EXPECT_TRUE(dialog.used.back().second == GeData(900001));
  EXPECT_FALSE(user.Menu("File/Old"));
  EXPECT_FALSE(user.Press(999));
}

TEST_F(Dialogs, RefuseWhatAUserCannotDo) {
  AllGadgets dialog;
  DialogDriver user = open(dialog);
  // There are two ranges, 1 to 10 and then the wider 1 to 100, which decides what may be entered.
  dialog.PutInteger(Ids::Count, 5, 1, 10, 1, false, 1, 100);
  EXPECT_TRUE(user.Set(Ids::Count, 100));
  EXPECT_FALSE(user.Set(Ids::Count, 101));
  EXPECT_FALSE(user.Set(Ids::Mode, 6));
  dialog.Enable(Ids::Name, false);
  EXPECT_FALSE(user.Set(Ids::Name, "x"));
  // Count lies in group 10 and is hidden with it, which also leaves it without a place.
  dialog.Hide(10, true);
  EXPECT_FALSE(user.Set(Ids::Count, 2));
  Int32 x, y, w, h;
  EXPECT_FALSE(dialog.GetItemRect(Ids::Count, &x, &y, &w, &h));

  // A modal dialog blocks all others.
  Bool wasReached = true;
  // The flag starts as true, so false proves that this ran and was refused. It presses a button of
  // the first dialog, not of the modal one. OneButton sets no title, and "Press" is the text of
  // its button.
  script.OnDialog("Press", [&](DialogDriver&) { wasReached = user.Press(Ids::Start); });
  OneButton modal([](OneButton&) {});
  EXPECT_FALSE(modal.Open(Modal, 0));
  EXPECT_FALSE(wasReached);
  EXPECT_TRUE(user.Press(Ids::Start));
}

TEST_F(Dialogs, ModalOnesAnswerWithTheButtonAndDoNotWaitForNobody) {
  AllGadgets dialog;
  // With no user in the script Open has to give up by itself, and the window is destroyed once.
  EXPECT_FALSE(dialog.Open(Modal, 0));  // nobody there
  EXPECT_EQ(dialog.destroyed, 1);
  for (Int32 const button : {Ok, Cancel}) {
    script.OnDialog("All gadgets", [&](DialogDriver& user) {
      PictureWindows(SOURCE_DIR "/build/windows/modal");
      EXPECT_TRUE(user.Press(button));
    });
    EXPECT_EQ(dialog.Open(Modal, 0), button == Ok);
    EXPECT_FALSE(dialog.IsOpen());
  }
  EXPECT_FALSE(hasSeen("fault"));

  // The user presses nothing and the dialog refuses to close, but Open still has to return, and
  // the transcript notes a fault.
  script.OnDialog("All gadgets", [](DialogDriver&) {});
  dialog.staysOpen = true;
  EXPECT_FALSE(dialog.Open(Modal, 0));
  EXPECT_TRUE(hasSeen("fault"));
}

TEST_F(Dialogs, MayCloseChangeAndDieInTheirOwnCallbacks) {
  OneButton closing([](OneButton& self) {
    self.Close();
    EXPECT_TRUE(self.IsOpen());  // until the callback is over
  });
  // Closing takes effect by the time Press is over, without a further Pump.
  open(closing).Press(11);
  EXPECT_FALSE(closing.IsOpen());

  OneButton changing([](OneButton& self) {
    self.ClearGroup(10);
    self.AddPushButton(12, BFH_LEFT, "Another");
    self.Relayout(10);
  });
  DialogDriver user = open(changing);
  EXPECT_TRUE(user.Press(11));
  host->Pump();
  EXPECT_FALSE(user.Exists(11));
  EXPECT_TRUE(user.Press(12));
  // The next dialog opens under the same id, and the search in open() must not find this one.
  changing.Close();

  // The captured reference is used when the button is pressed, after the pointer has received its
  // dialog.
  std::unique_ptr<OneButton> dying = std::make_unique<OneButton>([&](OneButton&) { dying.reset(); });
  user = open(*dying);
  EXPECT_TRUE(user.Press(11));
  EXPECT_FALSE(dying);
  // The driver notices that its dialog is gone and turns false.
  EXPECT_FALSE(user);
  host->Pump();
}

TEST_F(Dialogs, CallTimersAndHearWhatTheHostTells) {
  struct Clock : GeDialog {
    Int32 ticks = 0, heard = 0;
    Bool InitValues() override {
      SetTimer(1);
      return true;
    }
    void Timer(BaseContainer const&) override {
      // The value given to Close becomes the result of Open.
      if (++ticks == 3) Close(true);
    }
    Bool CoreMessage(Int32 id, BaseContainer const&) override {
      heard = id;
      return true;
    }
  } clock;
  // Posted before Open, which does not return until the dialog is closed. The message is delivered
  // meanwhile.
  PostCoreMessage(604);
  EXPECT_TRUE(clock.Open(Modal, 0));
  EXPECT_EQ(clock.ticks, 3);
  EXPECT_EQ(clock.heard, 604);
}

TEST_F(Dialogs, ShowTheProgressOfTheirThread) {
  struct Work : ProgressDialog {
    Bool waits = false, wasStopped = false;
    void Main(C4DThread* thread) override {
      SetPercent(0.5);
      while (waits && !thread->TestBreak()) GeSleep(1);
      // True when Cancel has broken the thread, which also makes Open return false. Without waits,
      // Main ends by itself and Open returns true.
      wasStopped = thread->TestBreak();
    }
    String GetTitle() override { return "Export"; }
  } work;
  EXPECT_TRUE(work.Open());
  work.waits = true;
  script.OnDialog("Export", [](DialogDriver& user) { user.Press(Cancel); });
  EXPECT_FALSE(work.Open());
  EXPECT_TRUE(work.wasStopped);
}

TEST_F(Dialogs, ShareTheRoomAsFlagsAndWeightsSay) {
  struct Columns : GeDialog {
    Bool CreateLayout() override {
      BeginGroup(10, BFH_SCALEFIT | BFV_SCALEFIT, 2, 0, {}, 0x10000);
      AddLabel(1, BFH_RIGHT, "Name");
      AddTextField(2, BFH_SCALEFIT);
      AddLabel(3, BFH_RIGHT, "A longer name");
      AddTextField(4, BFH_SCALEFIT);
      return EndGroup();
    }
    Bool Message(BaseContainer const& msg, BaseContainer& result) override {
      // Notes the group whose weights have changed, then leaves the message to the base class like
      // all others.
      if (msg.GetId() == FourCC("wChg")) moved = msg.GetInt32(FourCC("wChg"));
      return GeDialog::Message(msg, result);
    }
    Int32 right(Int32 id) {
      Int32 x = 0, y = 0, w = 0, h = 0;
      EXPECT_TRUE(GetItemRect(id, &x, &y, &w, &h));
      return x + w;
    }
    Int32 moved = 0;
  } dialog;
  DialogDriver user = open(dialog);
  user.Resize(800, 300);
  host->Pump();
  EXPECT_EQ(dialog.right(1), dialog.right(3));
  EXPECT_EQ(dialog.right(2), 800);

  BaseContainer weights;
  weights.SetInt32(2000, 2);
  weights.SetFloat(2001, 1);
  // One part to three: of 800 pixels the first column gets a quarter, 200.
  weights.SetFloat(2002, 3);
  user.SetWeights(10, weights);
  host->Pump();
  EXPECT_EQ(dialog.moved, 10);
  EXPECT_NEAR(dialog.right(1), 200, 4);
}

}

TEST_F(Dialogs, ShowWhichSwitchesAreLocked) {
  // CreateLayout counts from the first to the last, so the ids must follow one another.
  enum Gadget : Int32 { Off = 20, On, LockedOff, LockedOn };
  struct Switches : GeDialog {
    Bool CreateLayout() override {
      for (Int32 id = Off; id <= LockedOn; ++id) AddSwitch(id, BFH_LEFT, {});
      return true;
    }
    Bool InitValues() override {
      PutSwitch(On, true);
      PutSwitch(LockedOn, true);
      Enable(LockedOff, false);
      Enable(LockedOn, false);
      return true;
    }
  } dialog;
  DialogDriver user = open(dialog);
  Filename const file((folder / "switches.png").c_str());
  ASSERT_TRUE(user.Picture(file));
  AutoAlloc<BaseBitmap> picture;
  ASSERT_EQ(picture->Init(file), 1);
  // Pixels that differ much
  auto const compare = [&](Int32 a, Int32 b) {
    constexpr Int32 Much = 24;
    Int32 ax, ay, bx, by, w, h, count = 0;
    dialog.GetItemRect(b, &bx, &by, &w, &h);
    // Asked last, so w and h are those of a, and b is taken to be as large.
    dialog.GetItemRect(a, &ax, &ay, &w, &h);
    for (Int32 x = 0; x < w; ++x)
      for (Int32 y = 0, r, g, b2, s; y < h; ++y) {
        picture->GetPixel(ax + x, ay + y, r, g, b2);
        picture->GetPixel(bx + x, by + y, s, g, b2);
        // Compares red alone. The variables for green and blue are overwritten and not used.
        count += std::abs(r - s) > Much;
      }
    return count;
  };
  constexpr Int32 Seen = 15;
  EXPECT_GT(compare(Off, LockedOff), Seen);
  EXPECT_GT(compare(On, LockedOn), Seen);
  EXPECT_GT(compare(LockedOff, LockedOn), Seen);
}
