// What the desk neither loses nor changes unless it is asked to.
#include <QTreeWidget>
#include <fstream>

#include "cinema/AtomArray.h"
#include "cinema/AttributePanel.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/CommandData.h"
#include "cinema/Files.h"
#include "cinema/HostScript.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/src/HostCommands.h"
#include "cinema/src/gui/Drag.h"
#include "menu/DeskWithRenderer.h"
#include "menu/RunningDesk.h"

namespace {

// Edits documents as a user does, by commands, clicks in the document list, drops and file
// dialogs, and checks that nothing is lost or altered on the way. Selection, copying, undo and
// saving are combined, because names of files, materials and positions depend on the document or
// parent they stand in. Commands act on the active document and on what is selected, so the order
// of clicks and commands matters. Answers to file dialogs are given before the command that asks.
class KeptWork : public RunningDesk {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(RunningDesk::SetUp());
    list = window->findChild<QTreeWidget*>("document");
  }
  // For commands that must succeed. It then lets the desk handle what follows from them, so the
  // next check sees lists and panels up to date.
  void Run(Int32 command) {
    EXPECT_TRUE(CallCommand(command)) << command;
    host->Pump();
  }

  // Belongs to the window and is found anew for every test.
  QTreeWidget* list = nullptr;
};

}  // namespace

TEST_F(KeptWork, SettingsAreThoseOfTheDocumentInFront) {
  constexpr Int32 Width = 5008;
  BaseDocument& former = *GetActiveDocument();
  ASSERT_TRUE(DeskHand::ClickRow(*list, "Render Settings"));
  AttributePanel& panel = *GetAttributeManager();
  Int32 const width = former.GetActiveRenderData()->GetData().GetInt32(Width);
  // The setting must be reachable in the panel at first, or its absence after the change of
  // document would prove nothing.
  ASSERT_TRUE(panel.Reveal(DescID(Width)));
  Run(HostCommand::NewDocument);
  EXPECT_FALSE(panel.Find(DescID(Width)));
  // A panel still tied to the former document would accept this value and write it there. One more
  // than the present width makes such a write visible.
  EXPECT_FALSE(panel.Enter(DescID(Width), width + 1));
  EXPECT_EQ(former.GetActiveRenderData()->GetData().GetInt32(Width), width);

  ASSERT_TRUE(DeskHand::ClickRow(*list, "Render Settings"));
  EXPECT_TRUE(panel.Reveal(DescID(Width)) && panel.Enter(DescID(Width), width + 1));
  EXPECT_EQ(GetActiveDocument()->GetActiveRenderData()->GetData().GetInt32(Width), width + 1);
  EXPECT_EQ(former.GetActiveRenderData()->GetData().GetInt32(Width), width);
}

TEST_F(KeptWork, DeleteRemovesOnlyWhatIsHighlighted) {
  BaseDocument& document = *GetActiveDocument();
  Run(Ocube);
  BaseObject* const cube = document.GetActiveObject();
  ASSERT_TRUE(DeskHand::ClickRow(*list, "Render Settings"));
  cube->SetName("Box");  // the list is read anew
  EventAdd();
  host->Pump();
  // Reading the list anew must neither drop the highlight nor move it to the cube, which is still
  // the document's active object.
  ASSERT_EQ(list->selectedItems().size(), 1);
  EXPECT_EQ(list->selectedItems().front()->text(0), "Render Settings");
  // Called directly, since Run would demand that the command succeeds, and here it is just
  // required to leave cube and settings alone.
  CallCommand(HostCommand::Delete);
  host->Pump();
  EXPECT_EQ(document.GetFirstObject(), cube);
  EXPECT_EQ(document.GetActiveObject(), cube) << "it stays selected";
  EXPECT_TRUE(document.GetActiveRenderData());

  // A click brings it back into the panel, and Delete to it.
  ASSERT_TRUE(DeskHand::ClickRow(*list, "Box"));
  Run(HostCommand::Delete);
  EXPECT_FALSE(document.GetFirstObject());
}

TEST_F(KeptWork, ObjectsTakeTheirMaterialsIntoAnotherDocument) {
  BaseDocument& source = *GetActiveDocument();
  auto const insert = [&](char const* name) {
    BaseMaterial* const material = BaseMaterial::Alloc(NodeType::StandardMaterial);
    material->SetName(name);
    source.InsertMaterial(material);
    return material;
  };
  BaseMaterial* const worn = insert("Worn");
  // Worn by no object, so it must not travel along with the copied ones.
  insert("Other");
  Run(Osphere);
  BaseObject* const parent = source.GetActiveObject();
  Run(Ocube);
  BaseObject* const child = source.GetActiveObject();
  for (BaseObject* const object : {parent, child})
    static_cast<TextureTag*>(object->MakeTag(NodeType::TextureTag))->SetMaterial(worn);
  // With the cube below the sphere, copying the parent alone carries both objects and both of
  // their tags.
  source.InsertObject(child, parent, nullptr);
  source.SetSelection(parent, 0);
  EventAdd();
  host->Pump();
  auto const getMaterial = [](BaseObject* object) {
    return static_cast<TextureTag*>(object->GetTag(NodeType::TextureTag))->GetMaterial();
  };

  Run(HostCommand::Copy);
  Run(HostCommand::Paste);
  EXPECT_EQ(getMaterial(source.GetActiveObject()), worn) << "in its own document it goes on using it";

  // The first round pastes while the source is open and closes it at the end. The second has to
  // manage with what was copied, and must not touch source, worn, parent or child.
  for (bool const isOpen : {true, false}) {
    char const* const when = isOpen ? "open" : "closed";
    Run(HostCommand::NewDocument);
    BaseDocument& target = *GetActiveDocument();
    Run(HostCommand::Paste);
    BaseMaterial* const copy = target.GetFirstMaterial();
    ASSERT_TRUE(copy) << when;
    EXPECT_EQ(copy->GetName(), "Worn");
    EXPECT_FALSE(copy->GetNext()) << "two objects wear it, nobody the other";
    EXPECT_EQ(getMaterial(target.GetFirstObject()), copy) << when;
    EXPECT_EQ(getMaterial(target.GetFirstObject()->GetDown()), copy) << when;
    Run(HostCommand::Undo);
    // Undoing the paste has to remove the material it brought, not just the objects.
    EXPECT_FALSE(target.GetFirstMaterial()) << when;
    // KillDocument needs a pointer variable it can change, and the condition leaves it null in the
    // second round, when the source is already gone.
    if (BaseDocument* closed = isOpen ? &source : nullptr) KillDocument(closed);
  }
}

TEST_F(KeptWork, CopiesStandWhereTheirOriginalsStand) {
  BaseDocument& document = *GetActiveDocument();
  Run(Onull);
  BaseObject* const group = document.GetActiveObject();
  group->SetRelPos({50, 0, 0});
  group->SetRelScale({3, 3, 3});
  Run(Ocube);
  BaseObject* const cube = document.GetActiveObject();
  document.InsertObject(cube, group, nullptr);
  // Inside the group this puts the cube at (50, 30, 0) in the world: 50 from the group's place and
  // 10 times its scale of 3.
  cube->SetRelPos({0, 10, 0});
  Run(HostCommand::Copy);
  Run(HostCommand::Paste);
  BaseObject* const copy = document.GetFirstObject();
  // A cube in front means the copy stands outside the group, so it must itself hold the place and
  // size that the original gets from its parent.
  ASSERT_EQ(copy->GetType(), Ocube);
  EXPECT_EQ(copy->GetMg(), cube->GetMg());

  // With all that is selected a group is copied once.
  Run(HostCommand::Delete);
  // This selects the group and also the cube in it. Copied one by one, the cube would turn up a
  // second time beside the group.
  Run(HostCommand::SelectAll);
  Run(HostCommand::Copy);
  Run(HostCommand::Paste);
  // Exactly two objects at the top: the pasted group, which has its child, and then the original.
  ASSERT_EQ(document.GetFirstObject()->GetNext(), group);
  EXPECT_TRUE(document.GetFirstObject()->GetDown());
  EXPECT_FALSE(group->GetNext());
}

TEST_F(KeptWork, AnimatedObjectsKeepTheirWayAmongOtherParents) {
  constexpr Int32 Position = 903, Nodes = 201;
  BaseDocument& document = *GetActiveDocument();
  Run(Onull);
  BaseObject* const group = document.GetActiveObject();
  group->SetRelPos({100, 0, 0});
  group->SetRelScale({2, 2, 2});
  Run(Ocube);
  BaseObject* const cube = document.GetActiveObject();
  BaseTime const times[] = {BaseTime(0), BaseTime(1)};
  // The way leads from (10, 0, 0) to (10, 50, 0) within one second.
  for (BaseTime const& time : times) cube->SetKey(DescID(Position), time, Vector(10, 50 * time.Get(), 0));
  // Compares places in the world, whatever parent the object has. The events are pumped after each
  // change of time so that the animation has moved the object before it is measured.
  auto const expectWay = [&](BaseObject const& object, char const* when) {
    for (BaseTime const& time : times) {
      document.SetTime(time);
      EventAdd();
      host->Pump();
      EXPECT_LT((object.GetMg().offset - Vector(10, 50 * time.Get(), 0)).GetLength(), 1e-6) << when << time.Get();
    }
  };
  AtomArray dragged;
  dragged.Append(cube);
  ASSERT_TRUE(DeskHand::ClickRow(*list, "Null"));
  QPoint const row = list->visualItemRect(list->currentItem()).center();
  // A drop on the middle of the group's row puts the cube into it. To stay on its way there, its
  // keys must be converted: (10, 50, 0) becomes (-45, 25, 0) under a parent at 100 with scale 2.
  ASSERT_TRUE(dynamic_cast<DropTarget&>(*list).Take({Nodes, &dragged}, row.x(), row.y()));
  ASSERT_EQ(cube->GetUp(), group);
  expectWay(*cube, "in a group");
  Run(HostCommand::Copy);
  Run(HostCommand::Paste);
  ASSERT_EQ(document.GetFirstObject()->GetType(), Ocube);
  expectWay(*document.GetFirstObject(), "its copy");
  Run(HostCommand::Undo);
  // The first undo takes back the paste and the second the drop, so the keys must have their
  // former values again.
  Run(HostCommand::Undo);
  ASSERT_FALSE(cube->GetUp());
  expectWay(*cube, "undone");

  // What drives and turns does both in the group's directions, or in none.
  constexpr Int32 Rotation = 904;
  cube->SetKey(DescID(Rotation), times[0], Vector(1, 0, 0));
  document.SetTime(times[1]);
  for (bool const isTurned : {false, true}) {
    group->SetRelScale({1, 1, 1});
    group->SetRelRot({isTurned ? 1.5 : 0, 0, 0});
    ASSERT_TRUE(dynamic_cast<DropTarget&>(*list).Take({Nodes, &dragged}, row.x(), row.y()));
    host->Pump();
    // At the second key the cube is at (10, 50, 0). Under the unturned group 100 is taken from x,
    // which gives -90. Under the turned one the keys stay as they were, since place and rotation
    // are to be converted together or not at all.
    EXPECT_EQ(cube->GetRelPos(), Vector(isTurned ? 10 : -90, 50, 0));
    EXPECT_EQ(cube->GetRelRot(), Vector(1, 0, 0));
    // Takes the cube out again, so that the next round drops it from the same state.
    Run(HostCommand::Undo);
  }
}

TEST_F(KeptWork, UndoneEditsFindTheirPicturesAlsoAfterTheDocumentWasSavedElsewhere) {
  constexpr Int32 Bitmap = 5833, File = 1000, Materials = 3;
  for (char const* const place : {"first/tex", "later/second"}) std::filesystem::create_directories(folder / place);
  // A real file is needed, as a name can be led back to a picture only where one exists. The other
  // name used below, gone.png, never gets a file.
  std::ofstream(folder / "first/tex/wood.png") << "wood";
  BaseDocument& document = *GetActiveDocument();
  auto const save = [&](char const* file) {
    HostScript::Get().Answer(Ask::File, Filename((folder / file).c_str()));
    Run(HostCommand::SaveDocumentAs);
  };
  save("first/scene.json");
  BaseMaterial* const material = BaseMaterial::Alloc(NodeType::StandardMaterial);
  document.InsertMaterial(material);
  material->InsertShader(BaseShader::Alloc(Bitmap));
  // Gives a word of its own when no material is left, so deleting and restoring can be told from a
  // changed name.
  auto const getName = [&] {
    BaseMaterial const* const shown = document.GetFirstMaterial();
    return shown ? shown->GetFirstShader()->GetData().GetFilename(File).GetString() : String("deleted");
  };
  // Set as a user's edits, so each name becomes a step that can be undone.
  for (char const* const name : {"wood.png", "gone.png"})
    document.UserSetParameter(material->GetFirstShader(), DescID(File), Filename(name));
  document.SetActiveMaterial(material);
  // Makes materials the active kind, so that Delete takes the selected material.
  ActiveObjectManager_SetMode(Materials, false);
  Run(HostCommand::Undo);
  ASSERT_EQ(getName(), "wood.png");
  Run(HostCommand::Delete);
  ASSERT_EQ(getName(), "deleted");
  save("later/second/scene.json");
  Run(HostCommand::Undo);
  // The step remembers "wood.png" as seen from first. Restored in a document that now lies in
  // later/second, the name must go up two folders to reach the same file.
  EXPECT_EQ(getName(), "../../first/tex/wood.png");
  Run(HostCommand::Undo);
  EXPECT_EQ(getName(), "");
  save("later/scene.json");
  Run(HostCommand::Redo);
  // Redo needs the same care. From later it is one folder up, so a name worked out for the
  // previous place would be wrong.
  EXPECT_EQ(getName(), "../first/tex/wood.png");
}

// Only the volume knows the names of its files.
TEST_F(DeskWithRenderer, AnUndoneVolumeFindsItsFileAlsoAfterTheDocumentWasSavedElsewhere) {
  std::filesystem::create_directory(folder / "later");
  std::ofstream(folder / "smoke.vdb") << "smoke";
  // The volume keeps its file inside a nested container and not as a plain name of its own, so a
  // search through ordinary file settings would not do.
  std::ofstream(folder / "scene.json") << R"({ "cinema": 1, "objects": [
    { "type": 1055637, "set": { "17033": { "container": { "0": 1, "2": { "file": "smoke.vdb" } } } } } ] })";
  // Both answers are queued in advance: the first is for opening, the second for saving elsewhere.
  for (char const* const file : {"scene.json", "later/scene.json"})
    HostScript::Get().Answer(Ask::File, Filename((folder / file).c_str()));
  for (Int32 const command : {HostCommand::OpenDocument, HostCommand::SelectAll, HostCommand::Delete,
                              HostCommand::SaveDocumentAs, HostCommand::Undo})
    ASSERT_TRUE(CallCommand(command)) << command;
  std::vector<Filename> files;
  // Asks the restored volume for its files after the document has moved. The name has to lead to
  // the file beside the old scene, not into later.
  CollectAssets(GetActiveDocument(), 0, files);
  ASSERT_EQ(files.size(), 1u);
  EXPECT_TRUE(FileExists(files[0])) << files[0].GetString().ToUtf8();
}

TEST_F(KeptWork, PastedMaterialsFindTheirPictures) {
  constexpr Int32 Bitmap = 5833, File = 1000;
  BaseDocument& source = *GetActiveDocument();
  source.SetDocumentPath(Filename((folder / "source").c_str()));
  std::filesystem::create_directories(folder / "source/tex");
  std::ofstream(folder / "source/tex/wood.png") << "wood";
  BaseMaterial* const material = BaseMaterial::Alloc(NodeType::StandardMaterial);
  source.InsertMaterial(material);
  BaseShader* const picture = BaseShader::Alloc(Bitmap);
  // The name is relative, so it has a meaning only together with the source's folder set above.
  picture->SetParameter(DescID(File), Filename("wood.png"));
  material->InsertShader(picture);
  Run(Osphere);
  static_cast<TextureTag*>(source.GetActiveObject()->MakeTag(NodeType::TextureTag))->SetMaterial(material);
  Run(HostCommand::Copy);

  // Beside the source the short name still fits, from another folder it becomes a relative path,
  // and the last case expects the full path.
  struct {
    std::filesystem::path folder;  // of the other document
    std::string name;
  } const cases[] = {{folder / "source", "wood.png"},
                     {folder / "other", "../source/tex/wood.png"},
                     {"", folder / "source/tex/wood.png"}};
  for (auto const& [path, name] : cases) {
    Run(HostCommand::NewDocument);
    GetActiveDocument()->SetDocumentPath(Filename(path.c_str()));
    Run(HostCommand::Paste);
    BaseMaterial* const pasted = GetActiveDocument()->GetFirstMaterial();
    ASSERT_TRUE(pasted && pasted->GetFirstShader());
    EXPECT_EQ(pasted->GetFirstShader()->GetData().GetFilename(File).GetString().ToUtf8(), name);
    // Pasting may adapt the names of pictures but must leave the path of the receiving document
    // alone.
    EXPECT_EQ(GetActiveDocument()->GetDocumentPath().GetString().ToUtf8(), path);
  }
}

TEST_F(KeptWork, TheViewComesBackWithTheDocument) {
  constexpr Int32 Focus = 500;
  HostScript& script = HostScript::Get();
  BaseObject& camera = *GetActiveDocument()->GetActiveView()->GetEditorCamera();
  // Halves, quarters and eighths are exact in binary, so the rotation can be compared for equality
  // after it was written and read.
  Vector const place(0, 120, -340), turn(0.25, -0.5, 0.125);
  camera.SetRelPos(place);
  camera.SetRelRot(turn);
  camera.SetParameter(DescID(Focus), 50.0);
  // One round for each file format. The second saves the document that the first has read, so it
  // also shows that a reopened view can be saved again.
  for (char const* const name : {"scene.json", "scene.c4d"}) {
    Filename const file((folder / name).c_str());
    script.Answer(Ask::File, file);
    Run(HostCommand::SaveDocumentAs);
    // A fresh document comes between, so the camera checked below cannot be the one that was
    // saved.
    Run(HostCommand::NewDocument);
    script.Answer(Ask::File, file);
    Run(HostCommand::OpenDocument);
    BaseObject& read = *GetActiveDocument()->GetActiveView()->GetEditorCamera();
    EXPECT_EQ(read.GetRelPos(), place) << name;
    EXPECT_EQ(read.GetRelRot(), turn) << name;
    GeData focus;
    EXPECT_TRUE(read.GetParameter(DescID(Focus), focus));
    EXPECT_EQ(focus.GetFloat(), 50) << name;
  }
}
