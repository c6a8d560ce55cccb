// The plug-in's own dialogs, used as a person uses them.
#include <sys/resource.h>

#include <QApplication>
#include <QLabel>
#include <csignal>
#include <fstream>
#include <sstream>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/C4DThread.h"
#include "cinema/CommandData.h"
#include "cinema/Desktop.h"
#include "cinema/HostDialogs.h"
#include "cinema/HostScript.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "dialogs/AboutDialog.h"
#include "dialogs/BackwardCompatibilityDialog.h"
#include "dialogs/BitmapSaveDialog.h"
#include "dialogs/CinemaProgress.h"
#include "dialogs/ConverterDialog.h"
#include "dialogs/HelpDialog.h"
#include "dialogs/TelemetryDialog.h"
#include "menu/CommandIds.h"
#include "plugin/PluginIds.h"
#include "support/RunningPlugin.h"
#include "utils/RenderSettingsParameters.h"

using namespace Kestal::Nubrix;

namespace {

constexpr Int32 MODAL = 10;

class PluginDialogs : public RunningPlugin {
 protected:
  // What the user does in the next dialog with this title, after its photograph was taken.
  void onDialog(char const* title, std::function<void(DialogDriver&)> steps) {
    script.OnDialog(title, [=](DialogDriver& user) {
      PictureWindows(SOURCE_DIR "/build/windows/dialogs");
      steps(user);
    });
  }
  Bool hasSeen(char const* kind, char const* text) const {
    return std::ranges::any_of(script.GetTranscript(), [&](UiEvent const& event) {
      return event.kind == kind && event.text.ToUtf8().find(text) != std::string::npos;
    });
  }
  HostScript& script = HostScript::Get();
};

TEST_F(PluginDialogs, TellOfTheRendererAndLeadToItsPages) {
  onDialog("Nubrix Renderer", [&](DialogDriver& user) {
    std::string const info = user.Text(1903).ToUtf8();
    EXPECT_NE(info.find("Version: 7"), info.npos) << info;
    EXPECT_NE(info.find("Plugin status: "), info.npos);
    EXPECT_TRUE(user.Press(1906));
    EXPECT_TRUE(user.Press(1924));
    EXPECT_TRUE(user.Press(1926));
  });
  AboutDialog about;
  about.Open(MODAL, 0);
  EXPECT_FALSE(about.IsOpen());
  EXPECT_TRUE(hasSeen("address", "release-notes"));

  onDialog("Nubrix Product usage data", [&](DialogDriver& user) {
    EXPECT_TRUE(user.Press(1972));
    EXPECT_TRUE(user.Press(1973));
  });
  TelemetryDialog telemetry;
  telemetry.Open(MODAL, 0);
  EXPECT_TRUE(hasSeen("address", "privacy"));
}

TEST_F(PluginDialogs, ColourMappingHasRoomForAllThatItSays) {
  constexpr Int32 INFO = 1947;
  ASSERT_TRUE(CallCommand(CommandId::ColorMapping));
  host->Pump();
  DialogDriver const user = script.Find(CommandId::ColorMapping);
  ASSERT_TRUE(user);
  char const* const text =
      "Document was closed, values won't be synchronized.\n\nTo use 'Denoise amount', enable "
      "denoising in Render Settings before rendering.";
  user.Get()->PutText(INFO, text);
  host->Pump();
  int found = 0;
  for (QWidget* const widget : QApplication::allWidgets())
    if (auto const* const label = qobject_cast<QLabel*>(widget); label && label->text() == text) {
      EXPECT_GE(label->height(), label->heightForWidth(label->width()));
      EXPECT_TRUE(label->wordWrap());
      ++found;
    }
  EXPECT_EQ(found, 1);
}

TEST_F(PluginDialogs, ConvertWhatTheyCountAndWhatIsChosen) {
  enum { MaterialCount = 1002, ObjectCount = 1004, Convert = 1009, Note = 1013, Materials = 1016 };
  BaseDocument* const document = BaseDocument::Alloc();
  InsertDocument(document);
  SetActiveDocument(document);
  for (int i = 0; i < 3; ++i) document->InsertMaterial(BaseMaterial::Alloc(NodeType::StandardMaterial));

  onDialog("Scene converter", [&](DialogDriver& user) {
    EXPECT_EQ(user.Text(MaterialCount), "3");
    EXPECT_EQ(user.Text(ObjectCount), "0");
    EXPECT_FALSE(user.Visible(Note));
    EXPECT_TRUE(user.Press(Materials));
    EXPECT_EQ(user.Text(MaterialCount), "0");
    EXPECT_FALSE(user.Enabled(Convert)) << "there is nothing to convert";
    EXPECT_TRUE(user.Press(Materials));
    EXPECT_TRUE(user.Press(Convert));
  });
  ConverterDialog converter;
  EXPECT_TRUE(converter.Open(MODAL, 0, -2, -2, 300, 100));
  EXPECT_EQ(document->GetFirstMaterial()->GetType(), MaterialType::Physical);
  EXPECT_TRUE(document->Undo());
  EXPECT_EQ(document->GetFirstMaterial()->GetType(), NodeType::StandardMaterial);
  script.Reset();
  EXPECT_FALSE(converter.Open(MODAL, 0)) << "closed by nobody's hand";
  EXPECT_EQ(document->GetFirstMaterial()->GetType(), NodeType::StandardMaterial);
}

TEST_F(PluginDialogs, AskEveryQuestionAboutAnOldDocument) {
  enum { Confirm = 900, AnswerOfFirst = 1003, AnswerOfAll = 3003, Apply = 0, Keep = 1 };
  std::string applied;
  Kestal::Stack<BackwardCompatibilityDialog::QuestionInfo> questions;
  questions.push_back({1570, 1571, [&] { applied += "bump "; }});
  questions.push_back({1572, 1573, [&] { applied += "media "; }});

  onDialog("Earlier", [&](DialogDriver& user) {
    EXPECT_FALSE(user.Enabled(Confirm));
    EXPECT_TRUE(user.Set(AnswerOfFirst, Apply));
    EXPECT_FALSE(user.Enabled(Confirm)) << "one is open";
    EXPECT_TRUE(user.Set(AnswerOfAll, Keep));
    EXPECT_EQ(user.Value(AnswerOfFirst).GetInt32(), Keep);
    EXPECT_TRUE(user.Set(AnswerOfFirst, Apply));
    EXPECT_TRUE(user.Press(Confirm));
  });
  BackwardCompatibilityDialog::executeModal(questions);
  EXPECT_EQ(applied, "bump ");
  script.Reset();
  BackwardCompatibilityDialog::executeModal(questions);
  EXPECT_EQ(applied, "bump ") << "nobody answered";
}

TEST_F(PluginDialogs, LeadFromThePointedAtParameterToItsPage) {
  HelpDialog help;
  EXPECT_FALSE(HelpDialog::delegate("OCUBE", "", "GROUP", "SIZE"));
  EXPECT_TRUE(HelpDialog::delegate("NUBRIXLIGHT", "", "GROUP", "POWER"));
  host->Pump();
  PictureWindows(SOURCE_DIR "/build/windows/dialogs");
  auto const shown = [&] { return help.FindGui(1004, GuiId::HtmlViewer)->GetValue().GetString().ToUtf8(); };
  EXPECT_EQ(shown(), std::string(HelpDialog::DISPATCHER_URL) + "NUBRIXLIGHT-GROUP-POWER");
  DialogDriver user = script.Find(0);
  ASSERT_TRUE(user);
  EXPECT_TRUE(user.Press(1001));
  EXPECT_EQ(shown(), HelpDialog::HELP_URL);
  EXPECT_TRUE(user.Press(1002));
  HelpDialog::delegate("NUBRIX", "", "", std::string(300, 'X').c_str());
  EXPECT_EQ(shown().size(), std::string(HelpDialog::DISPATCHER_URL).size() + 255);
}

TEST_F(PluginDialogs, ShowTheProgressOfLongJobs) {
  auto const run = [](auto job, Kestal::Flags<CinemaProgressFlag> flags) {
    return runWithCinemaProgress(CinemaProgressJob(job), flags, "Export");
  };
  StatusBar shown;
  auto const done = [&](CinemaProgressInfo const& info) {
    info.setProgress(0.378);
    shown = GetStatusBar();
    return EXECUTIONRESULT::Ok;
  };
  EXPECT_EQ(run(done, CinemaProgressFlag::StatusBar), EXECUTIONRESULT::Ok);
  EXPECT_EQ(shown.text, "Export");
  EXPECT_EQ(shown.percent, 38);
  auto const failing = [](CinemaProgressInfo const&) -> EXECUTIONRESULT { throw std::runtime_error("disk"); };
  EXPECT_THROW(run(failing, CinemaProgressFlag::StatusBar), std::runtime_error);
  EXPECT_EQ(GetStatusBar(), StatusBar());

  auto const endless = [](CinemaProgressInfo const& info) {
    while (!info.isCanceled()) GeSleep(1);
    return EXECUTIONRESULT::Ok;
  };
  onDialog("Export", [](DialogDriver& user) { user.Press(2); });
  EXPECT_EQ(run(endless, CinemaProgressFlag::Dialog), EXECUTIONRESULT::UserBreak);
}

class SavedImages : public PluginDialogs {
 protected:
  using Flag = BitmapSaveDialog::OptionsFlag;
  using Image = Kestal::BitmapImpl<Kestal::Rgb, false>;
  SavedImages() : image(4, 2) {
    for (int x = 0; x < 4; ++x)
      for (int y = 0; y < 2; ++y) image(x, y) = Kestal::Rgb(0.2140411f, 0, 1), image(x, y).a = 0.5f;
  }
  Kestal::Io::Path getPath(char const* name) const {
    return Kestal::Io::Path(Kestal::String::fromUtf8((folder / name).c_str()));
  }
  Image image;
};

TEST_F(SavedImages, HaveTheChosenDepthAndAlpha) {
  enum { Depth = 1002, Alpha = 1006, Ok = 1 };
  onDialog("Image save", [&](DialogDriver& user) {
    EXPECT_EQ(user.Text(Depth), "8 bits / channel");
    EXPECT_TRUE(user.Set(Depth, 1));
    EXPECT_TRUE(user.Value(Alpha).GetBool());
    EXPECT_TRUE(user.Press(Ok));
  });
  auto const info = BitmapSaveDialog::open(Flag::OFFER_ALPHA, getPath("picture.PNG"));
  ASSERT_TRUE(info);
  EXPECT_EQ(info->depth, 1);
  EXPECT_TRUE(info->saver);
  EXPECT_TRUE(BitmapSaveDialog::saveImage(image, *info));
  constexpr int DEPTH_IN_PNG = 24;
  EXPECT_EQ(std::ifstream(folder / "picture.PNG").seekg(DEPTH_IN_PNG).get(), 16);
  onDialog("Image save", [](DialogDriver& user) { EXPECT_TRUE(user.Press(Alpha) && user.Press(Ok)); });
  auto const opaque = BitmapSaveDialog::open(Flag::OFFER_ALPHA, getPath("opaque.png"));
  EXPECT_TRUE(opaque && !opaque->saveAlpha);
  script.Reset();
  EXPECT_FALSE(BitmapSaveDialog::open(Flag::OFFER_ALPHA, getPath("picture.png"))) << "cancelled";

  auto const byLibrary = BitmapSaveDialog::open(Flag::LIBRARY_ONLY, getPath("library.png"));
  ASSERT_TRUE(byLibrary);
  EXPECT_TRUE(BitmapSaveDialog::saveImage(image, *byLibrary));
  for (char const* const name : {"picture.PNG", "library.png"}) {
    AutoAlloc<BaseBitmap> loaded;
    ASSERT_EQ(loaded->Init(Filename((folder / name).c_str())), 1) << name;
    Int32 r, g, b;
    loaded->GetPixel(3, 1, r, g, b);
    EXPECT_NEAR(r, 127.5, 1) << name;
    EXPECT_EQ(g, 0);
    EXPECT_EQ(b, 255);
    EXPECT_EQ(loaded->GetAlphaChannel(0) != nullptr, name[0] == 'p');
  }
}

// By the host's savers and by the library: the colours of what covers half of each pixel.
TEST_F(SavedImages, HaveStraightAlphaWhenTheDocumentAsksForIt) {
  BaseDocument* const document = BaseDocument::Alloc();
  InsertDocument(document);
  SetActiveDocument(document);
  document->GetActiveRenderData()->GetDataInstance()->SetBool(RenderSettingsParameter::StraightAlpha, true);
  for (auto const flags : {Kestal::Flags(Flag::OFFER_ALPHA), Kestal::Flags(Flag::OFFER_ALPHA) | Flag::LIBRARY_ONLY}) {
    onDialog("Image save", [](DialogDriver& user) { user.Press(1); });
    auto const info = BitmapSaveDialog::open(flags, getPath("straight.png"));
    ASSERT_TRUE(info);
    ASSERT_TRUE(BitmapSaveDialog::saveImage(image, *info));
    AutoAlloc<BaseBitmap> loaded;
    ASSERT_EQ(loaded->Init(Filename((folder / "straight.png").c_str())), 1);
    Int32 r, g, b;
    loaded->GetPixel(3, 1, r, g, b);
    EXPECT_NEAR(r, 175, 1) << "twice the light";
  }
}

TEST_F(SavedImages, ThatCannotBeWrittenAreNamedAndLeaveTheFormerOne) {
  signal(SIGXFSZ, SIG_IGN);
  std::string const former = "the picture of yesterday";
  std::ofstream(folder / "picture.png") << former;
  for (auto const flags : {Kestal::Flags(Flag::LIBRARY_ONLY), Kestal::Flags<Flag>()})
    for (char const* const name : {"picture.png", "missing/picture.png"}) {
      SCOPED_TRACE(name);
      onDialog("Image save", [](DialogDriver& user) { user.Press(1); });
      auto const info = BitmapSaveDialog::open(flags, getPath(name));
      ASSERT_TRUE(info);
      ClearConsole();

      // The process may write no more than a few bytes: the disk is full.
      rlimit unlimited{};
      getrlimit(RLIMIT_FSIZE, &unlimited);
      rlimit const full{32, unlimited.rlim_max};
      setrlimit(RLIMIT_FSIZE, &full);
      EXPECT_FALSE(BitmapSaveDialog::saveImage(image, *info));
      setrlimit(RLIMIT_FSIZE, &unlimited);

      std::string all;
      for (std::string const& line : takeLines()) all += line + "\n";
      EXPECT_NE(all.find(name), all.npos) << all;
      std::ostringstream kept;
      kept << std::ifstream(folder / "picture.png").rdbuf();
      EXPECT_EQ(kept.str(), former);
    }
}

}
