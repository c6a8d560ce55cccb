// Controls of the plug-in's that show more when they are opened up.
#include <filesystem>
#include <fstream>
#include <optional>

#include "cinema/CustomData.h"
#include "cinema/Desktop.h"
#include "cinema/HostScript.h"
#include "gui/HsvGradientGui.h"
#include "gui/LutSelectorUi.h"
#include "gui/RenderStampGui.h"
#include "support/RunningPlugin.h"
#include "utils/CustomTypes.h"

using namespace Kestal::Nubrix;

namespace {

constexpr Int32 PLACE = 1, WINDOW = 4713, NON_MODAL = 20, OPENED = 2;

// Puts a single control into a real window and keeps the values it reports, in their order. It
// holds only a reference, so the control has to be declared before the dialog and outlive it.
struct Holder : GeDialog {
  Holder(iCustomGui& held, char const* title) : gui(held) { SetTitle(title); }
  Bool CreateLayout() override {
    constexpr Int32 FILL = BFH_SCALEFIT | BFV_SCALEFIT;
    // The inner dialog must exist before the control can be placed in it. If either step fails,
    // the layout counts as failed.
    return AddInnerDialog(PLACE, FILL, GuiPixels(412), GuiPixels(240)) && PlaceInnerDialog(&gui, PLACE);
  }
  Bool Command(Int32 used, BaseContainer const& message) override {
    if (used == PLACE) reported.push_back(message.GetData(BFM_ACTION_VALUE));
    return used == PLACE;
  }
  iCustomGui& gui;
  std::vector<GeData> reported;
};

class OpenedFields : public RunningPlugin {
 protected:
  // With a manual clock a test can let 21 seconds pass through Advance without waiting for them.
  void SetUp() override {
    Start({.manualClock = true});
    host->Attach(CinemaPluginEntry, SOURCE_DIR);
    host->Launch();
  }
  // The mode is set before the window opens, so the layout is built in its opened form. As the
  // window is not modal, Open returns and the test can go on to act as the user. The driver is
  // found by the window's id, which the dialogs of these tests share.
  DialogDriver open(Holder& dialog) {
    dialog.gui.SetLayoutMode(OPENED);
    EXPECT_TRUE(dialog.Open(NON_MODAL, WINDOW));
    host->Pump();
    return HostScript::Get().Find(WINDOW);
  }
  static BaseContainer with(Int32 setting) {
    BaseContainer settings;
    settings.SetBool(setting, true);
    return settings;
  }
};

TEST_F(OpenedFields, StampsAreSwitchedTypedAndFilledWithTokens) {
  enum { Switch = 1001, Text, Tokens = 1011 };
  constexpr Int32 CHECKABLE = 10000;
  RenderStampGui gui(with(CHECKABLE), nullptr);
  Holder dialog(gui, "Render stamp");
  DialogDriver user = open(dialog);
  // The first letter holds the switch: "Eabc" is on and "Dabc" is off, both with the text "abc".
  // Without such a letter the whole string is text and the switch is off.
  for (auto const& [stored, text, isOn] :
       {std::tuple("Eabc", "abc", true), {"Dabc", "abc", false}, {"abc", "abc", false}}) {
    gui.SetData({GeData(stored), false});
    EXPECT_EQ(user.Value(Text).GetString(), String(text));
    EXPECT_EQ(user.Value(Switch).GetBool(), isOn);
  }
  EXPECT_TRUE(user.Press(Switch));
  // The switch was off with "abc", so the press reports "Eabc". That there is exactly one report
  // also shows that the three calls of SetData reported nothing.
  ASSERT_EQ(dialog.reported.size(), 1u);
  EXPECT_EQ(dialog.reported.back().GetString().ToUtf8(), "Eabc");

  // A double click puts a token at the cursor, or in the place of what is selected.
  std::vector<String> const tokens = user.TreeRows(Tokens);
  ASSERT_GT(tokens.size(), 10u);
  EXPECT_EQ(tokens.back().ToUtf8().substr(0, 4), "%bpn");
  // With the cursor at 3 and nothing selected, the token goes between "abc" and "def". With 2 to 4
  // selected it replaces "cd", which leaves "ab%bpnef". Both results start with E because the
  // switch is still on.
  for (auto const& [start, cursor, after] : {std::tuple(3, 3, "Eabc%bpndef"), {2, 4, "Eab%bpnef"}}) {
    EXPECT_TRUE(user.Set(Text, "abcdef"));
    EXPECT_TRUE(user.Select(Text, start, cursor));
    EXPECT_TRUE(user.TreeClick(Tokens, "%bpn", FourCC("opid"), 1, {}, true));
    EXPECT_EQ(dialog.reported.back().GetString().ToUtf8(), after);
  }
  PictureWindows(SOURCE_DIR "/build/windows/fields");

  RenderStampGui title({}, nullptr);  // without a switch, and so without its letter
  title.SetData({GeData("Emma"), false});
  // The E of "Emma" belongs to the text here. Read as a switch, it would leave "mma".
  EXPECT_EQ(title.GetData().value.GetString(), String("Emma"));
}

TEST_F(OpenedFields, KnotsOfGradientsAreMadeMovedAndThrownAway) {
  constexpr Int32 AREA = 1000;
  HsvGradientGui gui({}, nullptr);
  Holder dialog(gui, "Gradient");
  Gradient gradient;
  for (Float const position : {0.0, 1.0}) {
    GradientKnot knot;
    knot.colour = position > 0 ? Vector(0, 0, 1) : Vector(1, 0, 0);
    knot.position = position;
    gradient.InsertKnot(knot);
  }
  DialogDriver user = open(dialog);
  gui.SetData({GeData(CustomType::Gradient, gradient), false});
  // Reads the control afresh on each call. The data stays in a local variable because the gradient
  // is used by reference from inside it. Positions are rounded to tenths, as a mouse reaches only
  // whole pixels.
  auto const getKnots = [&] {
    std::vector<Float> positions;
    TriState<GeData> const data = gui.GetData();
    auto const& now = *static_cast<Gradient*>(data.value.GetCustomData(CustomType::Gradient));
    for (Int32 i = 0; i < now.GetKnotCount(); ++i) positions.push_back(std::round(now.GetKnot(i).position * 10) / 10);
    return positions;
  };
  auto const drag = [&](Int32 x, Int32 dx, Int32 dy, Bool escape = false) {
    // The movement must be planned before the press, because it is the press that starts the drag.
    HostScript::Get().PlanDrag({{dx, dy}}, escape);
    user.Mouse(AREA, x, 38);
  };
  Int32 const width = 400;
  user.Resize(width + 12, 200);
  BaseBitmap* shown = user.Snapshot(AREA);
  ASSERT_TRUE(shown);
  // The width is taken from the picture, since the layout decides what the area really gets. There
  // are 6 pixels beside the bar at each end: with a bar of 400, position 0.5 lies at 6 + 200 =
  // 206.
  Int32 const bar = shown->GetWidth() - 12;
  BaseBitmap::Free(shown);
  auto const at = [&](Float position) { return 6 + Int32(position * bar); };

  // A press without movement, where no knot is, makes a new one there. The next drag takes hold of
  // that knot and moves it.
  drag(at(0.3), 0, 0);  // a press beside the knots
  EXPECT_EQ(getKnots(), (std::vector{0.0, 0.3, 1.0}));
  drag(at(0.3), at(0.7) - at(0.3), 0);
  EXPECT_EQ(getKnots(), (std::vector{0.0, 0.7, 1.0}));
  // One report for the new knot and one for the move.
  ASSERT_EQ(dialog.reported.size(), 2u);
  PictureWindows(SOURCE_DIR "/build/windows/fields");

  // What is cancelled tells nobody, and leaves what was there.
  drag(at(0.7), -100, 0, true);
  // The press at 0.4 would make a knot, so cancelling has to take back the new knot as well as its
  // movement.
  drag(at(0.4), 0, 200, true);
  EXPECT_EQ(getKnots(), (std::vector{0.0, 0.7, 1.0}));
  EXPECT_EQ(dialog.reported.size(), 2u);

  // Pulling a knot 200 pixels down, away from the bar, throws it away. The same movement was
  // without effect above, where it was cancelled.
  drag(at(0.7), 0, 200);
  EXPECT_EQ(getKnots(), (std::vector{0.0, 1.0}));
  TriState<GeData> const edited = gui.GetData();
  // Two knots are left, so index 1 is the blue one at the end. Its colour is compared with a small
  // tolerance instead of exactly.
  Vector const last = static_cast<Gradient*>(edited.value.GetCustomData(CustomType::Gradient))->GetKnot(1).colour;
  EXPECT_LT((last - Vector(0, 0, 1)).GetLength(), 1e-5) << "colours stay";
}

TEST_F(OpenedFields, LookUpTablesAreChosenByTheUserOnly) {
  enum { Menu = 1002, Directory, Choice = 1005 };
  constexpr Int32 COMPACT = 10000, OPEN_DIRECTORY = 900002, RELIST_MS = 20000;
  namespace fs = std::filesystem;
  // Writes a file with nothing but a size line, which is enough for it to be listed, and creates
  // its folder when needed.
  auto const make = [&](char const* name) {
    fs::path const file = folder / name;
    fs::create_directories(file.parent_path());
    std::ofstream(file) << "LUT_3D_SIZE 2\n";
    return Filename(file.c_str());
  };
  // Both spellings of the extension have to be found. "warm" is in both folders, so that a change
  // of folder can be tested with a name that exists in each.
  Filename const cold = make("a/cold.cube"), warm = make("a/warm.cube"), other = make("b/other.CUBE");
  Filename const sameName = make("b/warm.CUBE");
  LutSelectorUi gui(with(COMPACT), nullptr);
  Holder dialog(gui, "Look-up table");
  DialogDriver user = open(dialog);
  gui.SetData({GeData(warm), false});
  // In folder a, cold comes at 0 and warm at 1. SetData selects the entry without reporting it;
  // the first report comes from the user's choice below.
  EXPECT_EQ(user.Value(Choice).GetInt32(), 1);
  EXPECT_TRUE(user.Set(Choice, 0));
  ASSERT_EQ(dialog.reported.size(), 1u);
  EXPECT_EQ(dialog.reported.back().GetFilename(), cold);

  // A table that is gone stays the chosen one.
  fs::remove(folder / "a/cold.cube");
  // Goes past the interval after which the folder is listed again, so the next pump notices that
  // the file is gone.
  host->Advance(RELIST_MS + 1000);
  host->Pump();
  EXPECT_EQ(dialog.reported.size(), 1u);
  EXPECT_EQ(gui.GetData().value.GetFilename(), cold);
  // No entry of the list matches any more, hence -1, though the value itself is kept.
  EXPECT_EQ(user.Value(Choice).GetInt32(), -1);

  // Another folder: the first of its tables
  HostScript::Get().Answer(Ask::Popup, OPEN_DIRECTORY);
  // Both answers must be waiting before the press: the menu takes the first one, and the question
  // for a folder that it leads to takes the second.
  HostScript::Get().Answer(Ask::File, Filename((folder / "b").c_str()));
  EXPECT_TRUE(user.Press(Menu));
  // Folder b has no "cold", so its first table is taken.
  EXPECT_EQ(dialog.reported.back().GetFilename(), other);

  // The menu leads back to the folders that were used.
  constexpr Int32 OLDEST = 900003;
  HostScript::Get().Answer(Ask::Popup, OLDEST);
  EXPECT_TRUE(user.Press(Menu));
  // Back in folder a, cold.cube no longer exists, which makes warm.cube the first table.
  EXPECT_EQ(dialog.reported.back().GetFilename(), warm);
  std::string label;
  // The transcript holds the menus that were shown, with their labels by id. The loop runs to the
  // end, so the label of the latest menu with such an entry remains.
  for (UiEvent const& event : HostScript::Get().GetTranscript())
    if (event.data.GetType(OLDEST) != DataType::None) label = event.data.GetString(OLDEST).ToUtf8();
  EXPECT_TRUE(label.ends_with("/a")) << label;

  // There, a table of the same name is another one.
  HostScript::Get().Answer(Ask::Popup, OLDEST);
  EXPECT_TRUE(user.Press(Menu));
  // The chosen table was a/warm.cube, and folder b has one of that name too. So that one is taken
  // and not other.CUBE, which comes first, and the change is reported although the names match.
  EXPECT_EQ(dialog.reported.back().GetFilename(), sameName);
  PictureWindows(SOURCE_DIR "/build/windows/fields");
}

}
