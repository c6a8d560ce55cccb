// What the user would have to do again.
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
#include "cinema/src/gui/desk/Rescue.h"
#include "support/RunningHost.h"

namespace fs = std::filesystem;

namespace {

class UnsavedWork : public RunningHost {
 protected:
  void SetUp() override {
    RunningHost::SetUp();
    host->Launch();
  }

  void Write(char const* name, std::string const& text) const { std::ofstream(folder / name) << text; }
  std::string Read(fs::path const& file) const {
    std::stringstream text;
    text << std::ifstream(file).rdbuf();
    return text.str();
  }
  void Open(char const* name) {
    script.Answer(Ask::File, Filename((folder / name).c_str()));
    ASSERT_TRUE(CallCommand(HostCommand::OpenDocument));
  }
  Bool WasAsked(char const* text) const {
    return std::ranges::any_of(script.GetTranscript(), [&](UiEvent const& event) {
      return event.kind == "question" && event.text.Find(text, nullptr);
    });
  }

  // A picture of the document "Shot", saved by itself as the file name says.
  void RenderTo(std::string const& file) {
    Write("shot.json", R"({"cinema": 1, "render": [{"active": true, "params": {"5008": 8, "5009": 8, "5033": 9001,
      "5076": true, "5041": {"file": ")" +
                           file + R"("}}}]})");
    Open("shot.json");
    CallCommand(HostCommand::RenderToPictureViewer);
    ASSERT_TRUE(WaitForRender(60000));
  }

  HostScript& script = HostScript::Get();
};

}  // namespace

TEST_F(UnsavedWork, SaveAsksBeforeItReplacesWhatSomebodyElseSaved) {
  Write("scene.json", R"({"cinema": 1})");
  Open("scene.json");
  CallCommand(Ocube);
  std::string const theirs = R"({"cinema": 1, "objects": [{"type": 5160, "name": "Theirs"}]})";
  Write("scene.json", theirs);
  EXPECT_FALSE(CallCommand(HostCommand::SaveDocument) && !GetActiveDocument()->IsChanged()) << "nobody has answered";
  EXPECT_TRUE(WasAsked("changed by somebody else"));
  EXPECT_EQ(Read(folder / "scene.json"), theirs);

  script.Answer(Ask::Question, "Save As…");
  script.Answer(Ask::File, Filename((folder / "mine.json").c_str()));
  CallCommand(HostCommand::SaveDocument);
  EXPECT_EQ(Read(folder / "scene.json"), theirs);
  EXPECT_TRUE(fs::exists(folder / "mine.json"));

  // Its own saves are no others'.
  script.Reset();
  CallCommand(Ocube);
  CallCommand(HostCommand::SaveDocument);
  EXPECT_FALSE(GetActiveDocument()->IsChanged());
  EXPECT_FALSE(WasAsked("changed"));
}

TEST_F(UnsavedWork, SaveKeepsTheNamesOfIdsAndTellsThatCommentsGo) {
  Write("scene.json", R"({"cinema": 1,  // the hall
    "objects": [{"type": 5160, "id": "n1", "name": "http://ball"}, {"type": 5159}, {"type": 5103, "id": "front door"}],
    "camera": "front door"})");
  Open("scene.json");
  GetActiveDocument()->FindObject("Cube");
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
  constexpr Int32 Seconds = 1015;
  ShowDesktop();
  auto const show = [](Int32 seconds) {
    AutoAlloc<BaseBitmap> picture;
    picture->Init(4, 4);
    picture->SetPixel(1, 1, 255, 0, 0);
    picture->SetData(Seconds, GeData(seconds));
    ShowBitmap(picture);
  };
  show(59);
  show(61);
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
  fs::create_directory(folder / "scenes");

  // Nobody answers: it gets another name.
  RenderTo("scenes/../wedding.png");
  EXPECT_TRUE(WasAsked("wedding.png"));
  EXPECT_EQ(Read(folder / "wedding.png"), "precious");
  EXPECT_GT(fs::file_size(folder / "wedding_1.png"), 50u);

  script.Answer(Ask::Question, "Replace");
  RenderTo((folder / "seaside.png").string());
  EXPECT_NE(Read(folder / "seaside.png"), "precious");

  // The next render of the same, also after a new start, unless somebody has changed it.
  Restart({});
  host->Launch();
  RenderTo((folder / "seaside.png").string());
  EXPECT_FALSE(WasAsked("seaside.png"));
  Write("seaside.png", "retouched");
  RenderTo((folder / "seaside.png").string());
  EXPECT_TRUE(WasAsked("seaside.png"));
  EXPECT_EQ(Read(folder / "seaside.png"), "retouched");
}

TEST_F(UnsavedWork, ComesBackAfterTheDeskWasEndedFromOutside) {
  Write("scene.json", R"({"cinema": 1, "objects": [{"type": 5160, "id": "ball"}]})");
  Open("scene.json");
  CallCommand(Ocube);
  CallCommand(HostCommand::NewDocument);
  CallCommand(Ocube);
  CallCommand(HostCommand::NewDocument);  // nobody has touched this one
  Rescue::SaveAll();
  fs::path const copies = folder / "nubrix/backups";
  EXPECT_EQ(std::distance(fs::directory_iterator(copies), {}), 3) << "two documents and a note";

  Restart({});
  host->Launch();
  CallCommand(HostCommand::NewDocument);
  script.Answer(Ask::Question, "Open Documents");
  Rescue::ShowSaved();
  EXPECT_TRUE(WasAsked("scene.json"));
  BaseDocument* scene = GetFirstDocument();
  while (scene && !(scene->GetDocumentName() == Filename("scene.json"))) scene = scene->GetNext();
  ASSERT_TRUE(scene);
  EXPECT_TRUE(scene->IsChanged());
  EXPECT_TRUE(scene->FindObject("Cube"));
  EXPECT_EQ(scene->GetDocumentPath(), Filename(folder.c_str())) << "where its textures lie";
  SetActiveDocument(scene);
  CallCommand(HostCommand::SaveDocument);
  EXPECT_NE(Read(folder / "scene.json").find(R"("ball")"), std::string::npos);

  script.Reset();
  Rescue::ShowSaved();
  EXPECT_FALSE(WasAsked("scene.json")) << "it was told";
}
