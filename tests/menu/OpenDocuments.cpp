/*
 * Checks how documents are opened, changed, saved and closed from the main window, along with the
 * windows and lists around them. A test mostly calls a command and then compares the document, a
 * title, a widget or a file in the test's folder. Answers to questions, file dialogs and popup
 * menus are queued in the host script before the command that asks for them. Where a test changes
 * the document directly and then looks at widgets, EventAdd and a pump come first, so that the
 * widgets have caught up.
 */
#include <QListWidget>
#include <QPlainTextEdit>
#include <QTreeWidget>
#include <QWindow>
#include <fstream>
#include <limits>
#include <numbers>

#include "cinema/AtomArray.h"
#include "cinema/AttributePanel.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/CommandData.h"
#include "cinema/Console.h"
#include "cinema/HostScript.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/NodeTypes.h"
#include "cinema/PictureViewer.h"
#include "cinema/src/gui/Drag.h"
#include "cinema/src/gui/Look.h"
#include "menu/RunningDesk.h"

namespace {

// Counts open documents by walking their chain, and questions by looking through the transcript of
// the script. The questions add up over a whole test, so the expected numbers grow: 2, 4, 5.
class OpenDocuments : public RunningDesk {
 protected:
  static int countDocuments() {
    int count = 0;
    for (BaseDocument* document = GetFirstDocument(); document; document = document->GetNext()) ++count;
    return count;
  }
  int countQuestions() const {
    return int(std::ranges::count(script.GetTranscript(), String("question"), &UiEvent::kind));
  }

  HostScript& script = HostScript::Get();
};

}

TEST_F(OpenDocuments, ClosesWhatIsChangedOnlyWhenItIsSavedOrNotWanted) {
  CallCommand(HostCommand::NewDocument);
  CallCommand(Ocube);
  host->Pump();
  EXPECT_EQ(window->windowTitle(), "Untitled 2 *");
  // The command succeeds although the question stays without an answer and the document stays
  // open. Quit then asks a second time.
  EXPECT_TRUE(CallCommand(HostCommand::CloseDocument));
  CallCommand(HostCommand::Quit);
  EXPECT_TRUE(IsDesktopOpen()) << "nobody has answered";
  EXPECT_EQ(countDocuments(), 2);
  EXPECT_EQ(countQuestions(), 2);

  // What cannot be written is asked about again.
  Filename const wrong((folder / "none/scene.json").c_str()), right((folder / "scene.json").c_str());
  // The answers are used up in order. The first save aims at a folder that nobody has created, so
  // it fails and the question returns; the second one works. One command thus adds two questions
  // to the two before.
  for (Filename const& file : {wrong, right}) {
    script.Answer(Ask::Question, "Save");
    script.Answer(Ask::File, file);
  }
  CallCommand(HostCommand::CloseDocument);
  EXPECT_EQ(countQuestions(), 4);
  EXPECT_EQ(countDocuments(), 1);
  EXPECT_TRUE(std::filesystem::exists(folder / "scene.json"));

  // Also one that lies behind another.
  CallCommand(Ocube);
  // The changed document now lies behind a new one without changes. Quit asks about the changed
  // one alone, which makes the fifth question.
  CallCommand(HostCommand::NewDocument);
  script.Answer(Ask::Question, "Don't Save");
  CallCommand(HostCommand::Quit);
  EXPECT_EQ(countQuestions(), 5);
  EXPECT_FALSE(IsDesktopOpen());
}

TEST_F(OpenDocuments, KnowsWhetherADocumentIsAsItsFile) {
  CallCommand(Ocube);
  script.Answer(Ask::File, Filename((folder / "scene.json").c_str()));
  CallCommand(HostCommand::SaveDocument);
  host->Pump();
  EXPECT_EQ(window->windowTitle(), "scene.json");
  // The file contains the cube, so taking the cube back makes the document differ from its file
  // again.
  CallCommand(HostCommand::Undo);
  host->Pump();
  EXPECT_EQ(window->windowTitle(), "scene.json *");

  CallCommand(HostCommand::NewDocument);
  host->Pump();
  EXPECT_EQ(window->windowTitle(), "Untitled");
  // The entry in the menu carries the star as well and has to be looked up with it.
  ASSERT_TRUE(DeskHand::ChooseMenu(*window, "Window/scene.json *"));
  host->Pump();
  EXPECT_EQ(window->windowTitle(), "scene.json *");
}

TEST_F(OpenDocuments, ReplacesOnlyANewOneThatNobodyHasTouched) {
  Filename const file((folder / "scene.json").c_str());
  auto const open = [&] {
    script.Answer(Ask::File, file);
    EXPECT_TRUE(CallCommand(HostCommand::OpenDocument));
  };
  CallCommand(Ocube);
  script.Answer(Ask::File, file);
  CallCommand(HostCommand::SaveDocument);
  // From here the new document makes one more and the opened file takes its place. Another new one
  // makes two more, and as a cube is put into it, the file is added as the third.
  int const count = countDocuments();
  CallCommand(HostCommand::NewDocument);
  open();
  EXPECT_EQ(countDocuments(), count + 1);
  CallCommand(HostCommand::NewDocument);
  CallCommand(Ocube);
  open();
  EXPECT_EQ(countDocuments(), count + 3);
}

TEST_F(OpenDocuments, OtherWindowsStandBeforeTheMainOneAndKeepTheirSize) {
  for (auto const& [command, title] : {std::pair(HostCommand::PictureViewer, "Picture Viewer"),
                                       std::pair(HostCommand::RenderSettings, "Render Settings")}) {
    CallCommand(command);
    QWidget* const beside = DeskHand::FindWindow(title);
    ASSERT_TRUE(beside) << title;
    // Window managers keep these before the main one, and nobody can minimise them.
    EXPECT_EQ(beside->windowType(), Qt::Dialog);
    EXPECT_FALSE(beside->windowFlags() & Qt::WindowMinimizeButtonHint);
    EXPECT_EQ(beside->windowHandle()->transientParent(), window->windowHandle());
    // A size chosen to be unlike a usual one, to be found again after closing. The same pointer is
    // used afterwards, so closing has to hide the window and not delete it.
    beside->resize(777, 555);
    beside->close();
    CallCommand(command);
    EXPECT_EQ(beside->size(), QSize(777, 555));
  }
}

TEST_F(OpenDocuments, TheMessagesOfTheConsoleAreFoundInTheWindowMenu) {
  // Printed before the window is opened, so the console must show what came earlier as well.
  GePrint("an early message");
  ASSERT_TRUE(DeskHand::ChooseMenu(*window, "Window/Console…"));
  QWidget* const console = DeskHand::FindWindow("Console");
  ASSERT_TRUE(console);
  // Compares whole lines, so the result tells a message shown twice from one shown once.
  auto const countLines = [&](char const* line) {
    return static_cast<QPlainTextEdit*>(console)->toPlainText().split('\n').count(line);
  };
  EXPECT_EQ(countLines("an early message"), 1);
  GePrint("a late message");
  // A message may reach the open window with a delay, so the host is pumped until it is there, for
  // ten seconds at most.
  EXPECT_TRUE(host->PumpUntil([&] { return countLines("a late message") == 1; }, 10000));
  EXPECT_EQ(countLines("an early message"), 1);
  ClearConsole();
  EXPECT_TRUE(host->PumpUntil([&] { return countLines("a late message") == 0; }, 10000));
}

TEST_F(OpenDocuments, SavesWhereADocumentWasSavedLast) {
  std::filesystem::path const first = folder / "first.json", last = folder / "later/last.json";
  std::filesystem::create_directory(folder / "later");
  for (auto const& file : {first, last}) {
    script.Answer(Ask::File, Filename(file.c_str()));
    EXPECT_TRUE(CallCommand(HostCommand::SaveDocumentAs));
  }
  // Both files were written from the same document without objects, so this size is the measure
  // for both: the first must keep it and the last must outgrow it.
  auto const size = std::filesystem::file_size(first);
  CallCommand(Ocube);
  // No file is queued as an answer, so the command has to know the place from the last save.
  EXPECT_TRUE(CallCommand(HostCommand::SaveDocument));
  EXPECT_EQ(std::filesystem::file_size(first), size);
  EXPECT_GT(std::filesystem::file_size(last), size);
}

TEST_F(OpenDocuments, SavesOnlyUnderSuffixesThatItKnows) {
  script.Answer(Ask::File, Filename((folder / "scene.obj").c_str()));
  CallCommand(HostCommand::SaveDocumentAs);
  EXPECT_FALSE(std::filesystem::exists(folder / "scene.obj"));
  // A name without a suffix is completed with .json, while the unknown .obj above leads to no file
  // at all.
  script.Answer(Ask::File, Filename((folder / "scene").c_str()));
  CallCommand(HostCommand::SaveDocumentAs);
  EXPECT_TRUE(std::filesystem::exists(folder / "scene.json"));
}

TEST_F(OpenDocuments, BringsBackWhatWasDeleted) {
  constexpr Int32 Materials = 3;
  BaseDocument& document = *GetActiveDocument();
  BaseMaterial* const material = BaseMaterial::Alloc(NodeType::StandardMaterial);
  ASSERT_TRUE(material);
  document.InsertMaterial(material);
  document.SetActiveMaterial(material);
  // Delete goes by what the manager shows. With this mode and the active material it removes the
  // material, though no object is selected.
  ActiveObjectManager_SetMode(Materials, false);
  EXPECT_TRUE(CallCommand(HostCommand::Delete));
  EXPECT_FALSE(document.GetFirstMaterial());
  CallCommand(HostCommand::Undo);
  EXPECT_TRUE(document.GetFirstMaterial());
}

TEST_F(OpenDocuments, AMaterialDroppedIntoTheViewGoesOntoWhatIsInFront) {
  BaseDocument& document = *GetActiveDocument();
  BaseDraw const& view = *document.GetActiveView();
  Matrix const camera = document.GetActiveView()->GetEditorCamera()->GetMg();
  std::vector<BaseObject*> cubes;
  // The nearest cube is neither the first nor the last one made, so an answer that goes by the
  // order of the objects would be wrong.
  for (Float const distance : {1500, 500, 1000}) {
    CallCommand(Ocube);
    cubes.push_back(document.GetActiveObject());
    cubes.back()->SetMg({camera.offset + camera.zAxis * distance, camera.xAxis, camera.yAxis, camera.zAxis});
  }
  // Without a selection the target can be found by the place of the drop alone.
  document.SetSelection(nullptr, 0);
  EventAdd();
  host->Pump();
  BaseMaterial* const material = BaseMaterial::Alloc(NodeType::StandardMaterial);
  document.InsertMaterial(material);
  AtomArray dragged;
  dragged.Append(material);
  constexpr Int32 Nodes = 201;
  // The cubes lie on the axis of the camera, so their centres fall on the same point of the screen
  // and just the depth tells them apart.
  Vector const middle = view.WorldToScreen(cubes[1]->GetMg().offset);
  auto& target = dynamic_cast<DropTarget&>(*window->findChild<QWidget*>("view"));
  EXPECT_TRUE(target.Take({Nodes, &dragged}, int(middle.x), int(middle.y)));
  for (BaseObject* const cube : cubes) EXPECT_EQ(cube->GetTag(NodeType::TextureTag) != nullptr, cube == cubes[1]);
}

TEST_F(OpenDocuments, TheListPutsObjectsBelowOthersAndSelectsTheirTags) {
  BaseDocument& document = *GetActiveDocument();
  CallCommand(Osphere);
  BaseObject& ball = *document.GetActiveObject();
  CallCommand(Ocube);
  BaseObject& cube = *document.GetActiveObject();
  // Moved aside, so that the ball can stay in place below the cube only if its relative position
  // changes, here to -100 in x.
  cube.SetRelPos({100, 0, 0});
  BaseTag* const first = cube.MakeTag(NodeType::TextureTag);
  BaseTag* const upper = cube.MakeTag(NodeType::TextureTag, first);
  EventAdd();
  host->Pump();
  auto& list = *window->findChild<QTreeWidget*>("document");
  ASSERT_TRUE(DeskHand::ClickRow(list, "Cube"));
  QPoint const row = list.visualItemRect(list.currentItem()).center();

  AtomArray dragged;
  dragged.Append(&ball);
  constexpr Int32 Nodes = 201;
  EXPECT_TRUE(dynamic_cast<DropTarget&>(list).Take({Nodes, &dragged}, row.x(), row.y()));
  EXPECT_EQ(ball.GetUp(), &cube);
  EXPECT_EQ(ball.GetMg().offset, Vector()) << "it stays where it was";
  CallCommand(HostCommand::Undo);
  EXPECT_FALSE(ball.GetUp());
  EXPECT_EQ(ball.GetMg().offset, Vector());

  // Several keep their order, and what lies below them.
  BaseObject *const second = BaseObject::Alloc(Onull), *const inner = BaseObject::Alloc(Onull);
  document.InsertObject(second, nullptr, &ball);
  document.InsertObject(inner, &ball, nullptr);
  // The inner object is dragged together with the ball that holds it. It must stay below the ball
  // and not become a child of the cube beside it.
  dragged.Append(inner);
  dragged.Append(second);
  EXPECT_TRUE(dynamic_cast<DropTarget&>(list).Take({Nodes, &dragged}, row.x(), row.y()));
  EXPECT_EQ(cube.GetDown(), &ball);
  EXPECT_EQ(ball.GetDown(), inner);
  EXPECT_EQ(ball.GetNext(), second);
  CallCommand(HostCommand::Undo);
  // One undo brings back the whole row of cube, ball and second, although several objects were
  // moved.
  EXPECT_EQ(cube.GetNext(), &ball);
  EXPECT_EQ(ball.GetNext(), second);

  host->Pump();
  // Clicks into the column of the tags, whose start is asked from the list; the offset is scaled
  // with the look so that it meets the same icon at other sizes.
  Hand::Click(*list.viewport(), list.columnViewportPosition(1) + Look::Scaled(30), row.y());
  EXPECT_EQ(document.GetActiveTag(), upper);
  // With a tag active, Delete removes that tag and leaves the object that carries it.
  CallCommand(HostCommand::Delete);
  EXPECT_EQ(cube.GetFirstTag(), first);
  EXPECT_FALSE(first->GetNext());
  EXPECT_EQ(document.GetFirstObject(), &cube);
}

TEST_F(OpenDocuments, TheRightButtonInTheListDeletesAnObject) {
  CallCommand(Ocube);
  host->Pump();
  auto& list = *window->findChild<QTreeWidget*>("document");
  ASSERT_TRUE(DeskHand::ClickRow(list, "Cube"));
  QPoint const row = list.visualItemRect(list.currentItem()).center();
  // The right button opens a menu that waits for a choice, so the answer is queued before the
  // click.
  script.Answer(Ask::Popup, HostCommand::Delete);
  constexpr Int32 Right = 2;
  Hand::Click(*list.viewport(), row.x(), row.y(), Right);
  EXPECT_FALSE(GetActiveDocument()->GetFirstObject());
}

// Not the newest.
TEST_F(OpenDocuments, SavesThePictureThatTheUserLooksAt) {
  PictureViewer& viewer = *CreatePictureViewer(-2);
  // The bright picture comes first and the dark one is the newest, so the red value in the file
  // tells which was saved.
  for (Int32 const brightness : {200, 50}) {
    MultipassBitmap* frame = MultipassBitmap::Alloc(8, 8, ColourMode::Rgb8);
    // Runs through the 8 by 8 pixels in rows: i = 10 is x = 2, y = 1.
    for (Int32 i = 0; i < 64; ++i) frame->SetPixel(i % 8, i / 8, brightness, 0, 0);
    viewer.EndRendering(viewer.BeginRendering(viewer.OpenRendering("shot", 1, 0, 0, {}), frame, "", {}, 1, {}), 1);
    // The frame is freed once its rendering has ended, so the viewer has to show and save the
    // picture without it.
    MultipassBitmap::Free(frame);
  }
  CallCommand(HostCommand::PictureViewer);
  host->Pump();
  auto* const list = DeskHand::FindWindow("Picture Viewer")->findChild<QListWidget*>();
  ASSERT_EQ(list->count(), 2);
  QPoint const first = list->visualItemRect(list->item(0)).center();
  Hand::Click(*list->viewport(), first.x(), first.y());
  Filename const file((folder / "shot.png").c_str());
  script.Answer(Ask::File, file);
  EXPECT_TRUE(CallCommand(HostCommand::SavePicture));
  AutoAlloc<BaseBitmap> saved;
  ASSERT_EQ(saved->Init(file), 1);
  Int32 r, g, b;
  saved->GetPixel(4, 4, r, g, b);
  // PNG keeps colours without loss, so the value can be compared exactly.
  EXPECT_EQ(r, 200);
}

TEST_F(OpenDocuments, PlacesObjectsByNumbers) {
  constexpr Int32 Position = 903, Rotation = 904, Scale = 905;
  BaseDocument& document = *GetActiveDocument();
  CallCommand(Ocube);
  host->Pump();
  BaseObject& cube = *document.GetActiveObject();
  AttributePanel& panel = *GetAttributeManager();
  // Reveals the parameter before a value is entered, and pumps so that the object has taken it
  // before the next step.
  auto const enter = [&](Int32 id, Vector const& value) {
    EXPECT_TRUE(panel.Reveal(DescID(id)) && panel.Enter(DescID(id), value)) << id;
    host->Pump();
  };
  enter(Position, {10, 20, 30});
  enter(Rotation, {std::numbers::pi / 2, 0, 0});
  enter(Scale, {1, 2, 3});
  EXPECT_EQ(cube.GetRelPos(), Vector(10, 20, 30));
  EXPECT_NEAR(cube.GetRelRot().x, std::numbers::pi / 2, 1e-6);
  EXPECT_EQ(cube.GetRelScale(), Vector(1, 2, 3));
  // The panel shows degrees although the object holds radians: pi / 2 appears as 90.
  EXPECT_EQ(panel.GetText(DescID(Rotation)), "90 °, 0 °, 0 °");
  // Takes back just the last of the three entries, so the scale in z returns from 3 to 1.
  CallCommand(HostCommand::Undo);
  EXPECT_EQ(cube.GetRelScale().z, 1);

  // An animated place keeps the edit where time stands.
  cube.SetKey(DescID(Position), BaseTime(0, 30), Vector());
  cube.SetKey(DescID(Position), BaseTime(30, 30), Vector(100, 0, 0));
  // Half way between the keys at 0 and 30, so x is half of 100.
  document.SetTime(BaseTime(15, 30));
  EventAdd();
  host->Pump();
  EXPECT_EQ(panel.GetText(DescID(Position)), "50 cm, 0 cm, 0 cm");
  // Differs from the animated value in y alone. The pump inside evaluates the scene again, so the
  // 70 lasts only if the animation has taken it over.
  enter(Position, {50, 70, 0});
  EXPECT_EQ(cube.GetRelPos(), Vector(50, 70, 0));
  EXPECT_TRUE(script.DragHandle(&cube, -1, {{0, -40}}));
  host->Pump();
  EXPECT_GT(cube.GetRelPos().y, 75);
  CallCommand(HostCommand::Undo);
  host->Pump();
  // Back to the entered 70 and not to the animated 0: the drag is a step of its own in the undo.
  EXPECT_EQ(cube.GetRelPos(), Vector(50, 70, 0));
}

TEST_F(OpenDocuments, ShowWhatLiesNowhere) {
  BaseDocument& document = *GetActiveDocument();
  CallCommand(Ocube);
  BaseObject& cube = *document.GetActiveObject();
  // The last number is finite, but its square is beyond the range of a double, so lengths computed
  // from it overflow. Each of the three must still give a picture.
  for (Float const place : {std::numeric_limits<Float>::quiet_NaN(), std::numeric_limits<Float>::infinity(), 1e300}) {
    cube.SetRelPos({place, 0, 0});
    EventAdd();
    host->Pump();
    EXPECT_FALSE(window->findChild<QWidget*>("view")->grab().isNull()) << place;  // without arrows
  }
}
