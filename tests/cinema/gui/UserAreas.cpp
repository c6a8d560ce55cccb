/*
 * Places a drawing area in a dialog and checks its painting, its mouse and key input and its part
 * in drag and drop. The area draws fixed shapes and stores what reaches it in plain members, which
 * the tests read after the scripted user has acted. Drags are planned with the script before the
 * action that starts them, since the area handles a whole drag inside one input call. The picture
 * must be filled before the dialog opens, because drawing uses it.
 */
#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "cinema/AtomArray.h"
#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/GeDialog.h"
#include "cinema/GeUserArea.h"
#include "cinema/GuiColors.h"
#include "cinema/HostScript.h"
#include "cinema/NodeTypes.h"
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
    // Both corners belong to the box: pixel 19 is still red, and pixel 20 shows the background.
    FillBox(10, 10, 19, 19);
    // Stretches the picture of 2 by 2 pixels to 4 by 4, so each source pixel covers a square of
    // two.
    PutBitmap(picture, 50, 20, 4, 4, 0, 0, 2, 2, 0);
    PutText("Text", 100, 50);
  }
  Bool InputEvent(BaseContainer const& msg) override {
    Int32 x = msg.GetInt32(FourCC("ipvx")), y = msg.GetInt32(FourCC("ipvy"));
    // The message counts from elsewhere than the area does; the tests expect the position within
    // the area.
    EXPECT_TRUE(GlobalToLocal(&x, &y));
    // Keys come through the same method as the mouse and must leave here, or they would be
    // recorded as presses.
    if (msg.GetInt32(FourCC("ipdv")) == FourCC("keyb")) {
      keys.push_back(msg.GetInt32(FourCC("ipca")));
      return true;
    }
    pressed.push_back({x, y, QUALIFIER(msg.GetInt32(FourCC("ipqa")))});
    if (!follows) return true;
    MouseDragStart(msg.GetInt32(FourCC("ipca")), x, y, MOUSEDRAGFLAGS::NOMOVE);
    Float dx, dy;
    BaseContainer state;
    // Runs until the drag is finished or cancelled, which is why the steps have to be planned
    // beforehand. The distances arrive with the opposite sign: a planned step of 5 is reported as
    // -5 and stored as 5.
    while (MouseDrag(&dx, &dy, &state) == MOUSEDRAGRESULT::CONTINUE)
      moves.push_back({Int32(-dx), Int32(-dy), QUALIFIER(state.GetInt32(FourCC("ipqa")))});
    result = MouseDragEnd();
    return true;
  }
  Bool Message(BaseContainer const& msg, BaseContainer& answer) override {
    Int32 type = 0;
    void* object = nullptr;
    // A drag that is not over the area fails this test and falls through to the cursor question,
    // where its different id makes the answer false.
    if (msg.GetId() == 10003 && CheckDropArea(msg, true, true) && GetDragObject(msg, &type, &object)) {
      // The type is checked before the cast, as only 203 is taken to point to a Vector here.
      if (type != 203) return false;
      // While the user is still dragging, only the cursor is answered; the value is taken when he
      // lets go.
      if (!msg.GetBool(5)) return SetDragDestination(Cursor::DropAccepted);
      dropped = *static_cast<Vector*>(object);
      return GetDialog()->GetDragPosition(msg, &dropX, &dropY);
    }
    if (msg.GetId() != FourCC("cinf")) return false;
    answer.SetId(FourCC("cinf"));
    answer.SetInt32(1, Cursor::Hand);
    return true;
  }
  AutoAlloc<BaseBitmap> picture;
  std::vector<MouseStep> pressed, moves;
  std::vector<Int32> keys;
  Vector dropped;
  Int32 dropX = 0, dropY = 0;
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
  // Reads one pixel from a fresh snapshot, which this method has to free. Without a snapshot the
  // channels stay at -1 and give a negative colour that equals none of the expected ones.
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
  // The redraw is asked for on another thread, which has ended before the host is pumped. Exactly
  // one more drawing may come of it.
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
  // The letter arrives as a capital, whatever was typed.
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
  // The second argument ends the plan with a cancelled drag instead of a finished one.
  HostScript::Get().PlanDrag({{5, 0}}, true);
  user.Mouse(Area, 30, 40);
  EXPECT_EQ(sketch.result, MOUSEDRAGRESULT::ESCAPE);
}

TEST_F(UserAreas, TakeAndGiveWhatIsDragged) {
  HostScript& script = HostScript::Get();
  Vector green(0, 1, 0);
  EXPECT_TRUE(script.Drop(&sketch, 12, 34, 203, &green));
  EXPECT_EQ(sketch.dropped, green);
  EXPECT_EQ(sketch.dropX, 12);
  EXPECT_EQ(sketch.dropY, 34);
  EXPECT_EQ(script.GetDropCursor(), Cursor::DropAccepted);
  // The area is 200 wide, so 500 lies outside and the drop is refused.
  EXPECT_FALSE(script.Drop(&sketch, 500, 34, 203, &green));

  // A material goes onto an object, in one undo step, and as a copy into the list.
  BaseDocument* const document = BaseDocument::Alloc();
  InsertDocument(document);
  SetActiveDocument(document);
  auto* const object = BaseObject::Alloc(NodeType::Plane);
  document->InsertObject(object, nullptr, nullptr);
  auto* const material = BaseMaterial::Alloc(NodeType::StandardMaterial);
  document->InsertMaterial(material);
  AtomArray carried;
  carried.Append(material);
  // Without a planned target the drag leads nowhere and reports false.
  EXPECT_FALSE(sketch.StartDrag({}, 201, &carried, 0));
  script.PlanDrop(object);
  EXPECT_TRUE(sketch.StartDrag({}, 201, &carried, 0));
  auto* const tag = static_cast<TextureTag*>(object->GetTag(NodeType::TextureTag));
  ASSERT_TRUE(tag);
  EXPECT_EQ(tag->GetMaterial(), material);
  // One step must take back the whole drop, so the tag is gone again.
  document->Undo();
  EXPECT_FALSE(object->GetTag(NodeType::TextureTag));
  script.PlanDropOnMaterials();
  EXPECT_TRUE(sketch.StartDrag({}, 201, &carried, 0));
  // The copy stands first in the list now, so the first material is no longer the one that was
  // dragged.
  EXPECT_NE(document->GetFirstMaterial(), material);
}

}
