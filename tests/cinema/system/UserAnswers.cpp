/*
 * Checks how scripted answers stand in for a user at questions, pop-up menus, file dialogs and the
 * like. A test hands answers to the script, calls the ordinary dialog functions, and compares
 * their results and the transcript, which records a question whether or not an answer was found.
 * An answer is chosen by the kind of question and, if given, a piece of its text, and it serves
 * once unless it is given for always. Without a fitting answer a dialog returns as if it had been
 * cancelled.
 */
#include <fstream>

#include "cinema/BaseObject.h"
#include "cinema/BaseShader.h"
#include "cinema/CommandData.h"
#include "cinema/Files.h"
#include "cinema/HostDialogs.h"
#include "cinema/HostScript.h"
#include "cinema/Menus.h"
#include "cinema/NodeTypes.h"
#include "support/RunningHost.h"

namespace {

class UserAnswers : public RunningHost {
 protected:
  HostScript& script = HostScript::Get();

  // Each event of the transcript on a line of its own.
  std::string seen() const {
    std::string lines;
    for (UiEvent const& event : script.GetTranscript())
      lines += (event.kind + ": " + event.title + event.text + (event.scripted ? " (scripted)\n" : "\n")).ToUtf8();
    return lines;
  }
};

constexpr Int32 Gold = 900001, Silver = 900002, Iron = 900003, Unknown = 900099;

// The string under 1 names a submenu, the entry 0 makes a separator, &d& disables an entry and &c&
// checks it, and CMD takes name and state from the command of that number.
BaseContainer metals() {
  BaseContainer submenu, menu;
  submenu.SetString(1, "Precious");
  submenu.Append(Gold, "Gold");
  submenu.Append(Silver, "Silver&d&");
  menu.Append(900000, submenu);
  menu.Append(0, String());
  menu.Append(Iron, "Iron&c&");
  menu.Append(HostCommand::NewMaterial, "CMD");
  return menu;
}

}

TEST_F(UserAnswers, MessagesAreReadAndQuestionsAnsweredByTheirText) {
  script.Answer(Ask::Question, true, "Delete");
  script.Always(Ask::Question, true, "Save");
  EXPECT_TRUE(GeOutString("It is done.", 0));
  EXPECT_FALSE(QuestionDialog(String("Leave?"))) << "nobody has an answer to this";
  // Delete is found inside the question's text, and this call uses the answer up.
  EXPECT_TRUE(QuestionDialog(String("Delete all?")));
  EXPECT_FALSE(QuestionDialog(String("Delete all?"))) << "the answer was for once";
  for (Int32 i = 0; i < 2; ++i) EXPECT_TRUE(QuestionDialog(String("Save first?")));
  EXPECT_EQ(seen(),
            "message: It is done.\n"
            "question: Leave?\n"
            "question: Delete all? (scripted)\n"
            "question: Delete all?\n"
            "question: Save first? (scripted)\n"
            "question: Save first? (scripted)\n");
}

TEST_F(UserAnswers, NamesColoursAndFilesStayUntouchedUnlessGiven) {
  String name = "Cube";
  Vector color(1, 0, 0);
  Filename file("old.png");
  // Adds up three Bools, so the result is the number of accepted dialogs. Unlike &&, the plus asks
  // all three even after a refusal.
  auto const askAll = [&] { return AskName(name) + AskColor(color) + file.FileSelect(0, 1, "Save table", "txt"); };

  EXPECT_EQ(askAll(), 0);
  // These refusals serve once and are used up by the next call, so they do not stand before the
  // answers given further down.
  for (Ask ask : {Ask::Rename, Ask::Color, Ask::File}) script.Answer(ask, false);
  EXPECT_EQ(askAll(), 0);
  EXPECT_EQ(name, "Cube");
  EXPECT_EQ(color, Vector(1, 0, 0));
  EXPECT_EQ(file, Filename("old.png"));

  script.Answer(Ask::Rename, "Table", "Cube");
  script.Answer(Ask::Color, Vector(0, 1, 0));
  // Save is part of the title, and the chosen name gets the suffix passed to the dialog:
  // /tmp/table becomes /tmp/table.txt.
  script.Answer(Ask::File, Filename("/tmp/table"), "Save");
  EXPECT_EQ(askAll(), 3);
  EXPECT_EQ(name, "Table");
  EXPECT_EQ(color, Vector(0, 1, 0));
  EXPECT_EQ(file, Filename("/tmp/table.txt"));
}

TEST_F(UserAnswers, EntriesOfPopUpMenusAreChosenAsTheyAreShown) {
  // An answer is an entry's number or its path through the submenus. Gold alone lacks its submenu,
  // Precious only opens one, and Silver is disabled by path and by number. The answer false closes
  // the menu, which is a proper choice and no fault.
  struct {
    GeData answer;
    Int32 chosen;
    Bool possible;
  } const cases[] = {
      {Gold, Gold, true}, {"Precious/Gold", Gold, true}, {"Iron", Iron, true},          {false, 0, true},
      {"Gold", 0, false}, {"Precious", 0, false},        {"Precious/Silver", 0, false}, {Silver, 0, false},
      {Unknown, 0, false}};
  for (auto const& [answer, chosen, possible] : cases) {
    SCOPED_TRACE(answer.GetString().ToUtf8() + std::to_string(answer.GetInt32()));
    script.Reset();
    script.Answer(Ask::Popup, answer, "Iron");
    EXPECT_EQ(ShowPopupMenu(nullptr, 0, 0, metals()), chosen);
    EXPECT_EQ(script.GetTranscript().back().kind, possible ? "popup" : "fault");
  }
  EXPECT_EQ(ShowPopupMenu(nullptr, 0, 0, metals()), 0) << "nobody chooses";
  EXPECT_EQ(script.GetTranscript().back().text,
            "Precious\n"
            "  Gold [900001]\n"
            "  Silver [900002] (disabled)\n"
            "--\n"
            "Iron [900003] (checked)\n"
            "New Material [13015] (disabled)\n")
      << "no document is open";
}

TEST_F(UserAnswers, AShaderIsMadeByItsNameInTheMenu) {
  BaseContainer menu;
  FillShaderMenu(menu, nullptr, nullptr, 0);
  script.Answer(Ask::Popup, "Load image...");
  // Given in advance, because handling the chosen entry asks for the file at once.
  script.Answer(Ask::File, Filename("/tmp/wood.png"), "Load image");
  AutoAlloc<BaseObject> owner(Onull);
  BaseShader* created = nullptr;
  ASSERT_TRUE(HandleShaderMenu(owner, created, ShowPopupMenu(nullptr, 0, 0, menu)));
  EXPECT_EQ(created->GetType(), NodeType::BitmapShader);
}

TEST_F(UserAnswers, TheTranscriptHoldsWhatElseWasSeen) {
  StatusSetText("Loading");
  StatusSetText("Loading");
  StatusSetBar(50);
  GeShowMouse(Cursor::Busy);
  GeOpenHTML("https://example.org");
  EXPECT_EQ(seen(), "status: Loading\nstatus: Loading\ncursor: \naddress: https://example.org\n");
  // The bar adds no event of its own; its 50 is kept as the answer of the latest status event.
  EXPECT_EQ(script.GetTranscript()[1].answer.GetInt32(), 50);
  EXPECT_EQ(script.GetMouseShape(), Cursor::Busy);
}

TEST_F(UserAnswers, WithoutAnInterfaceNobodyAnswersButTheTranscriptTells) {
  Restart({.kind = HostKind::CommandLine});
  // Both answers would fit, yet without an interface they are not used.
  script.Always(Ask::Question, true);
  script.Always(Ask::Popup, Gold);
  EXPECT_FALSE(GeOutString("It is done.", 0));
  EXPECT_FALSE(QuestionDialog(String("Leave?")));
  EXPECT_EQ(ShowPopupMenu(nullptr, 0, 0, metals()), 0);
  EXPECT_TRUE(seen().starts_with("message: It is done.\nquestion: Leave?\npopup: ")) << seen();
}

TEST_F(UserAnswers, ComeFromAFileOrNotAtAll) {
  Filename const file((folder / "answers.json").c_str());
  auto const load = [&](char const* text) {
    // The temporary stream closes at the end of this statement, so the file is complete before
    // Load reads it.
    std::ofstream(folder / "answers.json") << text;
    String error;
    return script.Load(file, &error) ? "" : error.ToUtf8();
  };

  EXPECT_EQ(load(R"({"answers": [
    {"ask": "question", "match": "Delete", "answer": true},
    {"ask": "popup", "answer": "Precious/Gold", "always": true}]})"),
            "");
  for (Int32 i = 0; i < 2; ++i) EXPECT_EQ(ShowPopupMenu(nullptr, 0, 0, metals()), Gold);
  EXPECT_TRUE(QuestionDialog(String("Delete all?")));

  // Lines are counted within the text: riddle stands in the second line of its file. Two of the
  // texts hold a valid answer before the faulty part, and nothing of it may remain after the loop.
  for (auto const& [text, error] :
       {std::pair{R"({"answers": [{"ask": "question", "answer": true},
                                  {"ask": "riddle", "answer": 1}]})",
                  "line 2: Nothing asks by the name \"riddle\"."},
        {R"({"answers": [{"ask": "question"}]})", "line 1: An answer has the members \"ask\" and \"answer\"."},
        {R"({"riddles": []})", "line 1: \"riddles\" is not known; answers and dialogs are."},
        {R"({"dialogs": [{"steps": []}]})", "line 1: A dialog has the members \"match\" and \"steps\"."},
        {R"({"answers": [{"ask": "question", "answer": true}],
             "dialogs": [{"match": "", "steps": [{"click": [1, 2]}]}]})",
         "line 2: \"click\" has 3 values in a list."},
        {R"({"dialogs": [{"match": "", "steps": [{"press": 1, "presto": true}]}]})", "line 1: \"presto\" is no step."}})
    EXPECT_EQ(load(text), error);
  EXPECT_FALSE(QuestionDialog(String("Leave?"))) << "a refused file leaves no answers";
}
