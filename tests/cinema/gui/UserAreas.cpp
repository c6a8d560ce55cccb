#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "cinema/BaseBitmap.h"
#include "cinema/GeDialog.h"
#include "cinema/GeUserArea.h"
#include "cinema/GuiColors.h"
#include "cinema/HostScript.h"
#include "support/RunningHost.h"

namespace {

// Draws a red box and a picture, and writes down what the mouse does.
struct Sketch : GeUserArea {
  Bool GetMinSize(Int32& w, Int32& h) override {
    w = 200;
    h = 100;
    return true;
  }
  void DrawMsg(Int32, Int32, Int32, Int32, BaseContainer const&) override {
    ++drawn;
    UsePen({1, 0, 0});
    FillBox(10, 10, 19, 19);
    PutBitmap(picture, 50, 20, 4, 4, 0, 0, 2, 2, 0);
    PutText("Text", 100, 50);
  }
  Bool InputEvent(BaseContainer const& msg) override {
    Int32 x = msg.GetInt32(FourCC("ipvx")), y = msg.GetInt32(FourCC("ipvy"));
    EXPECT_TRUE(GlobalToLocal(&x, &y));
    if (msg.GetInt32(FourCC("ipdv")) == FourCC("keyb")) {
      keys.push_back(msg.GetInt32(FourCC("ipca")));
      return true;
    }
    pressed.push_back({x, y, QUALIFIER(msg.GetInt32(FourCC("ipqa")))});
    if (!follows) return true;
    MouseDragStart(msg.GetInt32(FourCC("ipca")), x, y, MOUSEDRAGFLAGS::NOMOVE);
    Float dx, dy;
    BaseContainer state;
    while (MouseDrag(&dx, &dy, &state) == MOUSEDRAGRESULT::CONTINUE)
      moves.push_back({Int32(-dx), Int32(-dy), QUALIFIER(state.GetInt32(FourCC("ipqa")))});
    result = MouseDragEnd();
    return true;
  }
  Bool Message(BaseContainer const& msg, BaseContainer& answer) override {
    if (msg.GetId() != FourCC("cinf")) return false;
    answer.SetId(FourCC("cinf"));
    answer.SetInt32(1, Cursor::Hand);
    return true;
  }
  AutoAlloc<BaseBitmap> picture;
  std::vector<MouseStep> pressed, moves;
  std::vector<Int32> keys;
  Int32 drawn = 0;
  Bool follows = false;
  MOUSEDRAGRESULT result{};
};

class UserAreas : public RunningHost, protected GeDialog {
 protected:
  static constexpr Int32 Area = 100, NonModal = 20, Plugin = 1000002;

  void SetUp() override {
    RunningHost::SetUp();
    sketch.picture->Init(2, 2);
    sketch.picture->SetPixel(0, 0, 0, 255, 0);
    ASSERT_TRUE(Open(NonModal, Plugin));
    host->Pump();
    user = HostScript::Get().Find(Plugin);
  }
  void TearDown() override {
    Close();
    RunningHost::TearDown();
  }
  Bool CreateLayout() override {
    AddLabel(0, BFH_LEFT, "Above");
    AddArea(Area, BFH_SCALEFIT | BFV_SCALEFIT);
    return PlaceArea(sketch, Area);
  }
  Vector colorAt(Int32 x, Int32 y) {
    BaseBitmap* image = user.Snapshot(Area);
    Int32 r = -1, g = -1, b = -1;
    if (image) image->GetPixel(x, y, r, g, b);
    BaseBitmap::Free(image);
    return {r / 255.0, g / 255.0, b / 255.0};
  }
  Sketch sketch;
  DialogDriver user;
};

TEST_F(UserAreas, ShowWhatTheyDraw) {
  EXPECT_EQ(sketch.GetWidth(), 200);
  EXPECT_EQ(colorAt(15, 15), Vector(1, 0, 0));
  EXPECT_EQ(colorAt(20, 20), GetGuiColor(GuiColor::Background));
  EXPECT_GT(colorAt(50, 20).y, 0.9);  // scaled
  Int32 const before = sketch.drawn;
  std::thread([&] { sketch.Redraw(true); }).join();
  host->Pump();
  EXPECT_EQ(sketch.drawn, before + 1);
}

TEST_F(UserAreas, FollowMouseAndKeys) {
  EXPECT_TRUE(user.Mouse(Area, 30, 40, 1, QUALIFIER::Shift));
  ASSERT_EQ(sketch.pressed.size(), 1u);
  EXPECT_EQ(sketch.pressed[0].dx, 30);
  EXPECT_EQ(sketch.pressed[0].dy, 40);
  EXPECT_EQ(sketch.pressed[0].qualifier, QUALIFIER::Shift);
  EXPECT_EQ(HostScript::Get().GetCursor(), Cursor::Hand);

  HostScript::Get().Key(Key::Up);
  HostScript::Get().Key('s');
  EXPECT_EQ(sketch.keys, (std::vector<Int32>{Key::Up, 'S'}));

  // Planned steps arrive one by one, also one that only changes a key.
  sketch.follows = true;
  HostScript::Get().PlanDrag({{5, 0}, {0, 0, QUALIFIER::Ctrl}, {-2, 7}});
  user.Mouse(Area, 30, 40);
  ASSERT_EQ(sketch.moves.size(), 3u);
  EXPECT_EQ(sketch.moves[0].dx, 5);
  EXPECT_EQ(sketch.moves[1].qualifier, QUALIFIER::Ctrl);
  EXPECT_EQ(sketch.moves[2].dy, 7);
  EXPECT_EQ(sketch.result, MOUSEDRAGRESULT::FINISHED);
  HostScript::Get().PlanDrag({{5, 0}}, true);
  user.Mouse(Area, 30, 40);
  EXPECT_EQ(sketch.result, MOUSEDRAGRESULT::ESCAPE);
}

}
