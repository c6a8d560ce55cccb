// What the user sees, and through which camera.
#include <QAbstractButton>
#include <QLineEdit>
#include <QTreeWidget>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/CommandData.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/HostCommands.h"
#include "menu/RunningDesk.h"

namespace {

// Holds the view of the active document and its editor camera for the tests. The helpers work on
// the widgets as a hand would, so a test compares camera matrices before and after without calling
// the navigation itself.
class LookingAround : public RunningDesk {
 protected:
  void SetUp() override {
    // A fatal assertion leaves just the function it stands in. The wrapper ends this SetUp too,
    // otherwise the next lines would reach for a view on a desk that was not set up.
    ASSERT_NO_FATAL_FAILURE(RunningDesk::SetUp());
    view = GetActiveDocument()->GetActiveView();
    camera = view->GetEditorCamera();
  }
  // Presses at (300, 250), goes to the goal in ten moves and releases there. With dx = 50 the
  // moves lie at 305, 310 and so on to 350; i runs up to Steps, so the last one reaches the goal
  // exactly whatever the integer division cuts off before.
  void Drag(int dx, int dy, Int32 channel) {
    QWidget& widget = *window->findChild<QWidget*>("view");
    constexpr int X = 300, Y = 250, Steps = 10;
    Hand::Press(widget, X, Y, channel);
    for (int i = 1; i <= Steps; ++i) Hand::Move(widget, X + dx * i / Steps, Y + dy * i / Steps);
    Hand::Release(widget, X + dx, Y + dy, channel);
    host->Pump();
  }
  // Opens the menu of the camera button and clicks the middle of the entry whose text is the name.
  // Its failures are fatal but end just this method, so callers wrap it in
  // ASSERT_NO_FATAL_FAILURE.
  void ChooseCamera(QString const& name) {
    Hand::Click(*window->findChild<QAbstractButton*>("camera"));
    auto* const menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    ASSERT_TRUE(menu);
    for (QAction* const entry : menu->actions())
      if (entry->text() == name) {
        QPoint const middle = menu->actionGeometry(entry).center();
        Hand::Click(*menu, middle.x(), middle.y());
        host->Pump();
        return;
      }
    FAIL() << name.toStdString();
  }

  static constexpr Int32 Turn = 2;  // the right button
  BaseDraw* view = nullptr;
  BaseObject* camera = nullptr;
};

}  // namespace

TEST_F(LookingAround, ANewCameraLooksAsTheViewDoesAndViewsLookThroughIt) {
  constexpr Int32 FocalLength = 500;
  // A place and a rotation other than zero, so that a new camera left at the origin would fail the
  // comparison of matrices below.
  camera->SetRelPos({30, 140, -500});
  camera->SetRelRot({0.3, -0.2, 0});
  camera->SetParameter(DescID(FocalLength), 50.0);
  ASSERT_TRUE(DeskHand::ChooseMenu(*window, "Create/Camera"));
  BaseObject* const made = GetActiveDocument()->GetActiveObject();
  EXPECT_EQ(made->GetMg(), camera->GetMg());
  EXPECT_EQ(made->GetData().GetFloat(FocalLength), 50);
  // Making a camera does not yet switch the view to it; that takes a choice in the menu.
  EXPECT_FALSE(view->GetSceneCamera(GetActiveDocument()));

  made->SetName("Front");
  BaseObject* const rig = BaseObject::Alloc(Onull);
  GetActiveDocument()->InsertObject(rig, nullptr, nullptr);
  // The camera now lies below another object, so the menu has to offer more than the top level of
  // the document.
  GetActiveDocument()->InsertObject(made, rig, nullptr);
  // Renaming and inserting may have marked the document as changed. Cleared here, the flag tested
  // below can come from the choice of the camera alone.
  GetActiveDocument()->ClearChanged();
  ASSERT_NO_FATAL_FAILURE(ChooseCamera("Front"));
  EXPECT_EQ(view->GetSceneCamera(GetActiveDocument()), made);
  EXPECT_TRUE(GetActiveDocument()->IsChanged()) << "the file does not know it yet";
  // Both cameras had this matrix when the new one was made, so one value serves to show that the
  // chosen camera moved and that the editor camera did not.
  Matrix const before = camera->GetMg();
  Drag(50, 0, Turn);
  EXPECT_FALSE(made->GetMg() == before) << "it is the one that moves";
  EXPECT_EQ(camera->GetMg(), before);
  ASSERT_TRUE(DeskHand::ChooseMenu(*window, "Create/Camera"));
  // The two cameras stand apart by now, so this tells which of them was copied: the one the view
  // looks through.
  EXPECT_EQ(GetActiveDocument()->GetActiveObject()->GetMg(), made->GetMg());
  CallCommand(HostCommand::Undo);
  ASSERT_NO_FATAL_FAILURE(ChooseCamera("Default View"));
  EXPECT_FALSE(view->GetSceneCamera(GetActiveDocument()));

  // It is selected, and stands where the view looks from: nobody wants to turn about that.
  Drag(50, 0, Turn);
  // The camera started at (30, 140, -500), about 520 from the origin. It must travel more than 50
  // and still keep that distance, which means that it turned about the origin.
  EXPECT_GT((camera->GetMg().offset - before.offset).GetLength(), 50);
  EXPECT_NEAR(camera->GetMg().offset.GetLength(), before.offset.GetLength(), 1e-6);
}

TEST_F(LookingAround, DragsTurnAboutWhatIsSelectedAndStayAboveTheFloor) {
  CallCommand(NodeType::Floor);
  std::vector<BaseObject*> cubes;
  for (Float const x : {200, 400}) {
    CallCommand(Ocube);
    cubes.push_back(GetActiveDocument()->GetActiveObject());
    cubes.back()->SetRelPos({x, 100, 0});
  }
  constexpr Int32 Add = 1;
  // The second cube is selected from its making, and this adds the first. The centre of both is
  // (200 + 400) / 2 = 300 in x, at the height of 100.
  GetActiveDocument()->SetSelection(cubes.front(), Add);
  Vector const middle(300, 100, 0);
  Float const distance = (camera->GetMg().offset - middle).GetLength();
  Matrix const before = camera->GetMg();
  // Each drag starts where the one before ended. The two long vertical ones go in opposite
  // directions, so one of them pushes towards the floor whichever way the view turns; the distance
  // must hold even when the floor stops the camera.
  for (auto const& [dx, dy] : {std::pair(120, 0), std::pair(-60, 200), std::pair(0, -400), std::pair(30, 400)}) {
    Drag(dx, dy, Turn);
    EXPECT_NEAR((camera->GetMg().offset - middle).GetLength(), distance, 1e-6) << dx << ", " << dy;
    EXPECT_GT(camera->GetMg().offset.y, 0) << dx << ", " << dy;
  }
  EXPECT_FALSE(camera->GetMg() == before);

  // One above the camera is a ceiling and holds nothing back.
  CallCommand(NodeType::Floor);
  GetActiveDocument()->GetActiveObject()->SetRelPos({0, 5000, 0});
  // Mode 0 replaces the selection, so the new floor is no longer part of what the camera turns
  // about.
  GetActiveDocument()->SetSelection(cubes.front(), 0);
  Float lowest = before.offset.y;
  // Both directions start from the same matrix and the lower result counts, so the test need not
  // know which sign brings the camera down.
  for (int const dy : {-40, 40}) {
    camera->SetMg(before);
    Drag(0, dy, Turn);
    lowest = std::min(lowest, camera->GetMg().offset.y);
  }
  EXPECT_LT(lowest, before.offset.y - 10);
}

TEST_F(LookingAround, SFramesTheSelectionAlsoFromTheList) {
  CallCommand(Ocube);
  BaseObject& cube = *GetActiveDocument()->GetActiveObject();
  cube.SetRelPos({5000, 0, 0});
  host->Pump();
  auto& list = *window->findChild<QTreeWidget*>("document");
  ASSERT_TRUE(DeskHand::ClickRow(list, "Cube"));
  // Item views of Qt take typed letters as a search for a row. The list was clicked last, yet the
  // key has to frame the cube and leave the selection of the list alone.
  Hand::Key(*window, 'S', {}, "s");
  host->Pump();
  Vector const place = view->WorldToScreen(cube.GetMg().offset);
  Int32 left, top, right, bottom;
  view->GetFrameScreen(&left, &top, &right, &bottom);
  EXPECT_NEAR(place.x, (left + right) / 2.0, 5);
  EXPECT_NEAR(place.y, (top + bottom) / 2.0, 5);
  EXPECT_EQ(list.selectedItems().size(), 1) << "it looked for no row";
}

TEST_F(LookingAround, FramesAllThatIsSelectedThroughAnyCamera) {
  CallCommand(Onull);
  BaseObject* const group = GetActiveDocument()->GetActiveObject();
  std::vector<BaseObject*> cubes;
  for (Float const x : {4000, 9000}) {
    CallCommand(Ocube);
    cubes.push_back(GetActiveDocument()->GetActiveObject());
    cubes.back()->SetRelPos({x, 0, 0});
    GetActiveDocument()->InsertObject(cubes.back(), group, nullptr);
  }
  // Just the group is selected, and it has no extent of its own. The view must take in the cubes
  // below it, at 4000 and 9000.
  GetActiveDocument()->SetSelection(group, 0);
  host->Pump();
  // Both centres must lie inside the frame and more than a quarter of its width apart, so a camera
  // that merely backs off very far does not pass. It counts on greater x lying further right on
  // the screen.
  auto const expectBothSeen = [&](char const* through) {
    Int32 left, top, right, bottom;
    view->GetFrameScreen(&left, &top, &right, &bottom);
    Float const first = view->WorldToScreen(cubes[0]->GetMg().offset).x,
                second = view->WorldToScreen(cubes[1]->GetMg().offset).x;
    EXPECT_GT(first, left) << through;
    EXPECT_LT(second, right) << through;
    EXPECT_GT(second - first, (right - left) / 4) << through;
  };
  ASSERT_TRUE(CallCommand(HostCommand::FrameSelected));
  expectBothSeen("the view's own camera");

  CallCommand(Ocamera);
  BaseObject* const made = GetActiveDocument()->GetActiveObject();
  made->SetRelPos({0, 0, 0});
  view->UseCamera(made);
  // The comparison gives 0 for the first cube, which replaces the selection, and 1 for the second,
  // which is added to it.
  for (BaseObject* const cube : cubes) GetActiveDocument()->SetSelection(cube, cube != cubes[0]);
  ASSERT_TRUE(CallCommand(HostCommand::FrameSelected));
  expectBothSeen("a camera of the document");
  CallCommand(HostCommand::Undo);
  // The undo has to put the document's camera back to the origin, so framing must have recorded
  // its move.
  EXPECT_EQ(made->GetRelPos(), Vector());
}

// Everything selected, and glass before it: only outlines have the colour of the selection.
TEST_F(LookingAround, SelectAllPaintsOutlinesOnly) {
  CallCommand(NodeType::Floor);
  CallCommand(Osphere);
  BaseMaterial* const glass = BaseMaterial::Alloc(NodeType::StandardMaterial);
  constexpr Int32 Transparency = 2003;
  glass->SetParameter(DescID(Transparency), true);
  GetActiveDocument()->InsertMaterial(glass);
  static_cast<TextureTag*>(GetActiveDocument()->GetActiveObject()->MakeTag(NodeType::TextureTag))->SetMaterial(glass);
  CallCommand(HostCommand::SelectAll);
  host->Pump();
  BaseBitmap const& picture = *view->GetImage();
  Int32 orange = 0;
  for (Int32 y = 0; y < picture.GetHeight(); ++y)
    for (Int32 x = 0; x < picture.GetWidth(); ++x) {
      Int32 r, g, b;
      picture.GetPixel(x, y, r, g, b);
      // Counts a pixel when red is above 200 and blue below 60. The limit is a fiftieth of the
      // picture: at 800 by 600 that is 9600 pixels, enough for outlines but not for a filled
      // floor.
      orange += r > 200 && b < 60;
    }
  EXPECT_LT(orange, picture.GetWidth() * picture.GetHeight() / 50);
}

TEST_F(LookingAround, ThreeClicksSelectANumber) {
  CallCommand(Ocube);
  host->Pump();
  for (QLineEdit* const field : window->findChildren<QLineEdit*>()) {
    // Other fields may show the same text on hidden pages, so the first visible one is taken.
    if (field->text() != "200 cm" || !field->isVisible()) continue;
    // A line edit selects its whole text when a press follows a double click soon and close by.
    // Hence both clicks hit the same point and nothing is pumped in between.
    Hand::Click(*field, 5, 5, 1, {}, true);
    Hand::Click(*field, 5, 5);
    EXPECT_EQ(field->selectedText(), field->text());
    return;
  }
  FAIL() << "there is no such field";
}
