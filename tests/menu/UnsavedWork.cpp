// What the user would have to do again.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QApplication>
#include <QTimer>
#include <chrono>
#include <fstream>
#include <sstream>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/CommandData.h"
#include "cinema/Desktop.h"
#include "cinema/DocumentFile.h"
#include "cinema/HostScript.h"
#include "cinema/NodeTypes.h"
#include "cinema/PictureViewer.h"
#include "cinema/RenderDocument.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/desk/Rescue.h"
#include "support/RunningHost.h"

namespace fs = std::filesystem;

namespace {

// Puts work at risk in `folder`: scenes, pictures and edits that a command, a render or a sudden
// end could lose. Questions get their answers beforehand through `script`. Some tests leave one
// unanswered on purpose, to see that nothing is replaced meanwhile.
class UnsavedWork : public RunningHost {
 protected:
  // Stops short of ShowDesktop, which the test about quitting calls for itself.
  void SetUp() override {
    RunningHost::SetUp();
    host->Launch();
  }

  // The temporary stream closes at the end of the statement, so the text is in the file before the
  // next call. An existing file is emptied first. A missing folder is not made, so tests create it
  // before they write into it.
  void Write(char const* name, std::string const& text) const { std::ofstream(folder / name) << text; }
  // A missing file reads as an empty string: an unopened buffer yields nothing and only sets the
  // fail bit of `text`.
  std::string Read(fs::path const& file) const {
    std::stringstream text;
    text << std::ifstream(file).rdbuf();
    return text.str();
  }
  // The answer must be there before the command, which asks for the file inside the call. A failed
  // ASSERT_TRUE leaves only this helper; the test itself goes on.
  void Open(char const* name) {
    script.Answer(Ask::File, Filename((folder / name).c_str()));
    ASSERT_TRUE(CallCommand(HostCommand::OpenDocument));
  }
  // Searches the whole transcript, so a question asked earlier counts until the script is reset.
  Bool WasAsked(char const* text) const {
    return std::ranges::any_of(script.GetTranscript(), [&](UiEvent const& event) {
      return event.kind == "question" && event.text.Find(text, nullptr);
    });
  }

  // Compares the name without its folder and gives the first match, or null. The test with two
  // documents called scene.json therefore walks the list itself.
  BaseDocument* Find(char const* name) const {
    BaseDocument* document = GetFirstDocument();
    while (document && !(document->GetDocumentName() == Filename(name))) document = document->GetNext();
    return document;
  }

  // As a crash ends the desk, or a power cut: nobody is told. What the next start asks is answered.
  void EndSuddenly(char const* answer) {
    Restart({});
    host->Launch();
    CallCommand(HostCommand::NewDocument);
    // Queued before ShowSaved, which asks within the call.
    script.Answer(Ask::Question, answer);
    Rescue::ShowSaved();
  }
  // Goes on until Rescue::KeepCopies returns false, the sign that no copy is under way any more.
  // While a writer is blocked this would not return.
  void KeepCopies(Int32 intervalMs = 0) {
    while (Rescue::KeepCopies(intervalMs)) host->Pump(1);
  }

  // In the picture viewer, as if it had taken that long.
  static void ShowPicture(Int32 seconds) {
    // The id under which the bitmap carries the time its render took.
    constexpr Int32 Seconds = 1015;
    AutoAlloc<BaseBitmap> picture;
    picture->Init(4, 4);
    picture->SetPixel(1, 1, 255, 0, 0);
    picture->SetData(Seconds, GeData(seconds));
    ShowBitmap(picture);
  }

  // A picture of the document "Shot", saved by itself as the file name says.
  void RenderTo(std::string const& file, std::string const& more = "") {
    // `file` and `more` go into the JSON as they are. `more` lands inside "params" behind the file
    // entry, so it has to begin with a comma. A relative `file` counts from the folder of
    // shot.json.
    Write("shot.json", R"({"cinema": 1, "render": [{"active": true, "params": {"5008": 8, "5009": 8, "5033": 9001,
      "5076": true, "5041": {"file": ")" +
                           file + "\"}" + more + "}}]}");
    Open("shot.json");
    CallCommand(HostCommand::RenderToPictureViewer);
    // The command only starts the render; its files can be looked at after this wait.
    ASSERT_TRUE(WaitForRender(60000));
  }

  HostScript& script = HostScript::Get();
};

}  // namespace

TEST_F(UnsavedWork, SaveAsksBeforeItReplacesWhatSomebodyElseSaved) {
  Write("scene.json", R"({"cinema": 1})");
  Open("scene.json");
  // Gives the document a change, so that there is something to save.
  CallCommand(Ocube);
  std::string const theirs = R"({"cinema": 1, "objects": [{"type": 5160, "name": "Theirs"}]})";
  Write("scene.json", theirs);
  // Either the command fails or the document stays changed; both count as not saved.
  EXPECT_FALSE(CallCommand(HostCommand::SaveDocument) && !GetActiveDocument()->IsChanged()) << "nobody has answered";
  EXPECT_TRUE(WasAsked("changed by somebody else"));
  EXPECT_EQ(Read(folder / "scene.json"), theirs);

  script.Answer(Ask::Question, "Save As…");
  // The first answer picks the button, this one the name in the file question that follows.
  script.Answer(Ask::File, Filename((folder / "mine.json").c_str()));
  CallCommand(HostCommand::SaveDocument);
  EXPECT_EQ(Read(folder / "scene.json"), theirs);
  EXPECT_TRUE(fs::exists(folder / "mine.json"));

  // Its own saves are no others'.
  script.Reset();
  CallCommand(Ocube);
  // Since Save As the document belongs to mine.json, which nobody else has written, so there is
  // nothing to ask.
  CallCommand(HostCommand::SaveDocument);
  EXPECT_FALSE(GetActiveDocument()->IsChanged());
  EXPECT_FALSE(WasAsked("changed"));
}

TEST_F(UnsavedWork, SaveKeepsTheNamesOfIdsAndTellsThatCommentsGo) {
  // Has one real comment, and a `//` inside a name that must not pass for another. Of the two ids
  // only "front door" is linked, by the camera.
  Write("scene.json", R"({"cinema": 1,  // the hall
    "objects": [{"type": 5160, "id": "n1", "name": "http://ball"}, {"type": 5159}, {"type": 5103, "id": "front door"}],
    "camera": "front door"})");
  Open("scene.json");
  GetActiveDocument()->FindObject("Cube");
  // Refused first and allowed with "Save" afterwards, so the second command meets the same file
  // with its comments.
  script.Answer(Ask::Question, false);
  CallCommand(HostCommand::SaveDocument);
  EXPECT_TRUE(WasAsked("removes the comments"));
  script.Answer(Ask::Question, "Save");
  CallCommand(HostCommand::SaveDocument);
  std::string const saved = Read(folder / "scene.json");
  EXPECT_NE(saved.find(R"("front door")"), saved.npos) << saved;
  EXPECT_NE(saved.find(R"("n1")"), saved.npos) << "although nothing links to it";
  EXPECT_EQ(saved.find("the hall"), saved.npos);

  script.Reset();
  CallCommand(HostCommand::SaveDocument);
  EXPECT_FALSE(WasAsked("removes the comments")) << "a slash in a text is none";
}

TEST_F(UnsavedWork, TheDeskAsksForPicturesThatTookLongAndAreInNoFile) {
  ShowDesktop();
  // The two times lie just below and just above a minute: one picture is quickly made again, the
  // other took long enough to ask about.
  ShowPicture(59);
  ShowPicture(61);
  CallCommand(HostCommand::Quit);
  EXPECT_TRUE(IsDesktopOpen()) << "nobody has answered";
  EXPECT_TRUE(WasAsked("was never saved"));
  script.Answer(Ask::Question, "Save", "never saved");
  script.Answer(Ask::File, Filename((folder / "long.png").c_str()));
  CallCommand(HostCommand::Quit);
  EXPECT_FALSE(IsDesktopOpen());
  EXPECT_TRUE(fs::exists(folder / "long.png"));
}

TEST_F(UnsavedWork, RendersReplaceOnlyPicturesThatWereMadeHere) {
  for (char const* const file : {"wedding.png", "seaside.png"}) Write(file, "precious");
  // Has to exist, because the system follows a path part by part: without it
  // "scenes/../wedding.png" would lead nowhere.
  fs::create_directory(folder / "scenes");

  // Nobody answers: it gets another name.
  RenderTo("scenes/../wedding.png");
  EXPECT_TRUE(WasAsked("wedding.png"));
  EXPECT_EQ(Read(folder / "wedding.png"), "precious");
  // A PNG has 57 bytes even without its pixel data, while "precious" has 8. Above 50 it must be a
  // written picture.
  EXPECT_GT(fs::file_size(folder / "wedding_1.png"), 50u);

  // Allowed once, which makes seaside.png a picture of the host's own. The renders after the
  // restart build on that.
  script.Answer(Ask::Question, "Replace");
  RenderTo((folder / "seaside.png").string());
  EXPECT_NE(Read(folder / "seaside.png"), "precious");

  // The next render of the same, also after a new start, unless somebody has changed it.
  Restart({});
  host->Launch();
  RenderTo((folder / "seaside.png").string());
  EXPECT_FALSE(WasAsked("seaside.png"));
  // The name is the same but the contents are not what the host wrote, so the file counts as
  // somebody else's again.
  Write("seaside.png", "retouched");
  RenderTo((folder / "seaside.png").string());
  EXPECT_TRUE(WasAsked("seaside.png"));
  EXPECT_EQ(Read(folder / "seaside.png"), "retouched");

  // By way of a folder that is only made for the picture.
  RenderTo("scenes/new/../../wedding.png");
  // While scenes/new is missing, the path seems to lead to no file. Once the folder is made it
  // leads to wedding.png, so a plain look whether the name exists is not enough.
  EXPECT_EQ(Read(folder / "wedding.png"), "precious");

  // Passes in files of their own.
  Write("layers.exr", "precious");
  // The main picture has a free name, but the file under "5206" does not. It has to be checked and
  // renamed by itself, as layers_1.exr.
  RenderTo("other.png", R"(, "5200": true, "5201": true, "5202": true, "5203": 1106, "5206": {"file": "layers.exr"})");
  EXPECT_EQ(Read(folder / "layers.exr"), "precious");
  EXPECT_TRUE(fs::exists(folder / "layers_1.exr"));
}

TEST_F(UnsavedWork, ComesBackAfterTheDeskWasEndedFromOutside) {
  Write("scene.json", R"({"cinema": 1, "objects": [{"type": 5160, "id": "ball"}]})");
  Open("scene.json");
  // Marks the document without altering it, so the copy that follows lacks the cube added next.
  // The cube comes back only if SaveAll renews that copy.
  GetActiveDocument()->SetChanged();
  KeepCopies();  // an older one is there
  CallCommand(Ocube);
  CallCommand(HostCommand::NewDocument);
  CallCommand(Ocube);
  CallCommand(HostCommand::NewDocument);  // nobody has touched this one
  Rescue::SaveAll();
  fs::path const copies = folder / "nubrix/backups";
  // The two are scene.json and the untitled document with a cube. The last new one has no copy.
  EXPECT_EQ(std::distance(fs::directory_iterator(copies), {}), 4) << "two documents, a note and its lock";

  EndSuddenly("Open Documents");
  EXPECT_TRUE(WasAsked("scene.json"));
  BaseDocument* scene = Find("scene.json");
  ASSERT_TRUE(scene);
  EXPECT_TRUE(scene->IsChanged());
  EXPECT_TRUE(scene->FindObject("Cube"));
  EXPECT_EQ(scene->GetDocumentPath(), Filename(folder.c_str())) << "where its textures lie";
  SetActiveDocument(scene);
  // The document came from a copy but has the path of its original, so this writes to scene.json
  // itself. The id "ball" must have lived through the copy.
  CallCommand(HostCommand::SaveDocument);
  EXPECT_NE(Read(folder / "scene.json").find(R"("ball")"), std::string::npos);

  // Clears the transcript, which still holds the question from EndSuddenly.
  script.Reset();
  Rescue::ShowSaved();
  EXPECT_FALSE(WasAsked("scene.json")) << "it was told";
}

TEST_F(UnsavedWork, ASuddenEndCostsWhatWasDoneAfterTheLastCopy) {
  Write("scene.json", R"({"cinema": 1, "objects": [{"type": 5160, "id": "ball"}]})");
  Open("scene.json");
  BaseDocument* scene = GetActiveDocument();
  CallCommand(Ocube);
  KeepCopies();
  EXPECT_TRUE(scene->IsChanged()) << "a copy is no save";
  // Somebody clears the folder, and the disk is full for a while: something else is in the copy's place.
  fs::path const copy = folder / "nubrix/backups/scene.json";
  fs::remove_all(copy.parent_path());
  // A directory under the copy's own name cannot be replaced by a file, so writing fails, even for
  // root, whom file permissions would not stop.
  fs::create_directories(copy);
  scene->SetChanged();
  // This copy cannot succeed, and yet the loop has to end.
  KeepCopies(100);
  fs::remove(copy);
  // No further change is made, so the failed copy must have stayed due. The comma operator runs
  // KeepCopies and then yields the look at the file alone.
  EXPECT_TRUE(host->PumpUntil([&] { return Rescue::KeepCopies(100), fs::is_regular_file(copy); }, 10000));
  KeepCopies();
  // There is no EndUndo, so the edit is still open when the next copies are asked for. What comes
  // back later must have an object called "Cube".
  scene->StartUndo();
  scene->AddUndo(UNDOTYPE::CHANGE_SMALL, scene->GetFirstObject());
  scene->GetFirstObject()->SetName("Half done");
  KeepCopies();
  Rescue::ShowSaved();
  EXPECT_FALSE(WasAsked("scene.json")) << "its desk still runs";

  // Offered until the user has saved or closed it, however often the desk ends.
  for (Int32 i = 0; i < 2; ++i) {
    EndSuddenly("Open Documents");
    EXPECT_TRUE(WasAsked("scene.json")) << i;
    scene = Find("scene.json");
    ASSERT_TRUE(scene) << i;
    EXPECT_TRUE(scene->FindObject("Cube")) << i;
    // It has to come back once, and not once more for each desk that ended.
    EXPECT_FALSE(Find("scene.json")->GetNext()) << i;
  }
  SetActiveDocument(scene);
  CallCommand(HostCommand::SaveDocument);
  EXPECT_NE(Read(folder / "scene.json").find(R"("ball")"), std::string::npos) << "the names of ids";
  // What a desk leaves that was killed between reserving a name and writing, some hours ago.
  for (std::string const left : {"hall.json", "unsaved-hall.lock", "unfinished-1-1"}) {
    Write(("nubrix/backups/" + left).c_str(), "");
    // The check at the end wants an empty folder, so these three have to be cleared away as well.
    fs::last_write_time(folder / "nubrix/backups" / left, fs::file_time_type::clock::now() - std::chrono::hours(2));
  }
  Write("unsaved-ball.json", R"({"cinema": 1})");  // its copy has the name of a note
  Open("unsaved-ball.json");
  CallCommand(Ocube);
  KeepCopies();
  EndSuddenly("Open Documents");
  ASSERT_TRUE(Find("unsaved-ball.json"));
  SetActiveDocument(Find("unsaved-ball.json"));
  // A refusal settles the matter too: the copy goes with the document, although the cube is in no
  // file.
  script.Answer(Ask::Question, "Don't Save");
  CallCommand(HostCommand::CloseDocument);
  KeepCopies();
  // Notes, locks and reserved names count here as much as copies.
  EXPECT_TRUE(fs::is_empty(folder / "nubrix/backups"));
}

TEST_F(UnsavedWork, EachDocumentComesBackWithItsOwnLastEdits) {
  for (std::string const place : {"north", "south"}) {
    std::string const file = place + "/scene.json";
    fs::create_directory(folder / place);
    Write(file.c_str(), R"({"cinema": 1})");
    Open(file.c_str());
    CallCommand(Ocube);
    KeepCopies();
    BaseDocument& scene = *GetActiveDocument();
    // Renamed after its copy was made, so that copy is out of date. The KeepCopies of the next
    // round, or the one behind the loop, has to renew it while another document is active.
    scene.AddUndo(UNDOTYPE::CHANGE_SMALL, scene.GetFirstObject());
    scene.GetFirstObject()->SetName(place.c_str());
  }
  CallCommand(HostCommand::NewDocument);
  CallCommand(Ocube);
  KeepCopies();
  // The third document's copy can no longer be read, so the list below has two lines, but its name
  // must still come up at the next start.
  Write("nubrix/backups/untitled.json", "damaged");
  Write("north/scene.json", "theirs");

  EndSuddenly("Open Documents");
  std::string found;
  // Needs an object in each document. The empty one that EndSuddenly opens must therefore be gone
  // by now.
  for (BaseDocument* each = GetFirstDocument(); each; each = each->GetNext())
    found +=
        each->GetDocumentPath().GetFileString().ToUtf8() + ": " + each->GetFirstObject()->GetName().ToUtf8() + "\n";
  EXPECT_EQ(found, "north: north\nsouth: south\n");
  SetActiveDocument(GetFirstDocument());
  // North's file was replaced while its document was open. Coming back from a copy, the document
  // still has to notice.
  CallCommand(HostCommand::SaveDocument);
  EXPECT_EQ(Read(folder / "north/scene.json"), "theirs");
  script.Reset();
  EndSuddenly("Open Documents");
  EXPECT_TRUE(WasAsked("untitled.json")) << "somebody may mend it";
}

TEST_F(UnsavedWork, IsOfferedNoMoreOnceItIsSaved) {
  for (char const* const name : {"slow.json", "scene.json"}) {
    Write(name, R"({"cinema": 1})");
    Open(name);
    CallCommand(Ocube);
  }
  KeepCopies();
  // A copy that takes long: its writer waits for somebody who reads.
  fs::path const copies = folder / "nubrix/backups", slow = copies / "slow.json";
  // mkfifo fails if the name is taken, so the finished copy goes first.
  fs::remove(slow);
  ASSERT_EQ(mkfifo(slow.c_str(), 0600), 0);
  Find("slow.json")->SetChanged();
  // Called once and not through the helper, whose loop would wait for the blocked writer.
  Rescue::KeepCopies(0);
  // Saves scene.json, which was opened last and is the active one.
  CallCommand(HostCommand::SaveDocument);
  // Still true because of slow.json; the copy of scene.json must go without waiting for it.
  EXPECT_TRUE(Rescue::KeepCopies(0));
  EXPECT_FALSE(fs::exists(copies / "scene.json")) << "it is older than the document's own file";
  // With O_RDWR Linux opens a FIFO at once, whether or not the writer has come yet. It stays open
  // until KeepCopies is done, since writing without a reader fails.
  int const reader = open(slow.c_str(), O_RDWR);
  KeepCopies();
  close(reader);
}

TEST_F(UnsavedWork, KeepsItsTexturesAlsoWhenItIsThenSavedElsewhere) {
  Write("wall.png", "a picture");
  // Names the picture twice, as a parameter and in a key at time 0. Both must follow when the
  // scene moves.
  Write("scene.json", R"({"cinema": 1, "materials": [{"type": 5703, "shaders": [{"type": 5833,
    "params": {"1000": {"file": "wall.png"}}, "keys": {"1000": [[0, {"file": "wall.png"}]]}}]}]})");
  Open("scene.json");
  CallCommand(Ocube);
  KeepCopies();
  EndSuddenly("Open Documents");
  fs::create_directory(folder / "moved");
  script.Answer(Ask::File, Filename((folder / "moved/scene.json").c_str()));
  // The second save goes to the same place and must leave the paths as the first one made them.
  for (Int32 const save : {HostCommand::SaveDocumentAs, HostCommand::SaveDocument}) {
    CallCommand(save);
    std::string const saved = Read(folder / "moved/scene.json");
    // First and last match differ only if the text is there at least twice, for the parameter and
    // for the key. With no match both are npos, and this fails too.
    EXPECT_NE(saved.find(R"("../wall.png")"), saved.rfind(R"("../wall.png")")) << saved;
    // The quote in front belongs to the search, so "../wall.png" is no match.
    EXPECT_EQ(saved.find(R"("wall.png")"), saved.npos) << saved;
  }
}

TEST_F(UnsavedWork, IsSavedBesideTheDocumentWhereThereIsNoOtherRoom) {
  // A plain file takes the name of the folder above the copies, so none can be made there.
  Write("nubrix", "in the way, as a full disk is");
  Write("scene.json", R"({"cinema": 1})");
  Open("scene.json");
  CallCommand(Ocube);
  CallCommand(HostCommand::NewDocument);
  CallCommand(Ocube);
  ShowPicture(61);
  testing::internal::CaptureStderr();
  // What has no file of its own goes to the temporary folder; this puts that inside `folder`,
  // where the test can name it.
  setenv("TMPDIR", folder.c_str(), 1);
  EXPECT_FALSE(Rescue::SaveAll()) << "the next start cannot offer it";
  unsetenv("TMPDIR");
  std::string const said = testing::internal::GetCapturedStderr();
  EXPECT_NE(said.find("scene_1.json"), said.npos) << said;
  // The picture is written twice, as PNG and as EXR. The rest of the folder's name behind
  // "unsaved-" is left open.
  for (std::string const file : {"untitled.json", "picture.png", "picture.exr"})
    EXPECT_NE(said.find(file + " is in " + (folder / "unsaved-").string()), said.npos) << said;
  EXPECT_NE(Read(folder / "scene_1.json").find("Cube"), std::string::npos);
}

namespace {

// Questions wait for the keys of somebody at a screen in the memory.
class UnsavedWorkOfSomebody : public UnsavedWork {
  void SetUp() override {
    // Holds only while the base class starts the host; then the usual value is back for whatever
    // starts later.
    setenv("QT_QPA_PLATFORM", "Offscreen", 1);
    UnsavedWork::SetUp();
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
  }
};

}  // namespace

TEST_F(UnsavedWorkOfSomebody, ReturnReplacesNothingOfOthers) {
  Write("scene.json", R"({"cinema": 1})");
  Open("scene.json");
  CallCommand(Ocube);
  Write("scene.json", "theirs");
  Int32 boxes = 0;
  QTimer hand;
  // SaveDocument does not return while a box is open, so the keys come from a timer that runs
  // inside the box's event loop. Return takes what the first box offers by default, and Escape
  // gives up the next.
  QObject::connect(&hand, &QTimer::timeout, [&] {
    if (QWidget* const box = QApplication::activeModalWidget())
      Hand::Key(*box, boxes++ == 0 ? Key::Enter : Key::Escape);
  });
  hand.start(10);
  CallCommand(HostCommand::SaveDocument);
  EXPECT_EQ(boxes, 2) << "the question, then another name";
  EXPECT_EQ(Read(folder / "scene.json"), "theirs");
}
