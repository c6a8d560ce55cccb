#include <fstream>
#include <numbers>

#include "cinema/AttributePanel.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/CommandData.h"
#include "cinema/Desktop.h"
#include "cinema/HostScript.h"
#include "cinema/NodeTypes.h"
#include "menu/DeskHand.h"
#include "support/RunningHost.h"

namespace {

class OpenDocuments : public RunningHost {
 protected:
  void SetUp() override {
    RunningHost::SetUp();
    host->Launch();
    ShowDesktop();
    host->Pump();
    window = DeskHand::FindWindow("Untitled");
    ASSERT_TRUE(window);
  }
  static int countDocuments() {
    int count = 0;
    for (BaseDocument* document = GetFirstDocument(); document; document = document->GetNext()) ++count;
    return count;
  }
  int countQuestions() const {
    return int(std::ranges::count(script.GetTranscript(), String("question"), &UiEvent::kind));
  }

  HostScript& script = HostScript::Get();
  QWidget* window = nullptr;
};

}

TEST_F(OpenDocuments, ClosesWhatIsChangedOnlyWhenItIsSavedOrNotWanted) {
  CallCommand(HostCommand::NewDocument);
  CallCommand(Ocube);
  host->Pump();
  EXPECT_EQ(window->windowTitle(), "Untitled *");
  EXPECT_TRUE(CallCommand(HostCommand::CloseDocument));
  CallCommand(HostCommand::Quit);
  EXPECT_TRUE(IsDesktopOpen()) << "nobody has answered";
  EXPECT_EQ(countDocuments(), 2);
  EXPECT_EQ(countQuestions(), 2);

  // What cannot be written is asked about again.
  Filename const wrong((folder / "none/scene.json").c_str()), right((folder / "scene.json").c_str());
  for (Filename const& file : {wrong, right}) {
    script.Answer(Ask::Question, "Save");
    script.Answer(Ask::File, file);
  }
  CallCommand(HostCommand::CloseDocument);
  EXPECT_EQ(countQuestions(), 4);
  EXPECT_EQ(countDocuments(), 1);
  EXPECT_TRUE(std::filesystem::exists(folder / "scene.json"));

  CallCommand(Ocube);
  script.Answer(Ask::Question, "Don't Save");
  CallCommand(HostCommand::Quit);
  EXPECT_FALSE(IsDesktopOpen());
}

TEST_F(OpenDocuments, KnowsWhetherADocumentIsAsItsFile) {
  CallCommand(Ocube);
  script.Answer(Ask::File, Filename((folder / "scene.json").c_str()));
  CallCommand(HostCommand::SaveDocument);
  host->Pump();
  EXPECT_EQ(window->windowTitle(), "scene.json");
  CallCommand(HostCommand::Undo);
  host->Pump();
  EXPECT_EQ(window->windowTitle(), "scene.json *");

  CallCommand(HostCommand::NewDocument);
  host->Pump();
  EXPECT_EQ(window->windowTitle(), "Untitled");
  ASSERT_TRUE(DeskHand::ChooseMenu(*window, "Window/scene.json *"));
  host->Pump();
  EXPECT_EQ(window->windowTitle(), "scene.json *");
}

TEST_F(OpenDocuments, PlacesObjectsByNumbers) {
  constexpr Int32 Position = 903, Rotation = 904, Scale = 905;
  BaseDocument& document = *GetActiveDocument();
  CallCommand(Ocube);
  host->Pump();
  BaseObject& cube = *document.GetActiveObject();
  AttributePanel& panel = *GetAttributeManager();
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
  EXPECT_EQ(panel.GetText(DescID(Rotation)), "90 °, 0 °, 0 °");
  CallCommand(HostCommand::Undo);
  EXPECT_EQ(cube.GetRelScale().z, 1);

  // An animated place keeps the edit where time stands.
  cube.SetKey(DescID(Position), BaseTime(0, 30), Vector());
  cube.SetKey(DescID(Position), BaseTime(30, 30), Vector(100, 0, 0));
  document.SetTime(BaseTime(15, 30));
  EventAdd();
  host->Pump();
  EXPECT_EQ(panel.GetText(DescID(Position)), "50 cm, 0 cm, 0 cm");
  enter(Position, {50, 70, 0});
  EXPECT_EQ(cube.GetRelPos(), Vector(50, 70, 0));
  EXPECT_TRUE(script.DragHandle(&cube, -1, {{0, -40}}));
  host->Pump();
  EXPECT_GT(cube.GetRelPos().y, 75);
  CallCommand(HostCommand::Undo);
  host->Pump();
  EXPECT_EQ(cube.GetRelPos(), Vector(50, 70, 0));
}
